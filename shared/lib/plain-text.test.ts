import { expect, test } from 'vitest'
import { cutToBytes } from './plain-text.ts'

test('a text is cut between two letters', () => {
  expect(cutToBytes('aüü', 4)).toBe('aü')
  expect(cutToBytes('a😀', 4)).toBe('a')
  expect(cutToBytes('aü', 4)).toBe('aü')
})
