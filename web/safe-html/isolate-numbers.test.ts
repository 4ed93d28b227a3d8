/*
 * Checks that successive lines without letters share a single `bdi` element, however many they
 * are.
 */
import { expect, test } from 'vitest'
import { isolateNumbers } from './isolate-numbers.tsx'

test('a report with 100,000 lines of numbers gets only one element', () => {
  const numbers = '12 34\n'.repeat(100_000)
  expect(isolateNumbers(`Report\n${numbers}End`)).toMatchObject(['Report\n', { type: 'bdi' }, '\nEnd'])
})
