import type {
  CollectedFile,
  FileAction,
  FileActionResult,
  FileItem,
  FilePage,
  FolderName,
} from '../../../shared/files/files.ts'
import type { FilesSource } from '../../api/files-source.ts'
import { type RetryContext, retryAfterRateLimit } from '../../api/rate-limit.ts'
import { ApiError } from '../../api/request.ts'
import type { BatchSteps } from '../../api/write-in-batches.ts'
import type { ReviewedRow } from '../../api/write-sequentially.ts'
import { MAX_SELECTED } from '../files-store.ts'
import { isFileRejection } from '../is-file-rejection.ts'

/** The destination of reviewed items. */
export interface ReviewedFolder {
  /** Null for the top level. */
  id: string | null
  /** The folders from the top level down to the destination itself. */
  path: FolderName[]
}

export interface FileAccount {
  source: Pick<FilesSource, 'collection' | 'list' | 'saveAll'>
  accountId: string
}

/** Small enough to stop soon when the user cancels. */
const BATCH_SIZE = 50

export function checkSelection(selection: FileItem[]): void {
  const { size } = new Set(selection.map(({ id }) => id))
  if (size === 0 || size > MAX_SELECTED || size < selection.length)
    throw new Error('Select between 1 and 200 different items.')
}

/**
 * Reading many folders may exceed the rate limit of the mail server. Then the review waits, and the status shows that.
 */
export function withRetries({ source, accountId }: FileAccount, status: string, context: RetryContext): FileAccount {
  context.setStatus(status)
  return {
    accountId,
    source: {
      ...source,
      collection: (...args) => retryAfterRateLimit(context, status, () => source.collection(...args)),
      list: (...args) => retryAfterRateLimit(context, status, () => source.list(...args)),
    },
  }
}

export function reviewedFolder({ folder, breadcrumbs }: FilePage): ReviewedFolder {
  return { id: folder?.id ?? null, path: breadcrumbs }
}

/**
 * Returns the current versions of items. Throws if one of the destination folders was moved, since other people may be
 * able to read it there. Deleted folders are ignored: the server rejects what would be moved there.
 */
export async function readCurrentItems(
  { source, accountId }: FileAccount,
  { path }: ReviewedFolder,
  folders: (string | null)[],
  items: string[] = [],
): Promise<Map<string, CollectedFile>> {
  const folderIds = folders.filter((id) => id !== null)
  const ids = [...new Set([...folderIds, ...items])]
  const itemsById = new Map<string, CollectedFile>()
  if (ids.length > 0) for (const item of (await source.collection(accountId, ids)).items) itemsById.set(item.id, item)
  const wasMoved = (id: string) => {
    const currentPath = [...(itemsById.get(id)?.ancestorIds ?? []), id]
    return itemsById.has(id) && path.some((folder, depth) => folder.id !== currentPath[depth])
  }
  if (folderIds.some(wasMoved)) throw new Error('The destination or its permissions changed. Review it again.')
  return itemsById
}

/** The steps for sending reviewed changes to the server, many in one request. */
export function fileBatchSteps<Row extends ReviewedRow<FileAction>>({ source, accountId }: FileAccount) {
  return {
    maxRows: BATCH_SIZE,
    isRejection: isFileRejection,
    async send(actions: FileAction[]): Promise<(FileActionResult | Error)[]> {
      const outcomes = await source.saveAll(accountId, actions)
      return outcomes.map((outcome) =>
        'code' in outcome ? new ApiError(outcome.status, outcome.code, outcome.message) : outcome,
      )
    },
  } satisfies Partial<BatchSteps<Row, FileActionResult>>
}
