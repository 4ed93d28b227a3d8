import type { FileActionResult, FileItem, UploadReceipt } from '../../../shared/files/files.ts'
import type { FilesSource } from '../../api/files-source.ts'
import { ApiError, isSessionExpired } from '../../api/request.ts'
import { type RunContext, type WriteSteps, writeSequentially } from '../../api/write-sequentially.ts'
import { pluralize } from '../../lib/pluralize.ts'
import { randomUuid } from '../../lib/random-id.ts'
import { fileSizeText } from '../file-texts.ts'
import { isFileRejection } from '../is-file-rejection.ts'
import { directUploader } from './direct-uploader.ts'
import { stagedUploader } from './staged-uploader.ts'
import { isSkipped, type TransferNames, type TransferRow } from './transfer-row.ts'

/** Saves a file whose contents were sent. Can be called again without saving it twice. */
export type SaveFile = (source: FilesSource) => Promise<FileActionResult>

/** The destination of a file. */
interface UploadDestination {
  /** Null for the top level. */
  parentId: string | null
  /** The file whose contents are replaced. */
  replaced?: Pick<FileItem, 'id' | 'revision' | 'name'>
}

export interface UploadRow extends TransferRow<SaveFile>, UploadDestination {
  size: number
  /** Set once the contents were sent. Then a retry, even with another name, doesn't send them again. */
  receipt?: UploadReceipt
  /** The file that should be replaced has changed since the user saw it. */
  outdated?: boolean
}

export type ChangeRow = (changes: Partial<UploadRow>) => void

/** Sends the contents of a file, and returns the function that saves it. */
export type SendContents = (row: UploadRow, change: ChangeRow) => Promise<SaveFile>

export interface UploadRun {
  source: FilesSource
  accountId: string
  stop: AbortSignal
  /** The current name. The user can change it during the upload. */
  nameOf(row: UploadRow): string
}

/** Shown if the file that should be replaced has changed. */
export const SAVED_SEPARATELY = 'The file on the server has changed. Enter another name to save this one next to it.'

const PAUSED = 'Paused. Saved files are kept. Resume continues the queue; an interrupted upload restarts that file.'

/** Creates a row for each file. Files that are too large are blocked. */
export function uploadRows(files: File[], limit: number, destination: UploadDestination): UploadRow[] {
  const { replaced } = destination
  return files.map((file) => {
    const name = replaced?.name ?? file.name
    const row = { ...destination, id: randomUuid(), name, fixedName: replaced !== undefined, size: file.size, file }
    if (file.size <= limit) return { ...row, status: 'ready' }
    return { ...row, status: 'blocked', error: `This file exceeds the ${fileSizeText(limit)} server limit.` }
  })
}

/** Uploads and saves files one after another. If one is rejected, its row shows the error, and the others continue. */
export async function uploadFiles(
  source: FilesSource,
  accountId: string,
  rows: UploadRow[],
  names: TransferNames,
  context: RunContext<UploadRow>,
): Promise<void> {
  const { stop, setStatus } = context
  const nameOf = ({ id, name }: UploadRow) => names.state[id]?.trimEnd() ?? name
  const run = { source, accountId, stop, nameOf }
  setStatus('Checking file names...')
  const sendContents = source.stages ? stagedUploader(run, source.stages) : await directUploader(run, rows)

  const withRowErrors = async <Result>(change: ChangeRow, task: () => Promise<Result>) => {
    change({ error: undefined })
    try {
      return await task()
    } catch (error) {
      change({ phase: undefined, ...(error instanceof ApiError && changesForRetry(error, source)) })
      throw error
    }
  }
  await transferSequentially<UploadRow>(
    rows,
    {
      status: (row, { done, total }) => `Uploading ${done} of ${total}: ${nameOf(row)}`,
      prepare: (row, change) =>
        withRowErrors(change, () => {
          if (!nameOf(row)) throw new Error('Enter a file name before continuing.')
          return sendContents(row, change)
        }),
      send: (_, save, change) =>
        withRowErrors(change, async () => {
          const { unavailable } = await save(source)
          if (unavailable) throw new Error('This saved item is no longer available. Retry to check its status.')
        }),
      fallbackError: 'This upload could not be confirmed.',
      isRejection: isFileRejection,
      rejectedStatus: 'ready',
      stopsRun: stopsUploads,
    },
    context,
    source.stages ? 'Paused. Confirmed chunks are retained.' : PAUSED,
  )
}

/**
 * Uploads rows one after another, and reports the result as the status. Throws the error that has prevented the
 * remaining ones.
 */
export async function transferSequentially<Row extends TransferRow>(
  initialRows: Row[],
  steps: WriteSteps<Row>,
  context: RunContext<Row>,
  pausedStatus: string,
): Promise<void> {
  const { stop, setStatus } = context
  let finalError: string | undefined
  const stopsRun = (error: unknown, row: Row) => {
    const stops = steps.stopsRun(error, row)
    if (stops) finalError = row.error
    return stops
  }
  const rows = await writeSequentially(initialRows, { ...steps, stopsRun }, context)
  if (stop.aborted) return setStatus(pausedStatus)
  if (finalError) throw new Error(finalError)
  const failedCount = rows.filter((row) => row.error && !isSkipped(row)).length
  setStatus(failedCount > 0 ? `${pluralize(failedCount, 'item')} could not be saved.` : 'Everything is saved.')
}

/** Whether the next file would fail as well. */
export function stopsUploads(error: unknown, { status }: TransferRow): boolean {
  return status === 'unconfirmed' || isSessionExpired(error) || (error instanceof ApiError && error.status >= 500)
}

/** Returns what has to change in a row before it is tried again. */
function changesForRetry({ code }: ApiError, { stages }: FilesSource): Partial<UploadRow> {
  if (code === 'FILE_UPLOAD_EXPIRED') return { receipt: undefined }
  if (code === 'FILE_STAGE_EXPIRED') return { isStored: false, sent: 0 }
  if (code === 'FILES_CHANGED') return { outdated: true, ...(stages && { fixedName: false, note: SAVED_SEPARATELY }) }
  return {}
}
