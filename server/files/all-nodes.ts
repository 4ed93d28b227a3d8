import type { JsonObject } from '../../shared/json.ts'
import { foundIds, foundObjects, inOrder } from '../jmap/answers.ts'
import { fromAnswer } from '../jmap/joint-reads.ts'
import { wholeList } from '../jmap/paged-read.ts'
import { type FilesJmap, filesChanged } from './files-jmap.ts'

const COMPLAINT = 'The server returned an invalid file list.'
const MOST_NODES = 100_000

interface Wanted {
  filter: JsonObject
  properties: string[]
  sort?: JsonObject[]
}

/** All files and folders that a filter finds, and a state that is no younger than any of them. */
export async function allNodes(files: FilesJmap, { filter, properties, sort }: Wanted) {
  const before = files.call('FileNode/get', { ids: [] })
  const readPage = async (position: number) => {
    const found = files.call('FileNode/query', { filter, sort, position, calculateTotal: true })
    const read = files.call('FileNode/get', { ids: fromAnswer(found, '/ids'), properties: ['id', ...properties] })
    const { total, ...answer } = await found
    const ids = foundIds(answer, COMPLAINT)
    return { ids, state: null, total, nodes: inOrder(ids, foundObjects(await read, COMPLAINT)) }
  }
  const pages = await wholeList(readPage, { most: MOST_NODES, changed: filesChanged, tooLong: filesChanged })
  return { state: String((await before).state), nodes: pages.flatMap(({ nodes }) => nodes) }
}
