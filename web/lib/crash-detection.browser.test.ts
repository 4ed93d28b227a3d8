import { afterAll, afterEach, beforeAll, expect, test, vi } from 'vitest'
import { forgetCrash, hasCrashed, startCrashDetection, watchForCrash, watchWhilePainted } from './crash-detection.ts'

const MESSAGE = 'a letter in the folder Divorce'

/** Other tests run beside this one, and clear what they share with it. */
const storageMock = vi.spyOn(window, 'localStorage', 'get').mockReturnValue(sessionStorage)
afterAll(() => storageMock.mockRestore())
beforeAll(startCrashDetection)
afterEach(() => {
  window.dispatchEvent(new Event('pageshow'))
  localStorage.clear()
})

/** Leaves the mark of another page, which set it so many milliseconds ago. */
function leaveMarker(owner: string, age: number): void {
  const done = watchForCrash(MESSAGE)
  const [key] = Object.keys(localStorage) as [string]
  done()
  localStorage.setItem(key, `${owner} ${Date.now() - age}`)
}

test('what a page was at when it ended waits until somebody wants it', async () => {
  leaveMarker('gone', 100)
  expect(JSON.stringify(localStorage)).not.toContain('Divorce')
  expect(await hasCrashed('another letter')).toBe(false)
  expect(await hasCrashed(MESSAGE)).toBe(true)
  forgetCrash(MESSAGE)
  expect(await hasCrashed(MESSAGE)).toBe(false)
})

test('what another page is still at is no crash, unless that one stands still', async () => {
  await navigator.locks.request('tavro-page:other', async () => {
    leaveMarker('other', 100)
    expect(await hasCrashed(MESSAGE)).toBe(false)
    leaveMarker('other', 20_000)
    expect(await hasCrashed(MESSAGE)).toBe(true)
  })
})

test('what comes while nobody looks is marked only once somebody does', () => {
  const hidden = vi.spyOn(document, 'hidden', 'get').mockReturnValue(true)
  const done = watchForCrash(MESSAGE)
  expect(localStorage).toHaveLength(0)
  hidden.mockRestore()
  document.dispatchEvent(new Event('visibilitychange'))
  expect(localStorage).toHaveLength(1)
  done()
})

test('nothing stays marked that went well, or that was left', async () => {
  const first = watchForCrash(MESSAGE)
  const second = watchWhilePainted(MESSAGE, () => true)
  first()
  expect(localStorage).toHaveLength(1)
  expect(await hasCrashed(MESSAGE)).toBe(false)
  await expect.poll(() => localStorage.length).toBe(0)
  second()

  watchForCrash(MESSAGE)
  window.dispatchEvent(new Event('pagehide'))
  watchForCrash('what came while the page was closed')
  expect(localStorage).toHaveLength(0)
})
