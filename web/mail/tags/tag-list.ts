import { isNonEmptyLine, isObject } from '../../../shared/lib/json.ts'
import { toSearchForm } from '../../../shared/lib/search-form.ts'
import { isProgramKeyword, validTagKeyword } from '../../../shared/mail/mail-tags.ts'
import type { TagDefinition } from '../../../shared/mail/organizing.ts'
import { randomUuid } from '../../lib/random-id.ts'
import { decodeName, encodeName } from './encode-name.ts'
import { suggestTagColor } from './tag-colors.ts'

export const MAX_TAGS = 500
const MAX_NAME_LENGTH = 80
/** Short, because IMAP servers reject long keywords. */
const MAX_SLUG_LENGTH = 24
const COLOR = /^#[\da-f]{6}$/i
/** The keywords that `createTagDefinition` generates. */
const TAVRO_KEYWORD = /^tavro-(.+)-[\da-f]{8}(?:-[\da-f]{4}){3}-[\da-f]{12}$/

/** Thunderbird's default tags, which it stores as "$label1" to "$label5". */
const THUNDERBIRD_LABELS = ['Important', 'Work', 'Personal', 'To Do', 'Later']

export interface TagRow {
  tag: TagDefinition
  /** 0 for a top-level tag. */
  depth: number
}

/** Whether a value read from storage or the server is a valid tag. */
export function isTagDefinition(value: unknown): value is TagDefinition {
  if (!isObject(value) || !validTagKeyword(value.keyword)) return false
  return isNonEmptyLine(value.name, MAX_NAME_LENGTH) && value.name.trim() !== '' && isColor(value.color)
}

function isColor(value: unknown): value is string {
  return typeof value === 'string' && COLOR.test(value)
}

/** Moves tags to the top level if one of their ancestors is missing or they are their own ancestor. */
export function pruneTagParents(tags: readonly TagDefinition[]): TagDefinition[] {
  const byKeyword = new Map(tags.map((tag) => [tag.keyword, tag]))
  return tags.map((tag) => {
    const visited = new Set([tag.keyword])
    for (let { parent } = tag; parent; parent = byKeyword.get(parent)?.parent) {
      if (!byKeyword.has(parent) || visited.has(parent)) return withoutParent(tag)
      visited.add(parent)
    }
    return tag
  })
}

/** The tag's keyword and those of all tags nested in it. */
export function tagDescendants(tags: readonly TagDefinition[], keyword: string): Set<string> {
  const descendants = new Set([keyword])
  for (const ancestor of descendants) {
    for (const { keyword: child, parent } of tags) if (parent === ancestor) descendants.add(child)
  }
  return descendants
}

/** The tags in the order in which a tree shows them. Tags with the same parent keep their order in the list. */
export function flattenTagTree(tags: readonly TagDefinition[]): TagRow[] {
  const children = Map.groupBy(pruneTagParents(tags), ({ parent }) => parent || '')
  const rowsBelow = (parent: string, depth: number): TagRow[] =>
    (children.get(parent) ?? []).flatMap((tag) => [{ tag, depth }, ...rowsBelow(tag.keyword, depth + 1)])
  return rowsBelow('', 0)
}

export function setTagParent(tags: readonly TagDefinition[], keyword: string, parent = ''): TagDefinition[] {
  const keywords = new Set(tags.map((tag) => tag.keyword))
  if (!keywords.has(keyword) || (parent && (!keywords.has(parent) || tagDescendants(tags, keyword).has(parent))))
    throw new Error('A tag cannot be nested inside itself or one of its children.')
  return tags.map((tag) => {
    if (tag.keyword !== keyword) return tag
    return parent ? { ...tag, parent } : withoutParent(tag)
  })
}

/** Moves a tag directly before the target, under the same parent. */
export function moveTagBefore(tags: readonly TagDefinition[], keyword: string, targetKeyword: string): TagDefinition[] {
  const target = tags.find((tag) => tag.keyword === targetKeyword)
  if (!target || keyword === targetKeyword) return [...tags]
  const nested = setTagParent(tags, keyword, target.parent)
  const moved = nested.filter((tag) => tag.keyword === keyword)
  const others = nested.filter((tag) => tag.keyword !== keyword)
  return others.toSpliced(others.indexOf(target), 0, ...moved)
}

/** Adds a tag for each keyword that has none yet, named after the keyword. */
export function mergeTagKeywords(tags: readonly TagDefinition[], keywords: Iterable<string>): TagDefinition[] {
  // Older versions also saved keywords that other programs use internally, such as "nonjunk".
  const definedTags = pruneTagParents(
    tags.filter((tag) => !(isProgramKeyword(tag.keyword) && isNamedAfterKeyword(tag))),
  )
  const merged = new Map(
    definedTags.map((tag) => [
      tag.keyword,
      isNamedAfterKeyword(tag) ? { ...tag, name: nameFromKeyword(tag.keyword) } : tag,
    ]),
  )
  for (const keyword of keywords) {
    if (merged.has(keyword) || !validTagKeyword(keyword)) continue
    const name = nameFromKeyword(keyword)
    merged.set(keyword, { keyword, name, color: suggestTagColor(name).color })
  }
  return [...merged.values()]
}

/** Older versions saved the whole keyword as the name. */
function isNamedAfterKeyword({ keyword, name }: TagDefinition): boolean {
  return name === keyword.slice(0, MAX_NAME_LENGTH)
}

/**
 * The name that another device or program gave the tag, as far as the keyword contains it. It is cut to the maximum
 * length, because the list could not be saved with a longer one.
 */
function nameFromKeyword(keyword: string): string {
  const [, slug] = TAVRO_KEYWORD.exec(keyword) ?? []
  if (!slug) return nameFromOtherProgram(keyword) ?? keyword.slice(0, MAX_NAME_LENGTH)
  const decoded = decodeName(slug)
  const name = isNonEmptyLine(decoded, MAX_NAME_LENGTH) ? decoded : slug.replaceAll('-', ' ')
  return name.charAt(0).toUpperCase() + name.slice(1)
}

/** Thunderbird encodes characters that keywords can't contain: "kids=20home". */
function nameFromOtherProgram(keyword: string): string | undefined {
  const [, number] = /^\$label([1-5])$/.exec(keyword) ?? []
  if (number) return THUNDERBIRD_LABELS[Number(number) - 1]
  try {
    const name = decodeURIComponent(keyword.replace(/=([\da-f]{2})/g, '%$1')).trim()
    return isNonEmptyLine(name, MAX_NAME_LENGTH) ? name : undefined
  } catch {
    return undefined
  }
}

function validateTagAppearance(name: string, color: string): Pick<TagDefinition, 'name' | 'color'> {
  const trimmed = name.trim().normalize('NFC')
  if (!isNonEmptyLine(trimmed, MAX_NAME_LENGTH)) throw new Error('Use a tag name of 1 to 80 characters.')
  if (!isColor(color)) throw new Error('Choose a tag color.')
  return { name: trimmed, color: color.toLowerCase() }
}

export function withTagAppearance(
  tags: readonly TagDefinition[],
  keyword: string,
  name: string,
  color: string,
): TagDefinition[] {
  const appearance = validateTagAppearance(name, color)
  return tags.map((tag) => (tag.keyword === keyword ? { ...tag, ...appearance } : tag))
}

/**
 * Finds a tag by name, ignoring case. A tag from another device is also found by the name with accents, which its
 * keyword can't contain.
 */
export function findTagByName(tags: readonly TagDefinition[], name: string): TagDefinition | undefined {
  const slug = slugOf(name)
  const isFromOtherDevice = (tag: TagDefinition) =>
    TAVRO_KEYWORD.exec(tag.keyword)?.[1] === slug && tag.name === nameFromKeyword(tag.keyword)
  return tags.find((tag) => tag.name.toLocaleLowerCase() === name.toLocaleLowerCase()) ?? tags.find(isFromOtherDevice)
}

/**
 * Other devices derive the name from the keyword, so "ü" becomes "u", and "ß" "ss", instead of a hyphen. Hyphens at the
 * start and end are kept here, so that "C#" is not mistaken for "C".
 */
function slugOf(name: string): string {
  const simpleName = toSearchForm(name)
  if (/(?![a-z])\p{L}/u.test(simpleName)) return encodeName(name, MAX_SLUG_LENGTH)
  return simpleName.replace(/[^\w-]+/g, '-')
}

export function createTagDefinition(name: string, color: string): TagDefinition {
  const appearance = validateTagAppearance(name, color)
  const slug = slugOf(appearance.name).replace(/^-+/, '').slice(0, MAX_SLUG_LENGTH).replace(/-+$/, '')
  return { keyword: `tavro-${slug || 'tag'}-${randomUuid()}`, ...appearance }
}

function withoutParent({ parent: _, ...tag }: TagDefinition): TagDefinition {
  return tag
}
