import type { JsonObject } from '../../../shared/lib/json.ts'
import { foundIds } from '../../jmap/answers.ts'
import { knownName } from '../../jmap/file-names.ts'
import { readOnFrom } from '../../jmap/paged-read.ts'
import { allNodes } from '../all-nodes.ts'
import { type FilesJmap, filesChanged } from '../files-jmap.ts'
import { type FoundPage, hasWords, namePattern, type PageQuery, placeFilter } from './file-query.ts'

/** By which numbers a character begins that has another place in the order than a percent sign. */
const ELSEWHERE = [...'34567cdef']

/**
 * Whether the mail server's order of a folder is none for people, as it goes by the names that it stores: there "Über" can stand
 * before "1", and a name from a Mac at the very end.
 */
export async function isMisordered(files: FilesJmap, { parentId }: PageQuery): Promise<boolean> {
  if (!files.connection.session.legacyCalendarAlerts) return false
  const written = ELSEWHERE.map((digit) => ({ nameMatch: `*%${digit}*` }))
  const conditions = [placeFilter(parentId), { operator: 'OR', conditions: written }]
  const answer = await files.call('FileNode/query', { filter: { operator: 'AND', conditions }, limit: 1 })
  return foundIds(answer, 'The server returned an invalid file list.').length > 0
}

/** One page of a folder, or of what is found in it, by the names that people know. */
export async function folderPage(files: FilesJmap, query: PageQuery): Promise<FoundPage> {
  const { parentId, query: words = '' } = query
  const filter = { ...placeFilter(parentId), ...(words.trim() && { nameMatch: namePattern(words) }) }
  return pageOf(await knownNodes(files, query, filter), query)
}

/**
 * The top of what somebody else shares: all whose folder is not shared itself. Mail servers know only the top of the
 * whole account, where a shared inner folder does not lie.
 */
export async function sharedTop(files: FilesJmap, query: PageQuery): Promise<FoundPage> {
  const all = await knownNodes(files, query)
  const known = new Set(all.map(({ id }) => id))
  const top = all.filter(({ parentId }) => !known.has(parentId))
  return pageOf(top, query)
}

function knownNodes(files: FilesJmap, { sort }: PageQuery, filter?: JsonObject): Promise<JsonObject[]> {
  const properties = ['parentId', 'name', ...sort.map(({ property }) => String(property))]
  return allNodes(files, { filter, properties: [...new Set(properties)], sort })
}

async function pageOf(nodes: JsonObject[], query: PageQuery): Promise<FoundPage> {
  const { query: words, position = 0, queryState = '', limit, sort } = query
  const ids = nodes
    .filter(hasWords(words))
    .sort(bySort(sort))
    .map(({ id }) => String(id))
  const page = (start: number) => ({ ids: ids.slice(start, start + limit), position: start, total: ids.length })
  if (position === 0) return page(0)
  return readOnFrom(
    position,
    queryState,
    async (place) => {
      if (!('anchor' in place) || !ids.includes(place.anchor)) throw filesChanged()
      return page(ids.indexOf(place.anchor) + place.anchorOffset)
    },
    filesChanged,
  )
}

/** The order in which mail servers list names that they store plainly. */
function bySort(sort: JsonObject[]): (one: JsonObject, other: JsonObject) => number {
  const shown = (node: JsonObject, property: unknown) =>
    property === 'name' ? knownName(node.name).normalize() : (node[String(property)] ?? '')
  return (one, other) => {
    for (const { property, isAscending } of sort) {
      const [a, b] = [shown(one, property), shown(other, property)]
      if (a !== b) return a < b === isAscending ? -1 : 1
    }
    return 0
  }
}
