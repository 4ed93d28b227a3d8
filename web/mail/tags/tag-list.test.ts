/*
 * Tests the tag list functions and color suggestions on small lists written as text. One helper
 * builds tags from short strings, and another prints a tree as one line with a dot for each level,
 * so that order and nesting are compared together. Several tests pass a generated keyword alone to
 * the merge, as another device would see it on a message.
 */
import { describe, expect, test } from 'vitest'
import type { TagDefinition } from '../../../shared/mail/organizing.ts'
import { suggestTagColor, tagColorStyle } from './tag-colors.ts'
import {
  createTagDefinition,
  findTagByName,
  flattenTagTree,
  mergeTagKeywords,
  moveTagBefore,
  setTagParent,
} from './tag-list.ts'

/**
 * Has the shape of a generated keyword, so the name "Follow up" can be read from its middle part.
 */
const FOLLOW_UP = 'tavro-follow-up-b9c478e7-8f0e-4c55-9d10-2f6a1f0b7c3d'
const NESTED = 'A tag cannot be nested inside itself or one of its children.'

/** "b<a" is a tag "b" whose parent is "a". */
function tags(...texts: string[]): TagDefinition[] {
  return texts.map((text) => {
    const [keyword = '', parent] = text.split('<')
    // The name equals the keyword, so merging treats it as a name to derive again. Without "<", no
    // `parent` property is added.
    return { keyword, name: keyword, color: '#94a3b8', ...(parent && { parent }) }
  })
}

function outline(list: TagDefinition[]): string {
  return flattenTagTree(list)
    .map(({ tag, depth }) => '.'.repeat(depth) + tag.keyword)
    .join(' ')
}

test.each([
  ['children follow their parent', tags('a', 'b', 'c<a', 'd<c'), 'a .c ..d b'],
  ['a missing parent', tags('a', 'b<gone'), 'a b'],
  ['circular parents', tags('a<b', 'b<a', 'c<a'), 'a b c'],
])('the tree with %s', (_, list, expected) => {
  expect(outline(list)).toBe(expected)
})

describe('moving', () => {
  const list = tags('a', 'b<a', 'c<b', 'd')

  test('a tag gets the parent of the tag it is moved before', () => {
    // "c" moves along because its parent is still "b". In the second case, "d" takes the parent of
    // "c", which is "b".
    expect(outline(moveTagBefore(list, 'b', 'd'))).toBe('a b .c d')
    expect(outline(moveTagBefore(list, 'd', 'c'))).toBe('a .b ..d ..c')
  })

  test('a tag cannot be moved into its own children', () => {
    expect(() => setTagParent(list, 'a', 'c')).toThrow(NESTED)
    // "b" is inside "a", so moving "a" before it would make "a" its own parent.
    expect(() => moveTagBefore(list, 'a', 'b')).toThrow(NESTED)
    expect(outline(setTagParent(list, 'c', ''))).toBe('a .b c d')
  })
})

test('each new keyword on a message becomes one tag', () => {
  const { keyword } = createTagDefinition('Später schließen', '#000000')
  expect(mergeTagKeywords(tags(FOLLOW_UP), []).map(({ name }) => name)).toEqual(['Follow up'])
  // "a" is already defined and the second "invoices" is already merged, so neither adds a tag.
  const merged = mergeTagKeywords(tags('a'), ['a', 'invoices', '$seen', 'invoices', FOLLOW_UP, keyword])
  expect(merged.map(({ name, color }) => [name, color])).toEqual([
    ['a', '#94a3b8'],
    ['invoices', '#4ade80'],
    ['Follow up', '#fb923c'],
    ['Spater schliessen', '#94a3b8'],
  ])
})

test('tags of other programs keep their names, and their internal keywords are not shown as tags', () => {
  // "=ff" is not valid UTF-8 when decoded, so the last keyword is kept as the name.
  const keywords = ['$label4', 'kids=20home', 'b=c3=bcro', 'a=b=ff']
  expect(mergeTagKeywords(tags('a', 'nonjunk', 'b<nonjunk'), keywords).map(({ name }) => name)).toEqual([
    'a',
    'b',
    'To Do',
    'kids home',
    'büro',
    'a=b=ff',
  ])
})

test('a tag from another device is found by its exact name, including accents', () => {
  const { keyword } = createTagDefinition('Büro', '#000000')
  const seen = mergeTagKeywords(tags('buro'), [keyword])
  expect(findTagByName(seen, 'Büro')?.keyword).toBe(keyword)
  // Once renamed, the tag no longer has the name in its keyword, so the old name must not find it.
  const [renamedTag] = [{ ...seen[1]!, name: 'Office' }]
  expect(findTagByName([renamedTag], 'Büro')).toBeUndefined()
  // "C#" becomes "c-" when searched for, but the keyword of "C" contains only "c".
  expect(findTagByName(mergeTagKeywords([], [createTagDefinition('C', '#000000').keyword]), 'C#')).toBeUndefined()
})

test.each([
  ['Πλήρωσε', 'Πλήρωσε'],
  ['Рахунки 2027', 'Рахунки 2027'],
  ['㈱・２０２７', '株 2027'],
  ['Επιβεβαιωμένα πληρωμένα', 'Επιβεβαιωμένα πλ'],
])('another device shows the tag "%s" as "%s", and finds it by its name', (name, expected) => {
  const { keyword } = createTagDefinition(name, '#000000')
  // The part between the prefix and the UUID has at most 24 characters, which is why the longest
  // name comes back cut.
  expect(keyword).toMatch(/^tavro-\w{1,24}-[\da-f-]{36}$/)
  const seen = mergeTagKeywords([], [keyword])
  expect(seen[0]?.name).toBe(expected)
  expect(findTagByName(seen, name)?.keyword).toBe(keyword)
})

test('a new tag gets a keyword that every mail server accepts', () => {
  expect(createTagDefinition(' Orders & Shipping ', '#2DD4BF')).toEqual({
    name: 'Orders & Shipping',
    color: '#2dd4bf',
    keyword: expect.stringMatching(/^tavro-orders-shipping-[\da-f]{8}(-[\da-f]{4}){3}-[\da-f]{12}$/),
  })
  // Nothing is left of "!!!" once its hyphen is stripped, so "tag" takes its place.
  expect(createTagDefinition('!!!', '#000000').keyword).toMatch(/^tavro-tag-/)
  expect(() => createTagDefinition(' ', '#000000')).toThrow('Use a tag name of 1 to 80 characters.')
})

test.each([
  ['FOLLOW-UP', 'Follow up'],
  ['ＵＲＧＥＮＴ', 'Urgent'],
  ['!!!', 'Reading & general'],
])('"%s" suggests the color of "%s"', (name, label) => {
  expect(suggestTagColor(name).label).toBe(label)
})

test('text on a tag is readable', () => {
  expect(tagColorStyle('#ffff00')['--tag-ink']).toBe('#000')
  expect(tagColorStyle('#0000ff')['--tag-ink']).toBe('#fff')
})
