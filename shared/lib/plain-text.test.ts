import { expect, test } from 'vitest'
import { truncateToBytes } from './plain-text.ts'

test('does not split a character', () => {
  expect(truncateToBytes('aüü', 4)).toBe('aü')
  expect(truncateToBytes('a😀', 4)).toBe('a')
  expect(truncateToBytes('aü', 4)).toBe('aü')
})
