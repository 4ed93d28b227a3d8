/*
 * Reads what a filter finds page by page, each page being a query plus a get for the ids it found,
 * and joins the pages into one list. `end`, the cursor of the last page read, is shared between
 * the page reads, so these must run one after another.
 */
import { type JsonObject, isWholeNumber } from '../../shared/lib/json.ts'
import { idsIn, objectsIn, orderByIds } from '../jmap/responses.ts'
import { resultReference } from '../jmap/batched-reads.ts'
import { pageCursor, readFromCursor, readWholeList } from '../jmap/paged-read.ts'
import type { Failure } from '../lib/failure.ts'
import { type FilesJmap, filesChanged } from './files-jmap.ts'

const COMPLAINT = 'The server returned an invalid file list.'
export const MOST_NODES = 100_000

interface Wanted {
  /** Absent for the whole account. */
  filter?: JsonObject
  /** All of them when left out. */
  properties?: string[]
  sort?: JsonObject[]
  /** Whoever wants no more than so many says what happens then. */
  most?: number
  tooMany?: () => Failure
}

/** All files and folders that a filter finds. */
export async function allNodes(files: FilesJmap, wanted: Wanted): Promise<JsonObject[]> {
  const { filter, properties, sort, most = MOST_NODES, tooMany = filesChanged } = wanted
  let end: string | undefined
  // Both calls are made before either is awaited, since the get takes its ids from the query's
  // result by reference. `id` joins the requested properties because the nodes are put in query
  // order by it.
  const readPlace = async (place: JsonObject) => {
    const found = files.call('FileNode/query', { filter, sort, ...place, calculateTotal: true })
    const read = files.call('FileNode/get', {
      ids: resultReference(found, '/ids'),
      ...(properties && { properties: ['id', ...properties] }),
    })
    const { total, ...answer } = await found
    const ids = idsIn(answer, COMPLAINT)
    // With the default `most`, a total of 100,000 passes and 100,001 fails on the first page.
    if (isWholeNumber(total, most + 1)) throw tooMany()
    return { ids, state: null, total, nodes: orderByIds(ids, objectsIn(await read, COMPLAINT)) }
  }
  const readPage = async (position: number) => {
    const page = await (end === undefined ? readPlace({}) : readFromCursor(position, end, readPlace, filesChanged))
    end = pageCursor(page.ids, position)
    return page
  }
  const pages = await readWholeList(readPage, { maxLength: most, changed: filesChanged, tooLong: tooMany })
  return pages.flatMap(({ nodes }) => nodes)
}
