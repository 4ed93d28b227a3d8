import { expect, test } from 'vitest'
import { ExpiringCache } from './expiring-cache.ts'

test('removes expired entries, and the oldest ones when it is full', () => {
  const cache = new ExpiringCache<string>({ lifetimeMs: 100, maxSize: 8, sizeOf: ({ length }) => length })
  cache.set('a', 'four', 0)
  cache.set('b', 'four', 10)
  cache.set('a', 'more', 20)
  expect([cache.get('a', 119), cache.get('b', 109), cache.get('b', 110)]).toEqual(['more', 'four', undefined])
  cache.set('c', 'x', 30)
  expect([cache.get('a', 30), cache.get('b', 30), cache.get('c', 30)]).toEqual(['more', undefined, 'x'])
  expect([cache.count(119), cache.count(120), cache.count(130)]).toEqual([2, 1, 0])
})

test('entries expire although the system clock was set back', () => {
  const cache = new ExpiringCache<string>({ lifetimeMs: 60_000 })
  cache.set('a', 'locked out', 3_600_000)
  expect([cache.get('a', 3_600_000), cache.get('a', 0)]).toEqual(['locked out', undefined])
})
