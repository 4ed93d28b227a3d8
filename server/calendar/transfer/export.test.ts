/*
 * Tests the calendar export against running mail servers: events and tasks are stored there and
 * downloaded as a file, whose text is parsed back into entries for comparison. The first three
 * tests run against all started servers, the last two use the first one. The servers are shared
 * and stored entries are not removed, so the entries have distinct uids and the first test
 * compares counts before and after.
 */
import { afterAll, beforeAll, expect, test } from 'vitest'
import type { CalendarExportOptions } from '../../../shared/calendar/calendar-files.ts'
import type { JsonObject } from '../../../shared/lib/json.ts'
import { uploadBlob } from '../../jmap/upload-blob.ts'
import { fromIcalendar } from '../conversion/from-icalendar.ts'
import { parseIcalendar } from '../conversion/icalendar-text.ts'
import { toZonedTime } from '../local-time.ts'
import { CalendarsJmap } from '../reading/calendars.ts'
import { type CalendarServer, startCalendarServers } from '../testing.ts'
import { CalendarExport } from './calendar-export.ts'
import { EmbeddedFiles } from './embedded-files.ts'

let servers: CalendarServer[]

beforeAll(async () => {
  servers = await startCalendarServers()
})

afterAll(() => Promise.all(servers.map(({ mail }) => mail.close())))

const download = ({ connection, accountId }: CalendarServer, options: CalendarExportOptions) =>
  new CalendarExport(connection, accountId).download(options)
const entriesOf = (text: string) => fromIcalendar(parseIcalendar(text)).entries as JsonObject[]

async function listed({ connection, accountId }: CalendarServer, uid: string): Promise<JsonObject[]> {
  const calendars = new CalendarsJmap(connection, accountId)
  // Limits the query to March 2031, the month of the stored series, since `expandRecurrences`
  // needs a bounded time range.
  const filter = { uid, after: '2031-03-01T00:00:00', before: '2031-04-01T00:00:00' }
  const { ids } = await calendars.call('CalendarEvent/query', { filter, expandRecurrences: true })
  return (await calendars.readEvents(ids)).list
}

test('exports a calendar with its series and tasks as one file', async () => {
  for (const server of servers) {
    const { connection, accountId, put } = server
    const { items } = await new CalendarsJmap(connection, accountId).calendars()
    const { id: calendarId, name } = items.find(({ isDefault }) => isDefault)!
    // The default calendar may already hold entries, so the count is taken before. The series adds
    // one to it, not three, and the task adds another.
    const before = await download(server, { format: 'json', calendarId })
    await put({
      uid: 'series',
      title: 'Team',
      start: '2031-03-03T09:00:00',
      recurrenceRule: { frequency: 'daily', count: 3 },
    })
    await put({ '@type': 'Task', uid: 'task', title: 'Pay', due: '2031-03-05T12:00:00', duration: undefined })

    const file = await download(server, { format: 'ics', calendarId })
    expect(file).toMatchObject({ count: before.count + 2, filename: `${name}.ics`, scope: 'calendar' })
    const entries = new Map(entriesOf(file.text).map((entry) => [entry.uid, entry]))
    expect(entries.get('series')).toMatchObject({ title: 'Team', recurrenceRules: [{ frequency: 'daily', count: 3 }] })
    expect(entries.get('task')).toMatchObject({ '@type': 'Task', due: '2031-03-05T12:00:00' })
  }
})

test('exports a moved occurrence with its recurrence id, and reports one that no longer exists', async () => {
  for (const server of servers) {
    const id = await server.put({
      uid: 'moved',
      title: 'Team',
      start: '2031-03-03T09:00:00',
      recurrenceRule: { frequency: 'daily', count: 3 },
      recurrenceOverrides: { '2031-03-04T09:00:00': { start: '2031-03-04T15:00:00', title: 'Team', duration: 'PT1H' } },
    })
    // The row is found by the moved start, while the export names the occurrence by the date it
    // had in the series.
    const row = (await listed(server, 'moved')).find(({ start }) => start === '2031-03-04T15:00:00')!
    const options = { format: 'ics', id: String(row.id), uid: 'moved', recurrenceId: '2031-03-04T09:00:00' } as const
    const { text, count } = await download(server, { ...options, scope: 'occurrence' })
    expect(count).toBe(1)
    expect(entriesOf(text)).toMatchObject([{ start: '2031-03-04T15:00:00', recurrenceId: '2031-03-04T09:00:00' }])
    // The whole rule is searched for, as the time zone definition in an iCalendar file may have
    // yearly `RRULE` lines of its own.
    expect(text).not.toContain('RRULE:FREQ=DAILY')
    const seriesFile = await download(server, { ...options, scope: 'series' })
    expect(entriesOf(seriesFile.text)).toMatchObject([{ recurrenceRules: [{ count: 3 }] }])
    // Without the rule, the event remains at 3 March alone, so there is no occurrence of 4 March
    // left to export.
    await server.change(id, { recurrenceRule: null, recurrenceOverrides: null })
    await expect(download(server, options)).rejects.toMatchObject({ code: 'CALENDAR_EXPORT_CHANGED' })
  }
})

test('exports an occurrence in another time zone at the right time', async () => {
  const date = '2031-03-10T10:00:00'
  for (const server of servers) {
    const id = await server.put({
      uid: 'abroad',
      title: 'Team',
      start: '2031-03-03T10:00:00',
      recurrenceRule: { frequency: 'weekly', count: 3 },
      recurrenceOverrides: {
        [date]: { start: '2031-03-10T06:00:00', timeZone: 'America/New_York', title: 'Away', duration: 'PT1H' },
      },
    })
    const { text } = await download(server, { format: 'ics', id, uid: 'abroad' })
    const [{ recurrenceOverrides }] = entriesOf(text) as [{ recurrenceOverrides: Record<string, JsonObject> }]
    // The exception may come back in either zone, and without `timeZone` it is read as Berlin
    // time. The instants are compared instead: New York is on summer time from 9 March 2031, so
    // 06:00 there is 10:00 UTC, or 11:00 in Berlin.
    const { start, timeZone = 'Europe/Berlin' } = recurrenceOverrides[date]!
    expect(toZonedTime(start, String(timeZone)).toInstant().toString()).toBe('2031-03-10T10:00:00Z')
  }
})

test('converts one iCalendar file at a time, but any number of backups', async () => {
  const [server] = servers as [CalendarServer]
  const id = await server.put({ uid: 'busy', title: 'Team', start: '2031-03-03T09:00:00' })
  // A refused download resolves to its error code, so that `Promise.all` waits for all three
  // requests instead of rejecting at the first.
  const request = (format: 'ics' | 'json') => download(server, { format, id, uid: 'busy' }).catch((error) => error.code)
  const results = await Promise.all([request('ics'), request('ics'), request('json')])
  // Which of the two is refused is left open.
  expect(results.filter((result) => result === 'CALENDAR_EXPORT_BUSY')).toHaveLength(1)
  expect(results[2]).toMatchObject({ count: 1, filename: 'Team.json' })
})

test('embeds files from the mail server, also in exceptions, and downloads each once', async () => {
  const [{ connection, accountId }] = servers as [CalendarServer]
  const blob = await uploadBlob(connection, { accountId, type: 'text/plain', bytes: Buffer.from('Hello') })
  const link = { blobId: blob!.blobId, contentType: 'text/plain' }
  let downloads = 0
  const counting: typeof connection.fetcher = (...request) => {
    downloads++
    return connection.fetcher(...request)
  }
  // The upload above went through the original fetcher, so `downloads` counts the requests of
  // `EmbeddedFiles` alone.
  const files = new EmbeddedFiles({ ...connection, fetcher: counting }, accountId)
  const date = '2031-03-04T09:00:00'
  const patch = { title: 'Other', 'links/b/blobId': blob!.blobId }
  const links = { a: link, b: { contentType: 'text/plain', href: 'https://tavro.test/' } }
  const embedded = { contentType: 'text/plain', href: 'data:text/plain;base64,SGVsbG8=' }
  // The patch names `links/b` alone, but the exception gets the whole `links` member, including
  // `a` from the series. The file is thus referred to three times, and `SGVsbG8=` is `Hello` in
  // base64.
  expect(await files.entry({ links, recurrenceOverrides: { [date]: patch } })).toEqual({
    links: { ...links, a: embedded },
    recurrenceOverrides: { [date]: { title: 'Other', links: { a: embedded, b: embedded } } },
  })
  expect(downloads).toBe(1)
  // A numeric id is refused before any request.
  await expect(files.entry({ links: { a: { blobId: 7 } } })).rejects.toMatchObject({ code: 'CALENDAR_EXPORT_MEDIA' })
})
