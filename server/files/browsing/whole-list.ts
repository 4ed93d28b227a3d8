import { type JsonObject, isWholeNumber } from '../../../shared/lib/json.ts'
import { idsIn } from '../../jmap/responses.ts'
import { decodeFileName } from '../../jmap/file-names.ts'
import { readFromCursor } from '../../jmap/paged-read.ts'
import { ExpiringCache } from '../../lib/expiring-cache.ts'
import { perUser } from '../../jmap/per-sign-in.ts'
import { allNodes, MOST_NODES } from '../all-nodes.ts'
import { type FilesJmap, filesChanged } from '../files-jmap.ts'
import { type FoundPage, hasWords, namePattern, type PageQuery, placeFilter } from './file-query.ts'

/** By which numbers a character begins that has another place in the order than a percent sign. */
const ELSEWHERE = [...'34567cdef']

const KEPT = 10 * 60_000
const MOST_KEPT = 50_000

/** Lists of which somebody is still reading. What came in between shows at the next refresh. */
const listsOf = perUser(
  () => new ExpiringCache<string[]>({ lifetimeMs: KEPT, maxSize: MOST_KEPT, sizeOf: ({ length }) => length + 1 }),
)

/**
 * Whether the mail server's order of a folder is none for people, as it goes by the names that it stores: there "Über" can stand
 * before "1", and a name from a Mac at the very end.
 */
export async function isMisordered(files: FilesJmap, query: PageQuery): Promise<boolean> {
  const { parentId, position = 0 } = query
  if (!files.connection.isStalwart) return false
  if (position > 0 && keptList(files, query)) return true
  const written = ELSEWHERE.map((digit) => ({ nameMatch: `*%${digit}*` }))
  const place = placeFilter(parentId)
  const conditions = [place, { operator: 'OR', conditions: written }]
  const answer = await files.call('FileNode/query', { filter: { operator: 'AND', conditions }, limit: 1 })
  const isFound = idsIn(answer, 'The server returned an invalid file list.').length > 0
  if (!isFound) {
    listsOf(files.connection.session).delete(keyOf(files.account.id, query))
    return false
  }
  // A folder that is too long to be read whole still opens.
  const { total } = await files.call('FileNode/query', { filter: place, limit: 1, calculateTotal: true })
  return !isWholeNumber(total, MOST_NODES + 1)
}

/** One page of a folder, or of what is found in it, by the names that people know. */
export async function folderPage(files: FilesJmap, query: PageQuery): Promise<FoundPage> {
  const { parentId, query: words = '' } = query
  const filter = { ...placeFilter(parentId), ...(words.trim() && { nameMatch: namePattern(words) }) }
  return pageOf(files, query, () => knownNodes(files, query, filter))
}

/**
 * The top of what somebody else shares: all whose folder is not shared itself. Mail servers know only the top of the
 * whole account, where a shared inner folder does not lie.
 */
export async function sharedTop(files: FilesJmap, query: PageQuery): Promise<FoundPage> {
  return pageOf(files, query, async () => {
    const all = await knownNodes(files, query)
    const known = new Set(all.map(({ id }) => id))
    return all.filter(({ parentId }) => !known.has(parentId))
  })
}

async function knownNodes(files: FilesJmap, { sort }: PageQuery, filter?: JsonObject): Promise<JsonObject[]> {
  const properties = ['parentId', 'name', ...sort.map(({ property }) => String(property))]
  const nodes = await allNodes(files, { filter, properties: [...new Set(properties)], sort })
  return files.connection.isStalwart ? nodes.sort(bySort(sort)) : nodes
}

function keptList({ connection, account }: FilesJmap, query: PageQuery): string[] | undefined {
  return listsOf(connection.session).get(keyOf(account.id, query))
}

function keyOf(accountId: string, { parentId, query, sort }: PageQuery): string {
  return JSON.stringify([accountId, parentId ?? '', query ?? '', sort])
}

async function pageOf(files: FilesJmap, query: PageQuery, readNodes: () => Promise<JsonObject[]>): Promise<FoundPage> {
  const { query: words, position = 0, queryState = '', limit } = query
  const kept = position > 0 ? keptList(files, query) : undefined
  const ids = kept ?? (await readNodes()).filter(hasWords(words)).map(({ id }) => String(id))
  if (ids.length > limit) listsOf(files.connection.session).set(keyOf(files.account.id, query), ids)
  const page = (start: number) => ({ ids: ids.slice(start, start + limit), position: start, total: ids.length })
  if (position === 0) return page(0)
  return readFromCursor(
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
    property === 'name' ? decodeFileName(node.name).normalize() : (node[String(property)] ?? '')
  return (one, other) => {
    for (const { property, isAscending } of sort) {
      const [a, b] = [shown(one, property), shown(other, property)]
      if (a !== b) return a < b === isAscending ? -1 : 1
    }
    return 0
  }
}
