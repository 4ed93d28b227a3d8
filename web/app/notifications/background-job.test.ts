/*
 * Checks when Seen forgets a key: at the end of its lifetime, or when newer keys push it out.
 */
import { expect, test } from 'vitest'
import { Seen } from './background-job.ts'

test('what was seen counts for its time, and the oldest makes room', () => {
  const seen = new Seen(120_000)
  seen.add('moved event', 0)
  expect([119_999, 120_000].map((now) => seen.has('moved event', now))).toEqual([true, false])

  const all = new Seen()
  // Adds 2001 keys, one above the limit, so only '0' is dropped.
  for (let number = 0; number <= 2000; number++) all.add(`${number}`)
  expect(['0', '1', '2000'].map((key) => all.has(key))).toEqual([false, true, true])
})
