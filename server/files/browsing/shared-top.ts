import type { JsonObject } from '../../../shared/json.ts'
import { foundIds, foundObjects, inOrder } from '../../jmap/answers.ts'
import { fromAnswer } from '../../jmap/joint-reads.ts'
import { wholeList } from '../../jmap/paged-read.ts'
import { type FilesJmap, filesChanged } from '../files-jmap.ts'
import { type FoundPage, nameFilter, type PageQuery } from './file-query.ts'

const COMPLAINT = 'The server returned an invalid file list.'
const MOST_SHARED = 100_000

/**
 * The top of what somebody else shares: all whose folder is not shared itself. Mail servers know only the top of the
 * whole account, where a shared inner folder does not lie.
 */
export async function sharedTop(
  files: FilesJmap,
  { query, position = 0, queryState, sort, limit }: PageQuery,
): Promise<FoundPage> {
  const [all, matching] = await Promise.all([
    sharedNodes(files, {}, sort),
    query?.trim() ? sharedNodes(files, nameFilter(query), sort) : undefined,
  ])
  const known = new Set(all.map(({ id }) => id))
  const top = (matching ?? all).filter(({ parentId }) => !known.has(parentId)).map(({ id }) => String(id))
  const anchor = queryState?.split(' ').find((id) => top.includes(id))
  if (position > 0 && !anchor) throw filesChanged()
  const start = position > 0 ? top.indexOf(anchor!) + 1 : 0
  return { ids: top.slice(start, start + limit), position: start, total: top.length }
}

async function sharedNodes(files: FilesJmap, filter: JsonObject, sort: JsonObject[]): Promise<JsonObject[]> {
  const readPage = async (position: number) => {
    const found = files.call('FileNode/query', { filter, sort, position, calculateTotal: true })
    const read = files.call('FileNode/get', { ids: fromAnswer(found, '/ids'), properties: ['id', 'parentId'] })
    const ids = foundIds(await found, COMPLAINT)
    const nodes = inOrder(ids, foundObjects(await read, COMPLAINT))
    // Whatever changes meanwhile, the next look shows it.
    return { ids, state: null, total: (await found).total, nodes }
  }
  const pages = await wholeList(readPage, { most: MOST_SHARED, changed: filesChanged, tooLong: filesChanged })
  return pages.flatMap(({ nodes }) => nodes)
}
