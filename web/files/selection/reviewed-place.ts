import type {
  CollectedFile,
  FileAction,
  FileActionResult,
  FileItem,
  FilePage,
  FolderName,
} from '../../../shared/files/files.ts'
import { retryAfterRateLimit, type RetryContext } from '../../api/rate-limit.ts'
import type { FilesSource } from '../../api/files-source.ts'
import { ApiError } from '../../api/request.ts'
import type { ReviewedRow } from '../../api/write-sequentially.ts'
import type { BatchSteps } from '../../api/write-in-batches.ts'
import { MOST_SELECTED } from '../files-store.ts'
import { isRefused } from '../refusals.ts'

/** Where reviewed items go. */
export interface ReviewedPlace {
  /** Null for the top. */
  id: string | null
  /** From the top down, with the folder itself. */
  path: FolderName[]
}

export interface FileAccount {
  source: Pick<FilesSource, 'collection' | 'list' | 'saveAll'>
  accountId: string
}

/** Few enough that a stop is soon heard. */
const MOST_TOGETHER = 50

export function checkSelection(selection: FileItem[]): void {
  const { size } = new Set(selection.map(({ id }) => id))
  if (size === 0 || size > MOST_SELECTED || size < selection.length)
    throw new Error('Select between 1 and 200 different items.')
}

/** Many folders can take more requests than a mail server answers in a minute: a review then waits, and says so. */
export function patiently({ source, accountId }: FileAccount, status: string, context: RetryContext): FileAccount {
  context.setStatus(status)
  return {
    accountId,
    source: {
      ...source,
      collection: (...wanted) => retryAfterRateLimit(context, status, () => source.collection(...wanted)),
      list: (...wanted) => retryAfterRateLimit(context, status, () => source.list(...wanted)),
    },
  }
}

export function placeOf({ folder, breadcrumbs }: FilePage): ReviewedPlace {
  return { id: folder?.id ?? null, path: breadcrumbs }
}

/**
 * Gives items as they are now, once it is sure that the folders that they go to still lie where that was reviewed.
 * Somebody may have moved those to where others can read them; when one is gone, the server says so for what goes there.
 */
export async function readPlaces(
  { source, accountId }: FileAccount,
  { path }: ReviewedPlace,
  folders: (string | null)[],
  items: string[] = [],
): Promise<Map<string, CollectedFile>> {
  const places = folders.filter((id) => id !== null)
  const ids = [...new Set([...places, ...items])]
  const found = new Map<string, CollectedFile>()
  if (ids.length > 0) for (const item of (await source.collection(accountId, ids)).items) found.set(item.id, item)
  const isElsewhere = (id: string) => {
    const way = [...(found.get(id)?.ancestorIds ?? []), id]
    return found.has(id) && path.some((step, depth) => step.id !== way[depth])
  }
  if (places.some(isElsewhere)) throw new Error('The destination or its permissions changed. Review it again.')
  return found
}

/** How reviewed changes of files go to the server: many in one request. */
export function fileSteps<Row extends ReviewedRow<FileAction>>({ source, accountId }: FileAccount) {
  return {
    maxRows: MOST_TOGETHER,
    isRejection: isRefused,
    async send(actions: FileAction[]): Promise<(FileActionResult | Error)[]> {
      const outcomes = await source.saveAll(accountId, actions)
      return outcomes.map((outcome) =>
        'code' in outcome ? new ApiError(outcome.status, outcome.code, outcome.message) : outcome,
      )
    },
  } satisfies Partial<BatchSteps<Row, FileActionResult>>
}
