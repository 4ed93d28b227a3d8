import { FILE_SORTS, type FileListOptions, type FileSort } from '../../../shared/files/files.ts'
import type { JsonObject } from '../../../shared/lib/json.ts'
import { Failure } from '../../lib/failure.ts'
import { formsOfName } from '../file-node.ts'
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

/** What is in a place and has the words in its name. */
export function nameFilter(query = '', place: JsonObject = {}): JsonObject {
  // A pattern with one of these fails on some servers; "?" stands for any character.
  const words = query.trim().replace(/["\\]/g, '?')
  if (words === '') return place
  const forms = formsOfName(words).map((form) => form.replaceAll('%3F', '?'))
  const [first, ...others] = forms.map((form) => ({ ...place, nameMatch: `*${form}*` }))
  return others.length === 0 ? first! : { operator: 'OR', conditions: [first, ...others] }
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
