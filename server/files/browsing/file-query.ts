import { FILE_SORTS, type FileListOptions, type FileSort } from '../../../shared/files/files.ts'
import type { JsonObject } from '../../../shared/lib/json.ts'
import { toSearchForm, toSearchText } from '../../../shared/lib/search-form.ts'
import { decodeFileName } from '../../jmap/file-names.ts'
import { Failure } from '../../lib/failure.ts'
import type { FilesJmap } from '../files-jmap.ts'

/** The ids on a page, and where in the list it starts. */
export interface IdPage {
  ids: string[]
  position: number
  total: number | null
}

export interface PageQuery extends Omit<FileListOptions, 'sort' | 'descending'> {
  sort: JsonObject[]
  limit: number
}

/** Matches the contents of a folder or of the top level. */
export function folderFilter(parentId?: string): JsonObject {
  return parentId ? { parentId } : { isTopLevel: true }
}

/**
 * Creates a pattern for stored names, which may be encoded. It only contains characters that have no accents and are
 * never encoded. As this may match too many names, use `nameMatcher` afterwards.
 */
export function namePattern(text: string): string {
  return `*${toSearchText(text).replace(/[^bfmpqvx\d_.~-]+/g, '*')}*`
}

/**
 * Returns a function that checks whether the decoded name of a node contains a text, regardless of case and accents.
 * "?" stands for any character, and "*" for any number of characters.
 */
export function nameMatcher(text = ''): (node: JsonObject) => boolean {
  // The parts are matched separately, since a single expression with many of them could take forever.
  const parts = toSearchText(text).split('*')
  const expressions = parts.map((part) => new RegExp(RegExp.escape(part).replaceAll('\\?', '.'), 'gsu'))
  return ({ name }) => {
    const searchedName = toSearchForm(decodeFileName(name))
    let end = 0
    return expressions.every((expression) => {
      expression.lastIndex = end
      const isMatch = expression.test(searchedName)
      end = expression.lastIndex
      return isMatch
    })
  }
}

/** The sort orders that the mail server supports. */
export function sortOptions({ capability }: FilesJmap): FileSort[] {
  const supported = capability.fileNodeQuerySortOptions
  return FILE_SORTS.filter((sort) => Array.isArray(supported) && supported.includes(sort))
}

export function parseSort(files: FilesJmap, { sort = 'name', descending = false }: FileListOptions): JsonObject[] {
  const options = sortOptions(files)
  if (!options.includes(sort))
    throw new Failure(400, 'FILE_SORT_UNAVAILABLE', 'This server does not support that file order.')
  const first = { property: sort, isAscending: !descending }
  return sort !== 'name' && options.includes('name') ? [first, { property: 'name', isAscending: true }] : [first]
}
