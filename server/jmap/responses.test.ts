/*
 * Measures the heap around a hundred shortened texts to show that `shortText` keeps copies and not
 * slices.
 */
import { setFlagsFromString } from 'node:v8'
import { runInNewContext } from 'node:vm'
import { expect, test } from 'vitest'
import { shortText } from './responses.ts'

test('a shortened text does not keep the whole text in memory', () => {
  setFlagsFromString('--expose-gc')
  const collectGarbage: () => void = runInNewContext('gc')
  collectGarbage()
  const before = process.memoryUsage().heapUsed
  const titles = Array.from({ length: 100 }, (_, index) => shortText(JSON.parse(`"${'x'.repeat(500_000)}${index}"`)))
  collectGarbage()
  // Slices would hold on to 100 texts of 500,000 characters, about 50 MB, while the copies need
  // about 100 KB.
  expect(process.memoryUsage().heapUsed - before).toBeLessThan(10_000_000)
  expect(titles[99]).toBe('x'.repeat(1000))
})
