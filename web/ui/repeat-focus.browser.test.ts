import { afterEach, expect, test, vi } from 'vitest'
import { userEvent } from 'vitest/browser'
import { repeatFocus } from './repeat-focus.ts'

afterEach(() => vi.restoreAllMocks())

test.each([
  ['at once', 0, 0],
  ['while the text has lost the focus for a moment', 130, 1],
  ['later', 250, 1],
])('a text in a new dialog keeps all letters if people type %s', async (_, delay, repetitions) => {
  vi.spyOn(navigator, 'userAgent', 'get').mockReturnValue('(X11; Linux x86_64; rv:153.0) Gecko/20100101 Firefox/153.0')
  document.body.innerHTML = '<dialog><textarea autofocus></textarea></dialog>'
  const dialog = document.querySelector('dialog')!
  dialog.showModal()
  const text = dialog.querySelector('textarea')!
  const focus = vi.fn()
  text.onfocus = focus
  repeatFocus()
  await new Promise((resolve) => setTimeout(resolve, delay))
  await userEvent.keyboard('Hello')
  await new Promise((resolve) => setTimeout(resolve, 250))
  expect(text.value).toBe('Hello')
  expect(focus).toHaveBeenCalledTimes(repetitions)
})
