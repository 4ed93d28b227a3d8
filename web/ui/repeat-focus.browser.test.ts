/*
 * Checks when `repeatFocus` focuses a control a second time. The user agent is mocked, since the
 * function does nothing outside Firefox on X11. The timers are real, so the delays have to fit its
 * two steps of 100 ms.
 */
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { userEvent } from 'vitest/browser'
import { repeatFocus } from './repeat-focus.ts'

beforeEach(() => {
  vi.spyOn(navigator, 'userAgent', 'get').mockReturnValue('(X11; Linux x86_64; rv:153.0) Gecko/20100101 Firefox/153.0')
})
afterEach(() => vi.restoreAllMocks())

const wait = (ms: number) => new Promise((resolve) => setTimeout(resolve, ms))

/** Opens a dialog with this content and counts how often its first control, or the dialog itself, gets the focus again. */
function openDialog(content: string) {
  document.body.innerHTML = `<dialog tabindex="-1">${content}</dialog>`
  const dialog = document.querySelector('dialog')!
  dialog.showModal()
  const control = dialog.querySelector('textarea') ?? dialog
  control.focus()
  // Set after the first focus, so that only repetitions are counted.
  const focus = vi.fn()
  control.onfocus = focus
  repeatFocus()
  return focus
}

// Typing after 130 ms falls between the blur at about 100 ms and the focus at about 200 ms. The
// first key then brings the focus back early.
test.each([
  ['at once', 0, 0],
  ['while the text has lost the focus for a moment', 130, 1],
  ['later', 250, 1],
])('a text in a new dialog keeps all letters if people type %s', async (_, delay, repetitions) => {
  const focus = openDialog('<textarea></textarea>')
  await wait(delay)
  await userEvent.keyboard('Hello')
  await wait(250)
  expect(document.querySelector('textarea')!.value).toBe('Hello')
  expect(focus).toHaveBeenCalledTimes(repetitions)
})

test('a dialog that has the focus itself is not read twice', async () => {
  await userEvent.keyboard('{Enter}')
  const focus = openDialog('Settings')
  await wait(250)
  expect(focus).not.toHaveBeenCalled()
})
