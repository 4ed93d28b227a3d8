import { FILE_SORTS, type FileListOptions, type FileSort } from '../../../shared/files/files.ts'
import type { JsonObject } from '../../../shared/lib/json.ts'
import { decodeFileName } from '../../jmap/file-names.ts'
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

/** What is in a folder, or at the top. */
export function placeFilter(parentId?: string): JsonObject {
  return parentId ? { parentId } : { isTopLevel: true }
}

/** Finds what can have the words in its name, and more: any character but these few is stored in one form or another. */
export function namePattern(words: string): string {
  return `*${words
    .trim()
    .normalize()
    .replace(/[^\w.~-]+/g, '*')}*`
}

/** Whether the name that people know has the words in it; "?" stands for any character, and "*" for any number of them. */
export function hasWords(words = ''): (node: JsonObject) => boolean {
  // One after the other: as a single expression, many of them could take forever.
  const parts = words.trim().normalize().split('*')
  const expressions = parts.map((part) => new RegExp(RegExp.escape(part).replaceAll('\\?', '.'), 'gisu'))
  return ({ name }) => {
    const known = decodeFileName(name).normalize()
    let end = 0
    return expressions.every((expression) => {
      expression.lastIndex = end
      const isFound = expression.test(known)
      end = expression.lastIndex
      return isFound
    })
  }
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
