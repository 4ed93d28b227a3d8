/*
 * Checks that the dates of a series keep their moment when its zone is unknown, missing or counted
 * wrongly. The first test goes all the way round a running mail server: a file is put there,
 * listed as events, changed through a reminder and read back as raw lines over DAV. The other two
 * hand plain objects straight to `withFileZone` and `inZoneOfSeries`, and compare what comes back.
 */
import { expect, test } from 'vitest'
import { TestClient } from '../../../mailserver/client.ts'
import { anna } from '../../../mailserver/test-people.ts'
import type { EventSummary } from '../../../shared/calendar/calendar.ts'
import { listEvents } from '../events/event-range.ts'
import { inZone } from '../local-time.ts'
import { CalendarReminders } from '../reminders/calendar-reminders.ts'
import { families } from '../testing.ts'
import { CalendarsJmap } from './calendars.ts'
import { inZoneOfSeries, withFileZone } from './lost-zones.ts'

const [{ mail, connection, accountId, putFile }] = (await families()) as [Awaited<ReturnType<typeof families>>[0]]
const reader = new CalendarsJmap(connection, accountId)

async function shown(title: string): Promise<EventSummary[]> {
  const range = { after: '2032-07-01T00:00:00', before: '2032-08-01T00:00:00', timeZone: 'UTC' }
  const { items } = await listEvents(reader, range)
  return items.filter((item) => item.title.startsWith(title))
}

/**
 * Turns local times into UTC, so that the comparison holds whichever zone an item is told in.
 */
const momentOf = ({ start, timeZone }: EventSummary) => inZone(start, String(timeZone), 'UTC')

/** The lines of an event as phones read them. */
async function linesOf(uid: string): Promise<string[]> {
  const path = `/dav/cal/${encodeURIComponent(anna.login)}/default/`
  const body = `<C:text-match>${uid}</C:text-match>`
  const response = await new TestClient(mail, anna.login, anna.password).fetch(path, { method: 'REPORT', body })
  // Long lines of a calendar file are folded with a line break and a space. Unless they are joined
  // first, a line with the long zone name could not match as a whole.
  return (await response.text()).replaceAll('\r\n ', '').split('\r\n')
}

/**
 * The quotes belong to the value: a parameter that contains colons or commas needs them.
 */
const name = '"(UTC+01:00) Sarajevo, Skopje, Warsaw, Zagreb"'
const times = [`DTSTART;TZID=${name}:20320705T100000`, 'DURATION:PT1H', 'RRULE:FREQ=WEEKLY;COUNT=4']
const people = ['ORGANIZER:mailto:otto@elsewhere.test', `ATTENDEE;PARTSTAT=ACCEPTED:mailto:${anna.login}`]

test.each([
  ['stays in it where others go by it', people, `TZID=${name}`],
  ['is told in the zone that is meant where it is the own', [], 'TZID=Europe/Sarajevo'],
])('a series in a zone that the mail server does not know %s', async (_, guests, zone) => {
  // The number of guest lines keeps the two runs apart, as "Plans 2" and "Plans 0".
  const title = `Plans ${guests.length}`
  const left = `EXDATE;TZID=${name}:20320712T100000`
  await putFile(['BEGIN:VEVENT', `UID:${title}`, `SUMMARY:${title}`, ...guests, ...times, left, 'END:VEVENT'])
  const dates = await shown(title)
  // In July the zone is two hours ahead of UTC, despite the "+01:00" in its name, so 10:00 is
  // 08:00 here. The rule counts 5, 12, 19 and 26 July, and the EXDATE takes away the 12th.
  const moments = ['2032-07-05T08:00:00', '2032-07-19T08:00:00', '2032-07-26T08:00:00']
  expect(dates.map(momentOf)).toEqual(moments)

  const reminders = new CalendarReminders(connection, accountId)
  // With the 12th left out, the second listed date is 19 July, which the RECURRENCE-ID below must
  // name.
  const [, { id: listed, uid, recurrenceId }] = dates as [EventSummary, EventSummary]
  const date = { uid, recurrenceId, scope: 'occurrence' } as const
  const { id, selectionId, revision } = await reminders.reminders(listed, date)
  await reminders.saveReminders({ ...date, id, selectionId, revision, reminder: { mode: 'before', minutes: 5 } })
  expect((await shown(title)).map(momentOf)).toEqual(moments)
  expect(await linesOf(uid)).toEqual(
    expect.arrayContaining([
      `DTSTART;${zone}:20320705T100000`,
      `EXDATE;${zone}:20320712T100000`,
      `RECURRENCE-ID;${zone}:20320719T100000`,
    ]),
  )
})

test('a date that KDE has changed in a series without a zone stands for the date itself, and not beside it', () => {
  const changed = { title: 'Late plans', start: '2032-07-12T12:00:00' }
  const recurrenceRule = { frequency: 'weekly', count: 4 }
  const series = {
    start: '2032-07-05T10:00:00',
    recurrenceRule,
    recurrenceOverrides: { '2032-07-12T08:00:00': changed },
  }
  // The rule gives 10:00 on 12 July, but the change is keyed 08:00. Under that key it would match
  // no date of the rule and count as an additional one.
  expect(withFileZone(series, {}).recurrenceOverrides).toEqual({ '2032-07-12T10:00:00': changed })
})

test('the dates of a series stay at their time where KDE has left one out and the mail server counts them in UTC', () => {
  const timeZone = 'Europe/Berlin'
  const recurrenceOverrides = { '2032-07-12T10:00:00': { excluded: true } }
  const recurrenceRule = { frequency: 'weekly', count: 4 }
  // 10:00 in Berlin is 08:00 UTC in July. This value repeats the local time as UTC, which makes
  // the listed date below two hours late.
  const utcStart = '2032-07-05T10:00:00Z'
  const series = { start: '2032-07-05T10:00:00', utcStart, timeZone, recurrenceRule, recurrenceOverrides }
  const dateAt = (time: string, utc: string) => ({ start: time, recurrenceId: time, timeZone, utcStart: `${utc}Z` })
  const right = dateAt('2032-07-19T10:00:00', '2032-07-19T08:00:00')
  expect(inZoneOfSeries(dateAt('2032-07-19T12:00:00', '2032-07-19T10:00:00'), series, series)).toEqual(right)
  // A date that is already right must not be moved a second time.
  expect(inZoneOfSeries(right, series, series)).toEqual(right)
  // Here somebody has added a date two hours later.
  const added = { ...series, recurrenceOverrides: { '2032-07-19T12:00:00': {} } }
  const later = dateAt('2032-07-19T12:00:00', '2032-07-19T10:00:00')
  expect(inZoneOfSeries(later, added, added)).toEqual(later)
  // Here a phone has moved the date, and told its new time in UTC.
  const moved = {
    ...{ ...series, utcStart: '2032-07-05T08:00:00Z' },
    recurrenceOverrides: { '2032-07-19T10:00:00': { start: '2032-07-19T10:00:00' } },
  }
  expect(inZoneOfSeries(later, moved, moved)).toEqual(later)
})
