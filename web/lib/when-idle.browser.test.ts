/*
 * Replaces the browser's idle callback with one that calls back only through a timeout.
 */
import { expect, test, vi } from 'vitest'
import { whenIdle } from './when-idle.ts'

test('a machine that is never idle is not waited for', async () => {
  const neverIdle = (idle: () => void, { timeout }: IdleRequestOptions = {}) => timeout && setTimeout(idle, timeout)
  vi.spyOn(window, 'requestIdleCallback').mockImplementation(neverIdle as typeof requestIdleCallback)
  const waited = whenIdle().then(() => 'went on')
  // Resolves with another value, so a wait that takes too long fails the comparison.
  const tooLong = new Promise((resolve) => setTimeout(resolve, 5000, 'waits'))
  expect(await Promise.race([waited, tooLong])).toBe('went on')
})
