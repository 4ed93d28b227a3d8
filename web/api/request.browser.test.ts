/*
 * Checks how API requests and uploads turn responses, broken connections and timeouts into
 * results, error codes and window events. Most tests replace fetch, or XMLHttpRequest for uploads,
 * then compare what the caller receives with the events collected in notices. That list is shared
 * by all tests and emptied before each one, so a test sees only its own events.
 */
import { afterEach, beforeEach, expect, onTestFinished, test, vi } from 'vitest'
import { pageEnvironment } from '../lib/environment.ts'
import { apiGetJson, connectionApi } from './request.ts'
import { uploadWithProgress } from './upload.ts'

const notices: string[] = []
const listen = (event: Event) => {
  // A detail without a status is recorded as expired, so both kinds of event end up as one
  // comparable line such as 'c1 v2 ready'.
  const { connectionId, connectionVersion, status = 'expired' } = (event as CustomEvent).detail
  notices.push(`${connectionId} ${connectionVersion} ${status}`)
}

beforeEach(() => {
  notices.length = 0
  for (const name of ['tavro-connection-health', 'tavro-session-expired']) window.addEventListener(name, listen)
})
afterEach(() => vi.restoreAllMocks())

function mockResponse(status: number, body: unknown, type = 'application/json', more: Record<string, string> = {}) {
  const headers = { 'content-type': type, ...more }
  // Builds a new Response for each call, because a body can be read only once. The body is always
  // serialized, so even '' arrives as valid JSON (two quotation marks), and the HTML cases differ
  // by their content type, not by a parse error.
  return vi
    .spyOn(window, 'fetch')
    .mockImplementation(async () => new Response(JSON.stringify(body), { status, headers }))
}

test('adds the connection to the URL exactly once', async () => {
  const fetch = mockResponse(200, { state: 's1' })
  const { api } = connectionApi('c1', 'v2')
  expect(await api('mail-state?connectionId=old&accountId=a')).toEqual({ state: 's1' })
  const address = new URL(String(fetch.mock.calls[0]?.[0]))
  expect(address.pathname).toMatch(/\/api\/mail-state$/)
  // The old connectionId is replaced in place rather than repeated, and the version is appended.
  expect(address.search).toBe('?connectionId=c1&accountId=a&connectionVersion=v2')
  expect(notices).toEqual(['c1 v2 ready'])
})

test.each([
  ['an expired sign-in', 401, { code: 'SESSION_EXPIRED' }, 'c1 v2 expired'],
  ['a changed connection', 409, { code: 'CONNECTION_CHANGED', message: 'Changed.' }, 'c1 v2 expired'],
  ['a gateway failure', 502, { code: 'UPSTREAM', message: 'No answer.' }, 'c1 v2 unavailable'],
  ['a rejected request', 403, { code: 'FORBIDDEN', message: 'No.' }, undefined],
])('reports %s to the page and to the caller', async (_, status, body, notice) => {
  mockResponse(status, body)
  const failed = connectionApi('c1', 'v2').api('messages?accountId=a')
  await expect(failed).rejects.toMatchObject({ status, ...body })
  // The 403 row expects no event at all: the server answered, so neither the connection nor the
  // sign-in is in doubt.
  expect(notices).toEqual(notice ? [notice] : [])
})

test('says where to sign in again', async () => {
  mockResponse(401, { code: 'SESSION_EXPIRED', message: 'Sign in to connect your mailbox.' })
  await expect(connectionApi('c1').api('files?accountId=a')).rejects.toThrow('in the settings')
})

test.each([
  ['its own request could not reach the mail server', 'c1', 'CONNECTION_FAILED', 1],
  ['its own request failed for another reason', 'c1', 'INVALID_RESPONSE', 0],
  ['only another connection is unavailable', 'c2', 'CONNECTION_FAILED', 0],
])('a check for new mail reports once that the network is back if %s', async (_, connection, code, count) => {
  const returned = vi.fn()
  // The function that onReturn gives back is run when the test ends, so that this listener doesn't
  // count events of later tests.
  onTestFinished(pageEnvironment.onReturn(returned))
  mockResponse(502, { code })
  await connectionApi(connection)
    .api('conversation?id=t1')
    .catch(() => {})
  mockResponse(200, { state: 's1' })
  // An ordinary successful request must not trigger the report. Only the mail-state check does,
  // and the second of the two checks adds nothing.
  await connectionApi('c1').api('mailboxes')
  expect(returned).not.toHaveBeenCalled()
  for (let checks = 0; checks < 2; checks++) await connectionApi('c1').api('mail-state')
  expect(returned).toHaveBeenCalledTimes(count)
})

test('stops reporting that after a request has failed several times while others succeed', async () => {
  const returned = vi.fn()
  onTestFinished(pageEnvironment.onReturn(returned))
  // Each round has one failure and one successful check. Without a limit, the ten rounds would
  // give ten reports instead of three.
  for (let checks = 0; checks < 10; checks++) {
    mockResponse(502, { code: 'CONNECTION_FAILED' })
    await connectionApi('c1')
      .api('message?id=broken')
      .catch(() => {})
    mockResponse(200, { state: 's1' })
    await connectionApi('c1').api('mail-state')
  }
  expect(returned).toHaveBeenCalledTimes(3)
})

test("uses its own messages for responses that don't come from the local API", async () => {
  mockResponse(500, '', 'text/html')
  await expect(apiGetJson('config')).rejects.toMatchObject({ status: 500, code: 'REQUEST_FAILED' })
  mockResponse(200, '', 'text/html')
  await expect(apiGetJson('config')).rejects.toMatchObject({ status: 503, code: 'NOT_CONFIGURED' })
  const prefetched = new Response('<p>', { headers: { 'content-type': 'text/html' } })
  // Uses up the body before apiGetJson gets the response, as prefetching does. The empty catch
  // keeps the parse error of '<p>' from becoming an unhandled rejection.
  prefetched.json().catch(() => {})
  vi.spyOn(window, 'fetch').mockResolvedValue(prefetched)
  await expect(apiGetJson('config')).rejects.toMatchObject({ code: 'NOT_CONFIGURED' })
  mockResponse(502, '', 'text/html')
  await expect(apiGetJson('config')).rejects.toMatchObject({ code: 'CONNECTION_FAILED' })
  vi.spyOn(window, 'fetch').mockRejectedValue(new TypeError('Failed to fetch'))
  await expect(apiGetJson('mailboxes?connectionId=c1')).rejects.toMatchObject({ code: 'CONNECTION_FAILED' })
  // Of all these requests only the last names a connection in its URL, so it alone causes an
  // event. Its URL has no version, hence undefined.
  expect(notices).toEqual(['c1 undefined unavailable'])
})

test('reports an interrupted response as a connection failure, not as a rejection', async () => {
  const broken = () =>
    new ReadableStream({
      // The response begins with status 200, and the stream fails before the JSON is complete, so
      // the error only appears while the body is being read.
      start(controller) {
        controller.enqueue(new TextEncoder().encode('{"id":'))
        controller.error(new TypeError('network error'))
      },
    })
  const headers = { 'content-type': 'application/json' }
  vi.spyOn(window, 'fetch').mockImplementation(async () => new Response(broken(), { headers }))
  const failed = connectionApi('c1', 'v2').api('mailboxes?accountId=a')
  await expect(failed).rejects.toMatchObject({ status: 503, code: 'CONNECTION_FAILED' })
})

test('waits for a slow response while it arrives, but not for a stalled one', async () => {
  vi.useFakeTimers()
  // Chunks arrive after 20, 40 and 60 seconds, and the next would be due at 120. The timeout has
  // to strike within that last gap, which leaves three chunks followed by the error message.
  const pauses = [20_000, 20_000, 20_000, 60_000]
  vi.spyOn(window, 'fetch').mockImplementation(async (_, init) => {
    const body = new ReadableStream({
      // A real fetch ends the body when its signal is aborted. The stub has to do this itself, and
      // passes on the reason so that the reader receives its message.
      start: (controller) => init?.signal?.addEventListener('abort', () => controller.error(init.signal?.reason)),
      async pull(controller) {
        await new Promise((resolve) => setTimeout(resolve, pauses.shift()))
        controller.enqueue(new Uint8Array(1))
      },
    })
    return new Response(body)
  })
  const response = await connectionApi('c1').request('attachment')
  const reader = response.body!.getReader()
  const received: unknown[] = []
  const read = async () => {
    for (;;) received.push(await reader.read().then(({ value }) => value?.length))
  }
  // Not awaited, because the loop ends only when a read fails, and that needs the timers advanced
  // below.
  read().catch((error: Error) => received.push(error.message))
  await vi.advanceTimersByTimeAsync(120_000)
  expect(received).toEqual([1, 1, 1, 'The connection timed out. Try again.'])
  vi.useRealTimers()
})

test('does not report a canceled request as a connection failure', async () => {
  const cancel = new AbortController()
  const running = apiGetJson('mailboxes?connectionId=c1', { signal: cancel.signal })
  cancel.abort()
  await expect(running).rejects.toMatchObject({ name: 'AbortError' })
  expect(notices).toEqual([])
})

test.each([
  ['the complete file', 200, { size: 3 }, { size: 3 }, 'ready'],
  ['a receipt one byte short', 200, { size: 2 }, 'INVALID_FILE_UPLOAD', 'unavailable'],
  ['an expired sign-in', 401, { code: 'SESSION_EXPIRED' }, 'SESSION_EXPIRED', 'expired'],
  ['a response of the reverse proxy', 502, 'Bad Gateway', 'CONNECTION_FAILED', 'unavailable'],
])('reports an upload that ends with %s', async (_, status, receipt, expected, notice) => {
  class Transport extends EventTarget {
    upload = new EventTarget()
    status = status
    responseText = JSON.stringify(receipt)
    open() {}
    abort() {}
    setRequestHeader() {}
    getResponseHeader() {
      return null
    }
    send() {
      // The event fires after send() has returned, so listeners that are added right after the
      // call still receive it.
      queueMicrotask(() => this.dispatchEvent(new Event('load')))
    }
  }
  vi.stubGlobal('XMLHttpRequest', Transport)
  const url = connectionApi('c1', 'v2').url('draft-upload')
  // The blob 'abc' has 3 bytes, so a receipt with size 2 is refused although its status is 200.
  const accept = (value: unknown): value is { size: number } => (value as { size: number }).size === 3
  const upload = uploadWithProgress(url, new Blob(['abc']), 'token', accept)
  // A string in the table is the expected error code, an object the expected receipt.
  if (typeof expected === 'string') await expect(upload).rejects.toMatchObject({ code: expected })
  else expect(await upload).toEqual(expected)
  expect(notices).toEqual([`c1 v2 ${notice}`])
  // The afterEach hook restores spies but not stubbed globals, so the transport is removed here.
  vi.unstubAllGlobals()
})

test('treats the sign-in page of a public network as a connection failure, not as an expired session', async () => {
  // This response carries the x-tavro-start header, and the HTML responses after it don't. Both
  // then count as connection failures, whether their status is 200 or 401, and neither is recorded
  // as expired.
  mockResponse(200, {}, 'application/json', { 'x-tavro-start': 's1' })
  await apiGetJson('config')
  for (const status of [200, 401]) {
    mockResponse(status, 'Welcome', 'text/html')
    const failed = connectionApi('c1', 'v2').request('mail-download?accountId=a')
    await expect(failed).rejects.toMatchObject({ code: 'CONNECTION_FAILED' })
  }
  expect(notices).toEqual(['c1 v2 unavailable', 'c1 v2 unavailable'])
})
