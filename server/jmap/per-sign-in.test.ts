/*
 * Checks that `perSignIn` tells sign-ins apart by identity, not content: two empty objects get
 * separate sets.
 */
import { expect, test } from 'vitest'
import type { JmapDiscovery } from './discovery.ts'
import { perSignIn } from './per-sign-in.ts'

test('each sign-in has a value of its own', () => {
  const [first, second] = [{}, {}] as JmapDiscovery[]
  const namesOf = perSignIn(() => new Set<string>())
  namesOf(first!).add('anna')
  expect([namesOf(first!).size, namesOf(second!).size]).toEqual([1, 0])
})
