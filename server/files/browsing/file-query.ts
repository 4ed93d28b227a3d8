import { FILE_SORTS, type FileListOptions, type FileSort } from '../../../shared/files/files.ts'
import type { JsonObject } from '../../../shared/lib/json.ts'
import { Failure } from '../../lib/failure.ts'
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
  // Mac computers store accents apart from their letters.
  const forms = [words.normalize(), words.normalize('NFD')]
  const patterns = new Set([...forms, ...forms.map((form) => Array.from(form, inAddress).join(''))])
  const [first, ...others] = Array.from(patterns, (pattern) => ({ ...place, nameMatch: `*${pattern}*` }))
  return others.length === 0 ? first! : { operator: 'OR', conditions: [first, ...others] }
}

/** A character as it stands in an address, as `knownName` reads it. Mail servers do not see there that "Ü" is an "ü". */
function inAddress(character: string): string {
  if (character === '?') return character
  const written = encodeURIComponent(character.toWellFormed())
  if (written.length === 1) return written
  const [lower, upper] = [character.toLowerCase(), character.toUpperCase()].map((each) => encodeURIComponent(each))
  return lower!.length === upper!.length
    ? lower!.replace(/./g, (sign, at) => (sign === upper![at] ? sign : '?'))
    : written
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
