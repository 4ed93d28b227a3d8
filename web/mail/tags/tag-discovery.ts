import { isWholeNumber } from '../../../shared/lib/json.ts'
import { messageTagKeywords } from '../../../shared/mail/mail-tags.ts'
import type { LiveSource } from '../../api/source.ts'
import type { TagCatalogStore } from './tag-catalog-store.ts'
import { mergeTagKeywords } from './tag-list.ts'

const PAGES_PER_RUN = 20
/** Each page starts this many messages earlier, because messages may have been deleted since the last page was read. */
const OVERLAP = 5

/** The progress of the scan of all mail in an account. */
export interface ScanProgress {
  /** Where the next page starts. Null when everything has been read. */
  position: number | null
  checked: number
  total: number | null
}

export const emptyScanProgress: ScanProgress = { position: 0, checked: 0, total: null }

/**
 * Reads some pages of all mail. The tags found are saved after each page, so that nothing is lost when the scan is
 * stopped.
 */
export async function runTagDiscovery(
  { tagPage }: LiveSource,
  catalog: TagCatalogStore,
  from: ScanProgress,
  signal: AbortSignal,
  onProgress: (progress: ScanProgress) => void,
): Promise<void> {
  if (!tagPage) throw new Error('Tag discovery is unavailable for this connection.')
  let progress = from
  for (let pagesRead = 0; pagesRead < PAGES_PER_RUN && progress.position !== null; pagesRead++) {
    const { position } = progress
    const page = await tagPage(Math.max(0, position - OVERLAP), signal)
    signal.throwIfAborted()
    if (page.nextPosition !== null && !isWholeNumber(page.nextPosition, position + 1))
      throw new Error('The server did not advance the tag scan. Start a new scan.')

    const tags = catalog.read().value
    const keywords = new Set(page.items.flatMap(({ keywords }) => messageTagKeywords(keywords)))
    if (!keywords.isSubsetOf(new Set(tags.map(({ keyword }) => keyword))))
      await catalog.saveTags(mergeTagKeywords(tags, keywords))
    progress = {
      position: page.nextPosition,
      checked: page.nextPosition ?? page.total ?? position + page.items.length,
      total: page.total,
    }
    onProgress(progress)
  }
}
