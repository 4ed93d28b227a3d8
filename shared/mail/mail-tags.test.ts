/*
 * Checks which keywords count as tags, and which of them are picked from a message.
 */
import { expect, test } from 'vitest'
import { messageTagKeywords, validTagKeyword } from './mail-tags.ts'

test.each<[unknown, boolean]>([
  ['work', true],
  ['$label1', true],
  ['a[b', true],
  ['x'.repeat(255), true],
  ['x'.repeat(256), false],
  ['', false],
  ['$seen', false],
  ['tavro-send-pending', false],
  ['Work', false],
  ['to do', false],
  ['büro', false],
  ['work\n', false],
  ...Array.from('(){]%*"\\', (special): [string, boolean] => [`a${special}`, false]),
  [7, false],
])('%j as a tag: %s', (keyword, valid) => {
  expect(validTagKeyword(keyword)).toBe(valid)
})

test('returns the tags of a message in their order', () => {
  // Only two survive: `home` is false, `odd` is a string, `Old` has a capital letter, `$seen` is a
  // system keyword, and `nonjunk` and `$deleted` belong to mail programs.
  const keywords = {
    work: true,
    $seen: true,
    home: false,
    Old: true,
    odd: 'true',
    nonjunk: true,
    $deleted: true,
    art: true,
  }
  expect(messageTagKeywords(keywords)).toEqual(['work', 'art'])
  expect(messageTagKeywords()).toEqual([])
})
