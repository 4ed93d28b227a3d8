/*
 * Presses keys on a focused toggle button and then on a checkbox, and compares their state
 * afterwards.
 */
import { expect, test } from 'vitest'
import { userEvent } from 'vitest/browser'
import { ignoreMisplacedKeys } from './misplaced-keys.ts'

ignoreMisplacedKeys()

test('a key that is pressed twice or held switches something on, and not off again', async () => {
  document.body.innerHTML = '<button aria-pressed="false">Bold</button><input type="checkbox">'
  const button = document.querySelector('button')!
  button.onclick = () => {
    button.ariaPressed = String(button.ariaPressed === 'false')
  }
  button.focus()
  await userEvent.keyboard('{Enter}{Enter}')
  expect(button.ariaPressed).toBe('true')
  // Longer than the 300 ms within which a second press counts as the same one, so the next Enter
  // starts afresh.
  await new Promise((resolve) => setTimeout(resolve, 400))
  // Holds the key for four "keydown" events, then releases it.
  await userEvent.keyboard('{Enter>4/}')
  expect(button.ariaPressed).toBe('false')
  const checkbox = document.querySelector('input')!
  checkbox.focus()
  await userEvent.keyboard('  ')
  expect(checkbox.checked).toBe(true)
})
