import { FILE_SORTS, type FileListOptions, type FilePage } from '../../../shared/files/files.ts'
import { type JsonObject, isNonEmptyLine, isObject, isWholeNumber } from '../../../shared/lib/json.ts'
import { isBoolean, oneOf, optional, record } from '../../../shared/lib/record.ts'
import { isIdList } from '../../jmap/responses.ts'
import { isId } from '../../jmap/ids.ts'
import { resultReference } from '../../jmap/batched-reads.ts'
import { pageCursor, nextPosition, type PageStart, readFromCursor } from '../../jmap/paged-read.ts'
import { Failure } from '../../lib/failure.ts'
import { type FileNode, fileKind, isOlderForm } from '../file-node.ts'
import type { FileTree } from '../file-tree.ts'
import { type FilesJmap, filesChanged, invalidFiles, type ReadFiles } from '../files-jmap.ts'
import { type FoundPage, type PageQuery, placeFilter, sortOf, sortOptions } from './file-query.ts'
import { folderPage, isMisordered, sharedTop } from './whole-list.ts'

const MOST_ITEMS = 50
const FARTHEST = 10_000_000

const isListOptions = record<FileListOptions>({
  parentId: optional(isIdOrEmpty),
  query: optional((value): value is string => value === '' || isNonEmptyLine(value, 500)),
  sort: optional(oneOf(...FILE_SORTS)),
  descending: optional(isBoolean),
  position: optional((value): value is number => isWholeNumber(value, 0, FARTHEST)),
  queryState: optional((value): value is string => value === '' || isNonEmptyLine(value, 4000)),
})

interface ReadPage extends FoundPage {
  tree: FileTree
  /** The listed folder; nothing at the top. */
  folder?: FileNode
}

/** One page of a folder, of what is found in it, or of the top. */
export async function filePage(
  files: FilesJmap,
  options: { [Name in keyof FileListOptions]: unknown },
): Promise<FilePage> {
  if (!isListOptions(options) || (options.position && !options.queryState))
    throw new Failure(400, 'INVALID_FILE_QUERY', 'Choose a valid folder and file search.')
  const limit = Math.min(files.connection.session.batchSize, MOST_ITEMS)
  const query = { ...options, sort: sortOf(files, options), limit }
  const { ids, position, total, tree, folder } = await readPage(files, query)

  // What has left in between is not shown.
  const items = ids.flatMap((id) => {
    const node = tree.find(id)
    return node && tree.placeOf(node) === (folder?.id ?? null) ? tree.item(node) : []
  })
  const shown = folder ? tree.item(folder) : null
  const mayAdd = shown ? shown.rights.mayAddChildren : files.capability.mayCreateTopLevelFileNode === true
  const mayCreate = files.writable && mayAdd
  return {
    writable: files.writable,
    mayCreate,
    canUpload: mayCreate && files.canUpload,
    uploadLimit: files.uploadLimit,
    items,
    folder: shown,
    ...(folder && isClosed(files, folder) && { isClosed: true }),
    breadcrumbs: folder ? tree.breadcrumbs(folder) : [],
    queryState: pageCursor(ids, position),
    total,
    nextPosition: total === null && ids.length < limit ? null : nextPosition(position, ids.length, total),
    sortOptions: sortOptions(files),
  }
}

/** Older servers name each folder of a shared one, and open only those that are shared themselves. */
function isClosed({ account }: FilesJmap, folder: FileNode): boolean {
  return !account.personal && isOlderForm(folder) && isObject(folder.myRights) && folder.myRights.mayRead !== true
}

async function readPage(files: FilesJmap, query: PageQuery): Promise<ReadPage> {
  const { parentId, position = 0, queryState, query: words } = query
  if (!parentId && !files.account.personal) {
    const found = await sharedTop(files, query)
    return { ...found, tree: (await files.get(found.ids)).tree }
  }
  if (words?.trim()) return readWhole(files, query)
  if (position > 0) {
    if (await isMisordered(files, query)) return readWhole(files, query)
    return readFromCursor(position, queryState ?? '', (place) => readPlace(files, query, place), filesChanged)
  }
  const [page, isWhole] = await Promise.all([readPlace(files, query, { position }), isMisordered(files, query)])
  return isWhole ? readWhole(files, query) : page
}

async function readPlace(files: FilesJmap, query: PageQuery, place: PageStart): Promise<ReadPage> {
  const { parentId, sort, limit, position = 0 } = query
  const found = files.call('FileNode/query', {
    filter: placeFilter(parentId),
    sort,
    limit,
    calculateTotal: true,
    ...place,
  })
  const page = found.then((answer) => foundPage(answer, position, limit))
  return inFolder(files, parentId, page, files.get(resultReference(found, '/ids')))
}

async function readWhole(files: FilesJmap, query: PageQuery): Promise<ReadPage> {
  const page = await folderPage(files, query)
  return inFolder(files, query.parentId, page, files.get(page.ids))
}

/** A page with the folder that it is of. */
async function inFolder(
  files: FilesJmap,
  parentId: string | undefined,
  ...reading: [FoundPage | Promise<FoundPage>, Promise<ReadFiles>]
): Promise<ReadPage> {
  const [page, { tree }, above] = await Promise.all([...reading, parentId ? files.get([parentId]) : undefined])
  if (!above) return { ...page, tree }
  const folder = above.tree.find(parentId)
  if (!folder) throw new Failure(404, 'FILE_NOT_FOUND', 'This folder was removed or is no longer shared with you.')
  if (fileKind(folder) !== 'folder') throw new Failure(400, 'NOT_A_FOLDER', 'This item is not a folder.')
  return { ...page, tree: tree.with(above.tree), folder }
}

function foundPage({ ids, position, total }: JsonObject, asked: number, limit: number): FoundPage {
  if (!isIdList(ids) || ids.length > limit || new Set(ids).size < ids.length)
    throw invalidFiles('The server returned an invalid file list.')
  const start = isWholeNumber(position) && ids.length > 0 ? position : asked
  return { ids, position: start, total: isWholeNumber(total, start + ids.length) ? total : null }
}

function isIdOrEmpty(value: unknown): value is string {
  return value === '' || isId(value)
}
