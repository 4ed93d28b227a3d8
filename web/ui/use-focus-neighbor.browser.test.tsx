/*
 * Checks where the focus goes when the focused button of a dialog removes itself on being pressed.
 * Both tests render the same dialog and differ in how the button is pressed: with the mouse after
 * writing, or with Enter.
 */
import { useState } from 'react'
import { expect, test } from 'vitest'
import { userEvent } from 'vitest/browser'
import { render } from 'vitest-browser-react'
import { Modal } from './Modal.tsx'

function Reply() {
  const [hasNotice, setNotice] = useState(true)
  return (
    <Modal labelledBy="" className="">
      <textarea />
      <select>
        <option>Ada</option>
        <option>Ben</option>
      </select>
      <p>This message was sent to another address.</p>
      <div>
        {hasNotice && (
          <button type="button" onClick={() => setNotice(false)}>
            Keep current
          </button>
        )}
      </div>
    </Modal>
  )
}

test('somebody who has closed a notice with the mouse goes on writing, instead of changing the sender', async () => {
  const page = await render(<Reply />)
  const text = page.getByRole('textbox')
  await text.fill('Hello')
  await page.getByRole('button').click()
  // If the select had the focus, these keys would pick its option "Ben", and the text would stay
  // "Hello".
  await userEvent.keyboard(' Ben')
  await expect.element(text).toHaveValue('Hello Ben')
})

test('a removed control leaves the focus to the one before it, not to the first one of the dialog', async () => {
  const page = await render(<Reply />)
  ;(page.getByRole('button').element() as HTMLElement).focus()
  await userEvent.keyboard('{Enter}')
  // The `div` of the button is empty by now and the paragraph before it can't have the focus, so
  // the search backwards ends at the select.
  await expect.element(page.getByRole('combobox')).toHaveFocus()
})
