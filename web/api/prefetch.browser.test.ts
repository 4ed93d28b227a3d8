/*
 * Runs the prefetch cycle against a stubbed fetch: requests are remembered, prefetched, used up
 * and cleared. The remembered paths outlive a single call, so each step builds on the ones before
 * it.
 */
import { afterEach, expect, test, vi } from 'vitest'
import { clearPrefetched, prefetchFirstRequests } from './prefetch.ts'
import { apiGetJson } from './request.ts'

afterEach(() => {
  vi.unstubAllGlobals()
  clearPrefetched()
})

test('prefetches what the page showed first the last time, and uses each response once', async () => {
  const requests: string[] = []
  let status = 200
  vi.stubGlobal('fetch', async (url: URL | string) => {
    requests.push(String(url).replace(/.*api\//, ''))
    return Response.json({ items: [] }, { status })
  })
  const inbox = 'messages?mailboxId=a' as const
  await apiGetJson(inbox)
  // Only the first path of a route is remembered, and quota is not a remembered route, so just the
  // inbox is prefetched below.
  await apiGetJson('messages?mailboxId=b')
  await apiGetJson('quota')
  requests.length = 0

  prefetchFirstRequests()
  expect(requests).toEqual([inbox])
  await apiGetJson(inbox)
  expect(requests).toEqual([inbox])
  await apiGetJson(inbox)
  expect(requests).toEqual([inbox, inbox])

  // If someone else has signed in since, the prefetched response is ignored and the request is sent again.
  status = 409
  // The stub reads status when it is called, so only this request gets the 409.
  prefetchFirstRequests()
  await Promise.resolve()
  status = 200
  await expect(apiGetJson(inbox)).resolves.toEqual({ items: [] })

  clearPrefetched()
  requests.length = 0
  prefetchFirstRequests()
  expect(requests).toEqual(['config', 'session?refresh=1'])
})
