import type { ClipboardEvent } from 'react'
import { expect, test } from 'vitest'
import { pasteAddresses } from './address-input.ts'

/** Pastes into a field with the caret at "|". */
function paste(before: string, pasted: string, separator?: string): string {
  const field = document.createElement('input')
  document.body.append(field)
  field.value = before.replace('|', '')
  field.focus()
  field.setSelectionRange(before.indexOf('|'), before.indexOf('|'))
  const clipboardData = new DataTransfer()
  clipboardData.setData('text/plain', pasted)
  let isHandled = false
  const event = { currentTarget: field, clipboardData, preventDefault: () => (isHandled = true) }
  pasteAddresses(event as unknown as ClipboardEvent<HTMLInputElement>, separator)
  if (!isHandled) document.execCommand('insertText', false, pasted)
  field.remove()
  return field.value
}

test.each([
  ['|', 'b@x.test', 'b@x.test'],
  ['a@x.test|', 'b@x.test', 'a@x.test, b@x.test'],
  ['a@x.test|', 'B <b@x.test>; c@x.test', 'a@x.test, b@x.test, c@x.test'],
  ['a@x.test, |', 'b@x.test', 'a@x.test, b@x.test'],
  ['a@x|.test, c@x.test', 'b@x.test', 'a@x.test, b@x.test, c@x.test'],
  ['a@|', 'x.test', 'a@x.test'],
])('pasting addresses keeps those that are there: %s', (before, pasted, expected) => {
  expect(paste(before, pasted)).toBe(expected)
})

test.each([
  ['|', 'b@x.test', 'b@x.test, '],
  ['a@x.test|, ', 'B <b@x.test>\nc@x.test', 'a@x.test, b@x.test, c@x.test, '],
  ['a@x.test|, c@x.test', 'b@x.test', 'a@x.test, b@x.test, c@x.test'],
  ['a@x.test, |', 'Ben', 'a@x.test, Ben'],
])('the next address can be typed behind pasted ones at the end: %s', (before, pasted, expected) => {
  expect(paste(before, pasted, ', ')).toBe(expected)
})
