/*
 * Checks how all-day series appear when single days of them have been replaced in their files.
 * Most tests write iCalendar lines with putFile and read them back through listEvents, which has
 * to show a replaced day at its new date only. They share one account, so each uses its own year
 * and UIDs, and its range covers just what it wrote. The last test needs no server data and calls
 * withDayKeys directly.
 */
import { afterAll, expect, test } from 'vitest'
import { overridesOf } from '../../../shared/calendar/calendar-overrides.ts'
import { listEvents } from '../events/event-range.ts'
import { startCalendarServers } from '../testing.ts'
import { CalendarsJmap } from './calendars.ts'
import { withDayKeys } from './changed-days.ts'

const servers = await startCalendarServers()
/**
 * The cast promises the compiler a first server. Only that one is used here, though all of them
 * are closed at the end.
 */
const [{ connection, accountId, putFile }] = servers as [(typeof servers)[0]]
afterAll(() => Promise.all(servers.map(({ mail }) => mail.close())))

test('shows each day that phones have changed in many series once, after a few views of the calendar', async () => {
  // More series than the five files that readFiles takes per view (MAX_FILES), so one view can't
  // settle them all.
  const names = Array.from({ length: 7 }, (_, index) => `Bins ${index}`)
  for (const name of names) {
    const common = ['BEGIN:VEVENT', `UID:${name}`, `SUMMARY:${name}`]
    const dayOf = (day: string, ...lines: string[]) => [...common, `DTSTART;VALUE=DATE:${day}`, ...lines, 'END:VEVENT']
    // The sequence differs from that of the series, which has none. That is what makes isDoubtful
    // have the file read.
    const moved = ['RECURRENCE-ID;VALUE=DATE:20370810', 'SEQUENCE:1']
    await putFile([...dayOf('20370803', 'RRULE:FREQ=WEEKLY;COUNT=2'), ...dayOf('20370811', ...moved)])
  }
  const range = { after: '2037-08-01T00:00:00', before: '2037-09-01T00:00:00', timeZone: 'UTC' }
  const look = async () => (await listEvents(new CalendarsJmap(connection, accountId), range)).items
  // This result isn't checked: two of the seven files are still unread. What was read is cached
  // per session, so the new CalendarsJmap of the next view finds it.
  await look()
  expect((await look()).map(({ start, title }) => `${start.slice(8, 10)} ${title}`).sort()).toEqual(
    ['03', '11'].flatMap((day) => names.map((name) => `${day} ${name}`)),
  )
})

test('shows a changed day even if its start and title are the same', async () => {
  const day = (...lines: string[]) => ['BEGIN:VEVENT', 'UID:notes', 'SUMMARY:Notes', ...lines, 'END:VEVENT']
  // The start equals the RECURRENCE-ID, so two rows can share day 10 and the title. Only the
  // sequence 6 tells recurrenceIdsOf which one to keep.
  const changed = ['RECURRENCE-ID;VALUE=DATE:20380510', 'SEQUENCE:6', 'LOCATION:Yard']
  await putFile([
    ...day('DTSTART;VALUE=DATE:20380503', 'RRULE:FREQ=WEEKLY;COUNT=3'),
    ...day('DTSTART;VALUE=DATE:20380510', ...changed),
  ])
  const range = { after: '2038-05-01T00:00:00', before: '2038-06-01T00:00:00', timeZone: 'UTC' }
  const { items } = await listEvents(new CalendarsJmap(connection, accountId), range)
  expect(items.map(({ start, location }) => `${start.slice(8, 10)} ${location}`)).toEqual(['03 ', '10 Yard', '17 '])
})

// The rule gives days 02, 03 and 04, and 03 moves to 04. The regular 04 has to stay beside it,
// unless EXDATE removes it.
test.each([
  ['another one', '2040', [], ['02 Shift', '04 Shift', '04 Swapped']],
  ['an excluded one', '2041', ['EXDATE;VALUE=DATE:20410504'], ['02 Shift', '04 Swapped']],
])('shows a day that was moved to that of %s', async (_, year, left, expected) => {
  const day = (title: string, ...lines: string[]) => [
    'BEGIN:VEVENT',
    `UID:shift ${year}`,
    `SUMMARY:${title}`,
    ...lines,
    'END:VEVENT',
  ]
  await putFile([
    ...day('Shift', `DTSTART;VALUE=DATE:${year}0502`, 'RRULE:FREQ=DAILY;COUNT=3', ...left),
    ...day('Swapped', `DTSTART;VALUE=DATE:${year}0504`, `RECURRENCE-ID;VALUE=DATE:${year}0503`),
  ])
  const range = { after: `${year}-05-01T00:00:00`, before: `${year}-06-01T00:00:00`, timeZone: 'UTC' }
  const { items } = await listEvents(new CalendarsJmap(connection, accountId), range)
  expect(items.map(({ start, title }) => `${start.slice(8, 10)} ${title}`).sort()).toEqual(expected)
})

test('shows the last day of a series after a phone has moved it to a later day', async () => {
  const day = (...lines: string[]) => ['BEGIN:VEVENT', 'UID:tins', 'SUMMARY:Tins', ...lines, 'END:VEVENT']
  // UNTIL still includes day 09, but its replacement on day 10 lies beyond the rule.
  await putFile([
    ...day('DTSTART;VALUE=DATE:20390502', 'RRULE:FREQ=WEEKLY;UNTIL=20390509'),
    ...day('DTSTART;VALUE=DATE:20390510', 'RECURRENCE-ID;VALUE=DATE:20390509'),
  ])
  const range = { after: '2039-05-01T00:00:00', before: '2039-06-01T00:00:00', timeZone: 'UTC' }
  const { items } = await listEvents(new CalendarsJmap(connection, accountId), range)
  expect(items.map(({ start }) => start.slice(8, 10))).toEqual(['02', '10'])
})

test('recognizes days that are written as midnights in a zone, and evaluates the rule once for all', () => {
  const days = Array.from({ length: 100 }, (_, index) => Temporal.PlainDate.from('2031-01-02').add({ days: index }))
  let evaluations = 0
  const recurrenceRule = {
    get frequency() {
      evaluations++
      return 'daily'
    },
  }
  // Day 2031-01-02 gets the key 2031-01-01T23:00:00. Both neighbouring days belong to the daily
  // rule, so the hour decides: 23 is past noon, which gives the later day.
  const series = {
    ...{ start: '2031-01-01T00:00:00', duration: 'P1D', showWithoutTime: true, recurrenceRule },
    recurrenceOverrides: Object.fromEntries(days.map((day) => [`${day.subtract({ days: 1 })}T23:00:00`, {}])),
  }
  const keys = Object.keys(overridesOf(withDayKeys(series)))
  expect(keys).toEqual(days.map((day) => `${day}T00:00:00`))
  // One evaluation may read the frequency several times, so the limit is the number of days, not
  // one.
  expect(evaluations).toBeLessThan(days.length)
})
