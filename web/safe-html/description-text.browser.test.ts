/*
 * Checks the conversion of event descriptions to plain text, for HTML declared as such, HTML
 * declared as plain text, and plain text that only resembles HTML.
 */
import { expect, test } from 'vitest'
import { descriptionAsText } from './description-text.ts'

test.each([
  ['text/html', '<p>One</p><p>Two &amp; <b>three</b> m<sup>2</sup></p>', 'One\nTwo & three m²'],
  ['text/html', '<p>Room <s>2</s> 3</p>', 'Room ~~2~~ 3'],
  // As written by Google Calendar.
  [
    'text/plain',
    '<b>Agenda</b><br>One<br/>Two<br><a href="https://meet.example/abc?x=1&amp;y=2">Join</a>\n\nBring <u>cake</u>',
    'Agenda\nOne\nTwo\nJoin (https://meet.example/abc?x=1&y=2)\n\nBring cake',
  ],
  ['text/plain', 'Bring:<ul><li>Cake</li><li>Room 5</li></ul>3 people', 'Bring:\nCake\nRoom 5\n3 people'],
  ['text/plain', '<a href="https://www.example/url?q=https://a.example">https://a.example</a>', 'https://a.example'],
  ['text/plain', '<a href="javascript:alert(1)">Here</a>', 'Here'],
  ['text/plain', 'a < b, write to <ann@tavro.test> &amp; <https://a.example>', undefined],
])('converts a description in %s', (type, description, text = description) => {
  // A row that ends in undefined takes the default of the third parameter, so the description
  // itself is expected back unchanged.
  expect(descriptionAsText(description, type)).toBe(text)
})
