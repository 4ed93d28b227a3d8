import { expect, test } from 'vitest'
import { messageQuery } from './message-query.ts'

test.each([
  ['invoice  pay', ['invoice', 'pay']],
  ['"at the pond" & frogs - 2026', ['"at the pond"', 'frogs', '2026']],
  ['say "hel', ['say', 'hel']],
  ['&', ['&']],
])('searches for each word of %s separately', (query, words) => {
  expect(messageQuery({ query }).filter).toEqual({ operator: 'AND', conditions: words.map((text) => ({ text })) })
})
