import { isWholeNumber, type JsonObject } from '../../../shared/lib/json.ts'
import { decodeFileName } from '../../jmap/file-names.ts'
import { readFromCursor } from '../../jmap/paged-read.ts'
import { perUser } from '../../jmap/per-sign-in.ts'
import { idsIn } from '../../jmap/responses.ts'
import { ExpiringCache } from '../../lib/expiring-cache.ts'
import { type FilesJmap, filesChanged } from '../files-jmap.ts'
import { MAX_NODES, readAllNodes } from '../read-all-nodes.ts'
import { folderFilter, type IdPage, nameMatcher, namePattern, type PageQuery } from './file-query.ts'

/**
 * "Ü" is encoded as "%C3%9C". These are the first digits of codes whose characters are sorted in another place than
 * "%".
 */
const MISSORTED_CODES = [...'34567cdef']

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
 * Whether a folder has to be sorted here. Stalwart sorts by stored names, which may be encoded: then "Über" can come
 * before "1", and a name from a Mac at the very end.
 */
export async function needsSorting(files: FilesJmap, query: PageQuery): Promise<boolean> {
  const { parentId, position = 0 } = query
  if (!files.connection.isStalwart) return false
  if (position > 0 && findCachedList(files, query)) return true
  const encodedNames = MISSORTED_CODES.map((digit) => ({ nameMatch: `*%${digit}*` }))
  const folder = folderFilter(parentId)
  const conditions = [folder, { operator: 'OR', conditions: encodedNames }]
  const response = await files.call('FileNode/query', { filter: { operator: 'AND', conditions }, limit: 1 })
  const hasEncodedNames = idsIn(response, 'The server returned an invalid file list.').length > 0
  if (!hasEncodedNames) {
    cachedLists(files.connection.session).delete(cacheKey(files.account.id, query))
    return false
  }
  // If the folder is too large to be read as a whole, it is shown in the order of the mail server.
  const { total } = await files.call('FileNode/query', { filter: folder, limit: 1, calculateTotal: true })
  return !isWholeNumber(total, MAX_NODES + 1)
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

/** Compares nodes like mail servers do, but by decoded names. */
function compareBy(sort: JsonObject[]): (one: JsonObject, other: JsonObject) => number {
  const sortValue = (node: JsonObject, property: unknown) =>
    property === 'name' ? decodeFileName(node.name).normalize() : (node[String(property)] ?? '')
  return (one, other) => {
    for (const { property, isAscending } of sort) {
      const [a, b] = [sortValue(one, property), sortValue(other, property)]
      if (a !== b) return a < b === isAscending ? -1 : 1
    }
    return 0
  }
}
