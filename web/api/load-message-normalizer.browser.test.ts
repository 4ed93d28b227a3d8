/*
 * Checks that the loader resolves although the mocked idle callback runs only when its timeout
 * expires, and not at all without one.
 */
import { expect, test, vi } from 'vitest'
import { loadMessageNormalizer } from './load-message-normalizer.ts'

test('loads even if the browser is never idle', async () => {
  const neverIdle = (run: () => void, { timeout }: IdleRequestOptions = {}) => timeout && setTimeout(run, timeout)
  vi.spyOn(window, 'requestIdleCallback').mockImplementation(neverIdle as typeof requestIdleCallback)
  expect(await loadMessageNormalizer()).toBeTypeOf('function')
})
