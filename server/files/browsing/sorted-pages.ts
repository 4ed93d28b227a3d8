import { isWholeNumber, type JsonObject } from '../../../shared/lib/json.ts'
import { decodeFileName } from '../../jmap/file-names.ts'
import { readFromCursor } from '../../jmap/paged-read.ts'
import { perUser } from '../../jmap/per-sign-in.ts'
import { idsIn } from '../../jmap/responses.ts'
import { ExpiringCache } from '../../lib/expiring-cache.ts'
import type { FileTree } from '../file-tree.ts'
import { type FilesJmap, filesChanged } from '../files-jmap.ts'
import { MAX_NODES, readAllNodes } from '../read-all-nodes.ts'
import { folderFilter, type IdPage, nameMatcher, namePattern, type PageQuery } from './file-query.ts'

/** Larger folders stay in the order of the mail server, unless they have encoded names. */
const MAX_SORTED = 1000

/**
 * "Ü" is encoded as "%C3%9C". These are the first digits of codes whose characters are sorted in another place than
 * "%".
 */
const MISSORTED_CODES = [...'34567cdef']

const names = new Intl.Collator('en', { numeric: true, sensitivity: 'base' })

const LIST_LIFETIME_MS = 10 * 60_000
const MAX_CACHED_IDS = 50_000

/** Lists of which somebody has read the first page. Later changes are visible after the next refresh. */
const cachedLists = perUser(
  () =>
    new ExpiringCache<string[]>({
      lifetimeMs: LIST_LIFETIME_MS,
      maxSize: MAX_CACHED_IDS,
      sizeOf: ({ length }) => length + 1,
    }),
)

/**
 * Whether a folder has to be sorted here. Stalwart compares character codes, so "Zoo" comes before "apple". It also
 * sorts by stored names, which may be encoded: then "Über" can come before "1", and a name from a Mac at the very end.
 */
export async function needsSorting(files: FilesJmap, query: PageQuery): Promise<boolean> {
  const { parentId, position = 0 } = query
  if (!files.connection.isStalwart) return false
  if (position > 0 && findCachedList(files, query)) return true
  const encodedNames = MISSORTED_CODES.map((digit) => ({ nameMatch: `*%${digit}*` }))
  const folder = folderFilter(parentId)
  const conditions = [folder, { operator: 'OR', conditions: encodedNames }]
  const [{ total }, encoded] = await Promise.all([
    files.call('FileNode/query', { filter: folder, limit: 1, calculateTotal: true }),
    files.call('FileNode/query', { filter: { operator: 'AND', conditions }, limit: 1 }),
  ])
  const hasEncodedNames = idsIn(encoded, 'The server returned an invalid file list.').length > 0
  const isSmallEnough = !isWholeNumber(total, (hasEncodedNames ? MAX_NODES : MAX_SORTED) + 1)
  if (!isSmallEnough) cachedLists(files.connection.session).delete(cacheKey(files.account.id, query))
  return isSmallEnough
}

/** Sorts the ids of nodes that have already been read. */
export function sortIds(ids: string[], tree: FileTree, sort: JsonObject[]): string[] {
  const compare = compareBy(sort)
  return ids.toSorted((one, other) => compare(tree.find(one) ?? {}, tree.find(other) ?? {}))
}

/** Reads one page of a folder or of search results in it, sorted by decoded names. */
export async function readSortedPage(files: FilesJmap, query: PageQuery): Promise<IdPage> {
  const { parentId, query: text = '' } = query
  const filter = { ...folderFilter(parentId), ...(text.trim() && { nameMatch: namePattern(text) }) }
  return readPage(files, query, () => readSortedNodes(files, query, filter))
}

/**
 * Reads the top level of what somebody else shares: all items whose folder isn't shared. The mail server itself only
 * knows the top level of the whole account, which doesn't contain shared subfolders.
 */
export async function readSharedTopLevel(files: FilesJmap, query: PageQuery): Promise<IdPage> {
  return readPage(files, query, async () => {
    const nodes = await readSortedNodes(files, query)
    const ids = new Set(nodes.map(({ id }) => id))
    return nodes.filter(({ parentId }) => !ids.has(parentId))
  })
}

async function readSortedNodes(files: FilesJmap, { sort }: PageQuery, filter?: JsonObject): Promise<JsonObject[]> {
  const properties = ['parentId', 'name', ...sort.map(({ property }) => String(property))]
  const nodes = await readAllNodes(files, { filter, properties: [...new Set(properties)], sort })
  return files.connection.isStalwart ? nodes.sort(compareBy(sort)) : nodes
}

function findCachedList({ connection, account }: FilesJmap, query: PageQuery): string[] | undefined {
  return cachedLists(connection.session).get(cacheKey(account.id, query))
}

function cacheKey(accountId: string, { parentId, query, sort }: PageQuery): string {
  return JSON.stringify([accountId, parentId ?? '', query ?? '', sort])
}

async function readPage(files: FilesJmap, query: PageQuery, readNodes: () => Promise<JsonObject[]>): Promise<IdPage> {
  const { query: text, position = 0, queryState = '', limit } = query
  const cachedIds = position > 0 ? findCachedList(files, query) : undefined
  const ids = cachedIds ?? (await readNodes()).filter(nameMatcher(text)).map(({ id }) => String(id))
  if (ids.length > limit) cachedLists(files.connection.session).set(cacheKey(files.account.id, query), ids)
  const page = (start: number) => ({ ids: ids.slice(start, start + limit), position: start, total: ids.length })
  if (position === 0) return page(0)
  return readFromCursor(
    position,
    queryState,
    async (start) => {
      if (!('anchor' in start) || !ids.includes(start.anchor)) throw filesChanged()
      return page(ids.indexOf(start.anchor) + start.anchorOffset)
    },
    filesChanged,
  )
}

/** Compares nodes like mail servers do, but names as people do. */
function compareBy(sort: JsonObject[]): (one: JsonObject, other: JsonObject) => number {
  return (one, other) => {
    for (const { property, isAscending } of sort) {
      const order = compareProperty(String(property), one, other)
      if (order !== 0) return isAscending ? order : -order
    }
    return 0
  }
}

function compareProperty(property: string, one: JsonObject, other: JsonObject): number {
  if (property === 'name') return names.compare(decodeFileName(one.name), decodeFileName(other.name))
  const [a, b] = [one[property] ?? '', other[property] ?? '']
  return a === b ? 0 : a < b ? -1 : 1
}
