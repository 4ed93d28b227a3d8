import { expect, test } from 'vitest'
import { canStore, flagFromKeyword, keywordsFromFlags } from './keywords.ts'

test('flags read as keywords, without what is the server’s own or cannot be one', () => {
  const flags = ['\\Seen', '$Forwarded', '\\Deleted', '\\Recent', '\\Odd', 'a*b', 'Work']
  expect(keywordsFromFlags(flags)).toEqual({ $seen: true, $forwarded: true, work: true })
})

test.each([
  ['$seen', '\\Seen'],
  ['$forwarded', '$Forwarded'],
  ['$label1', '$label1'],
  ['$Seen', undefined],
  ['a b', undefined],
  ['a]', undefined],
  ['constructor', 'constructor'],
])('%s is stored as %s', (keyword, flag) => {
  expect(flagFromKeyword(keyword)).toBe(flag)
})

test.each(['00000000-0000-4000-8000-000000000000', 'ffffffff-ffff-4fff-bfff-ffffffffffff'])(
  'tags that people make are stored as flags that all servers take (%s)',
  (uuid) => {
    const keywords = ['work', 'orders-and-shipping-cost'].map((name) => `tavro-${name}-${uuid}`)
    const flags = keywords.map((keyword) => flagFromKeyword(keyword)!)
    expect(flags[0]).toBe(keywords[0])
    expect(flags[1]).toHaveLength(50)
    expect(Object.keys(keywordsFromFlags(flags))).toEqual(keywords)
  },
)

test.each([
  ['$seen', ['\\Seen', '\\*'], true],
  ['work', ['\\Seen', '\\*'], true],
  ['$flagged', ['\\Seen', '\\*'], false],
  ['$forwarded', ['$forwarded'], true],
  ['work', ['\\Seen'], false],
  ['work', [], false],
  ['$flagged', undefined, true],
  ['a b', undefined, false],
])('%s in a folder that keeps %j: %s', (keyword, permanent, can) => {
  expect(canStore(keyword, permanent && new Set(permanent))).toBe(can)
})
