import type { FileItem, FilePage } from '../../../shared/files/files.ts'
import type { FilesSource } from '../../api/files-source.ts'
import { isListChanged } from '../../api/request.ts'

/** So often it begins anew when what a page ended with has gone. */
const MOST_STARTS = 4

interface WholeFolder {
  /** Its first page, for what it tells beside its items. */
  page: FilePage
  items: FileItem[]
}

/** All that lies in a folder, page by page to its end; null is the top. `tell` hears how many have come. */
export async function readWholeFolder(
  source: Pick<FilesSource, 'list'>,
  accountId: string,
  parentId: string | null,
  signal?: AbortSignal,
  tell?: (count: number) => void,
): Promise<WholeFolder> {
  for (let start = 1; ; start++) {
    try {
      return await readToEnd((place) => source.list(accountId, { parentId: parentId ?? '', ...place }, signal), tell)
    } catch (error) {
      if (start === MOST_STARTS || !isListChanged(error)) throw error
    }
  }
}

async function readToEnd(
  read: (place: { position?: number; queryState?: string }) => Promise<FilePage>,
  tell?: (count: number) => void,
): Promise<WholeFolder> {
  const first = await read({})
  const items = new Map(first.items.map((item) => [item.id, item]))
  for (let page = first; page.nextPosition !== null; ) {
    tell?.(items.size)
    page = await read({ position: page.nextPosition, queryState: page.queryState })
    for (const item of page.items) items.set(item.id, item)
  }
  tell?.(items.size)
  return { page: first, items: [...items.values()] }
}
