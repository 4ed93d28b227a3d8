import type { FileItem, FilePage } from '../../../shared/files/files.ts'
import type { FilesSource } from '../../api/files-source.ts'
import { isListChanged } from '../../api/request.ts'

/** If the item at the end of a page is deleted, the next page can't be found, and reading starts again. */
const MAX_ATTEMPTS = 4

interface WholeFolder {
  /** The first page, for the properties of the folder itself. */
  page: FilePage
  items: FileItem[]
}

/**
 * Reads all pages of a folder, or of the top level if the id is null. Calls `onProgress` with the number of items after
 * each page.
 */
export async function readWholeFolder(
  source: Pick<FilesSource, 'list'>,
  accountId: string,
  parentId: string | null,
  signal?: AbortSignal,
  onProgress?: (count: number) => void,
): Promise<WholeFolder> {
  for (let attempt = 1; ; attempt++) {
    try {
      return await readAllPages(
        (start) => source.list(accountId, { parentId: parentId ?? '', ...start }, signal),
        onProgress,
      )
    } catch (error) {
      if (attempt === MAX_ATTEMPTS || !isListChanged(error)) throw error
    }
  }
}

async function readAllPages(
  read: (start: { position?: number; queryState?: string }) => Promise<FilePage>,
  onProgress?: (count: number) => void,
): Promise<WholeFolder> {
  const first = await read({})
  const items = new Map(first.items.map((item) => [item.id, item]))
  for (let page = first; page.nextPosition !== null; ) {
    onProgress?.(items.size)
    page = await read({ position: page.nextPosition, queryState: page.queryState })
    for (const item of page.items) items.set(item.id, item)
  }
  onProgress?.(items.size)
  return { page: first, items: [...items.values()] }
}
