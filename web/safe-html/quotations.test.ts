/*
 * Checks how parseQuotations nests quoted lines, and that extreme input stays bounded.
 */
import { expect, test } from 'vitest'
import { parseQuotations } from './quotations.ts'

test.each([
  ['Hello\n\nMira', ['Hello\n\nMira']],
  ['Yes.\n\nAnn wrote:\n> Come?\n>   by boat\nMira', ['Yes.\n\nAnn wrote:', ['Come?\n  by boat'], 'Mira']],
  ['>> a\n> > b\n> c\nd', [[['a\nb'], 'c'], 'd']],
  ['a > b', ['a > b']],
  ['>'.repeat(100_000), [[[[['']]]]]],
])('parses %j', (text, expected) => {
  expect(parseQuotations(text.slice(0, 100_000))).toEqual(expected)
})

test('text that alternates with every line is not split', () => {
  const text = 'a\n>b\n'.repeat(100_000)
  // The depth changes with every line, which exceeds the run limit, so the input comes back whole.
  expect(parseQuotations(text)).toEqual([text])
})
