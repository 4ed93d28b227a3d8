/*
 * Tests how calendar entries get their real time zone back when the mail server doesn't know the
 * TZID in their file. Most tests put an iCalendar file on a started server, list the events again,
 * and compare their starts as moments in UTC. Some also change an event through reminders or
 * calendar messages, and check which TZID the stored file then has. The tests of `withZoneOfFile`
 * and `inZoneOfSeries` pass plain objects instead, and need no server data. All other tests share
 * one account, so each uses its own titles to keep its entries apart.
 */
import { expect, test } from 'vitest'
import { anna } from '../../../mailserver/test-people.ts'
import type { EventSummary } from '../../../shared/calendar/calendar.ts'
import type { MailCalendarItem } from '../../../shared/calendar/calendar-mail.ts'
import type { Fetcher } from '../../jmap/protocol.ts'
import { withChanges } from '../../jmap/testing.ts'
import { calendarTimeZone } from '../conversion/calendar-timezones.ts'
import { componentText } from '../conversion/icalendar-text.ts'
import { listEvents } from '../events/event-range.ts'
import { changeZone } from '../local-time.ts'
import { CalendarMailCancel } from '../mail/calendar-mail-cancel.ts'
import { calendarMailPreview } from '../mail/calendar-mail-preview.ts'
import { CalendarMailUpdate } from '../mail/calendar-mail-update.ts'
import { receiveFiles, vevent } from '../mail/testing.ts'
import { CalendarReminders } from '../reminders/calendar-reminders.ts'
import { startCalendarServers } from '../testing.ts'
import { CalendarsJmap } from './calendars.ts'
import { inZoneOfSeries, withZoneOfFile } from './lost-zones.ts'

const [{ mail, connection, accountId, putFile, linesOf }] = (await startCalendarServers()) as [
  Awaited<ReturnType<typeof startCalendarServers>>[0],
]
const reader = new CalendarsJmap(connection, accountId)

/**
 * Filters by the start of the title because entries of earlier tests stay in the account. The
 * range is July 2032, so a test with dates in another month has to call `listEvents` itself.
 */
async function eventsTitled(title: string, calendars = reader): Promise<EventSummary[]> {
  const range = { after: '2032-07-01T00:00:00', before: '2032-08-01T00:00:00', timeZone: 'UTC' }
  const { items } = await listEvents(calendars, range)
  return items.filter((item) => item.title.startsWith(title))
}

/**
 * Comparing in UTC makes the result independent of the zone that an event is listed in. A start at
 * 10:00 in Europe/Sarajevo in July gives 08:00.
 */
const momentOf = ({ start, timeZone }: EventSummary) => changeZone(start, String(timeZone), 'UTC')

/**
 * The quotes are part of the value, since iCalendar requires them around a parameter with colons
 * or commas. The offset in the name is that of winter. A reader that trusts it in July gets 09:00
 * in UTC for 10:00, instead of 08:00.
 */
const name = '"(UTC+01:00) Sarajevo, Skopje, Warsaw, Zagreb"'
/**
 * The order matters, as `times.slice(0, 2)` is used below for the start and duration without the
 * rule. The four weekly dates are 5, 12, 19 and 26 July, all within the range of `eventsTitled`.
 */
const times = [`DTSTART;TZID=${name}:20320705T100000`, 'DURATION:PT1H', 'RRULE:FREQ=WEEKLY;COUNT=4']
const people = ['ORGANIZER:mailto:otto@elsewhere.test', `ATTENDEE;PARTSTAT=ACCEPTED:mailto:${anna.login}`]

test.each([
  ['keeps it if it has guests', people, `TZID=${name}`],
  ['is written in the zone that was found if it has no guests', [], 'TZID=Europe/Sarajevo'],
])('a series with a TZID that the mail server does not know %s', async (_, guests, zone) => {
  // The number of guest lines, 2 or 0, gives each case its own title and UID.
  const title = `Plans ${guests.length}`
  const exclusion = `EXDATE;TZID=${name}:20320712T100000`
  await putFile(['BEGIN:VEVENT', `UID:${title}`, `SUMMARY:${title}`, ...guests, ...times, exclusion, 'END:VEVENT'])
  const dates = await eventsTitled(title)
  // 12 July is missing because of the EXDATE. It has to be understood in the same zone as the
  // start, or it would match no occurrence.
  const moments = ['2032-07-05T08:00:00', '2032-07-19T08:00:00', '2032-07-26T08:00:00']
  expect(dates.map(momentOf)).toEqual(moments)

  const reminders = new CalendarReminders(connection, accountId)
  // The second listed date is 19 July, as 12 July is excluded. That is why the file is expected to
  // have a RECURRENCE-ID for 19 July below.
  const [, { id: listed, uid, recurrenceId }] = dates as [EventSummary, EventSummary]
  const date = { uid, recurrenceId, scope: 'occurrence' } as const
  const { id, selectionId, revision } = await reminders.reminders(listed, date)
  await reminders.saveReminders({ ...date, id, selectionId, revision, reminder: { mode: 'before', minutes: 5 } })
  // Saving a reminder for one date creates an exception. If its RECURRENCE-ID were in another zone
  // than the series, that date could be listed twice or at a wrong time.
  expect((await eventsTitled(title)).map(momentOf)).toEqual(moments)
  expect(await linesOf(uid)).toEqual(
    expect.arrayContaining([
      `DTSTART;${zone}:20320705T100000`,
      `EXDATE;${zone}:20320712T100000`,
      `RECURRENCE-ID;${zone}:20320719T100000`,
    ]),
  )
})

test.each([
  ['keeps it if somebody else organizes it', people, `TZID=${name}`],
  ['is written in the zone that was found if it has no guests', [], 'TZID=Europe/Sarajevo'],
])('a single meeting with a TZID that the mail server does not know %s', async (_, guests, zone) => {
  const title = `Talk ${guests.length}`
  await putFile(['BEGIN:VEVENT', `UID:${title}`, `SUMMARY:${title}`, ...guests, ...times.slice(0, 2), 'END:VEVENT'])
  const reminders = new CalendarReminders(connection, accountId)
  const [{ id: listed, uid }] = (await eventsTitled(title)) as [EventSummary]
  const event = { uid, recurrenceId: null, scope: 'series' } as const
  const { id, selectionId, revision } = await reminders.reminders(listed, event)
  await reminders.saveReminders({ ...event, id, selectionId, revision, reminder: { mode: 'before', minutes: 5 } })
  expect((await eventsTitled(title)).map(momentOf)).toEqual(['2032-07-05T08:00:00'])
  expect(await linesOf(uid)).toContain(`DTSTART;${zone}:20320705T100000`)
})

test('messages about single occurrences apply at the right time, and the series keeps the TZID of its file', async () => {
  const uid = 'Letters'
  const titled = [`SUMMARY:${uid}`]
  // Outlook ends a series with its last start in UTC.
  await putFile(vevent(uid, [...titled, ...times.slice(0, 2), 'RRULE:FREQ=WEEKLY;UNTIL=20320726T080000Z']))
  // `id` is everything after the name RECURRENCE-ID, including the colon, so that one message can
  // give it in UTC and the other with a TZID.
  const receiveMessage = async (method: string, date: string, id: string, time: string) => {
    const properties = [`RECURRENCE-ID${id}`, `DTSTART;TZID=${name}:${date}T${time}`, 'DURATION:PT1H']
    // The message needs a later DTSTAMP than the file from the same helper, as that tells which of
    // the two is newer.
    const lines = vevent(uid, [...titled, ...properties]).map((line) => line.replace('DTSTAMP:2032', 'DTSTAMP:2033'))
    const selection = { messageId: receiveFiles({ mail }, method, lines), partId: '' }
    const { items } = await calendarMailPreview(connection, accountId, { ...selection, calendarAccountId: accountId })
    const [{ sourceRevision, event }] = items as [MailCalendarItem]
    return { selection: { ...selection, sourceRevision }, moment: momentOf(event) }
  }
  // The RECURRENCE-ID 08:00 in UTC means the occurrence at 10:00 local time. It moves to 15:00,
  // which is 13:00 in UTC.
  const moved = await receiveMessage('REQUEST', '20320712', ':20320712T080000Z', '150000')
  expect(moved.moment).toBe('2032-07-12T13:00:00')
  const updates = new CalendarMailUpdate(connection, accountId, accountId)
  const { targets } = await updates.preview(moved.selection)
  await updates.apply(moved.selection, [{ id: targets[0]!.id, revision: targets[0]!.revision }])
  const cancellation = await receiveMessage('CANCEL', '20320719', `;TZID=${name}:20320719T100000`, '100000')
  const cancellations = new CalendarMailCancel(connection, accountId, accountId)
  const { targets: gone } = await cancellations.preview(cancellation.selection)
  await cancellations.remove(
    cancellation.selection,
    gone.map(({ event: _, ...review }) => review),
  )
  // 12 July has moved and 19 July is cancelled. 26 July remains because its start is exactly the
  // UNTIL of 08:00 in UTC. With the offset +01:00 it would start at 09:00, after the end of the
  // series.
  const moments = ['2032-07-05T08:00:00', '2032-07-12T13:00:00', '2032-07-26T08:00:00']
  expect((await eventsTitled(uid)).map(momentOf)).toEqual(moments)
  expect(await linesOf(uid)).toEqual(
    expect.arrayContaining([
      `RECURRENCE-ID;TZID=${name}:20320712T100000`,
      `DTSTART;TZID=${name}:20320712T150000`,
      `EXDATE;TZID=${name}:20320719T100000`,
    ]),
  )
})

test('a meeting from Outlook whose zone KDE has named after its offset is at its time before its file is read', async () => {
  await putFile(vevent('Istanbul', ['SUMMARY:Istanbul', 'DTSTART;TZID="UTC+03:00":20320705T100000']))
  // Every request for a file fails, while all others reach the server. The time therefore has to
  // come from the TZID alone.
  const fetcher: Fetcher = async (url, init) =>
    url.endsWith('.ics') ? new Response(null, { status: 500 }) : fetch(url, init)
  const calendars = new CalendarsJmap(withChanges(connection, { fetcher }), accountId)
  expect((await eventsTitled('Istanbul', calendars)).map(momentOf)).toEqual(['2032-07-05T07:00:00'])
})

// On 28 March 2032, clocks in Warsaw go from 02:00 to 03:00. The occurrence starts at 01:00 and
// ends after an hour, at a local time that doesn't exist.
test('an occurrence that ends in a skipped hour is listed once', async () => {
  await putFile(vevent('Night', [`DTSTART;TZID=${name}:20320328T010000`, 'DURATION:PT1H', 'RRULE:FREQ=DAILY;COUNT=3']))
  const range = { after: '2032-03-28T00:00:00', before: '2032-03-29T00:00:00', timeZone: 'Europe/Warsaw' }
  const { items } = await listEvents(reader, range)
  expect(items.map(momentOf)).toEqual(['2032-03-28T00:00:00'])
})

test('if Outlook lists places in another language, the definition in one file explains the TZID for all', async () => {
  const polish = '(UTC+01:00) Sarajewo, Skopie, Warszawa, Zagrzeb'
  // Replaces just the value of the TZID line. The dot doesn't match a carriage return, so the line
  // ending stays intact.
  const definedAs = (zone: string) => componentText(calendarTimeZone(zone)).replace(/(?<=^TZID:).*/m, polish)
  const putEvent = (uid: string, hour: string) =>
    putFile(vevent(uid, [`SUMMARY:${uid}`, `DTSTART;TZID="${polish}":20320705T${hour}0000`]))
  const changes = `RDATE:19710101${',19710101'.repeat(1500)}`
  // Without its X-LIC line, the definition doesn't name its zone directly. The 1501 additional
  // dates make it expensive to evaluate.
  const endless = definedAs('Asia/Tokyo')
    .replace(/^X-LIC.*\r\n/m, '')
    .replace('END:STA', `${changes}\r\nEND:STA`)
  // This definition ends summer time in July instead of October, so it differs from the current
  // rules of Warsaw.
  const outdated = definedAs('Europe/Warsaw')
    .replace(/^X-LIC.*\r\n/m, '')
    .replace(polish, 'Biuro')
    .replace('BYMONTH=10', 'BYMONTH=7')
  let files = 0
  const fetcher: Fetcher = async (url, init) => {
    const response = await fetch(url, init)
    if (!url.endsWith('.ics') || init.method !== 'GET') return response
    files++
    const text = await response.text()
    const usualDefinition = text.includes('TZID=Biuro') ? outdated : definedAs('Europe/Warsaw')
    const definition = text.includes('Spam') ? endless : usualDefinition
    return new Response(text.replace('BEGIN:VEVENT', `${definition}BEGIN:VEVENT`))
  }
  const calendars = new CalendarsJmap(withChanges(connection, { fetcher }), accountId)
  // On a busy machine, the first view of the calendar may appear before the files have been read.
  const expectMoments = (title: string, moments: string[]) =>
    expect.poll(async () => (await eventsTitled(title, calendars)).map(momentOf)).toEqual(moments)
  // The first file is from an outsider. Its definition only applies to itself, and takes no time from others.
  await putEvent('Spam', '09')
  // CPU time of this thread doesn't include waiting for the server. The limit is in microseconds,
  // so it is 0.2 seconds.
  const before = process.threadCpuUsage()
  await eventsTitled('Spam', calendars)
  expect(process.threadCpuUsage(before).user).toBeLessThan(200_000)
  await expectMoments('Spam', ['2032-07-05T00:00:00'])
  await putEvent('Rozmowa 1', '10')
  await putEvent('Rozmowa 2', '10')
  await Promise.all([1, 2].map(() => expectMoments('Rozmowa', Array(2).fill('2032-07-05T08:00:00'))))
  // One file is that of "Spam", the other belongs to one of the two conversations, although both
  // were listed twice at the same time. Their 08:00 also shows that the Tokyo definition wasn't
  // applied to them, which would give 01:00.
  expect(files).toBe(2)
  await putFile(vevent('Biuro', ['SUMMARY:Biuro', 'DTSTART;TZID=Biuro:20320727T100000']))
  // By 27 July, summer time is over according to the file, so 10:00 is 09:00 in UTC. The real
  // rules of Warsaw would give 08:00.
  await expectMoments('Biuro', ['2032-07-27T09:00:00'])
})

test('an exception that KDE has written with a zone replaces its occurrence in a series without one', () => {
  const changed = { title: 'Late plans', start: '2032-07-12T12:00:00' }
  const recurrenceRule = { frequency: 'weekly', count: 4 }
  const series = {
    start: '2032-07-05T10:00:00',
    recurrenceRule,
    recurrenceOverrides: { '2032-07-12T08:00:00': changed },
  }
  // The key 08:00 is no occurrence of a series at 10:00. Of the starts at 10:00 on the days around
  // it, just the one on 12 July is within the offsets that zones can have, so it becomes the key.
  expect(withZoneOfFile(series, {}).recurrenceOverrides).toEqual({ '2032-07-12T10:00:00': changed })
})

test('occurrences keep their time if KDE has excluded one and the mail server counts them in UTC', () => {
  const timeZone = 'Europe/Berlin'
  const recurrenceOverrides = { '2032-07-12T10:00:00': { excluded: true } }
  const recurrenceRule = { frequency: 'weekly', count: 4 }
  // A `utcStart` with the same digits as the local start shows that the server counts in UTC. The
  // real one would be 08:00 in Berlin's summer time.
  const utcStart = '2032-07-05T10:00:00Z'
  const series = { start: '2032-07-05T10:00:00', utcStart, timeZone, recurrenceRule, recurrenceOverrides }
  const dateAt = (time: string, utc: string) => ({ start: time, recurrenceId: time, timeZone, utcStart: `${utc}Z` })
  const right = dateAt('2032-07-19T10:00:00', '2032-07-19T08:00:00')
  // The UTC time of the row has the usual 10:00 of the series, but its local time doesn't. So
  // 10:00 is taken as the local time, and `utcStart` becomes 08:00.
  expect(inZoneOfSeries(dateAt('2032-07-19T12:00:00', '2032-07-19T10:00:00'), series, series)).toEqual(right)
  expect(inZoneOfSeries(right, series, series)).toEqual(right)
  // An occurrence was added two hours later.
  const added = { ...series, recurrenceOverrides: { '2032-07-19T12:00:00': {} } }
  const later = dateAt('2032-07-19T12:00:00', '2032-07-19T10:00:00')
  // The same times as in the corrected row above are kept here, since an exception exists at
  // 12:00.
  expect(inZoneOfSeries(later, added, added)).toEqual(later)
  // A phone has moved the occurrence and written its new time in UTC.
  const moved = {
    ...{ ...series, utcStart: '2032-07-05T08:00:00Z' },
    recurrenceOverrides: { '2032-07-19T10:00:00': { start: '2032-07-19T10:00:00' } },
  }
  // No exception is at 12:00 here. The row is kept because `utcStart` is two hours before the
  // local start, so the series isn't counted in UTC.
  expect(inZoneOfSeries(later, moved, moved)).toEqual(later)
})

test.each([
  ['Event', 'start'],
  ['Task', 'due'],
])('an entry of the type %s is all-day if another program has removed its time', async (type, time) => {
  const { calendars } = mail.account(anna.login)
  // Stalwart keeps "SHOW-WITHOUT-TIME:FALSE" from the earlier file.
  const members = { '@type': type, uid: `Day of ${type}`, [time]: '2032-07-20T00:00:00', showWithoutTime: false }
  // The DATE parameter contradicts `showWithoutTime: false`, and has to win. Adding the entry
  // directly to the server's data keeps both as they are.
  const iCalendar = { name: `v${type}`, convertedProperties: { [time]: { parameters: { value: 'DATE' } } } }
  const { id } = calendars.addEvent({ calendarIds: new Set([calendars.defaultId]), content: { ...members, iCalendar } })
  const { list } = await reader.readEvents([id])
  expect(list).toMatchObject([{ showWithoutTime: true }])
})
