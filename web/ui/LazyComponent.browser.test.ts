/*
 * Checks that a failed preload holds back the loaders queued after it until a request succeeds.
 */
import { expect, test, vi } from 'vitest'
import { lazyComponent, preloadComponents } from './LazyComponent.tsx'

test('after a connection error, the other parts are only loaded once the connection is back', async () => {
  const fetch = vi.spyOn(window, 'fetch').mockRejectedValue(new TypeError('Offline'))
  const [first, second] = [vi.fn().mockRejectedValue(new TypeError('Offline')), vi.fn(async () => () => null)]
  for (const load of [first, second]) lazyComponent(load, '', { preloadFirst: true })
  preloadComponents()
  // A second request means that the first one failed and was retried, while the second loader is
  // still waiting its turn.
  await expect.poll(() => fetch.mock.calls.length).toBe(2)
  expect(second).not.toHaveBeenCalled()
  fetch.mockImplementation(async () => Response.json({}))
  await expect.poll(() => second.mock.calls.length, { timeout: 5000 }).toBe(1)
})
