import { FILE_SORTS, type FileListOptions, type FileSort } from '../../../shared/files.ts'
import type { JsonObject } from '../../../shared/json.ts'
import { Failure } from '../../jmap/failure.ts'
import type { FilesJmap } from '../files-jmap.ts'

/** The ids of a page in their order, and where in the list they stand. */
export interface FoundPage {
  ids: string[]
  position: number
  total: number | null
}

export interface PageQuery extends Omit<FileListOptions, 'sort' | 'descending'> {
  sort: JsonObject[]
  limit: number
}

export function nameFilter(query = ''): JsonObject {
  const words = query.trim().normalize()
  // A pattern with one of these fails on some servers; "?" stands for any character.
  return words === '' ? {} : { nameMatch: `*${words.replace(/["\\]/g, '?')}*` }
}

/** The orders that the mail server can list in. */
export function sortOptions({ capability }: FilesJmap): FileSort[] {
  const offered = capability.fileNodeQuerySortOptions
  return FILE_SORTS.filter((sort) => Array.isArray(offered) && offered.includes(sort))
}

export function sortOf(files: FilesJmap, { sort = 'name', descending = false }: FileListOptions): JsonObject[] {
  const options = sortOptions(files)
  if (!options.includes(sort))
    throw new Failure(400, 'FILE_SORT_UNAVAILABLE', 'This server does not support that file order.')
  const first = { property: sort, isAscending: !descending }
  return sort !== 'name' && options.includes('name') ? [first, { property: 'name', isAscending: true }] : [first]
}
