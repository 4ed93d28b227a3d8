import { isWholeNumber } from '../../../shared/lib/json.ts'
import { messageTagKeywords } from '../../../shared/mail/mail-tags.ts'
import type { LiveSource } from '../../api/source.ts'
import type { TagCatalogStore } from './tag-catalog-store.ts'
import { mergeTagKeywords } from './tag-list.ts'

const PAGES_PER_RUN = 20
/** Each page begins so many messages earlier, as some may have left meanwhile. */
const OVERLAP = 5

/** How far all mail of an account was looked through. */
export interface ScanProgress {
  /** Where to go on; null when all was read. */
  position: number | null
  checked: number
  total: number | null
}

export const emptyScanProgress: ScanProgress = { position: 0, checked: 0, total: null }

/** Reads some pages of all mail and saves the tags found on them after each page, so that a stopped scan loses nothing. */
export async function runTagDiscovery(
  { tagPage }: LiveSource,
  catalog: TagCatalogStore,
  from: ScanProgress,
  signal: AbortSignal,
  onProgress: (progress: ScanProgress) => void,
): Promise<void> {
  if (!tagPage) throw new Error('Tag discovery is unavailable for this connection.')
  let progress = from
  for (let read = 0; read < PAGES_PER_RUN && progress.position !== null; read++) {
    const { position } = progress
    const page = await tagPage(Math.max(0, position - OVERLAP), signal)
    signal.throwIfAborted()
    if (page.nextPosition !== null && !isWholeNumber(page.nextPosition, position + 1))
      throw new Error('The server did not advance the tag scan. Start a new scan.')

    const known = catalog.read().value
    const carried = new Set(page.items.flatMap(({ keywords }) => messageTagKeywords(keywords)))
    if (!carried.isSubsetOf(new Set(known.map(({ keyword }) => keyword))))
      await catalog.saveTags(mergeTagKeywords(known, carried))
    progress = {
      position: page.nextPosition,
      checked: page.nextPosition ?? page.total ?? position + page.items.length,
      total: page.total,
    }
    onProgress(progress)
  }
}
