import type { ClipboardEvent } from 'react'
import { expect, test } from 'vitest'
import { pasteAddresses } from './address-input.ts'

test.each([
  ['|', 'b@x.test', 'b@x.test'],
  ['a@x.test|', 'b@x.test', 'a@x.test, b@x.test'],
  ['a@x.test|', 'B <b@x.test>; c@x.test', 'a@x.test, b@x.test, c@x.test'],
  ['a@x.test, |', 'b@x.test', 'a@x.test, b@x.test'],
  ['a@x|.test, c@x.test', 'b@x.test', 'a@x.test, b@x.test, c@x.test'],
  ['a@|', 'x.test', 'a@x.test'],
])('pasting addresses keeps those that are there: %s', (before, pasted, expected) => {
  const field = document.createElement('input')
  document.body.append(field)
  field.value = before.replace('|', '')
  field.focus()
  field.setSelectionRange(before.indexOf('|'), before.indexOf('|'))
  const clipboardData = new DataTransfer()
  clipboardData.setData('text/plain', pasted)
  let isHandled = false
  const preventDefault = () => (isHandled = true)
  pasteAddresses({ currentTarget: field, clipboardData, preventDefault } as unknown as ClipboardEvent<HTMLInputElement>)
  if (!isHandled) document.execCommand('insertText', false, pasted)
  expect(field.value).toBe(expected)
  field.remove()
})
