/*
 * Tests the conversion of file entries to the stored form, without a server. The cases vary one
 * weekly event in Berlin time: its members and alerts are converted, its exceptions are reduced to
 * the changes or completed for Stalwart, and entries that cannot be imported are rejected with a
 * message for the user.
 */
import { expect, test } from 'vitest'
import type { JsonObject } from '../../../shared/lib/json.ts'
import { calendarImportEntry } from './import-entry.ts'

/**
 * One week after the start of the event, so it is an occurrence of the weekly rule.
 */
const date = '2032-05-10T10:00:00'
const event: JsonObject = {
  ...{ '@type': 'Event', uid: 'u', title: 'Plans', start: '2032-05-03T10:00:00', timeZone: 'Europe/Berlin' },
  ...{ duration: 'PT1H', locations: { k: { name: 'Kitchen' } }, recurrenceRules: [{ frequency: 'weekly' }] },
}

test('converts an entry to the members of the mail server, without reminders that would send mail', () => {
  // An alert without an `action` member, whose iCalendar action is kept as a raw property.
  const kept = (action: string) => ({ iCalendar: { name: 'valarm', properties: [['action', {}, 'unknown', action]] } })
  const alerts = { a: { action: 'email' }, b: { action: 'display' }, c: kept('AUDIO'), d: kept('NONE') }
  const participants = { p: { name: 'Ben', sendTo: { imip: 'mailto:ben@tavro.test' } } }
  const input = {
    ...event,
    id: 'x',
    method: 'REQUEST',
    replyTo: { imip: 'mailto:ben@tavro.test' },
    participants,
    alerts,
    links: { site: { href: 'www.example.org/plans' } },
  }
  const entry = calendarImportEntry(input, { reminders: true })
  expect(entry).toMatchObject({
    recurrenceRule: { frequency: 'weekly' },
    organizerCalendarAddress: 'mailto:ben@tavro.test',
    participants: { p: { name: 'Ben', calendarAddress: 'mailto:ben@tavro.test' } },
    useDefaultAlerts: false,
  })
  // `email` and `NONE` are dropped, `display` and `AUDIO` stay.
  expect(Object.keys(entry.alerts as object)).toEqual(['b', 'c'])
  for (const name of ['id', 'method', 'replyTo', 'recurrenceRules', 'links']) expect(entry).not.toHaveProperty(name)
  expect(calendarImportEntry(input, { isStalwart: true })).toMatchObject({ alerts: null })
})

test('an exception has only the changed members, or all of them on Stalwart', () => {
  const entry = (patch: JsonObject, options = {}) =>
    calendarImportEntry({ ...event, recurrenceOverrides: { [date]: patch } }, options).recurrenceOverrides
  expect(entry({ 'locations/k/name': 'Hall' })).toEqual({ [date]: { locations: { k: { name: 'Hall' } } } })
  // The start of the series is no default here: an occurrence on 10 May that moves to 3 May has
  // changed, so `start` is kept.
  expect(entry({ start: event.start })).toEqual({ [date]: { start: event.start } })
  expect(entry({})).toEqual({ [date]: {} })
  expect(entry({ excluded: true, title: 'x' })).toEqual({ [date]: { excluded: true } })
  // Just the start differs, yet title, duration and locations are repeated from the series.
  const whole = { title: 'Plans', start: '2032-05-10T12:00:00', duration: 'PT1H' }
  expect(entry({ start: whole.start }, { isStalwart: true })).toEqual({
    [date]: { ...whole, locations: event.locations },
  })
})

/** Each of many exceptions would repeat all of the many guests. */
function longWork(): JsonObject {
  // 1000 exceptions with 1000 guests each would make a million copies of a guest.
  const many = Array.from({ length: 1000 }, (_, index) => index)
  const dates = many.map((days) => Temporal.PlainDateTime.from(date).add({ days }).toString({ smallestUnit: 'second' }))
  return {
    participants: Object.fromEntries(many.map((id) => [`p${id}`, { name: 'Ben' }])),
    recurrenceOverrides: Object.fromEntries(dates.map((each) => [each, { title: 'Moved' }])),
  }
}

test.each([
  ['one occurrence of a task', { '@type': 'Task', recurrenceId: date }, 'Import a whole event'],
  ['a reply', { method: 'REPLY' }, 'Import a whole event'],
  ['a file of another server', { links: { a: { blobId: 'b' } } }, 'attachment references'],
  ['two rules', { recurrenceRules: [{ frequency: 'daily' }, { frequency: 'weekly' }] }, 'recurrence rules'],
  ['two organizers', { replyTo: { imip: 'mailto:a@b.c', web: 'https://b.c' } }, 'organizer'],
  ['a broken rule', { recurrenceRules: [{ frequency: 'daily', count: 0 }] }, 'repeat rule'],
  ['a negative duration', { duration: '-PT1H' }, 'duration'],
  ['an unknown time zone', { timeZone: 'Europe/Fernhill' }, 'time zone'],
  ['too much work', longWork(), 'too much nested data'],
  ['an exception with another uid', { recurrenceOverrides: { [date]: { uid: 'v' } } }, 'identity'],
])('rejects %s', (_, more, message) => {
  // Members of the row replace those of the valid event, and a string given to `toThrow` needs to
  // be just a part of the message.
  expect(() => calendarImportEntry({ ...event, ...more })).toThrow(message)
})
