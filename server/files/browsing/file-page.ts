/*
 * Answers a request for one page of a folder, of search results or of the top level. The options
 * are checked first, then the page is read either in the mail server's order or from a list sorted
 * here, and finally its nodes become items with the rights and cursor that the page needs. Later
 * pages depend on the cursor that came with an earlier one.
 */
import { FILE_SORTS, type FileListOptions, type FilePage } from '../../../shared/files/files.ts'
import { isNonEmptyLine, isObject, isWholeNumber, type JsonObject } from '../../../shared/lib/json.ts'
import { isBoolean, oneOf, optional, record } from '../../../shared/lib/record.ts'
import { resultReference } from '../../jmap/batched-reads.ts'
import { isId } from '../../jmap/ids.ts'
import { nextPosition, type PageStart, pageCursor, readFromCursor } from '../../jmap/paged-read.ts'
import { isIdList } from '../../jmap/responses.ts'
import { Failure } from '../../lib/failure.ts'
import { type FileNode, fileKind, isLegacyForm } from '../file-node.ts'
import type { FileTree } from '../file-tree.ts'
import { type FilesJmap, filesChanged, invalidFiles, type ReadFiles } from '../files-jmap.ts'
import { folderFilter, type IdPage, type PageQuery, parseSort, sortOptions } from './file-query.ts'
import { needsSorting, readSharedTopLevel, readSortedPage, sortIds } from './sorted-pages.ts'

const MAX_ITEMS = 50
const MAX_POSITION = 10_000_000

const isListOptions = record<FileListOptions>({
  parentId: optional(isIdOrEmpty),
  query: optional((value): value is string => value === '' || isNonEmptyLine(value, 500)),
  sort: optional(oneOf(...FILE_SORTS)),
  descending: optional(isBoolean),
  position: optional((value): value is number => isWholeNumber(value, 0, MAX_POSITION)),
  queryState: optional((value): value is string => value === '' || isNonEmptyLine(value, 4000)),
})

interface PageWithNodes extends IdPage {
  /**
   * Contains the listed nodes and, inside a folder, the folder itself.
   */
  tree: FileTree
  /** The listed folder. Undefined at the top level. */
  folder?: FileNode
}

/** Reads one page of a folder, of search results in it, or of the top level. */
export async function readFilePage(
  files: FilesJmap,
  options: { [Name in keyof FileListOptions]: unknown },
): Promise<FilePage> {
  // Position 0 is falsy and needs no state, but a later page without a cursor is refused.
  if (!isListOptions(options) || (options.position && !options.queryState))
    throw new Failure(400, 'INVALID_FILE_QUERY', 'Choose a valid folder and file search.')
  // With a batch size of 20 a page has 20 items, and with 500 it has 50.
  const limit = Math.min(files.connection.session.batchSize, MAX_ITEMS)
  const query = { ...options, sort: parseSort(files, options), limit }
  const { ids, position, total, tree, folder } = await readPage(files, query)

  // Items that were just moved elsewhere are skipped.
  const items = ids.flatMap((id) => {
    const node = tree.find(id)
    return node && tree.parentIdOf(node) === (folder?.id ?? null) ? tree.item(node) : []
  })
  const folderItem = folder ? tree.item(folder) : null
  // The top level has no folder whose rights could be checked, so the account's capability
  // decides. If it is absent, nothing may be added.
  const mayAdd = folderItem ? folderItem.rights.mayAddChildren : files.capability.mayCreateTopLevelFileNode === true
  const mayCreate = files.writable && mayAdd
  // The cursor and next position count the ids, not the items, so skipped items don't shift later
  // pages. Without a total, 30 ids at a limit of 50 end the list.
  return {
    writable: files.writable,
    mayCreate,
    canUpload: mayCreate && files.canUpload,
    uploadLimit: files.uploadLimit,
    items,
    folder: folderItem,
    ...(folder && isClosed(files, folder) && { isClosed: true }),
    breadcrumbs: folder ? tree.breadcrumbs(folder) : [],
    queryState: pageCursor(ids, position),
    total,
    nextPosition: total === null && ids.length < limit ? null : nextPosition(position, ids.length, total),
    sortOptions: sortOptions(files),
  }
}

/**
 * On legacy servers, users can see all subfolders of a shared folder, but only open those that are shared themselves.
 */
function isClosed({ account }: FilesJmap, folder: FileNode): boolean {
  // If the server sends no rights at all, the folder counts as open.
  return !account.personal && isLegacyForm(folder) && isObject(folder.myRights) && folder.myRights.mayRead !== true
}

async function readPage(files: FilesJmap, query: PageQuery): Promise<PageWithNodes> {
  const { parentId, position = 0, queryState, query: text } = query
  // This comes before the search check because the shared top level handles search text itself.
  if (!parentId && !files.account.personal) {
    const page = await readSharedTopLevel(files, query)
    return { ...page, tree: (await files.get(page.ids)).tree }
  }
  if (text?.trim()) return readSortedFolder(files, query)
  if (position > 0) {
    // Asked before reading, so that a later page continues in the order of the first one.
    if (await needsSorting(files, query)) return readSortedFolder(files, query)
    return readFromCursor(position, queryState ?? '', (start) => readPageAt(files, query, start), filesChanged)
  }
  const [page, isSortedHere] = await Promise.all([readPageAt(files, query, { position }), needsSorting(files, query)])
  if (!isSortedHere) return page
  // The first 50 of 120 items in the server's order needn't be the first 50 once sorted, so the
  // whole list is read. If all 20 of 20 are here, sorting them is enough. An unknown total also
  // leads to the full read.
  if (page.total !== page.ids.length) return readSortedFolder(files, query)
  return { ...page, ids: sortIds(page.ids, page.tree, query.sort) }
}

async function readPageAt(files: FilesJmap, query: PageQuery, start: PageStart): Promise<PageWithNodes> {
  const { parentId, sort, limit, position = 0 } = query
  const response = files.call('FileNode/query', {
    filter: folderFilter(parentId),
    sort,
    limit,
    calculateTotal: true,
    ...start,
  })
  const page = response.then((args) => parsePage(args, position, limit))
  // The response isn't awaited first: the reference lets the second call use the ids that the
  // query will find.
  return withFolder(files, parentId, page, files.get(resultReference(response, '/ids')))
}

async function readSortedFolder(files: FilesJmap, query: PageQuery): Promise<PageWithNodes> {
  const page = await readSortedPage(files, query)
  // The ids may come from a cached list, but the nodes are read anew, so items that have since
  // gone are left out.
  return withFolder(files, query.parentId, page, files.get(page.ids))
}

/** Adds the listed folder to a page. */
async function withFolder(
  files: FilesJmap,
  parentId: string | undefined,
  ...parts: [IdPage | Promise<IdPage>, Promise<ReadFiles>]
): Promise<PageWithNodes> {
  // The listing doesn't include the folder itself, so it is read alongside. At the top level there
  // is none to check.
  const [page, { tree }, folderResult] = await Promise.all([...parts, parentId ? files.get([parentId]) : undefined])
  if (!folderResult) return { ...page, tree }
  const folder = folderResult.tree.find(parentId)
  if (!folder) throw new Failure(404, 'FILE_NOT_FOUND', 'This folder was removed or is no longer shared with you.')
  if (fileKind(folder) !== 'folder') throw new Failure(400, 'NOT_A_FOLDER', 'This item is not a folder.')
  return { ...page, tree: tree.merge(folderResult.tree), folder }
}

function parsePage({ ids, position, total }: JsonObject, requestedPosition: number, limit: number): IdPage {
  if (!isIdList(ids) || ids.length > limit || new Set(ids).size < ids.length)
    throw invalidFiles('The server returned an invalid file list.')
  // The server's own position wins, except on an empty page, which keeps the requested one.
  const start = isWholeNumber(position) && ids.length > 0 ? position : requestedPosition
  // A total that is too small for the page counts as unknown: 20 ids from position 50 need at
  // least 70.
  return { ids, position: start, total: isWholeNumber(total, start + ids.length) ? total : null }
}

function isIdOrEmpty(value: unknown): value is string {
  // An empty id means the top level, just like a missing one.
  return value === '' || isId(value)
}
