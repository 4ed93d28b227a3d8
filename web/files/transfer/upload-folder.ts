import type { FileAction } from '../../../shared/files/files.ts'
import { parentPath } from '../../../shared/files/folder-uploads.ts'
import type { FilesSource } from '../../api/files-source.ts'
import type { FolderUploads } from '../../api/folder-uploads.ts'
import { ApiError } from '../../api/request.ts'
import type { RunContext } from '../../api/write-sequentially.ts'
import { randomUuid } from '../../lib/random-id.ts'
import { isFileRejection } from '../is-file-rejection.ts'
import { sendFile } from './direct-uploader.ts'
import { type FolderRow, folderName, planOf, withContents } from './folder-rows.ts'
import { resumeStagedUpload } from './resume-staged-upload.ts'
import { type SaveFile, stopsUploads, transferSequentially } from './upload-files.ts'

const PAUSED = 'Paused. Confirmed files and folders are kept.'
const PAUSED_KEPT = 'Paused. Saved items and confirmed chunks are kept.'
const FOLDER_CHANGED =
  'A folder of this upload was renamed, moved or deleted. Restore its name and location to continue, or start a new upload for the missing files.'

interface FolderRun {
  source: FilesSource
  accountId: string
  /** The destination folder. Null for the top level. */
  parentId: string | null
  /** The name for the uploaded folder, as the user has entered it. */
  name: string
  /** Created by the page. The server stores the upload under this id. */
  uploadId: string
}

type ChangeRow = (changes: Partial<FolderRow>) => void
type SendEntry = (row: FolderRow, change: ChangeRow) => Promise<SaveFile>

/**
 * Creates the folders and uploads the files, each into a folder that this upload has created. If an item is rejected,
 * its row shows the error. The contents of a rejected folder are skipped.
 */
export async function uploadFolder(run: FolderRun, rows: FolderRow[], context: RunContext<FolderRow>): Promise<void> {
  const { source } = run
  const { stop } = context
  const { folders, stages } = source
  if (folders && rows[0]?.status === 'ready') await register(folders, run, rows, stop)
  /** The ids of the created folders, by path. */
  const folderIds = new Map(rows.map(({ path, savedId }) => [path, savedId]))
  const sendEntry = folders && stages ? stagedEntries(run, stop) : directEntries(run, folderIds, stop)

  await transferSequentially(
    rows,
    {
      status: ({ name }, { done, total }) => `Uploading ${done} of ${total}: ${name}`,
      prepare: (row, change) => {
        change({ error: undefined, note: undefined })
        return sendEntry(row, change).catch((error: unknown) => {
          change(changesForRetry(error))
          throw error
        })
      },
      async send({ path }, save, change) {
        change({ error: undefined })
        try {
          const { id, unavailable } = await save(source)
          if (unavailable) throw new Error('This saved item is no longer available. Retry to check its result.')
          folderIds.set(path, id)
          change({ savedId: id })
        } catch (error) {
          change(changesForRetry(error))
          throw error
        }
      },
      fallbackError: 'The upload could not be confirmed.',
      isRejection: isFileRejection,
      rejectedStatus: 'ready',
      stopsRun: (error, row) => stopsUploads(error, row) || concernsWholeUpload(error),
      updateOthers(rows, finished) {
        if (finished.size !== null || finished.status === 'done') return rows
        const skipped = withContents(rows, finished)
        // Rows that were replaced, even by an equal copy, are not written in this run.
        return rows.map((row) => (row !== finished && skipped.has(row) ? { ...row } : row))
      },
    },
    context,
    folders ? PAUSED_KEPT : PAUSED,
  )
}

function changesForRetry(error: unknown): Partial<FolderRow> {
  const code = error instanceof ApiError ? error.code : ''
  if (code === 'FILE_UPLOAD_EXPIRED') return { receipt: undefined }
  return code === 'FOLDER_PLAN_CHANGED' ? { note: FOLDER_CHANGED } : {}
}

/** Whether an error concerns the whole upload, or another page is currently working on it. */
function concernsWholeUpload(error: unknown): boolean {
  return (
    error instanceof ApiError &&
    ['FOLDER_PLAN_CHANGED', 'FOLDER_PLAN_MISSING', 'FILE_TRANSFER_BUSY'].includes(error.code)
  )
}

/** Registers the upload on the server. Its name and contents can change until the folder itself exists. */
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
    await discardUpload(folders, accountId, uploadId)
    return create()
  })
}

/** Removes an upload from the server's list. Saved items remain. */
export async function discardUpload(folders: FolderUploads, accountId: string, id: string): Promise<void> {
  const { revision } = await folders.get(accountId, id)
  await folders.discard(accountId, id, revision)
}

/** Lets the server create the folders and save the files. It stores the progress of each entry. */
function stagedEntries({ source, accountId, uploadId }: FolderRun, stop: AbortSignal): SendEntry {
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
        change({ isStored: true, sent: stage.received })
        await resumeStagedUpload(source.stages!, accountId, stage, row.file, stop, (sent, phase) =>
          change({ sent, phase }),
        )
      }
    }
    change({ phase: 'saving', sent: row.size ?? undefined })
    return save(row)
  }
}

/**
 * Used if the server can't store the progress. Then the page itself ensures that each entry is saved once, in the right
 * folder.
 */
function directEntries(
  { source, accountId, parentId, name }: FolderRun,
  folderIds: Map<string, string | undefined>,
  stop: AbortSignal,
): SendEntry {
  const createAction = async (row: FolderRow, change: ChangeRow): Promise<FileAction> => {
    const { path, size } = row
    const parent = parentPath(path)
    const folder = parent ? folderIds.get(parent) : parentId
    if (folder === undefined) throw new Error('The parent folder must finish before this item can upload.')
    const destination = { name: parent ? path.slice(parent.length + 1) : folderName(name), parentId: folder }
    const operationId = randomUuid()
    if (size === null) return { kind: 'folder', operationId, ...destination }
    const { uploadId } = await sendFile({ source, accountId, stop }, row, destination, change)
    return { kind: 'upload', operationId, uploadId, ...destination }
  }
  return async (row, change) => {
    const action = await createAction(row, change)
    return (source) => source.save(accountId, action)
  }
}
