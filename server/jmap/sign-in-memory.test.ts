/*
 * Checks that values belong to one sign-in object, and that entries end by time, clock change or
 * weight, with moments passed in so that nothing has to wait.
 */
import { expect, test } from 'vitest'
import type { JmapDiscovery } from './discovery.ts'
import { perSignIn, ShortMemory } from './sign-in-memory.ts'

test('each sign-in has a value of its own, and keeps it', () => {
  const [one, other] = [{}, {}] as JmapDiscovery[]
  const seen = perSignIn(() => new Set<string>())
  seen(one!).add('here')
  expect([seen(one!).size, seen(other!).size]).toEqual([1, 0])
})

test('entries end also when the clock is put back an hour', () => {
  const memory = new ShortMemory<string>({ lifetime: 60_000 })
  memory.set('a', 'locked out', 3_600_000)
  // The entry ends at 3,660,000. Seen from 0, that is more than the lifetime plus `CLOCK_JUMP`,
  // 120,000, so it counts as ended.
  expect([memory.get('a', 3_600_000), memory.get('a', 0)]).toEqual(['locked out', undefined])
})

test('entries end after their lifetime, and the oldest make room', () => {
  const memory = new ShortMemory<string>({ lifetime: 100, most: 8, weigh: ({ length }) => length })
  memory.set('a', 'four', 0)
  memory.set('b', 'four', 10)
  memory.set('a', 'more', 20)
  expect([memory.get('a', 119), memory.get('b', 109), memory.get('b', 110)]).toEqual(['more', 'four', undefined])
  // The weight becomes 4 + 4 + 1 = 9, above 8. "b" goes, since setting "a" again moved it behind
  // "b".
  memory.set('c', 'x', 30)
  expect([memory.get('a', 30), memory.get('b', 30), memory.get('c', 30)]).toEqual(['more', undefined, 'x'])
  expect([memory.count(119), memory.count(120), memory.count(130)]).toEqual([2, 1, 0])
})
