/*
 * Checks the dropped trunk zero, removed punctuation, converted digits and the encoded # in call
 * links.
 */
import { expect, test } from 'vitest'
import { phoneLink } from './phone-link.ts'

test.each([
  ['+44 (0)20 1234', 'tel:+44201234'],
  ['(0)20 12-34', 'tel:0201234'],
  ['٠١٠٠ ۱۲۳', 'tel:0100123'],
  ['*556#', 'tel:*556%23'],
])('calls %s at %s', (number, link) => {
  expect(phoneLink(number)).toBe(link)
})
