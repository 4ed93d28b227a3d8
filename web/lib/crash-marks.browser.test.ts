import { afterAll, afterEach, beforeAll, expect, test, vi } from 'vitest'
import { followPageEnd, forgetCrash, hasCrashed, markForCrash, markWhilePainted } from './crash-marks.ts'

const LETTER = 'a letter in the folder Divorce'

/** Other tests run beside this one, and clear what they share with it. */
const own = vi.spyOn(window, 'localStorage', 'get').mockReturnValue(sessionStorage)
afterAll(() => own.mockRestore())
beforeAll(followPageEnd)
afterEach(() => {
  window.dispatchEvent(new Event('pageshow'))
  localStorage.clear()
})

/** Leaves the mark of another page, which set it so many milliseconds ago. */
function leaveMark(owner: string, age: number): void {
  const done = markForCrash(LETTER)
  const [key] = Object.keys(localStorage) as [string]
  done()
  localStorage.setItem(key, `${owner} ${Date.now() - age}`)
}

test('what a page was at when it ended waits until somebody wants it', async () => {
  leaveMark('gone', 100)
  expect(JSON.stringify(localStorage)).not.toContain('Divorce')
  expect(await hasCrashed('another letter')).toBe(false)
  expect(await hasCrashed(LETTER)).toBe(true)
  forgetCrash(LETTER)
  expect(await hasCrashed(LETTER)).toBe(false)
})

test('what another page is still at is no crash, unless that one stands still', async () => {
  await navigator.locks.request('tavro-page:other', async () => {
    leaveMark('other', 100)
    expect(await hasCrashed(LETTER)).toBe(false)
    leaveMark('other', 20_000)
    expect(await hasCrashed(LETTER)).toBe(true)
  })
})

test('what comes while nobody looks is marked only once somebody does', () => {
  const hidden = vi.spyOn(document, 'hidden', 'get').mockReturnValue(true)
  const done = markForCrash(LETTER)
  expect(localStorage).toHaveLength(0)
  hidden.mockRestore()
  document.dispatchEvent(new Event('visibilitychange'))
  expect(localStorage).toHaveLength(1)
  done()
})

test('nothing stays marked that went well, or that was left', async () => {
  const first = markForCrash(LETTER)
  const second = markWhilePainted(LETTER, () => true)
  first()
  expect(localStorage).toHaveLength(1)
  expect(await hasCrashed(LETTER)).toBe(false)
  await expect.poll(() => localStorage.length).toBe(0)
  second()

  markForCrash(LETTER)
  window.dispatchEvent(new Event('pagehide'))
  markForCrash('what came while the page was closed')
  expect(localStorage).toHaveLength(0)
})
