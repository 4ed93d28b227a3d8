/*
 * Checks the conversion between JSON entries and iCalendar text in both directions. Most export
 * tests vary one shared event, write it with `calendarFile`, and then look at the unfolded lines
 * or read the file back. Import tests start from handwritten text with unusual time zones. The
 * zone definitions are compared with the offsets that Temporal gives for the same dates. Some
 * tests also limit the time, because large or odd input must not block the server.
 */
import { setTimeout } from 'node:timers/promises'
import { expect, test } from 'vitest'
import type { JsonObject } from '../../../shared/lib/json.ts'
import { calendarFile, standardEntry } from './calendar-file.ts'
import { calendarTimeZone } from './calendar-timezones.ts'
import { FileZones, offsetAt, zoneByName } from './file-zones.ts'
import { fromIcalendar } from './from-icalendar.ts'
import { type Component, parseIcalendar, property } from './icalendar-text.ts'
import { readCalendar } from './read-calendar.ts'

const uid = 'u1'
const updated = '2031-01-01T00:00:00Z'
/**
 * A Monday in winter time, four weeks before Berlin changes its clocks. The tests with weekly
 * rules depend on the weekday.
 */
const event = { '@type': 'Event', uid, updated, title: 'Team', start: '2031-03-03T09:00:00', timeZone: 'Europe/Berlin' }

const readBack = (file: string) => fromIcalendar(parseIcalendar(file)).entries as JsonObject[]
/**
 * Long lines are folded with a line break and a space. Without joining them first, an expected
 * text could be split in two.
 */
const lines = (file: string) => file.replaceAll('\r\n ', '').split('\r\n')

// The texts contain what iCalendar has to escape: quotes, commas, semicolons, backslashes, line
// breaks and a caret. In the weekly series, 10 March and 7 April are Mondays that the rule
// includes, while 11 March and 9 April are added dates. The task has only a due date, so its
// exception is identified by that.
test.each<[string, JsonObject]>([
  [
    'an event with guests, locations, files and reminders',
    {
      ...event,
      duration: 'PT1H30M',
      description: 'Bring: "paper", pens; and\nwater \\o/',
      organizerCalendarAddress: 'mailto:anna@tavro.test',
      participants: {
        anna: { name: 'Anna "A" ^n', calendarAddress: 'mailto:anna@tavro.test', roles: { owner: true, chair: true } },
        ben: {
          name: 'Ben',
          calendarAddress: 'mailto:ben@tavro.test',
          participationStatus: 'declined',
          'x/y': [1, null],
        },
      },
      locations: { room: { name: 'Room 1, left' }, car: { name: 'Car park', locationTypes: { parking: true } } },
      links: { plan: { href: 'data:text/plain;base64,SGVsbG8=', rel: 'enclosure', contentType: 'text/plain' } },
      alerts: { a: { action: 'display', trigger: { '@type': 'OffsetTrigger', offset: '-PT15M' } } },
      keywords: { 'one, two': true },
      'tavro.test:color': { deep: ['blue'] },
    },
  ],
  [
    'a series with an added, an excluded and two changed occurrences',
    {
      ...event,
      recurrenceRule: { '@type': 'RecurrenceRule', frequency: 'weekly', until: '2031-06-30T09:00:00' },
      recurrenceOverrides: {
        '2031-03-10T09:00:00': { excluded: true },
        '2031-03-11T09:00:00': {},
        '2031-04-07T09:00:00': { start: '2031-04-08T10:00:00', title: 'Moved' },
        '2031-04-09T09:00:00': { title: 'Added' },
      },
    },
  ],
  [
    'an all-day series with a zone',
    {
      ...event,
      start: '2031-03-03T00:00:00',
      showWithoutTime: true,
      duration: 'P2D',
      recurrenceRule: { '@type': 'RecurrenceRule', frequency: 'yearly', until: '2035-03-03T00:00:00' },
      recurrenceOverrides: { '2032-03-03T00:00:00': { excluded: true }, '2033-03-03T00:00:00': { title: 'Fair' } },
    },
  ],
  [
    'a task without a start',
    {
      '@type': 'Task',
      uid,
      updated,
      title: 'Rent',
      due: '2031-03-01T00:00:00',
      showWithoutTime: true,
      progress: 'completed',
      progressUpdated: '2031-02-28T10:00:00Z',
      recurrenceRule: { '@type': 'RecurrenceRule', frequency: 'monthly' },
      recurrenceOverrides: { '2031-04-01T00:00:00': { title: 'More rent' } },
    },
  ],
])('%s is the same after export and import', (_, entry) => {
  const file = calendarFile([entry], 'ics')
  // A line feed that is left after splitting at CRLF would be one that was not escaped.
  expect(lines(file).every((line) => !line.includes('\n'))).toBe(true)
  const [imported] = readBack(file)
  // Import returns the standard names, such as a list of rules for a single rule, so the original
  // is converted before comparing. Members that only the import adds are ignored.
  expect(imported).toMatchObject(standardEntry(entry))
})

test('writes a room among the guests as one', () => {
  const hall = { calendarAddress: 'mailto:hall@tavro.test', kind: 'location', participationStatus: 'accepted' }
  const file = calendarFile([{ ...event, participants: { hall } }], 'ics')
  // The semicolons on both sides show that it is a parameter among others, and not part of a name
  // or value.
  expect(lines(file).join()).toContain(';CUTYPE=ROOM;')
  expect(readBack(file)).toMatchObject([{ participants: { hall: { kind: 'location' } } }])
})

// The rule repeats on Mondays. 10 March is one of them and needs no RDATE, but 12 March is a
// Wednesday and does.
test('writes changed occurrences, and RDATE only for those that the rule does not include', () => {
  const recurrenceOverrides = { '2031-03-10T09:00:00': { title: 'Changed' }, '2031-03-12T09:00:00': { title: 'Added' } }
  const file = lines(calendarFile([{ ...event, recurrenceRule: { frequency: 'weekly' }, recurrenceOverrides }], 'ics'))
  // The pattern also finds EXDATE, so this shows that no date is excluded.
  expect(file.filter((line) => /^(R|EX)DATE;/.test(line))).toEqual(['RDATE;TZID=Europe/Berlin:20310312T090000'])
  // Both changed dates have an entry of their own, whether the rule includes them or not.
  expect(file.filter((line) => line.startsWith('RECURRENCE-ID'))).toHaveLength(2)
  expect(file.filter((line) => line === 'BEGIN:VTIMEZONE')).toHaveLength(1)
})

test('writes only rules that Outlook can read, unless an event is older', () => {
  const zoneLines = (start: string, timeZone: string) => {
    // The slice ends before END:VTIMEZONE, so it has nothing of the event itself.
    const file = lines(calendarFile([{ ...event, start, timeZone }], 'ics'))
    return file.slice(file.indexOf('BEGIN:VTIMEZONE'), file.indexOf('END:VTIMEZONE'))
  }
  const rules = ['RRULE:FREQ=YEARLY;BYMONTH=3;BYDAY=-1SU', 'RRULE:FREQ=YEARLY;BYMONTH=10;BYDAY=-1SU']
  const berlin = zoneLines('2031-03-03T09:00:00', 'Europe/Berlin')
  // The pattern would also find RDATE lines, which stand for single changes of the past. None may
  // be left beside the two yearly rules.
  expect(berlin.filter((line) => /^(BEGIN|R)/.test(line))).toEqual([
    ...['BEGIN:VTIMEZONE', 'BEGIN:DAYLIGHT', rules[0], 'BEGIN:STANDARD', rules[1]],
  ])
  // India has no yearly rules, so its definition is reduced to one observance with the same offset
  // before and after.
  expect(zoneLines('2031-03-03T09:00:00', 'Asia/Kolkata')).toContain('TZOFFSETFROM:+0530')
  // In 1985 the current rules did not apply yet, so the earlier changes have to stay in the
  // definition.
  expect(zoneLines('1985-03-03T09:00:00', 'Europe/Berlin').length).toBeGreaterThan(berlin.length)
})

test('writes an all-day event as a day, and a task in its zone', () => {
  const day = { ...event, start: '2031-03-03T00:00:00', showWithoutTime: true }
  const file = lines(calendarFile([day, { ...day, '@type': 'Task', uid: 'u2' }], 'ics'))
  // Asks for a parameter and the year, which leaves out the DTSTART lines of the zone definition.
  const starts = file.filter((line) => /^DTSTART;.*2031/.test(line))
  // The same day is a plain date for the event, but midnight in Berlin for the task.
  expect(starts).toEqual(['DTSTART;VALUE=DATE:20310303', 'DTSTART;TZID=Europe/Berlin:20310303T000000'])
})

test('exports entries with an incomplete or invalid instant', () => {
  const file = lines(
    calendarFile(
      [
        { ...event, created: '2031-01-01T08:00:00' },
        { ...event, uid: 'u2', created: 'long ago' },
      ],
      'ics',
    ),
  )
  // The instant without a "Z" is taken as UTC. The unreadable one is left out, and its event is
  // still exported.
  expect(file.filter((line) => line.startsWith('CREATED'))).toEqual(['CREATED:20310101T080000Z'])
})

test('exports what the mail server has kept of the original file', () => {
  // The parameter name of the description has a colon and a line break, which no parameter name
  // can have, so DESCRIPTION is expected without it. The title of the Apple location tries to
  // begin a UID line, and has to stay within its quotes as "^n".
  const iCalendar = {
    convertedProperties: { title: { parameters: { 'x-tone': 'dry' } }, description: { parameters: { 'x:y\n': 'a' } } },
    properties: [
      ['created', {}, 'unknown', 'long ago'],
      ['x-seen', { tzid: 'Office' }, 'unknown', '20310303'],
      ['x-alt-desc', { fmttype: 'text/html' }, 'unknown', '<p>a</p>\n<p>b, c</p>'],
      ['x-apple-structured-location', { 'x-title': 'Pier 1\nUID:Kiel' }, 'uri', 'geo:54.1,10.2'],
    ],
    components: [['x-part', [['x-size', {}, 'unknown', 3]], []]],
  }
  const links = { page: { href: 'https://tavro.test/a,b', rel: 'describedby' } }
  const locations = {
    a: { name: 'Pier', coordinates: 'geo:54.1,10.2', iCalendar: { properties: [['x-deck', {}, '', 'B']] } },
  }
  const file = lines(calendarFile([{ ...event, description: 'Far', iCalendar, links, locations }], 'ics'))
  // The order of the lines doesn't matter here, and others may stand between them.
  expect(file).toEqual(
    expect.arrayContaining([
      'SUMMARY;X-TONE=dry:Team',
      'DESCRIPTION:Far',
      'X-ALT-DESC;FMTTYPE=text/html:<p>a</p>\\n<p>b\\, c</p>',
      expect.stringContaining('X-TITLE="Pier 1^nUID:Kiel"'),
      'BEGIN:X-PART',
      'X-SIZE:3',
      'URL;JSID=page:https://tavro.test/a,b',
      'GEO;JSID=a:54.1;10.2',
      'X-DECK:B',
    ]),
  )
  // JSPROP would hold members that have no property of their own. Here each one has found its
  // place.
  expect(file.filter((line) => line.startsWith('JSPROP'))).toEqual([])
})

test.each([
  ['a Windows name as TZID', 'W. Europe Standard Time', '', 'Europe/Berlin'],
  ['a TZID with a path in front', '/some.program/2020/Europe/Berlin', '', 'Europe/Berlin'],
  ['a TZID that only X-LIC-LOCATION explains', 'Office', 'X-LIC-LOCATION:Europe/Berlin\n', 'Europe/Berlin'],
  ['a TZID that only its UTC offsets explain', 'Office', '', 'Asia/Tokyo'],
  ['a TZID with characters that are escaped', '(UTC+09:00) Osaka, Sapporo; Tokyo \\ Japan ', '', 'Asia/Tokyo'],
])('finds the zone for %s', (_, tzid, more, zone) => {
  // The definition escapes the TZID with backslashes, while the event has it in quotes. Both have
  // to give the same name. The definition claims +09:00 in all cases, so those that expect Berlin
  // also show that a known name counts more than the offsets.
  const file = `BEGIN:VCALENDAR
BEGIN:VTIMEZONE
TZID:${tzid.replace(/[,;\\]/g, '\\$&')}
${more}BEGIN:STANDARD
DTSTART:19700101T000000
TZOFFSETFROM:+0900
TZOFFSETTO:+0900
END:STANDARD
END:VTIMEZONE
BEGIN:VEVENT
UID:u1
DTSTART;TZID="${tzid}":20310303T090000
DTEND:20310303T100000Z
RRULE:FREQ=DAILY;UNTIL=20310305
EXDATE;VALUE=DATE:20310304
END:VEVENT
END:VCALENDAR`
  const [imported] = readBack(file)
  // Compares offsets instead of names, because several zones fit a definition that has only
  // +09:00.
  const offset = Temporal.PlainDateTime.from('2031-03-03T09:00:00').toZonedDateTime(zone).offset
  const importedTime = Temporal.PlainDateTime.from('2031-03-03T09:00:00').toZonedDateTime(String(imported?.timeZone))
  expect(importedTime.offset).toBe(offset)
  // An UNTIL without a time includes its whole day, so the occurrence at 09:00 on 5 March remains.
  // The excluded date gets the start time of the series, since exceptions are found by their exact
  // local time.
  expect(imported).toMatchObject({
    recurrenceRules: [{ until: '2031-03-05T23:59:59' }],
    recurrenceOverrides: { '2031-03-04T09:00:00': { excluded: true } },
  })
})

// The signs in the "Etc" zones are reversed: "Etc/GMT+12" is twelve hours behind UTC.
test.each([
  ['(GMT+10:00) Canberra, Melbourne, Sydney', 'Australia/Melbourne'],
  ['(UTC-05:00) Eastern Time (US & Canada)', 'America/New_York'],
  ['Amsterdam, Belgrade, Berlin, Brussels', 'Europe/Amsterdam'],
  ['(UTC+05:30) Chennai, Kolkata, Mumbai, New Delhi', 'Asia/Kolkata'],
  // La Paz in Mexico, not in Bolivia.
  ['(UTC-07:00) La Paz, Mazatlan', 'America/Mazatlan'],
  ['(UTC-12:00) International Date Line West', 'Etc/GMT+12'],
  // As older mail servers write them.
  ['(GMT-05.00) Eastern Time (US & Canada)', 'America/New_York'],
  ['(GMT+01.00) Sarajevo/Warsaw/Zagreb', 'Europe/Sarajevo'],
  // As KDE writes zones that it doesn't know.
  ['UTC+03:30', 'Asia/Tehran'],
])('the zone that Windows displays as %s needs no definition', (name, zone) => {
  expect(new FileZones([]).zoneOf(name, event.start)).toBe(zone)
  // A definition without any observances says nothing about offsets, so it must not get in the way
  // of the name.
  const empty = { name: 'VTIMEZONE', properties: [property('TZID', name)], components: [] }
  expect(new FileZones([empty]).zoneOf(name, event.start)).toBe(zone)
})

test('exports an event with thousands of locations, links, reminders and guests quickly', () => {
  // An item has at most four values, counting itself, so 5000 of them make 20,000. That stays
  // below the limit of 100,000 values per entry, and the export is not refused.
  const thousands = (entry: (index: number) => JsonObject) =>
    Object.fromEntries(Array.from({ length: 5000 }, (_, index) => [`k${index}`, entry(index)]))
  const trigger = { '@type': 'OffsetTrigger', offset: '-PT5M' }
  const members = {
    locations: thousands((index) => ({ name: `Room ${index}`, coordinates: 'geo:54.1,10.2' })),
    links: thousands((index) => ({ href: `https://example.org/${index}` })),
    alerts: thousands(() => ({ trigger })),
    participants: thousands((index) => ({ calendarAddress: `mailto:${index}@example.org` })),
  }
  const began = performance.now()
  // Each kind gets a file of its own. The last key is 4999, as they count from 0, and finding it
  // shows that the list was not cut short.
  for (const [name, member] of Object.entries(members))
    expect(calendarFile([{ ...event, [name]: member }], 'ics')).toContain('k4999')
  // The limit is for all four files together. It is generous for slow machines, but comparing
  // every item with every other would take 25 million steps for each kind.
  expect(performance.now() - began).toBeLessThan(8000)
})

test('reads the UTC times of Exchange, and corrects them for mail servers', async () => {
  const title = 'SUMMARY;LANGUAGE=en-US:// Plans: all //'
  // The TZID contains a colon without being in quotes, so a reader that ends the parameters at the
  // first colon would get a wrong time. The title has colons and slashes too, but in its value,
  // where they mean nothing.
  const entry = `BEGIN:VEVENT\nUID:u1\n${title}\nDTSTART;TZID=tzone://Microsoft/Utc:20310303T090000\nEND:VEVENT`
  expect(await readCalendar(`BEGIN:VCALENDAR\n${entry}\nEND:VCALENDAR`)).toMatchObject({
    entries: [{ title: '// Plans: all //', start: '2031-03-03T09:00:00', timeZone: 'Etc/UTC' }],
    completed: expect.stringContaining('DTSTART;TZID="tzone://Microsoft/Utc":20310303T090000'),
  })
})

test('finds a zone quickly, even if an outsider has made its TZID endless', () => {
  const began = performance.now()
  // The name has 100,000 characters before the zone. Copying the rest of it after each of the
  // 50,000 slashes would move about 2.5 billion characters.
  expect(zoneByName(`${'a/'.repeat(50_000)}Europe/Berlin`)).toBe('Europe/Berlin')
  expect(performance.now() - began).toBeLessThan(500)
})

// Rules that apply after midnight, years without summer time, an offset with seconds, no rule at all.
test.each(['Europe/Berlin', 'Africa/Cairo', 'America/Grand_Turk', 'Europe/Riga', 'Africa/Monrovia', 'asia/calcutta'])(
  'the definition of %s has the right UTC offset at any time',
  (zone) => {
    // Steps of 43 months lead from May 1880 to October 2091. As 43 and 12 have no common divisor,
    // the dates go through all twelve months, and so through summer and winter time.
    const days = Array.from({ length: 60 }, (_, index) =>
      Temporal.PlainDateTime.from('1880-05-15T12:00:00').add({ months: index * 43 }),
    )
    // Calendar files write offsets without colons, and with seconds where there are any:
    // "-00:44:30" in Monrovia becomes "-004430".
    const expected = days.map((day) => day.toZonedDateTime(zone).offset.replaceAll(':', ''))
    const offsetsIn = (definition: Component) =>
      days.map((day) => offsetAt(definition, day.toString({ smallestUnit: 'second' })))
    expect(offsetsIn(calendarTimeZone(zone))).toEqual(expected)
    // This is 15 February 2020, the 40th date, which leaves 21 to compare. A definition made for
    // times since 2020 may be wrong about earlier ones.
    const recent = days.findIndex(({ year }) => year >= 2020)
    expect(offsetsIn(calendarTimeZone(zone, '20200101T000000')).slice(recent)).toEqual(expected.slice(recent))
  },
)

test('a definition has the requested name, and the rules of the zone that it is an alias of', () => {
  const names = (zone: string) => calendarTimeZone(zone).properties.map(({ name, value }) => `${name}:${value}`)
  expect(names('Africa/Accra')).toEqual(expect.arrayContaining(['TZID:Africa/Accra', 'TZID-ALIAS-OF:Africa/Abidjan']))
  // The TZID keeps the spelling of the request, because the times in a file refer to it by that
  // name. The zone itself is found by its canonical name.
  expect(names('europe/berlin')).toEqual(
    expect.arrayContaining(['TZID:europe/berlin', 'X-LIC-LOCATION:Europe/Berlin', 'X-PROLEPTIC-TZNAME:LMT']),
  )
  expect(calendarTimeZone('Africa/Accra').components).toEqual(calendarTimeZone('Africa/Abidjan').components)
  expect(() => calendarTimeZone('Mars/Olympus')).toThrow(/Download a full JSON backup instead/)
})

test('other requests are handled while a file takes long to read', async () => {
  // Daily changes from 1970 until the event in 2031 are about 22,000, and 50 such rules make more
  // than a million. That keeps the reader busy for longer than the timer below.
  const change = 'BEGIN:STANDARD\nDTSTART:19700101T000000\nRRULE:FREQ=DAILY\nTZOFFSETTO:+0100\nEND:STANDARD\n'
  const zone = `BEGIN:VTIMEZONE\nTZID:Office\n${change.repeat(50)}END:VTIMEZONE`
  const entry = 'BEGIN:VEVENT\nUID:u1\nDTSTART;TZID=Office:20310303T090000\nEND:VEVENT'
  // Not awaited yet, so that the timer can start while the file is being read.
  const reading = readCalendar(`BEGIN:VCALENDAR\n${zone}\n${entry}\nEND:VCALENDAR`)
  // The timer can only win if reading lets the event loop go on. If it blocked the thread, its
  // result would come first.
  expect(await Promise.race([reading, setTimeout(10, 'others')])).toBe('others')
  // The file still has to be read in the end, and not given up.
  expect(await reading).toMatchObject({ uids: ['u1'] })
})
