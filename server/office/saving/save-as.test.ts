/*
 * Checks how names from headers are decoded, completed and shortened, and which combinations of
 * headers are refused. A plain object with two limits is enough for suggestedName, since it only
 * needs the capability.
 */
import { expect, test } from 'vitest'
import { suggestedName } from './relative-plan.ts'
import { officeHeaderName, officeRelativeRequest } from './relative-request.ts'

// A hyphen ends an encoded run and disappears, but may be missing at the end of the name. "+-"
// stands for a plus sign.
test.each([
  ['plain.odt', 'plain.odt'],
  ['+AOQ-rger', 'ärger'],
  ['a+AOQ', 'aä'],
  ['1+-1', '1+1'],
  ['+XwBT0Q-.docx', '开发.docx'],
  ['+2D3cSQ-', '\u{1f449}'],
  ['E+AwE-te', 'Éte'],
])('decodes the name %s', (header, name) => {
  expect(officeHeaderName(header)).toBe(name)
})

// Among these are an odd number of bytes ("+AO"), half a surrogate pair ("+2D0-"), a tab ("+AAk-")
// and leftover bits that aren't zero ("+AOR-").
test.each([['+AO'], ['+'], ['a+!'], ['+2D0-'], ['+AAk-'], ['+AOR-'], ['']])('rejects the name %j', (header) => {
  expect(() => officeHeaderName(header)).toThrow('Choose a valid name')
})

test.each([
  ['.pdf', 'Report.docx', 'Report.pdf'],
  ['.pdf', '.profile', '.profile.pdf'],
  ['Copy.odt', 'Report.docx', 'Copy.odt'],
])('applies the suggestion %s to %s: %s', (header, source, name) => {
  const request = officeRelativeRequest(
    { 'x-wopi-suggestedtarget': header, 'x-wopi-overwriterelativetarget': 'yes' },
    source,
  )
  expect(request).toEqual({ mode: 'suggested', name, overwrite: false })
})

test.each([
  [{}],
  [{ 'x-wopi-relativetarget': 'a', 'x-wopi-suggestedtarget': 'b' }],
  [{ 'x-wopi-relativetarget': 'a', 'x-wopi-overwriterelativetarget': 'yes' }],
  [{ 'x-wopi-relativetarget': 'a', 'x-wopi-size': '01' }],
])('rejects %j', (headers) => {
  expect(() => officeRelativeRequest(headers, 'x')).toThrow('Choose a valid name')
})

test('numbers and shortens a suggested name, but keeps its extension', () => {
  const files = { capability: { maxSizeFileNodeName: 20, forbiddenNameChars: '?' } }
  expect(suggestedName(files, 'a/b\n.odt', 0)).toBe('a_b_.odt')
  expect(suggestedName(files, 'Report.odt', 1)).toBe('Report (2).odt')
  // In UTF-8, three characters take 9 bytes, " (32)" 5 and ".odt" 4, which makes 18. A fourth
  // character would make 21, above the limit of 20.
  expect(suggestedName(files, '漢字漢字漢字漢字.odt', 31)).toBe('漢字漢 (32).odt')
  expect(() => suggestedName(files, 'a.?', 0)).toThrow('cannot create a legal name')
})
