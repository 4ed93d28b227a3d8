/*
 * Drives a mail store against a test server and a manual clock to check when the next message is
 * requested early, how that response is used, and when it is dropped.
 */
import { expect, test } from 'vitest'
import { TestServer } from '../../api/test-server.ts'
import { flushPromises, TestClock } from '../../lib/test-clock.ts'
import { openMailbox, openMailStore } from './test-mail-store.ts'

test('the next message is prefetched, and shows changes made since', async () => {
  const server = new TestServer(6)
  const { clock, mail } = await openMailbox(server)
  const messageRequests = () => server.requests.filter((request) => request === 'message').length
  mail().select('m1')
  await clock.advance(1000)
  // Selecting sets no direction, so only m1 itself is requested.
  expect(messageRequests()).toBe(1)
  mail().navigate(1)
  await clock.advance(1000)
  // The three requests are m1, m2 and, now that there is a direction, m3 in advance.
  expect([mail().message?.id, messageRequests()]).toEqual(['m2', 3])

  await mail().setFlag('$flagged', true, 'm3')
  // New requests hang from here on, so m3 can only come from the prefetched response, with the
  // star added to it afterwards.
  server.beforeResponse.message = () => new Promise(() => {})
  mail().navigate(1)
  await flushPromises()
  expect(mail().message).toMatchObject({ id: 'm3', star: true })
  // The prefetch of m4 fails and must be forgotten, or selecting m4 would reuse the rejected
  // response.
  server.beforeResponse.message = () => {
    throw new Error('Offline.')
  }
  await clock.advance(1000)
  server.beforeResponse = {}
  mail().navigate(1)
  await flushPromises()
  expect(mail().message?.id).toBe('m4')
})

test('prefetching is aborted when the account changes', async () => {
  const clock = new TestClock()
  const server = new TestServer(3).source()
  const signals: (AbortSignal | undefined)[] = []
  const message: typeof server.message = (id, signal) => {
    signals.push(signal)
    return server.message(id, signal)
  }
  const { workspace, store } = openMailStore({ ...server, message }, clock)
  await flushPromises()
  store.read().select('m1')
  store.read().navigate(1)
  await clock.advance(1000)
  store.read().deselect()
  // In order: m1, left by navigating; m2, closed by deselecting; and the prefetch of m3, which
  // outlives the selection.
  expect(signals.map((signal) => signal?.aborted)).toEqual([true, true, false])
  workspace.account.set({ source: new TestServer(3).source() })
  expect(signals.at(-1)?.aborted).toBe(true)
})
