/*
 * Checks how `messageQuery` turns typed or pasted search text into the filter of a message list.
 * No case names a server, so the steps for Stalwart don't run. Filters are compared whole, so
 * order counts too: advanced fields come before the words of the simple search.
 */
import { expect, test } from 'vitest'
import { messageQuery } from './message-query.ts'

// A sign such as "&" is dropped beside other words, but kept if it is the whole query. In `law §
// 40`, the "§" forms a phrase with its number.
test.each([
  ['invoice  pay', ['invoice', 'pay']],
  ['"at the pond" & frogs - 2026', ['"at the pond"', 'frogs', '2026']],
  ['say "hel', ['say', 'hel']],
  ['“at the pond”, „am Teich“ « à l’étang »', ['"at the pond"', '"am Teich"', '" à l’étang "']],
  ['27" screens of ארה"ב and 24" ones', ['27"', 'screens', 'of', 'ארה"ב', 'and', '24"', 'ones']],
  ['law § 40, "§ 4 a"', ['law', '"§ 40"', '"§ 4 a"']],
  ['&', ['&']],
])('searches for each word of %s separately', (query, words) => {
  expect(messageQuery({ query }).filter).toEqual({ operator: 'AND', conditions: words.map((text) => ({ text })) })
})

test.each([
  ['the name of a file on a Mac', 'e\u0301tage', 'étage'],
  ['a web page', 'Gewähr\u00adleistung', 'Gewährleistung'],
  ['a PDF file', 'P\ufb02icht', 'Pflicht'],
  ['two lines of a PDF file', 'Gewähr- leistung Mangel', 'Mangel'],
  ['a heading, as a phrase', '"Die Vor- und Nachteile"', '"Die Vor- und Nachteile"'],
])('finds words that were copied from %s', (_, copied, typed) => {
  const { filter } = messageQuery({ query: copied, search: { subject: copied } })
  expect(filter).toEqual({ operator: 'AND', conditions: [{ subject: typed }, { text: typed }] })
})

test('finds an address with an internationalized domain in headers and texts', () => {
  const forms = ['anna@xn--bcher-kva.example', 'anna@bücher.example']
  const inAnyForm = (field: string) => ({ operator: 'OR', conditions: forms.map((form) => ({ [field]: form })) })
  for (const address of forms) {
    const { filter } = messageQuery({ query: `${address} Bücher`, search: { from: address } })
    expect(filter).toEqual({ operator: 'AND', conditions: [inAnyForm('from'), inAnyForm('text'), { text: 'Bücher' }] })
  }
})

test('finds a pasted text although the search field divides its last word', () => {
  // 84 repeats are 504 characters, cut to 500: 83 whole words with their spaces take 498, and "po"
  // is left. At exactly 500 characters, the query loses what follows its last space.
  const query = 'ponds '.repeat(84).slice(0, 500)
  expect(messageQuery({ query }).filter).toEqual({ operator: 'AND', conditions: Array(83).fill({ text: 'ponds' }) })
})
