/*
 * Checks in a browser that an empty password field takes the focus from a button once the field is
 * mounted again.
 */
import { expect, test } from 'vitest'
import { render } from 'vitest-browser-react'
import { Modal } from '../ui/Modal.tsx'
import { recoverFocus } from '../ui/page/recover-focus.ts'
import { focusEmptyField } from './focus-empty-field.ts'

recoverFocus()

test('the password has the focus again after the list of servers has loaded', async () => {
  const form = (isLoading: boolean) => (
    <Modal labelledBy="" className="">
      <button type="button">Back to settings</button>
      {isLoading ? 'Loading connection settings...' : <input ref={focusEmptyField} type="password" />}
    </Modal>
  )
  const page = await render(form(false))
  // Loading unmounts the focused input, and the button must hold the focus first, or the last step
  // would prove nothing.
  await page.rerender(form(true))
  await expect.element(page.getByRole('button')).toHaveFocus()
  await page.rerender(form(false))
  expect(document.activeElement).toBeInstanceOf(HTMLInputElement)
})
