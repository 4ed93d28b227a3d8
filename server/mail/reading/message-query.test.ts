import { expect, test } from 'vitest'
import { messageQuery } from './message-query.ts'

test.each([
  ['invoice  pay', ['invoice', 'pay']],
  ['"at the pond" & frogs - 2026', ['"at the pond"', 'frogs', '2026']],
  ['say "hel', ['say', 'hel']],
  ['&', ['&']],
])('%s is looked for word by word, each anywhere in the message', (query, words) => {
  expect(messageQuery({ query }).filter).toEqual({ operator: 'AND', conditions: words.map((text) => ({ text })) })
})
