/*
 * Runs calendar imports against the started test servers and reads the results back from them.
 * Typically a text goes through `prepare`, its records become actions, `importEntry` stores them,
 * and the test then looks at the stored entry or at the days a March query lists. The servers
 * start once and keep their entries from test to test, so the tests use distinct UIDs; a reused
 * one would meet an entry stored earlier. The dates lie before the switch to summer time on 30
 * March 2031, so Berlin is at UTC+1 in all these examples.
 */
import { afterAll, beforeAll, expect, test } from 'vitest'
import { anna } from '../../../mailserver/test-people.ts'
import type { CalendarImportAction, CalendarImportRecord } from '../../../shared/calendar/calendar-files.ts'
import { type JsonObject, objectOf } from '../../../shared/lib/json.ts'
import { CalendarsJmap } from '../reading/calendars.ts'
import { type CalendarServer, startCalendarServers } from '../testing.ts'
import { CalendarActions } from '../writing/calendar-actions.ts'
import { readStoredCopies } from '../writing/stored-copies.ts'
import { CalendarExport } from './calendar-export.ts'
import { CalendarImport } from './calendar-import.ts'

let servers: CalendarServer[]

beforeAll(async () => {
  servers = await startCalendarServers()
})

afterAll(() => Promise.all(servers.map(({ mail }) => mail.close())))

/**
 * The empty last element gives the text a final line break, so several calendars can be joined
 * with `+` into one file. Without components the result is a calendar that has no entries.
 */
const file = (...components: string[]) =>
  ['BEGIN:VCALENDAR', 'VERSION:2.0', ...components, 'END:VCALENDAR', ''].join('\r\n')
/**
 * Has no line break at its end, because `file` puts one between components.
 */
const event = (...lines: string[]) => ['BEGIN:VEVENT', ...lines, 'END:VEVENT'].join('\r\n')
/**
 * Creates a new service for each call, so a repeated import has to recognize an entry by what the
 * server stores and not by anything kept in the instance.
 */
const serviceOf = ({ connection, accountId }: CalendarServer) => new CalendarImport(connection, accountId)

/**
 * Takes a text through the whole import in create mode, into the default calendar. The returned
 * actions let a test import the same entry again or derive a variant from it.
 */
async function imported(server: CalendarServer, text: string): Promise<CalendarImportAction[]> {
  const { items } = await new CalendarsJmap(server.connection, server.accountId).calendars()
  const calendarId = items.find(({ isDefault }) => isDefault)!.id
  const { records } = await serviceOf(server).prepare('ics', text)
  const actions = records.map((record): CalendarImportAction => {
    // A record with an error ends the test with that message. Otherwise the test would go on and
    // fail later for a less obvious reason.
    if ('error' in record) throw new Error(record.error)
    return { entry: record.entry, calendarId, mode: 'create', reminders: true }
  })
  // Entries are imported one after another, and each has to be new to the server. A UID that an
  // earlier test stored with equal content would fail here with `unchanged`.
  for (const action of actions) expect(await serviceOf(server).importEntry(action)).not.toHaveProperty('unchanged')
  return actions
}

/**
 * Gives undefined when the server has no entry with this UID, hence the `!` in tests that rely on
 * one.
 */
async function stored({ connection, accountId }: CalendarServer, uid: string): Promise<JsonObject | undefined> {
  const actions = new CalendarActions(connection, accountId)
  return (await readStoredCopies(actions, uid, 1, () => new Error('More than one') as never)).list[0]
}

/** The days in March on which the calendar lists an entry. */
async function daysOf({ connection, accountId }: CalendarServer, uid: string): Promise<string[]> {
  const calendars = new CalendarsJmap(connection, accountId)
  const filter = { uid, after: '2031-03-01T00:00:00', before: '2031-04-01T00:00:00' }
  // With `expandRecurrences` the server returns an id for each occurrence instead of one for the
  // series, so excluded and moved days become visible.
  const { ids } = await calendars.call('CalendarEvent/query', { filter, expandRecurrences: true })
  // Characters 8 and 9 of the start are the day: `2031-03-05T09:00:00` gives `05`. Sorting makes
  // the result independent of the order in which the server lists the occurrences.
  return (await calendars.readEvents(ids)).list.map(({ start }) => String(start).slice(8, 10)).sort()
}

test('imports the separate locations of an event from Stalwart, whose main location has the names of all', async () => {
  const [stalwart] = servers
  // This first import only supplies a complete action. The locations under test are put into a
  // copy of its entry with another UID, since they are in the form the server returns and not in
  // that of a file.
  const [action] = await imported(stalwart!, file(event('UID:zoo', 'DTSTART:20310303T090000Z', 'DURATION:PT1H')))
  const component = { iCalendar: { name: 'vlocation' } }
  const locations = { a: { name: 'Zoo', ...component }, b: { name: 'Cafe', ...component }, all: { name: 'Zoo, Cafe' } }
  const entry = { ...action!.entry, uid: 'places', locations, mainLocationId: 'all' }
  await serviceOf(stalwart!).importEntry({ ...action, entry })
  // The main location `all` merely joins the names of the two others, so it must not be stored as
  // a third place.
  expect(Object.keys(objectOf((await stored(stalwart!, 'places'))!.locations))).toEqual(['a', 'b'])
})

test('imports a meeting from KDE, which writes the address of the organizer in two ways', async () => {
  // The organizer is also the first guest, but with `MAILTO:` in capitals. The two spellings have
  // to be matched: two participants are expected, and three would mean that one person was counted
  // twice.
  const [organizer, guests] = ['ORGANIZER:MAILTO:eva@example.org', ['eva@example.org', 'finn@example.org']]
  const lines = guests.map((guest) => `ATTENDEE;PARTSTAT=ACCEPTED:mailto:${guest}`)
  const meeting = event('UID:kde', 'DTSTART:20310303T090000Z', 'DURATION:PT1H', organizer, ...lines)
  for (const server of servers) {
    await imported(server, file(meeting))
    expect(Object.keys(objectOf((await stored(server, 'kde'))!.participants))).toHaveLength(2)
  }
})

test('imports the guests of a meeting in which nobody has an address', async () => {
  // With nothing after the scheme, both people have the same empty address and differ only by
  // name. Matching them by address alone would merge them into one participant.
  const people = ['ORGANIZER;CN=Eva:MAILTO:', 'ATTENDEE;CN=Finn:mailto:']
  const meeting = event('UID:addressless', 'DTSTART:20310303T090000Z', 'DURATION:PT1H', ...people)
  for (const server of servers) {
    await imported(server, file(meeting))
    expect(Object.keys(objectOf((await stored(server, 'addressless'))!.participants))).toHaveLength(2)
  }
})

test('imports a series, recognizes it when it is exported and imported again, and replaces it only after a review', async () => {
  for (const server of servers) {
    // Five days from 3 March, without the 4th. The time zone has a Windows name, which must be
    // stored as `Europe/Berlin`.
    const series = event(
      'UID:team',
      'SUMMARY:Team',
      'DTSTART;TZID=W. Europe Standard Time:20310303T090000',
      'DTEND;TZID=W. Europe Standard Time:20310303T100000',
      'RRULE:FREQ=DAILY;COUNT=5',
      'EXDATE;TZID=W. Europe Standard Time:20310304T090000',
      'X-ALT-DESC;FMTTYPE=text/html:<p>One</p>\\n<p>Two</p>',
      'BEGIN:VALARM\r\nACTION:DISPLAY\r\nDESCRIPTION:Soon\r\nTRIGGER:-PT10M\r\nEND:VALARM',
    )
    // Names its occurrence in UTC while the series uses local time: 08:00Z is 09:00 in Berlin,
    // which gives the override key `2031-03-05T09:00:00`. The new start 13:00Z becomes 14:00 in
    // the same way. The exclusion of the 4th is repeated here and must not disturb the exception.
    const moved = event(
      'UID:team',
      'SUMMARY:Late',
      'RECURRENCE-ID:20310305T080000Z',
      'DTSTART:20310305T130000Z',
      'DURATION:PT1H',
      'EXDATE;TZID=W. Europe Standard Time:20310304T090000',
    )
    const [action] = await imported(server, file('METHOD:PUBLISH', series, moved))
    const service = serviceOf(server)
    // Importing the same action again has to find the stored entry equal, although the server may
    // have stored it in a form of its own.
    expect(await service.importEntry(action)).toHaveProperty('unchanged', true)
    const saved = (await stored(server, 'team'))!
    expect(saved).toMatchObject({
      timeZone: 'Europe/Berlin',
      recurrenceOverrides: {
        '2031-03-04T09:00:00': { excluded: true },
        '2031-03-05T09:00:00': { title: 'Late', start: '2031-03-05T14:00:00' },
      },
    })

    // Takes the stored series through an export and back. The entry read from the exported text
    // must still equal the stored one, so neither direction may lose or alter anything that the
    // comparison looks at.
    const { connection, accountId } = server
    const options = { format: 'ics', id: saved.id, uid: 'team' }
    const { text } = await new CalendarExport(connection, accountId).download(options)
    const { records } = await service.prepare('ics', text)
    const [again] = records as [CalendarImportRecord & { entry: JsonObject }]
    expect(await service.importEntry({ ...action, entry: again.entry })).toHaveProperty('unchanged', true)

    // The UID stays while the title differs, so this is a conflict with the stored entry. Create
    // mode must refuse it instead of overwriting.
    const other = { ...action!.entry, title: 'Renamed' }
    await expect(service.importEntry({ ...action, entry: other })).rejects.toMatchObject({
      code: 'CALENDAR_IMPORT_CHANGED',
    })
    // The preview result is spread into the replacement below, which ties the replacement to the
    // state of the stored entry at this moment.
    const { items } = await service.preview([other])
    const [review] = items
    const replace = { ...action, entry: other, mode: 'replace', ...review }
    // The exact comparison shows that the entry keeps its id when replaced and that the result
    // does not report `unchanged`.
    expect(await service.importEntry(replace)).toEqual({ id: saved.id })
    expect(await stored(server, 'team')).toHaveProperty('title', 'Renamed')
    // The same replacement is sent again after a change on the server. What was reviewed is no
    // longer what is stored, so it must be refused and the newer title kept.
    await server.change(String(saved.id), { title: 'Changed elsewhere' })
    await expect(service.importEntry(replace)).rejects.toMatchObject({ code: 'CALENDAR_IMPORT_CHANGED' })
  }
})

test('imports the exceptions of a series with additional dates once, whatever their RECURRENCE-ID looks like', async () => {
  // Pastes the days behind `203103`, so they need two digits. For example, `at('RDATE', 11, 12)`
  // lists `20310311T100000,20310312T100000` after the name and the prefixed time zone.
  const at = (name: string, ...days: number[]) =>
    `${name};TZID=/program/Asia/Kolkata:${days.map((day) => `203103${day}T100000`).join()}`
  const shift = (...lines: string[]) => event('UID:shifts', 'SUMMARY:Shift', 'DURATION:PT1H', ...lines)
  const series = shift(at('DTSTART', 10), at('RDATE', 11, 12, 13))
  // One exception names its occurrence in UTC, the other in the zone of the series. Kolkata is at
  // UTC+5:30, so 04:30Z is the 10:00 occurrence of the 11th. The second one also moves to a start
  // in another time zone.
  const changed = [
    shift('RECURRENCE-ID:20310311T043000Z', at('DTSTART', 21)),
    shift(at('RECURRENCE-ID', 12), 'DTSTART;TZID=Europe/Berlin:20310322T090000'),
  ]
  for (const server of servers) {
    await imported(server, file(series, ...changed))
    // The 11th has moved to the 21st and the 12th to the 22nd. If an exception were not matched
    // with its additional date, the original day would be listed as well.
    expect(await daysOf(server, 'shifts')).toEqual(['10', '13', '21', '22'])
  }
})

test('imports occurrences without their series, as Google exports them to people who were only invited to these', async () => {
  // Has a RECURRENCE-ID, but no component with the recurrence rule accompanies it. The start is an
  // hour later than the occurrence it stands for.
  const occurrence = (uid: string, day: number) =>
    event(`UID:${uid}`, `RECURRENCE-ID:203103${day}T080000Z`, `DTSTART:203103${day}T090000Z`)
  const series = event('UID:one', 'DTSTART:20310310T080000Z', 'RRULE:FREQ=DAILY;COUNT=3')
  for (const server of servers) {
    // The single occurrence keeps its UID. The two that share `two` would collide as separate
    // entries, so the day of the occurrence is appended to their UIDs.
    const [one] = await imported(server, file(occurrence('one', 10), occurrence('two', 11), occurrence('two', 12)))
    expect(await daysOf(server, 'one')).toEqual(['10'])
    expect(await daysOf(server, 'two-2031-03-11')).toEqual(['11'])
    expect(await daysOf(server, 'two-2031-03-12')).toEqual(['12'])
    // Stores a complete series under the UID `all`. The preview then offers a lone occurrence with
    // that UID, which must give an error, since replacing the series with it would lose the other
    // days.
    await imported(server, file(series).replace('UID:one', 'UID:all'))
    const { items } = await serviceOf(server).preview([{ ...one!.entry, uid: 'all' }])
    expect(items).toEqual([{ error: expect.stringContaining('detached occurrences') }])
  }
})

test('imports a changed day of an all-day series separately if the server cannot store such exceptions', async () => {
  // Uses just the first server, the one on which the changed day is expected as an entry of its
  // own.
  const [main] = servers as [CalendarServer]
  const days = event('UID:days', 'SUMMARY:Fair', 'DTSTART;VALUE=DATE:20310303', 'RRULE:FREQ=DAILY;COUNT=3')
  const day = event('UID:days', 'SUMMARY:Opening', 'RECURRENCE-ID;VALUE=DATE:20310304', 'DTSTART;VALUE=DATE:20310304')
  const [action] = await imported(main, file(days, day))
  // The changed day is split in two: the series excludes 4 March, and a separate entry with the
  // date in its UID holds the new title. Without the exclusion that day would appear twice.
  expect(await stored(main, 'days')).toMatchObject({
    recurrenceOverrides: { '2031-03-04T00:00:00': { excluded: true } },
  })
  expect(await stored(main, 'days-2031-03-04')).toMatchObject({ title: 'Opening', start: '2031-03-04T00:00:00' })
  // Recognition has to take this split into account. The stored series has an exclusion where the
  // file has a changed day, yet the import counts as unchanged.
  expect(await serviceOf(main).importEntry(action)).toHaveProperty('unchanged', true)

  // `replace` changes the first match only, so the RECURRENCE-ID becomes midnight in Hong Kong
  // while DTSTART remains a plain date. The occurrence must still be matched with 4 March of the
  // all-day series.
  const other = day.replace('VALUE=DATE:20310304', 'TZID=Asia/Hong_Kong:20310304T000000')
  // Both components have to get the new UID, which takes `replaceAll`; otherwise the exception
  // would belong to another series.
  await imported(main, file(days, other).replaceAll('UID:days', 'UID:holidays'))
  expect(await daysOf(main, 'holidays')).toEqual(['03', '05'])
  expect(await daysOf(main, 'holidays-2031-03-04')).toEqual(['04'])
})

test('finds an entry that another browser tab has imported at the same time when it is retried', async () => {
  const [main] = servers as [CalendarServer]
  const [action] = await imported(main, file(event('UID:once', 'DTSTART:20310303T090000Z')))
  const { calendars } = main.mail.account(anna.login)
  // Separates the content from the other fields of the stored event, so that a copy can differ in
  // the UID alone.
  const { content, ...place } = calendars.events.all().find((each) => each.content.uid === 'once')!
  const twin = { ...action, entry: { ...action!.entry, uid: 'twin' } }
  // Adds the twin at the moment the import sends its write, as a second tab could. The hook
  // removes itself first, so it adds one event and leaves the retry alone.
  main.mail.faults.meanwhile = (method) => {
    if (method !== 'CalendarEvent/set') return
    main.mail.faults.meanwhile = undefined
    calendars.addEvent({ ...place, content: { ...content, uid: 'twin' } })
  }
  // The first attempt cannot tell whether the twin is its own work, so it reports an uncertain
  // outcome. The retry finds an entry with equal content and counts it as imported.
  await expect(serviceOf(main).importEntry(twin)).rejects.toMatchObject({ code: 'CALENDAR_IMPORT_UNCERTAIN' })
  expect(await serviceOf(main).importEntry(twin)).toHaveProperty('unchanged', true)
})

/** A time zone that is only defined in the file, by its offsets in winter and summer. */
const zoneLike = (winter: string, summer: string) =>
  [
    'BEGIN:VTIMEZONE\r\nTZID:Customized Time Zone',
    `BEGIN:STANDARD\r\nDTSTART:16010101T030000\r\nTZOFFSETFROM:${summer}\r\nTZOFFSETTO:${winter}`,
    'RRULE:FREQ=YEARLY;BYMONTH=10;BYDAY=-1SU\r\nEND:STANDARD',
    `BEGIN:DAYLIGHT\r\nDTSTART:16010101T020000\r\nTZOFFSETFROM:${winter}\r\nTZOFFSETTO:${summer}`,
    'RRULE:FREQ=YEARLY;BYMONTH=3;BYDAY=-1SU\r\nEND:DAYLIGHT\r\nEND:VTIMEZONE',
  ].join('\r\n')

test('imports all calendars of a file, each with its own time zones, and skips entries that are neither events nor tasks', async () => {
  // Both calendars that define `Customized Time Zone` use this line, with different offsets. The
  // same text therefore means 09:00 at UTC+1 in one and at UTC+2 in the other.
  const start = 'DTSTART;TZID=Customized Time Zone:20310303T090000'
  // UNTIL is 09:00 local time on 8 March, so that day still belongs to the series. One exclusion
  // is a bare date and the other a UTC time; they must remove the 4th and the 5th.
  const series = event(
    'UID:series',
    start,
    'DTEND;TZID=Customized Time Zone:20310303T100000',
    'RRULE:FREQ=DAILY;UNTIL=20310308T080000Z',
    'EXDATE;VALUE=DATE:20310304',
    'EXDATE:20310305T080000Z',
  )
  const moved = event('UID:series', 'RECURRENCE-ID:20310306T080000Z', 'DTSTART:20310306T130000Z', 'SUMMARY:Late')
  // Combines a time zone with a date and has no end. It must become an all-day entry of one day
  // without a time zone, so that it stays on 3 March everywhere.
  const holiday = event('UID:holiday', 'DTSTART;TZID=Asia/Tokyo;VALUE=DATE:20310303', 'SUMMARY:Doll festival')
  const guest = 'ATTENDEE;CUTYPE=ROOM:room@tavro.test'
  // Joins four calendars, with blank space before the first and a markup comment after the last.
  // Both extras must be tolerated, as must the broken lines and trailing spaces of some entries in
  // the last calendar.
  const text =
    '\r\n  ' +
    file(zoneLike('+0100', '+0200'), series, moved, 'BEGIN:VJOURNAL\r\nUID:diary\r\nEND:VJOURNAL') +
    file(zoneLike('+0200', '+0300'), event('UID:athens', start, 'DURATION:PT1H', guest), holiday) +
    file(event('SUMMARY:Nameless', 'DTSTART:20310303T090000Z'), event('UID:odd', start, 'RRULE:FREQ=OFTEN')) +
    file(
      event('UID:torn', 'DESCRIPTION:One', '- two', 'ORGANIZER:Sixt', 'DTSTART:20310303T090000Z', 'LOCATION', 'GEO'),
      event('UID:blank', 'DTSTART:20310303T090000Z ', 'DURATION:PT1H '),
      event('UID:both', 'DTSTART:20310303T090000Z', 'RRULE:FREQ=DAILY;COUNT=2', 'EXRULE:FREQ=WEEKLY;COUNT=2'),
    ) +
    '<!-- Made in 0.2 s -->'
  for (const server of servers) {
    const { records, skipped } = await serviceOf(server).prepare('ics', text)
    // The journal entry is counted as skipped and gets no record.
    expect(skipped).toBe(1)
    // `both` comes first, although `odd` precedes it in the file: its rule and exclusion rule are
    // in conflict. The invalid frequency of `odd` makes it unreadable, and unreadable entries are
    // reported at the end.
    expect(records.filter((record) => 'error' in record)).toMatchObject([
      { error: expect.stringContaining('multiple or conflicting recurrence rules') },
      { error: expect.stringContaining('unreadable') },
    ])
    const good = records.flatMap((record) => ('entry' in record ? [record.entry] : []))
    // Eight events minus the two with errors. The nameless event without a UID is among the six,
    // as are `torn` and `blank`.
    expect(good).toHaveLength(6)
    const { items } = await new CalendarsJmap(server.connection, server.accountId).calendars()
    for (const entry of good)
      await serviceOf(server).importEntry({ entry, calendarId: items[0]!.id, mode: 'create', reminders: false })
    expect(await stored(server, 'series')).toMatchObject({
      start: '2031-03-03T09:00:00',
      duration: 'PT1H',
      timeZone: 'Europe/Berlin',
      recurrenceOverrides: {
        '2031-03-04T09:00:00': { excluded: true },
        '2031-03-05T09:00:00': { excluded: true },
        '2031-03-06T09:00:00': { start: '2031-03-06T14:00:00', title: 'Late' },
      },
    })
    // Of the days from the 3rd to the 8th, the two exclusions are missing. The 6th remains, since
    // its exception changes the hour and not the day.
    expect(await daysOf(server, 'series')).toEqual(['03', '06', '07', '08'])
    const athens = (await stored(server, 'athens'))!
    // Checks the offset on that date instead of a zone name, because several zones fit the offsets
    // in the file.
    expect(Temporal.PlainDateTime.from(String(athens.start)).toZonedDateTime(String(athens.timeZone)).offset).toBe(
      '+02:00',
    )
    const day = (await stored(server, 'holiday'))!
    expect(day).toMatchObject({ start: '2031-03-03T00:00:00', duration: 'P1D', showWithoutTime: true })
    // Servers may leave out the time zone or return null for it; both count as none.
    expect(day.timeZone ?? null).toBeNull()
  }
})

const plain = event('UID:a', 'DTSTART:20310303T090000Z')
// Each row holds the words for the test name, the text and a part of the expected message. The
// calls end in `prepare`, so nothing is stored.
test.each([
  ['the response to an invitation', file('METHOD:REPLY', plain), 'Replies and cancellations'],
  ['an unclosed component', 'BEGIN:VCALENDAR\r\nBEGIN:VEVENT\r\nEND:VCALENDAR', 'invalid structure'],
  ['no entry', file(), 'no events or tasks'],
])('rejects a file with %s', async (_, text, complaint) => {
  await expect(serviceOf(servers[0]!).prepare('ics', text)).rejects.toThrow(complaint)
})

test('lets people change events without guests from a shared Google calendar, which names itself as the organizer', async () => {
  for (const server of servers) {
    // The organizer is the calendar's own address and there are no attendees. Taken literally, the
    // entry would belong to somebody else and the account could not change it.
    const organizer = 'ORGANIZER;CN=Family:mailto:family@group.calendar.google.com'
    const lines = ['UID:swimming', 'SUMMARY:Swimming', organizer]
    const series = event(...lines, 'DTSTART:20310303T090000Z', 'RRULE:FREQ=DAILY;COUNT=3')
    const moved = event(...lines, 'RECURRENCE-ID:20310304T090000Z', 'DTSTART:20310304T100000Z')
    const [action] = await imported(server, file(series, moved))
    const actions = new CalendarActions(server.connection, server.accountId)
    // Asks about the stored copy and not about the file, since later edits depend on what the
    // import left there.
    expect(await actions.mayChange((await stored(server, 'swimming'))!)).toBe(true)
    expect(await serviceOf(server).importEntry(action)).toHaveProperty('unchanged', true)
  }
})

test('keeps the guests of an event that is replaced by a file without guests', async () => {
  const guest = { '@type': 'Participant', calendarAddress: 'mailto:ben@tavro.test', roles: { attendee: true } }
  const series = event('UID:talks', 'DTSTART:20310303T090000Z', 'RRULE:FREQ=DAILY;COUNT=3')
  const moved = event('UID:talks', 'RECURRENCE-ID:20310304T090000Z', 'DTSTART:20310304T100000Z')
  for (const server of servers) {
    const [action] = await imported(server, file(series))
    const { id } = (await stored(server, 'talks'))!
    // Gives the stored series an organizer and a guest that the file lacks, as if people had been
    // invited after the first import.
    const organizer = { ...guest, calendarAddress: `mailto:${anna.login}`, roles: { owner: true } }
    const organizerCalendarAddress = organizer.calendarAddress
    await server.change(String(id), { organizerCalendarAddress, participants: { a: organizer, b: guest } })
    const service = serviceOf(server)
    // The new file brings an exception but no guests, so the replacement has to join the new dates
    // with the stored participants.
    const { records } = await service.prepare('ics', file(series, moved))
    const [{ entry }] = records as [CalendarImportRecord & { entry: JsonObject }]
    const { items } = await service.preview([entry])
    const replacement = { ...action, entry, mode: 'replace', ...items[0] }
    await service.importEntry(replacement)
    const { participants, recurrenceOverrides } = (await stored(server, 'talks'))!
    const exception = objectOf(objectOf(recurrenceOverrides)['2031-03-04T09:00:00'])
    expect(exception).toHaveProperty('start', '2031-03-04T10:00:00')
    // An override without participants of its own inherits those of the series. The fallback
    // accepts either form, as long as the guest is still invited to the moved day.
    for (const guests of [participants, exception.participants ?? participants])
      expect(JSON.stringify(guests)).toContain('mailto:ben@tavro.test')
    // The stored entry has guests and the file has none, but this difference must not make a
    // repeated import look like a change.
    expect(await service.importEntry(replacement)).toHaveProperty('unchanged', true)
  }
})

test('recognizes an imported event that has a room but no organizer', async () => {
  // A room has an address like a guest, but this entry has no organizer and no roles. The second
  // import must still find the entry equal to what the server made of it.
  const participants = { r: { '@type': 'Participant', calendarAddress: 'mailto:room@tavro.test', kind: 'location' } }
  const entry = { '@type': 'Event', uid: 'room', title: 'Lesson', start: '2031-03-03T09:00:00', participants }
  for (const server of servers) {
    const { items } = await new CalendarsJmap(server.connection, server.accountId).calendars()
    const action = { entry, calendarId: items[0]!.id, mode: 'create', reminders: false }
    expect(await serviceOf(server).importEntry(action)).not.toHaveProperty('unchanged')
    expect(await serviceOf(server).importEntry(action)).toHaveProperty('unchanged', true)
  }
})

test('reads the valid entries of a backup that also has invalid ones', async () => {
  // The variants below share this UID unless they set their own. Each adds one property that
  // decides how its record turns out.
  const good = { '@type': 'Event', uid: 'good', start: '2031-03-03T09:00:00' }
  // Neither alert says when it is due. The entry must still be accepted under its title.
  const alerts = { a: { action: 'display' }, b: { action: 'email' } }
  const entries = [
    { ...good, title: 'Good', alerts },
    { ...good, uid: 'twice' },
    { ...good, uid: 'twice' },
    { ...good, uid: 'date', recurrenceId: '2031-03-03T09:00:00', method: 'reply' },
    { ...good, uid: 'file', links: { a: { blobId: 'b1' } } },
    { ...good, uid: 'rules', recurrenceRules: [{ frequency: 'daily' }, { frequency: 'weekly' }] },
    { ...good, uid: 'days', showWithoutTime: true, recurrenceOverrides: { never: { title: 'Changed' } } },
    'text',
  ]
  const group = JSON.stringify({ '@type': 'Group', entries })
  for (const server of servers) {
    const { records } = await serviceOf(server).prepare('json', group)
    // Reduces each record to its title or the first word of its error, in the order of the
    // entries. Both entries with the UID `twice` get an error, because nothing tells which one is
    // meant; the last error belongs to the bare string.
    expect(records.map((record) => ('error' in record ? record.error.split(/[.\s]/)[0] : record.title))).toEqual([
      'Good',
      'More',
      'More',
      'Import',
      'This',
      'This',
      'A',
      'Import',
    ])
  }
})
