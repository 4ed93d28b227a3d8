/*
 * Checks how keywords and IMAP flags are converted into each other, that long tag keywords survive
 * the round trip, and which keywords a folder's permanent flags allow.
 */
import { expect, test } from 'vitest'
import { canStore, flagFromKeyword, keywordsFromFlags } from './keywords.ts'

test('converts flags to keywords, except those of the server and invalid ones', () => {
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
  'stores tags of users as flags that all servers accept (%s)',
  (uuid) => {
    // The first keyword has 47 characters and is stored as it is. The second has 67, so it becomes
    // 24 for the name, a dot and 25 base 36 digits: exactly 50. The two UUIDs test padding with
    // zeros and large numbers.
    const keywords = ['work', 'orders-and-shipping-cost'].map((name) => `tavro-${name}-${uuid}`)
    const flags = keywords.map((keyword) => flagFromKeyword(keyword)!)
    expect(flags[0]).toBe(keywords[0])
    // Courier rejects "~".
    expect(flags[1]).toMatch(/^[\w.-]{50}$/)
    expect(Object.keys(keywordsFromFlags(flags))).toEqual(keywords)
    // Earlier versions have stored it.
    expect(keywordsFromFlags([flags[1]!.replace('.', '~')])).toEqual({ [keywords[1]!]: true })
  },
)

// `\*` allows new keywords but no system flags, so $flagged needs its own entry. An undefined set
// allows every valid keyword, an empty one none.
test.each([
  ['$seen', ['\\Seen', '\\*'], true],
  ['work', ['\\Seen', '\\*'], true],
  ['$flagged', ['\\Seen', '\\*'], false],
  ['$forwarded', ['$forwarded'], true],
  ['work', ['\\Seen'], false],
  ['work', [], false],
  ['$flagged', undefined, true],
  ['a b', undefined, false],
])('whether %s can be stored in a folder with %j: %s', (keyword, permanent, can) => {
  expect(canStore(keyword, permanent && new Set(permanent))).toBe(can)
})
