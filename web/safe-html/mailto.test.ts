/*
 * Checks that a mailto link is either converted as a whole or rejected with null.
 */
import { expect, test } from 'vitest'
import { parseMailtoUrl } from './mailto.ts'

test('returns all fields for the composer, without duplicate addresses', () => {
  // The address of the path is joined with that of the `to` parameter, the repeated one is
  // dropped, and the unknown `x` is ignored.
  const link =
    'MAILTO:ann@example.org,ann@example.org?cc=bo@example.org&to=cy@example.org&subject=Tea%20%26%20cake&body=a%0D%0Ab&x=1'
  expect(parseMailtoUrl(link)).toEqual({
    to: 'ann@example.org, cy@example.org',
    cc: 'bo@example.org',
    bcc: '',
    subject: 'Tea & cake',
    body: 'a\nb',
  })
  expect(parseMailtoUrl('mailto:?to=ann@example.org')?.to).toBe('ann@example.org')
})

/**
 * The addresses differ, because duplicates are removed before the count is checked.
 */
const people = (count: number) => Array.from({ length: count }, (_, i) => `a${i}@example.org`).join(',')

// The counts are one above the limits: 21 parameters for 20, and 101 addresses for 100.
test.each([
  ['another scheme', 'http://example.org'],
  ['two subjects', 'mailto:a@example.org?subject=a&subject=b'],
  ['a fragment', 'mailto:a@example.org#x'],
  ['a trailing "&"', 'mailto:a@example.org?subject=a&'],
  ['21 parameters', `mailto:a@example.org?${Array(21).fill('x=1').join('&')}`],
  ['101 addresses', `mailto:${people(101)}`],
  ['a header injected into the subject', 'mailto:a@example.org?subject=a%0D%0ABcc:b@example.org'],
  ['a name with its address', 'mailto:Ann%20%3Ca@example.org%3E'],
  ['a domain without a dot', 'mailto:a@localhost'],
  ['broken encoding', 'mailto:a%@example.org'],
])('rejects %s', (_, link) => {
  expect(parseMailtoUrl(link)).toBeNull()
})
