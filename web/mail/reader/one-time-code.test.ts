/*
 * Runs findOneTimeCode on short subjects and bodies, first those that contain a code and then
 * lookalikes that must give null. The last test covers the HTML conversion that precedes the
 * search, including its running time.
 */
import { expect, test } from 'vitest'
import { findOneTimeCode, htmlToPlainForCode } from './one-time-code.ts'

test.each([
  ['Your code is 483920', '', '483920', '483920'],
  ['Sign in', 'Your verification code: AB-482910 expires soon', 'AB-482910', '482910'],
  ['Your login code', 'Enter code 482 910 to go on.', '482 910', '482910'],
  ['Sign in', 'Your access code is ab-48291', 'ab-48291', 'ab-48291'],
  ['739201 is your Fernhold code', '', '739201', '739201'],
  ['Verify your address', 'Type 482910 on the page.', '482910', '482910'],
  ['Verify 4829', '', '4829', '4829'],
  ['Your code', 'Your code is 482910 0803 555 0199', '482910', '482910'],
  ['Security code', 'code: <b> K7P2Q9 </b>', 'K7P2Q9', 'K7P2Q9'],
])('%s / %s', (subject, body, display, copy) => {
  expect(findOneTimeCode(subject, body)).toEqual({ display, copy })
})

// The long message holds 1,200 × 5 = 6,000 characters before the code, which is just past the part
// that is searched. "Room 4829" fails because a bare number in the body needs six digits, while
// four are enough in the subject.
test.each([
  ['no keyword', 'Invoice 482910', 'Order 482910 shipped'],
  ['a year', 'Your code is 2025', ''],
  ['a price', 'Verify your order', 'Total $482910, ref #482911'],
  ['a short number in the body', 'Verify', 'Room 4829'],
  ['a code at the end of a long message', 'Hello', `${'word '.repeat(1_200)}your code is 482910`],
  ['the beginning of a longer number', 'Recharge PIN 1234 5678 9012', 'Your PIN: 1234-5678-9012-3456-7890'],
  ['a word that only contains a keyword', 'Postcode: 482910', ''],
])('%s is not a code', (_, subject, body) => {
  expect(findOneTimeCode(subject, body)).toBeNull()
})

test('finds a code in HTML in linear time', () => {
  // The reference &#57; is the digit 9, so the code is whole only after decoding.
  const html = '<head><title>x</title></head><style>a{}</style><p>Your code is&nbsp;<b>482&#57;10</b></p>'
  expect(findOneTimeCode('', htmlToPlainForCode(html))?.copy).toBe('482910')
  const start = performance.now()
  // Tags that are never closed are the worst case: searching for the end again from each of them
  // would take quadratic time.
  htmlToPlainForCode('<style>'.repeat(300_000))
  htmlToPlainForCode('<style'.repeat(300_000))
  expect(performance.now() - start).toBeLessThan(2_000)
})
