/*
 * Checks the filters that `withIndexedSpellings` builds: they contain the spellings in the index
 * and stay within its limit.
 */
import { expect, test } from 'vitest'
import type { JsonObject } from '../../shared/lib/json.ts'
import { withIndexedSpellings } from './stalwart-search.ts'

/**
 * Extended filters nest an OR for each word in an AND, so texts are collected at every depth.
 */
const textsIn = ({ conditions, text }: JsonObject): unknown[] =>
  Array.isArray(conditions) ? conditions.flatMap(textsIn) : [text]

test('a long search keeps to the limit of OpenSearch, and is extended by the most common accents', () => {
  const words = 'convocation assemblee generale ordinaire copropriete'.split(' ')
  const filter = withIndexedSpellings({ operator: 'AND', conditions: words.map((text) => ({ text })) }) as JsonObject
  const texts = textsIn(filter)
  // Five words get at most 140 / 5 = 28 spellings each, so 140 texts in seven fields make 980
  // conditions at most.
  expect(texts.length * 7).toBeLessThan(1024)
  expect(texts).toEqual(expect.arrayContaining([...words, 'assemblée', 'générale', 'copropriété']))
})

test.each([
  ['Υγείας', 'υγειασ'],
  ['ΤΖΑΝΑΚΗΣ', 'τζανάκης'],
  ['nunez', 'núñez'],
  ['jana dvorakova', 'dvořáková'],
  ['ibañez', 'ibáñez'],
  ['lukasz swiatek', 'świątek'],
  ['gwyl ddewi', 'gŵyl'],
  ['nieobecnosc', 'nieobecność'],
  ['hotel lodz', 'łódź'],
  ['nguyen', 'nguyễn'],
  ['duong', 'đường'],
])('a search for %s also finds words that are indexed as %s', (text, indexed) => {
  expect(textsIn(withIndexedSpellings({ text }) as JsonObject)).toContain(indexed)
})
