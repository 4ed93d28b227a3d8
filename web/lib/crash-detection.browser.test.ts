import { afterAll, afterEach, beforeAll, beforeEach, expect, test, vi } from 'vitest'
import { forgetCrash, hasCrashed, startCrashDetection, watchForCrash, watchWhilePainted } from './crash-detection.ts'

const MESSAGE = 'a message in the folder Divorce'

/** Other tests run at the same time and clear the local storage that they share with this one. */
const storageMock = vi.spyOn(window, 'localStorage', 'get').mockReturnValue(sessionStorage)
afterAll(() => storageMock.mockRestore())
beforeAll(startCrashDetection)
beforeEach(() => localStorage.clear())
afterEach(() => void window.dispatchEvent(new Event('pageshow')))

/** Leaves the marker of another page, which was set the given number of milliseconds ago. */
function leaveMarker(owner: string, age: number): void {
  const done = watchForCrash(MESSAGE)
  const [key] = Object.keys(localStorage) as [string]
  done()
  localStorage.setItem(key, `${owner} ${Date.now() - age}`)
}

test('content that a page was rendering when it crashed is remembered until the user opens it again', async () => {
  leaveMarker('gone', 100)
  expect(JSON.stringify(localStorage)).not.toContain('Divorce')
  expect(await hasCrashed('another message')).toBe(false)
  expect(await hasCrashed(MESSAGE)).toBe(true)
  forgetCrash(MESSAGE)
  expect(await hasCrashed(MESSAGE)).toBe(false)
})

test('content that another page is still rendering has not crashed, unless that page hangs', async () => {
  await navigator.locks.request('tavro-page:other', async () => {
    leaveMarker('other', 100)
    expect(await hasCrashed(MESSAGE)).toBe(false)
    leaveMarker('other', 20_000)
    expect(await hasCrashed(MESSAGE)).toBe(true)
  })
})

test('content that arrives in a hidden page gets its marker once the page is visible', () => {
  const hidden = vi.spyOn(document, 'hidden', 'get').mockReturnValue(true)
  const done = watchForCrash(MESSAGE)
  expect(localStorage).toHaveLength(0)
  hidden.mockRestore()
  document.dispatchEvent(new Event('visibilitychange'))
  expect(localStorage).toHaveLength(1)
  done()
})

test('the marker is removed when the content was rendered, or when the page is closed', async () => {
  const first = watchForCrash(MESSAGE)
  const second = watchWhilePainted(MESSAGE, () => true)
  first()
  expect(localStorage).toHaveLength(1)
  expect(await hasCrashed(MESSAGE)).toBe(false)
  await expect.poll(() => localStorage.length).toBe(0)
  second()

  watchForCrash(MESSAGE)
  window.dispatchEvent(new Event('pagehide'))
  watchForCrash('a message that arrived while the page was being closed')
  expect(localStorage).toHaveLength(0)
})
