import type { FileItem, FileSort } from '../../shared/files/files.ts'
import { byteLength, hasControlCharacters } from '../../shared/lib/plain-text.ts'

const DEEPEST = 32
const LONGEST = 255

/** Names with the same key would be hard to tell apart in one folder. */
export function nameKey(name: string): string {
  return name.normalize().toLowerCase()
}

/** The ending begins with its dot. A name that begins with a dot has none. */
export function splitEnding(name: string): [stem: string, ending: string] {
  const dot = name.lastIndexOf('.')
  return dot > 0 ? [name.slice(0, dot), name.slice(dot)] : [name, '']
}

/** Whether every mail server and computer takes the name. */
export function isUsualName(name: string): boolean {
  return isOneName(name) && byteLength(name) <= LONGEST
}

interface CopyOptions {
  /** A copy is wanted beside the original: its name differs even where it is free. */
  force?: boolean
  /** A folder's name has no ending that would stay at the end. */
  whole?: boolean
}

/** A free name for a copy. It joins the keys of those that are taken. */
export function nextCopyName(name: string, taken: Set<string>, { force = false, whole = false }: CopyOptions = {}) {
  const [stem, ending] = whole ? [name, ''] : splitEnding(name)
  let chosen = name
  for (let copy = 1; (force && copy === 1) || taken.has(nameKey(chosen)); copy++)
    chosen = `${stem} (copy${copy > 1 ? ` ${copy}` : ''})${ending}`
  taken.add(nameKey(chosen))
  return chosen
}

/** The names on the way from a chosen folder down to what lies in it. */
export function splitFolderPath(path: string): string[] {
  const parts = path.split('/')
  if (parts.length > DEEPEST || !parts.every((part) => isOneName(part) && part.length <= LONGEST))
    throw new Error('This folder contains an unsupported name or is more than 32 levels deep.')
  return parts
}

function isOneName(name: string): boolean {
  return !['', '.', '..'].includes(name) && !/[\\/]/.test(name) && !hasControlCharacters(name)
}

const names = new Intl.Collator(undefined, { numeric: true, sensitivity: 'base' })

/** As people order names: 2 before 10. */
export const compareNames = names.compare

/** The order of items that no server has sorted. What has no size or date comes first, and last when descending. */
export function compareFiles(one: FileItem, other: FileItem, sort: FileSort, descending: boolean): number {
  const byName = compareNames(one.name, other.name) || compareNames(one.id, other.id)
  const direction = descending ? -1 : 1
  if (sort === 'name') return direction * byName
  const [a, b] = [one, other].map((item) => (sort === 'size' ? (item.size ?? Number.NaN) : Date.parse(item[sort])))
  const [hasA, hasB] = [!Number.isNaN(a), !Number.isNaN(b)]
  const byValue = hasA && hasB ? a! - b! : Number(hasA) - Number(hasB)
  return direction * byValue || byName
}
