/*
 * Fakes a browser without idle time, where a callback runs only through its timeout, and expects
 * the loader to return a function.
 */
import { expect, test, vi } from 'vitest'
import { loadWholeMessage } from './load-whole-message.ts'

test('a letter opens on a machine that is never idle', async () => {
  const neverIdle = (run: () => void, { timeout }: IdleRequestOptions = {}) => timeout && setTimeout(run, timeout)
  vi.spyOn(window, 'requestIdleCallback').mockImplementation(neverIdle as typeof requestIdleCallback)
  expect(await loadWholeMessage()).toBeTypeOf('function')
})
