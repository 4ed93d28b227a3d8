import { isNonEmptyLine, isObject } from '../../../shared/lib/json.ts'
import { isMark, validTagKeyword } from '../../../shared/mail/mail-tags.ts'
import type { TagDefinition } from '../../../shared/mail/organising.ts'
import { randomUuid } from '../../lib/random-id.ts'
import { suggestTagColor } from './tag-colors.ts'

export const MOST_TAGS = 500
const LONGEST_NAME = 80
/** IMAP servers keep no long keywords. */
const LONGEST_SLUG = 24
const COLOR = /^#[\da-f]{6}$/i
/** What `createTagDefinition` makes of a name. */
const OWN_KEYWORD = /^tavro-(.+)-[\da-f]{8}(?:-[\da-f]{4}){3}-[\da-f]{12}$/

/** Thunderbird's first tags, which have numbers there. */
const NUMBERED = ['Important', 'Work', 'Personal', 'To Do', 'Later']

export interface TagRow {
  tag: TagDefinition
  /** 0 for a tag at the top. */
  depth: number
}

/** Whether a value from outside can be shown as a tag. */
export function isTagDefinition(value: unknown): value is TagDefinition {
  if (!isObject(value) || !validTagKeyword(value.keyword)) return false
  return isNonEmptyLine(value.name, LONGEST_NAME) && value.name.trim() !== '' && isColor(value.color)
}

function isColor(value: unknown): value is string {
  return typeof value === 'string' && COLOR.test(value)
}

/** A tag whose line of parents breaks off or runs in a circle stands at the top. */
export function pruneTagParents(tags: readonly TagDefinition[]): TagDefinition[] {
  const known = new Map(tags.map((tag) => [tag.keyword, tag]))
  return tags.map((tag) => {
    const passed = new Set([tag.keyword])
    for (let { parent } = tag; parent; parent = known.get(parent)?.parent) {
      if (!known.has(parent) || passed.has(parent)) return withoutParent(tag)
      passed.add(parent)
    }
    return tag
  })
}

/** The tag and everything below it. */
export function tagDescendants(tags: readonly TagDefinition[], keyword: string): Set<string> {
  const found = new Set([keyword])
  for (const above of found) {
    for (const { keyword: below, parent } of tags) if (parent === above) found.add(below)
  }
  return found
}

/** The tags as a tree, depth first; beside one another they keep their order in the list. */
export function flattenTagTree(tags: readonly TagDefinition[]): TagRow[] {
  const children = Map.groupBy(pruneTagParents(tags), ({ parent }) => parent || '')
  const below = (parent: string, depth: number): TagRow[] =>
    (children.get(parent) ?? []).flatMap((tag) => [{ tag, depth }, ...below(tag.keyword, depth + 1)])
  return below('', 0)
}

export function setTagParent(tags: readonly TagDefinition[], keyword: string, parent = ''): TagDefinition[] {
  const known = new Set(tags.map((tag) => tag.keyword))
  if (!known.has(keyword) || (parent && (!known.has(parent) || tagDescendants(tags, keyword).has(parent))))
    throw new Error('A tag cannot be nested inside itself or one of its children.')
  return tags.map((tag) => {
    if (tag.keyword !== keyword) return tag
    return parent ? { ...tag, parent } : withoutParent(tag)
  })
}

/** The tag takes the place just before the other one, beside it. */
export function moveTagBefore(tags: readonly TagDefinition[], keyword: string, target: string): TagDefinition[] {
  const place = tags.find((tag) => tag.keyword === target)
  if (!place || keyword === target) return [...tags]
  const nested = setTagParent(tags, keyword, place.parent)
  const moved = nested.filter((tag) => tag.keyword === keyword)
  const others = nested.filter((tag) => tag.keyword !== keyword)
  return others.toSpliced(others.indexOf(place), 0, ...moved)
}

/** The list with a tag for every keyword that mail carries; one without a definition is named after its keyword. */
export function mergeTagKeywords(tags: readonly TagDefinition[], keywords: Iterable<string>): TagDefinition[] {
  // Lists were saved with the marks of other programs.
  const own = pruneTagParents(tags.filter((tag) => !(isMark(tag.keyword) && isUnnamed(tag))))
  const merged = new Map(own.map((tag) => [tag.keyword, isUnnamed(tag) ? { ...tag, name: nameIn(tag.keyword) } : tag]))
  for (const keyword of keywords) {
    if (merged.has(keyword) || !validTagKeyword(keyword)) continue
    const name = nameIn(keyword)
    merged.set(keyword, { keyword, name, color: suggestTagColor(name).color })
  }
  return [...merged.values()]
}

/** Lists were saved with whole keywords as names. */
function isUnnamed({ keyword, name }: TagDefinition): boolean {
  return name === keyword.slice(0, LONGEST_NAME)
}

/** As other devices and programs named the tag, as far as its keyword tells. A list with a longer name could not be saved. */
function nameIn(keyword: string): string {
  const [, slug] = OWN_KEYWORD.exec(keyword) ?? []
  if (!slug) return nameOfOthers(keyword) ?? keyword.slice(0, LONGEST_NAME)
  const words = slug.replaceAll('-', ' ')
  return words.charAt(0).toUpperCase() + words.slice(1)
}

/** Thunderbird writes what no keyword can hold in numbers: "kids=20home". */
function nameOfOthers(keyword: string): string | undefined {
  const [, number] = /^\$label([1-5])$/.exec(keyword) ?? []
  if (number) return NUMBERED[Number(number) - 1]
  try {
    const name = decodeURIComponent(keyword.replace(/=([\da-f]{2})/g, '%$1')).trim()
    return isNonEmptyLine(name, LONGEST_NAME) ? name : undefined
  } catch {
    return undefined
  }
}

function validateTagAppearance(name: string, color: string): Pick<TagDefinition, 'name' | 'color'> {
  const named = name.trim().normalize('NFC')
  if (!isNonEmptyLine(named, LONGEST_NAME)) throw new Error('Use a tag name of 1 to 80 characters.')
  if (!isColor(color)) throw new Error('Choose a tag color.')
  return { name: named, color: color.toLowerCase() }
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

/** Whatever the case of the letters, and with accents that the tag has lost on its way from another device. */
export function tagNamed(tags: readonly TagDefinition[], name: string): TagDefinition | undefined {
  const slug = slugOf(name)
  const isFromElsewhere = (tag: TagDefinition) =>
    OWN_KEYWORD.exec(tag.keyword)?.[1] === slug && tag.name === nameIn(tag.keyword)
  return tags.find((tag) => tag.name.toLocaleLowerCase() === name.toLocaleLowerCase()) ?? tags.find(isFromElsewhere)
}

/**
 * Other devices read the name out of the keyword, so letters with accents leave more than a gap. Signs at the ends stay
 * gaps here, so that "C#" is not taken for "C".
 */
function slugOf(name: string): string {
  return name
    .normalize('NFKD')
    .replace(/\p{M}/gu, '')
    .toLowerCase()
    .replace(/[^\w-]+/g, '-')
}

export function createTagDefinition(name: string, color: string): TagDefinition {
  const appearance = validateTagAppearance(name, color)
  const slug = slugOf(appearance.name).replace(/^-+/, '').slice(0, LONGEST_SLUG).replace(/-+$/, '')
  return { keyword: `tavro-${slug || 'tag'}-${randomUuid()}`, ...appearance }
}

function withoutParent({ parent: _, ...tag }: TagDefinition): TagDefinition {
  return tag
}
