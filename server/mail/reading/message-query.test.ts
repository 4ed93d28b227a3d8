import { expect, test } from 'vitest'
import { messageQuery } from './message-query.ts'

test.each([
  ['invoice  pay', ['invoice', 'pay']],
  ['"at the pond" & frogs - 2026', ['"at the pond"', 'frogs', '2026']],
  ['say "hel', ['say', 'hel']],
  ['“at the pond”, „am Teich“ « à l’étang »', ['"at the pond"', '"am Teich"', '" à l’étang "']],
  ['27" screens of ארה"ב and 24" ones', ['27"', 'screens', 'of', 'ארה"ב', 'and', '24"', 'ones']],
  ['&', ['&']],
])('searches for each word of %s separately', (query, words) => {
  expect(messageQuery({ query }).filter).toEqual({ operator: 'AND', conditions: words.map((text) => ({ text })) })
})

test('finds accents that were copied from the name of a file on a Mac', () => {
  const [copied, typed] = ['étage'.normalize('NFD'), 'étage']
  const { filter } = messageQuery({ query: copied, search: { subject: copied } })
  expect(filter).toEqual({ operator: 'AND', conditions: [{ subject: typed }, { text: typed }] })
})
