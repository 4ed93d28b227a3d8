/*
 * Checks how pasted text turns into a list of addresses, both in a real input field and in the
 * extraction alone. The field cases go through `paste`, which puts the caret where "|" stands and
 * returns the field's final value. The other cases call `pastedAddresses` directly, where
 * undefined means that the text can be inserted as it is. Focus, selection and editing commands of
 * a browser are needed.
 */
import type { ClipboardEvent } from 'react'
import { expect, test } from 'vitest'
import { pasteAddresses, pastedAddresses } from './address-input.ts'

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
  // A made-up event has no default action, so a paste that the handler leaves alone is inserted
  // here. That happens for `x.test` after `a@`, which contains no "@".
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

// Of two spellings, the first decides the position and the last the capital letters: Jonas, Mira,
// jonas becomes jonas, Mira.
test.each([
  ['jonas@tavro.test', undefined],
  ['the whole family', undefined],
  ['mailto:jonas@tavro.test?subject=Pond', 'jonas@tavro.test'],
  ['"Lindqvist, Jonas" <jonas@tavro.test>; \'mira@tavro.test\' <mira@tavro.test>', 'jonas@tavro.test, mira@tavro.test'],
  ['jonas@tavro.test\tJonas\r\n<mira@tavro.test>\r\n', 'jonas@tavro.test, mira@tavro.test'],
  ['Write to jonas@tavro.test.', 'jonas@tavro.test'],
  ['Jonas@tavro.test\nMira@tavro.test\njonas@tavro.test', 'jonas@tavro.test, Mira@tavro.test'],
  ['jonas@\u200btav\u00adro.test\u2060', 'jonas@tavro.test'],
  ['邮箱：jonas@tavro.test，mira＠tavro.test。', 'jonas@tavro.test, mira@tavro.test'],
  ['jonas@tavro.test、mira@tavro.test', 'jonas@tavro.test, mira@tavro.test'],
  ["„jonas@tavro.test“ 'mira@tavro.test' o’neil@tavro.test?", "jonas@tavro.test, mira@tavro.test, o'neil@tavro.test"],
  ['メールはjonas@tavro.testまで', 'jonas@tavro.test'],
  ['用户@例子.中国', undefined],
  ['jonas@ tavro.test\nmira @tavro.test\nada@@tavro.test', 'jonas@ tavro.test, mira @tavro.test, ada@@tavro.test'],
  ['Lunch @ 12.30 with jonas@tavro.test', 'jonas@tavro.test'],
  ['Help @ Shop.com <help@tavro.test>; "Jonas @tavro.test" <jonas@tavro.test>', 'help@tavro.test, jonas@tavro.test'],
])('pasting %j into an address field inserts %j', (text, expected) => {
  expect(pastedAddresses(text)).toBe(expected)
})

// The colon keeps this text from counting as plain, so only the check for "@" prevents the slow
// search.
test('pasting the address of a copied image into an address field does not block the page', () => {
  expect(pastedAddresses(`data:image/png;base64,${'A'.repeat(200_000)}`)).toBeUndefined()
})
