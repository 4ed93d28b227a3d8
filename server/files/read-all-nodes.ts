/*
 * Queries the ids of matching nodes and fetches the nodes themselves page by page, then joins the
 * pages into one flat array. Each page after the first starts from a cursor taken from the ids of
 * the page before it, so the pages have to be read in order.
 */
import { isWholeNumber, type JsonObject } from '../../shared/lib/json.ts'
import { resultReference } from '../jmap/batched-reads.ts'
import { pageCursor, readFromCursor, readWholeList } from '../jmap/paged-read.ts'
import { idsIn, objectsIn, orderByIds } from '../jmap/responses.ts'
import type { Failure } from '../lib/failure.ts'
import { type FilesJmap, filesChanged } from './files-jmap.ts'

const INVALID_LIST = 'The server returned an invalid file list.'
export const MAX_NODES = 100_000

interface NodeQuery {
  /** Undefined for all nodes of the account. */
  filter?: JsonObject
  /** All properties if undefined. */
  properties?: string[]
  sort?: JsonObject[]
  /** If there are more nodes, `tooMany` is thrown. */
  maxNodes?: number
  tooMany?: () => Failure
}

/** Reads all files and folders that match a filter, page by page. */
export async function readAllNodes(files: FilesJmap, query: NodeQuery): Promise<JsonObject[]> {
  const { filter, properties, sort, maxNodes = MAX_NODES, tooMany = filesChanged } = query
  let cursor: string | undefined
  const readPageFrom = async (start: JsonObject) => {
    const query = files.call('FileNode/query', { filter, sort, ...start, calculateTotal: true })
    // Neither call is awaited before both are made: this one refers to the ids that the query will
    // find.
    const nodes = files.call('FileNode/get', {
      ids: resultReference(query, '/ids'),
      ...(properties && { properties: ['id', ...properties] }),
    })
    const { total, ...response } = await query
    const ids = idsIn(response, INVALID_LIST)
    // With the default limit, a total of 100,001 fails on the first page already, instead of after
    // reading everything up to the limit.
    if (isWholeNumber(total, maxNodes + 1)) throw tooMany()
    return { ids, state: null, total, nodes: orderByIds(ids, objectsIn(await nodes, INVALID_LIST)) }
  }
  const readPage = async (position: number) => {
    const page = await (cursor === undefined
      ? readPageFrom({})
      : readFromCursor(position, cursor, readPageFrom, filesChanged))
    // Kept outside `readPage`, since the next call continues from here.
    cursor = pageCursor(page.ids, position)
    return page
  }
  const pages = await readWholeList(readPage, { maxLength: maxNodes, changed: filesChanged, tooLong: tooMany })
  return pages.flatMap(({ nodes }) => nodes)
}
