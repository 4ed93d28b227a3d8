/*
 * Checks which JMAP conditions come out of the search fields, and which message each kind of
 * invalid input causes.
 */
import { expect, test } from 'vitest'
import { searchConditions } from './search-conditions.ts'

test('converts the fields in a fixed order and ignores empty ones', () => {
  const fields = {
    attachments: true,
    unread: true,
    starred: false,
    before: '2026-02-01T00:00:00.000Z',
    after: '2026-01-31T23:59:59.999Z',
    mailboxId: ' a ',
    subject: '   ',
    from: 'ada',
    keyword: 'work',
  }
  // The order is that of the field lists in the code, not of the input. `starred: false` adds
  // nothing, and only `before` loses its fraction, because .999 isn't zero.
  expect(searchConditions(JSON.stringify(fields))).toEqual([
    { hasKeyword: 'work' },
    { from: 'ada' },
    { inMailbox: 'a' },
    { after: '2026-01-31T23:59:59.999Z' },
    { before: '2026-02-01T00:00:00Z' },
    { notKeyword: '$seen' },
    { hasAttachment: true },
  ])
  expect([undefined, null, '', {}].flatMap((raw) => searchConditions(raw))).toEqual([])
})

// The text "null" fails, although the value null counts as no fields. 501 characters are one above
// the limit, 30 February has the right format but doesn't exist, and equal dates fail too.
test.each([
  ['{', 'Invalid search options.'],
  ['null', 'Invalid search options.'],
  [[], 'Invalid search options.'],
  [{ size: 1 }, 'Invalid search options.'],
  [{ keyword: '$seen' }, 'Choose a valid tag.'],
  [{ subject: 'a\tb' }, 'Check the search fields.'],
  [{ from: 'x'.repeat(501) }, 'Check the search fields.'],
  [{ after: '2026-02-30T00:00:00.000Z' }, 'Choose valid search dates.'],
  [{ after: '2026-02-03T00:00:00Z' }, 'Choose valid search dates.'],
  [{ before: '2026-02-03' }, 'Choose valid search dates.'],
  [
    { after: '2026-02-03T00:00:00.000Z', before: '2026-02-03T00:00:00.000Z' },
    'The end date must follow the start date.',
  ],
  [{ unread: 1 }, 'Invalid search filter.'],
])('%j: %s', (fields, message) => {
  expect(() => searchConditions(fields)).toThrow(message)
})
