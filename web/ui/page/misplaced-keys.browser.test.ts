/*
 * Sends keydown events that listeners on the window can cancel, in which case dispatchEvent
 * returns false. The presses of a test have to follow one another within 300 ms, or they no longer
 * count as one.
 */
import { expect, test } from 'vitest'
import { ignoreMisplacedKeys } from './misplaced-keys.ts'

ignoreMisplacedKeys()

/** Returns whether the key has an effect. */
const press = (target: Element, key: string) =>
  target.dispatchEvent(new KeyboardEvent('keydown', { key, bubbles: true, cancelable: true }))

test('a key that is pressed twice switches something on, and not off again', () => {
  document.body.innerHTML = '<button aria-pressed="false">Bold</button><input type="checkbox"><button>Next</button>'
  const [bold, next] = document.querySelectorAll('button')
  const checkbox = document.querySelector('input')!
  expect(press(bold!, 'Enter')).toBe(true)
  // On the same element, the second Enter is dropped only because the state differs from the one
  // remembered at the first.
  bold!.ariaPressed = 'true'
  expect(press(bold!, 'Enter')).toBe(false)
  expect(press(checkbox, ' ')).toBe(true)
  checkbox.checked = true
  expect(press(checkbox, ' ')).toBe(false)
  for (const _ of [1, 2]) expect(press(next!, 'Enter')).toBe(true)
})

test('a second Escape counts after a click, and not otherwise', () => {
  expect(press(document.body, 'Escape')).toBe(true)
  expect(press(document.body, 'Escape')).toBe(false)
  // Clears the remembered Escape, so the next one has nothing to be compared with.
  document.body.dispatchEvent(new MouseEvent('mousedown', { bubbles: true }))
  expect(press(document.body, 'Escape')).toBe(true)
})
