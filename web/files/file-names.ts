import type { FileItem, FileSort } from '../../shared/files/files.ts'
import { byteLength, hasControlCharacters } from '../../shared/lib/plain-text.ts'

const MAX_DEPTH = 32
const MAX_NAME_LENGTH = 255

/** Names with the same key are too similar for one folder, for example if only the case differs. */
export function nameKey(name: string): string {
  return name.normalize().toLowerCase()
}

/** The extension includes the dot. A name like ".profile" has none. */
export function splitExtension(name: string): [stem: string, ending: string] {
  const dot = name.lastIndexOf('.')
  return dot > 0 ? [name.slice(0, dot), name.slice(dot)] : [name, '']
}

/** Whether all mail servers and operating systems allow the name. */
export function isPortableName(name: string): boolean {
  return isValidName(name) && byteLength(name) <= MAX_NAME_LENGTH
}

interface CopyOptions {
  /** Always changes the name, even if it isn't in use, to distinguish the copy from the original. */
  force?: boolean
  /** For folders, whose names have no extension. */
  ignoreExtension?: boolean
}

/** Returns an unused name for a copy, and adds its key to the used ones. */
export function nextCopyName(
  name: string,
  usedKeys: Set<string>,
  { force = false, ignoreExtension = false }: CopyOptions = {},
) {
  const [stem, ending] = ignoreExtension ? [name, ''] : splitExtension(name)
  let copyName = name
  for (let copy = 1; (force && copy === 1) || usedKeys.has(nameKey(copyName)); copy++)
    copyName = `${stem} (copy${copy > 1 ? ` ${copy}` : ''})${ending}`
  usedKeys.add(nameKey(copyName))
  return copyName
}

/**
 * Splits the path of an item in a folder that the user has chosen. Names that the mail server forbids are rejected when
 * their item is uploaded.
 */
export function splitFolderPath(path: string): string[] {
  const parts = path.split('/')
  if (parts.length > MAX_DEPTH || !parts.every((part) => !isReserved(part) && part.length <= MAX_NAME_LENGTH))
    throw new Error('This folder contains an unsupported name or is more than 32 levels deep.')
  return parts
}

function isValidName(name: string): boolean {
  return !isReserved(name) && !/[\\/]/.test(name) && !hasControlCharacters(name)
}

function isReserved(name: string): boolean {
  return ['', '.', '..'].includes(name)
}

const collator = new Intl.Collator(undefined, { numeric: true, sensitivity: 'base' })

/** Sorts numbers by their value, so "2" comes before "10". */
export const compareNames = collator.compare

/**
 * Sorts items that don't come from a server's list. Items without a size or date come first, or last in descending
 * order.
 */
export function compareFiles(one: FileItem, other: FileItem, sort: FileSort, descending: boolean): number {
  const byName = compareNames(one.name, other.name) || compareNames(one.id, other.id)
  const direction = descending ? -1 : 1
  if (sort === 'name') return direction * byName
  const [value, otherValue] = [one, other].map((item) =>
    sort === 'size' ? (item.size ?? Number.NaN) : Date.parse(item[sort]),
  )
  const [hasValue, hasOtherValue] = [!Number.isNaN(value), !Number.isNaN(otherValue)]
  const byValue = hasValue && hasOtherValue ? value! - otherValue! : Number(hasValue) - Number(hasOtherValue)
  return direction * byValue || byName
}
