import type { FileActionResult, FileItem, UploadReceipt } from '../../../shared/files/files.ts'
import type { FilesSource } from '../../api/files-source.ts'
import { ApiError, isSessionExpired } from '../../api/request.ts'
import { type RunContext, type WriteSteps, writeSequentially } from '../../api/write-sequentially.ts'
import { pluralize } from '../../lib/pluralize.ts'
import { randomUuid } from '../../lib/random-id.ts'
import { fileSizeText } from '../file-texts.ts'
import { isRefused } from '../refusals.ts'
import { stagedBytes } from './staged-bytes.ts'
import { isSkipped, type TransferNames, type TransferRow } from './transfer-row.ts'
import { wholeBytes } from './whole-bytes.ts'

/** Saves a file whose bytes are there. However often it is sent, it is one save. */
export type SaveFile = (source: FilesSource) => Promise<FileActionResult>

/** Where a file is to go. */
interface UploadPlace {
  /** Null for the top. */
  parentId: string | null
  /** The file whose contents the upload takes the place of. */
  replaced?: Pick<FileItem, 'id' | 'revision' | 'name'>
}

export interface UploadRow extends TransferRow<SaveFile>, UploadPlace {
  size: number
  /** Its bytes are there: another try, or another name, does not send them again. */
  receipt?: UploadReceipt
  /** The file that it was to replace is no longer as the user saw it. */
  outdated?: boolean
}

export type ChangeRow = (changes: Partial<UploadRow>) => void

/** Brings a file's bytes to where they can be saved from. */
export type BringBytes = (row: UploadRow, change: ChangeRow) => Promise<SaveFile>

export interface UploadRun {
  source: FilesSource
  accountId: string
  stop: AbortSignal
  /** As it is now: it can be changed while the bytes are on their way. */
  nameOf(row: UploadRow): string
}

/** Told where the file that an upload was to replace has changed. */
export const SAVED_BESIDE = 'With another name it is saved beside the file that has changed.'

const PAUSED = 'Paused. Saved files are kept. Resume continues the queue; an interrupted upload restarts that file.'

/** One row for each chosen file. What is too large for the mail server is never sent. */
export function uploadRows(files: File[], limit: number, place: UploadPlace): UploadRow[] {
  const { replaced } = place
  return files.map((file) => {
    const name = replaced?.name ?? file.name
    const row = { ...place, id: randomUuid(), name, fixedName: replaced !== undefined, size: file.size, file }
    if (file.size <= limit) return { ...row, status: 'ready' }
    return { ...row, status: 'blocked', error: `This file exceeds the ${fileSizeText(limit)} server limit.` }
  })
}

/** Uploads and saves the files one after another. One that is refused says so at its row, and the others go on. */
export async function uploadFiles(
  source: FilesSource,
  accountId: string,
  rows: UploadRow[],
  names: TransferNames,
  context: RunContext<UploadRow>,
): Promise<void> {
  const { stop, setStatus } = context
  const nameOf = ({ id, name }: UploadRow) => names.state[id] ?? name
  const run = { source, accountId, stop, nameOf }
  setStatus('Checking the names...')
  const bring = source.stages ? stagedBytes(run, source.stages) : await wholeBytes(run, rows)

  const learning = async <Result>(change: ChangeRow, work: () => Promise<Result>) => {
    change({ error: undefined })
    try {
      return await work()
    } catch (error) {
      change({ phase: undefined, ...(error instanceof ApiError && lessonOf(error, source)) })
      throw error
    }
  }
  await transferInTurn<UploadRow>(
    rows,
    {
      status: (row, { done, total }) => `Uploading ${done} of ${total}: ${nameOf(row)}`,
      prepare: (row, change) =>
        learning(change, () => {
          if (!nameOf(row).trim()) throw new Error('Enter a file name before continuing.')
          return bring(row, change)
        }),
      send: (_, save, change) =>
        learning(change, async () => {
          const { unavailable } = await save(source)
          if (unavailable) throw new Error('This saved item is no longer available. Retry to check its status.')
        }),
      fallbackError: 'This upload could not be confirmed.',
      isRejection: isRefused,
      rejectedStatus: 'ready',
      stopsRun: endsUploads,
    },
    context,
    source.stages ? 'Paused. Confirmed chunks are retained.' : PAUSED,
  )
}

/** Writes files in turn and says in the end how that went. What has kept the next ones from being tried is thrown. */
export async function transferInTurn<Row extends TransferRow>(
  before: Row[],
  steps: WriteSteps<Row>,
  context: RunContext<Row>,
  paused: string,
): Promise<void> {
  const { stop, setStatus } = context
  let end: string | undefined
  const stopsRun = (error: unknown, row: Row) => {
    const ends = steps.stopsRun(error, row)
    if (ends) end = row.error
    return ends
  }
  const rows = await writeSequentially(before, { ...steps, stopsRun }, context)
  if (stop.aborted) return setStatus(paused)
  if (end) throw new Error(end)
  const wrong = rows.filter((row) => row.error && !isSkipped(row)).length
  setStatus(wrong > 0 ? `${pluralize(wrong, 'item')} could not be saved.` : 'Everything is saved.')
}

/** Whether the next file would fare no better. */
export function endsUploads(error: unknown, { status }: TransferRow): boolean {
  return status === 'unconfirmed' || isSessionExpired(error) || (error instanceof ApiError && error.status >= 500)
}

/** What the next try has to do otherwise. */
function lessonOf({ code }: ApiError, { stages }: FilesSource): Partial<UploadRow> {
  if (code === 'FILE_UPLOAD_EXPIRED') return { receipt: undefined }
  if (code === 'FILE_STAGE_EXPIRED') return { kept: false, sent: 0 }
  if (code === 'FILES_CHANGED') return { outdated: true, ...(stages && { fixedName: false, note: SAVED_BESIDE }) }
  return {}
}
