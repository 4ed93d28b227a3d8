/*
 * Checks what `calendarFile` accepts, refuses and leaves out. A table of single entries, each a
 * small variation of one valid event, is exported as `ics` and must either give an event or fail
 * with a certain message. A last test covers the JSON backup and its limit on entries.
 */
import { expect, test } from 'vitest'
import type { JsonObject } from '../../../shared/lib/json.ts'
import { calendarFile } from './calendar-file.ts'

const event = { '@type': 'Event', uid: 'u1', start: '2031-03-03T09:00:00', timeZone: 'Europe/Berlin' }
/**
 * The given members come last, so a case can add to the monthly rule or replace its frequency.
 */
const repeating = (rule: JsonObject) => ({ ...event, recurrenceRule: { frequency: 'monthly', ...rule } })
const guest = (member: JsonObject) => ({
  ...event,
  participants: { a: { calendarAddress: 'mailto:a@b.c', ...member } },
})
/**
 * `nested(2)` gives `{ x: { x: {} } }`. The table uses it on both sides of the limit: 30 levels
 * pass and 31 don't.
 */
const nested = (depth: number): JsonObject => (depth === 0 ? {} : { x: nested(depth - 1) })

// The second value is the expected message, or undefined where the export must succeed. The case
// with `__proto__` goes through `JSON.parse` because an object literal would set the prototype
// instead of creating a member of that name.
test.each<[JsonObject, string | undefined]>([
  [{ ...event, uid: '' }, 'This calendar entry has no stable identity.'],
  [{ ...event, '@type': 'Group' }, 'This calendar entry has no stable identity.'],
  [JSON.parse('{"@type":"Event","uid":"u","x":{"__proto__":1}}'), 'This event contains a reserved field.'],
  [{ ...event, ...nested(30) }, undefined],
  [{ ...event, ...nested(31) }, 'This event contains too much nested data to export.'],
  [{ ...event, links: { a: { href: 'https://a.b/\r\nATTENDEE:x' } } }, 'An event address cannot be exported safely.'],
  [{ ...event, links: { a: { href: 'www.a.b' } }, organizerCalendarAddress: 'Anna' }, undefined],
  [
    { ...event, timeZone: 'Mars/Olympus' },
    'This time zone cannot be represented in a calendar file. Download a full JSON backup instead.',
  ],
  [repeating({ count: 3, until: '2031-04-03T09:00:00' }), 'A recurrence end is invalid.'],
  [repeating({ until: '2031-02-30T09:00:00' }), 'A recurrence end date is invalid.'],
  [repeating({ byMonthDay: [0] }), 'A recurrence date selector is invalid.'],
  [{ ...repeating({}), recurrenceRules: [{ frequency: 'monthly' }] }, undefined],
  [
    { ...repeating({}), recurrenceRules: [{ frequency: 'daily' }] },
    'This event has conflicting recurrence rules. Download a full backup instead.',
  ],
  [guest({ sendTo: { imip: 'mailto:a@b.c' } }), undefined],
  [
    guest({ sendTo: { imip: 'mailto:other@b.c' } }),
    'This event has conflicting participant addresses. Download a full backup instead.',
  ],
  // Properties of Outlook as the mail server stores them: a text with several lines, and one without a value.
  [
    {
      ...event,
      iCalendar: {
        properties: [
          ['x-alt-desc', {}, 'unknown', 'a\nb'],
          ['location', {}, 'unknown', []],
        ],
      },
    },
    undefined,
  ],
  [
    { ...event, iCalendar: { properties: [['x:y', {}, 'unknown', 'a']] } },
    'A preserved calendar property cannot be exported safely.',
  ],
])('%j: %s', (entry, complaint) => {
  // Stays a function, since `toThrow` has to make the call itself to catch the error.
  const made = () => calendarFile([entry], 'ics')
  if (complaint) expect(made).toThrow(complaint)
  else expect(made()).toContain('BEGIN:VEVENT')
})

test('a backup keeps all members except those that only the server understands', () => {
  const entry = {
    ...repeating({}),
    id: 'e1',
    calendarIds: { c: true },
    utcStart: 'x',
    organizerCalendarAddress: 'mailto:a@b.c',
  }
  const { '@type': type, title, entries } = JSON.parse(calendarFile([entry], 'json', 'Work'))
  // Only these three members are dropped. The organizer's address stays in `kept`, so the backup
  // must still have it.
  const { id: _, calendarIds: __, utcStart: ___, ...kept } = entry
  expect({ type, title, entries }).toEqual({ type: 'Group', title: 'Work', entries: [kept] })
  // One entry repeated 5001 times is enough to pass the limit, as the number counts and not the
  // content.
  expect(() => calendarFile(Array(5001).fill(entry), 'json')).toThrow('Choose a calendar file or a full JSON backup.')
})
