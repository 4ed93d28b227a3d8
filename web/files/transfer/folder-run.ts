import type { FileAction } from '../../../shared/files/files.ts'
import { parentPath } from '../../../shared/files/folder-uploads.ts'
import type { FilesSource } from '../../api/files-source.ts'
import type { FolderUploads } from '../../api/folder-uploads.ts'
import { ApiError } from '../../api/request.ts'
import type { RunContext } from '../../api/write-sequentially.ts'
import { randomUuid } from '../../lib/random-id.ts'
import { isRefused } from '../refusals.ts'
import { type FolderRow, folderName, planOf, withContents } from './folder-rows.ts'
import { resumeStagedUpload } from './resume-staged-upload.ts'
import { endsUploads, type SaveFile, transferInTurn } from './upload-run.ts'
import { sendWhole } from './whole-bytes.ts'

const PAUSED = 'Paused. Confirmed files and folders are kept.'
const PAUSED_KEPT = 'Paused. Saved items and confirmed chunks are kept.'
const FOLDER_LEFT =
  'A folder of this upload was renamed, moved or deleted. With its old name and place the upload goes on; otherwise upload what is missing anew.'

interface FolderRun {
  source: FilesSource
  accountId: string
  /** The folder that the uploaded one is to lie in; null for the top. */
  parentId: string | null
  /** As it was typed for the uploaded folder. */
  name: string
  /** The page makes it: the server keeps the upload under it. */
  uploadId: string
}

type ChangeRow = (changes: Partial<FolderRow>) => void
type BringEntry = (row: FolderRow, change: ChangeRow) => Promise<SaveFile>

/**
 * Makes the folders and uploads the files, each into a folder that this upload has made. What is refused says so at its
 * row; for a folder, its contents are passed over.
 */
export async function uploadFolder(run: FolderRun, rows: FolderRow[], context: RunContext<FolderRow>): Promise<void> {
  const { source } = run
  const { stop } = context
  const { folders, stages } = source
  if (folders && rows[0]?.status === 'ready') await register(folders, run, rows, stop)
  /** The ids of the folders that are there, by their paths. */
  const made = new Map(rows.map(({ path, savedId }) => [path, savedId]))
  const bring = folders && stages ? keptEntries(run, stop) : wholeEntries(run, made, stop)

  await transferInTurn(
    rows,
    {
      status: ({ name }, { done, total }) => `Uploading ${done} of ${total}: ${name}`,
      prepare: (row, change) => {
        change({ error: undefined, note: undefined })
        return bring(row, change).catch((error: unknown) => {
          change(changesAfter(error))
          throw error
        })
      },
      async send({ path }, save, change) {
        change({ error: undefined })
        try {
          const { id, unavailable } = await save(source)
          if (unavailable) throw new Error('This saved item is no longer available. Retry to check its result.')
          made.set(path, id)
          change({ savedId: id })
        } catch (error) {
          change(changesAfter(error))
          throw error
        }
      },
      fallbackError: 'The upload could not be confirmed.',
      isRejection: isRefused,
      rejectedStatus: 'ready',
      stopsRun: (error, row) => endsUploads(error, row) || isOfWhole(error),
      updateOthers(rows, settled) {
        if (settled.size !== null || settled.status === 'done') return rows
        const passedOver = withContents(rows, settled)
        return rows.map((row) => (row !== settled && passedOver.has(row) ? { ...row } : row))
      },
    },
    context,
    folders ? PAUSED_KEPT : PAUSED,
  )
}

function changesAfter(error: unknown): Partial<FolderRow> {
  const code = error instanceof ApiError ? error.code : ''
  if (code === 'FILE_UPLOAD_EXPIRED') return { receipt: undefined }
  return code === 'FOLDER_PLAN_CHANGED' ? { note: FOLDER_LEFT } : {}
}

/** What is wrong with the upload as a whole, or that another page is busy with it. */
function isOfWhole(error: unknown): boolean {
  return (
    error instanceof ApiError &&
    ['FOLDER_PLAN_CHANGED', 'FOLDER_PLAN_MISSING', 'FILE_TRANSFER_BUSY'].includes(error.code)
  )
}

/** Lets the server know what is to come. Until the folder itself is there, its name and what is in it can change. */
async function register(
  folders: FolderUploads,
  { accountId, parentId, name, uploadId }: FolderRun,
  rows: FolderRow[],
  stop: AbortSignal,
): Promise<void> {
  const plan = planOf(rows, parentId, folderName(name))
  const create = () => folders.create(accountId, uploadId, plan, stop)
  await create().catch(async (error: unknown) => {
    if (!(error instanceof ApiError) || error.code !== 'FOLDER_PLAN_CHANGED') throw error
    await forget(folders, accountId, uploadId)
    return create()
  })
}

/** Forgets an upload of which nothing is under way. What is saved stays. */
export async function forget(folders: FolderUploads, accountId: string, id: string): Promise<void> {
  const { revision } = await folders.get(accountId, id)
  await folders.discard(accountId, id, revision)
}

/** The server makes the folders and saves the files; it keeps what has come of each. */
function keptEntries({ source, accountId, uploadId }: FolderRun, stop: AbortSignal): BringEntry {
  const save =
    ({ id }: FolderRow): SaveFile =>
    async (source) => {
      const { progress } = await source.folders!.advance(accountId, uploadId, id)
      if (progress.phase === 'saved' && progress.result) return progress.result
      throw new Error('The uploaded item could not be confirmed. Retry to check its original receipt.')
    }
  return async (row, change) => {
    if (row.size !== null) {
      const { stage } = await source.folders!.advance(accountId, uploadId, row.id)
      if (stage) {
        change({ kept: true, sent: stage.received })
        await resumeStagedUpload(source.stages!, accountId, stage, row.file, stop, (sent, phase) =>
          change({ sent, phase }),
        )
      }
    }
    change({ phase: 'saving', sent: row.size ?? undefined })
    return save(row)
  }
}

/** Where the server keeps nothing, the page itself sees to it that each entry gets into its folder once. */
function wholeEntries(
  { source, accountId, parentId, name }: FolderRun,
  made: Map<string, string | undefined>,
  stop: AbortSignal,
): BringEntry {
  const actionOf = async (row: FolderRow, change: ChangeRow): Promise<FileAction> => {
    const { path, size } = row
    const parent = parentPath(path)
    const folder = parent ? made.get(parent) : parentId
    if (folder === undefined) throw new Error('The parent folder must finish before this item can upload.')
    const place = { name: parent ? path.slice(parent.length + 1) : folderName(name), parentId: folder }
    const operationId = randomUuid()
    if (size === null) return { kind: 'folder', operationId, ...place }
    const { uploadId } = await sendWhole({ source, accountId, stop }, row, place, change)
    return { kind: 'upload', operationId, uploadId, ...place }
  }
  return async (row, change) => {
    const action = await actionOf(row, change)
    return (source) => source.save(accountId, action)
  }
}
