/*
 * Checks the listing of events and tasks in a range on each of the test servers, then behaviour
 * that is specific to Stalwart, and last the overlap check and the validation of queries. Tests
 * store events with `put` or `putFile`, or directly in the account if they need full control of
 * the content, and read them back through `listEvents`. The tests of a server share one account,
 * so they use different months or years, and searches use distinctive titles.
 */
import { afterAll, beforeEach, describe, expect, test } from 'vitest'
import { anna } from '../../../mailserver/test-people.ts'
import type { EventPage, EventSummary } from '../../../shared/calendar/calendar.ts'
import type { JsonObject } from '../../../shared/lib/json.ts'
import { CalendarsJmap } from '../reading/calendars.ts'
import { startCalendarServers, zone } from '../testing.ts'
import { listEvents } from './event-range.ts'
import { overlapsRange } from './overlaps-range.ts'

/**
 * The servers have to run before the tests are declared, as `describe.each` needs the list at that
 * point.
 */
const servers = await startCalendarServers()
// Without this, a fault that one test sets up could still affect the next one.
beforeEach(() => {
  for (const { mail } of servers) mail.faults.clear()
})
afterAll(() => Promise.all(servers.map(({ mail }) => mail.close())))

describe.each(servers)('$name', ({ mail, connection, put, putFile }) => {
  const account = mail.account(anna.login)
  // A new instance for each call means that paging cannot depend on anything kept in that object.
  const calendars = () => new CalendarsJmap(connection, account.id)

  // Reads page after page until `nextPosition` is null. The tasks of a page follow its events, so
  // the result is only in order of time within each kind.
  async function all(after: string, before: string, timeZone = zone): Promise<EventSummary[]> {
    const events: EventSummary[] = []
    let page: EventPage | undefined
    do {
      // There is no page yet in the first round, so it starts at position 0 without a query state.
      // Later rounds hand back what the previous page returned.
      const { nextPosition = 0, queryState } = page ?? {}
      page = await listEvents(calendars(), { after, before, timeZone, position: nextPosition ?? 0, queryState })
      events.push(...page.items, ...page.tasks)
    } while (page.nextPosition !== null)
    return events
  }
  // Keeps the month, day and time: "2032-05-12T10:00:00" becomes "05-12T10:00".
  const times = (events: EventSummary[]) => events.map(({ start, title }) => `${start.slice(5, 16)} ${title}`)

  test.each([
    [zone, 2032],
    ['Etc/UTC', 2031],
  ])('lists each occurrence of a series in %s once, with its exception and recurrence id', async (own, year) => {
    const date = (time: string) => `${year}-05-${time}:00:00`
    // The rule gives 12 to 16 May. One of these days is moved, one renamed and one excluded. The
    // empty override on 25 May is not part of the rule and adds a date, so five occurrences
    // remain.
    await put({
      title: 'Walk',
      start: date('12T10'),
      timeZone: own,
      description: 'Far',
      locations: { l1: { name: 'Lake' } },
      recurrenceRule: { frequency: 'daily', count: 5 },
      recurrenceOverrides: {
        [date('13T10')]: { start: date('13T15') },
        [date('14T10')]: { title: 'Run' },
        [date('15T10')]: { excluded: true },
        [date('25T12')]: {},
      },
    })
    const listed = await all(date('12T00'), date('31T00'))
    // The starts stay in the zone of the event: the series in UTC is listed at 10:00 too, although
    // the range is requested in `zone`.
    expect(times(listed)).toEqual([
      '05-12T10:00 Walk',
      '05-13T15:00 Walk',
      '05-14T10:00 Run',
      '05-16T10:00 Walk',
      '05-25T12:00 Walk',
    ])
    // The occurrence of 13 May now starts at 15:00, but its recurrence id keeps the original
    // 10:00.
    expect(listed.map(({ recurrenceId }) => recurrenceId?.slice(5, 13))).toEqual([
      '05-12T10',
      '05-13T10',
      '05-14T10',
      '05-16T10',
      '05-25T12',
    ])
    for (const { location, duration, timeZone } of listed) {
      expect({ location, duration, timeZone }).toEqual({ location: 'Lake', duration: 'PT1H', timeZone: own })
    }
  })

  test('lists the days next to a midnight that clocks skip or repeat', async () => {
    // In the Azores, clocks go from 00:00 to 01:00 in spring and from 01:00 to 00:00 in autumn.
    // Both days below are two days after the Sunday of the change.
    const azores = 'Atlantic/Azores'
    for (const [title, day] of [
      ['Spring', '2030-04-02'],
      ['Autumn', '2030-10-29'],
    ]) {
      await put({ title, start: `${day}T10:00:00`, timeZone: azores })
      const nextDay = Temporal.PlainDate.from(day!).add({ days: 1 })
      expect(times(await all(`${day}T00:00:00`, `${nextDay}T00:00:00`, azores))).toEqual([
        `${day!.slice(5)}T10:00 ${title}`,
      ])
    }
  })

  test('keeps the recurrence ids of occurrences that were moved to the time of another one', async () => {
    const alerts = { a: { '@type': 'Alert', trigger: { '@type': 'OffsetTrigger', offset: '-PT5M' } } }
    const moved = (start: string) => ({ start, title: 'Shift', duration: 'PT1H' })
    const days = ['12', '13', '14', '15', '16'].map((day) => `2027-05-${day}T10:00:00`) as [string, ...string[]]
    const [first, second, third, fourth, fifth] = days
    // The 13th is excluded, the 14th moves to the 13th, the 15th to the 14th and the 16th to the
    // 12th. Start, title and duration of the 16th then equal those of the first occurrence, so
    // only the recurrence id and the reminder tell them apart.
    const changes = {
      [second!]: { excluded: true },
      [third!]: moved(second!),
      [fourth!]: moved(third!),
      [fifth!]: { ...moved(first), alerts },
    }
    // An occurrence from outside the range moves into it, also onto the 12th.
    const far = { '2027-06-12T10:00:00': moved(first) }
    // The same changes are stored twice: here without a rule, where the overrides themselves are
    // the dates, and then as exceptions to a daily rule.
    await put({ title: 'Shift', start: first, recurrenceOverrides: { ...changes, ...far } })
    await put({
      title: 'Shift',
      start: first,
      recurrenceRule: { frequency: 'daily', count: 5 },
      recurrenceOverrides: changes,
    })
    const listed = await all('2027-05-10T00:00:00', '2027-05-20T00:00:00')
    // Passing the uid and recurrence id makes `event` fail if the listed id belongs to another
    // occurrence.
    const details = await Promise.all(
      listed.map(({ id, uid, recurrenceId }) => calendars().event(id, { uid, recurrenceId: recurrenceId! })),
    )
    const overview = details.map(({ recurrenceId, start, reminderSummary }) =>
      [recurrenceId?.slice(8, 10), start.slice(8, 10), reminderSummary.minutes].join(' '),
    )
    // Each entry has the original day, the actual day and the minutes of the reminder. Without a
    // reminder the last part is empty, which leaves the space at the end. The single "12 12 "
    // added below is the occurrence of 12 June.
    const expected = ['12 12 ', '14 13 ', '15 14 ', '16 12 5']
    expect(overview.sort()).toEqual([...expected, ...expected, '12 12 '].sort())
  })

  test('lists events that end in another time zone or have no duration, and an additional date only once', async () => {
    const recurrenceRule = { frequency: 'daily', count: 2 }
    const flight = { start: '2030-05-12T10:00:00', duration: 'PT12H', endTimeZone: 'America/Los_Angeles' }
    const late = { title: 'Late', start: '2030-05-13T11:00:00', duration: 'PT12H', endTimeZone: flight.endTimeZone }
    // The second day of the series is replaced by an event with another title that starts an hour
    // later. It keeps 10:00 as its recurrence id.
    await put({ ...flight, title: 'Flight', recurrenceRule, recurrenceOverrides: { '2030-05-13T10:00:00': late } })
    // The first date equals the start of the event itself and must not be listed twice.
    const recurrenceOverrides = { '2030-05-14T08:00:00': {}, '2030-05-15T08:00:00': {} }
    await put({ title: 'Call', start: '2030-05-14T08:00:00', duration: null, recurrenceOverrides })
    const listed = await all('2030-05-12T00:00:00', '2030-05-16T00:00:00')
    // An event without a duration is listed with PT0S.
    expect(listed.map(({ title, start, recurrenceId, duration }) => [title, start, recurrenceId, duration])).toEqual([
      ['Flight', flight.start, flight.start, 'PT12H'],
      ['Late', late.start, '2030-05-13T10:00:00', 'PT12H'],
      ['Call', '2030-05-14T08:00:00', '2030-05-14T08:00:00', 'PT0S'],
      ['Call', '2030-05-15T08:00:00', '2030-05-15T08:00:00', 'PT0S'],
    ])
  })

  test('lists the changes of all occurrences of a series without a rule, including the first', async () => {
    // The first key is also the start of the event, so the first occurrence is changed by an
    // override like the others.
    const dates = (first: JsonObject, second: JsonObject) => ({
      recurrenceOverrides: { '2029-05-14T08:00:00': first, '2029-05-15T08:00:00': second },
    })
    const long = { duration: 'PT1H' }
    // With the first date excluded, only 15 May is left, although the event itself starts on the
    // 14th.
    await put({ title: 'Gone', start: '2029-05-14T08:00:00', ...dates({ excluded: true }, {}) })
    await put({
      title: 'Old',
      start: '2029-05-14T08:00:00',
      ...dates({ title: 'A', ...long }, { title: 'B', ...long }),
    })
    const listed = await all('2029-05-14T00:00:00', '2029-05-16T00:00:00')
    expect(times(listed).sort()).toEqual(['05-14T08:00 A', '05-15T08:00 B', '05-15T08:00 Gone'])
    expect(listed.map(({ recurrenceId, start }) => recurrenceId === start)).toEqual([true, true, true])
  })

  test('lists additional dates with a duration, and excludes whole days, as phones write them', async () => {
    const times = ['DTSTART;TZID=Europe/Berlin:20280501T100000', 'DURATION:PT1H', 'RRULE:FREQ=DAILY;COUNT=3']
    // The added date is a period with its own length of two hours. The excluded date has no time
    // and has to remove the occurrence at 10:00 on that day.
    const changes = ['RDATE;TZID=Europe/Berlin;VALUE=PERIOD:20280506T120000/PT2H', 'EXDATE;VALUE=DATE:20280502']
    await putFile(['BEGIN:VEVENT', 'UID:phone', 'SUMMARY:Shift', ...times, ...changes, 'END:VEVENT'])
    const listed = await all('2028-05-01T00:00:00', '2028-05-10T00:00:00')
    // The rule gives 1, 2 and 3 May. The 2nd is excluded, and the 6th is added with PT2H.
    expect(listed.map(({ start, duration }) => `${start.slice(8, 13)} ${duration}`)).toEqual([
      '01T10 PT1H',
      '03T10 PT1H',
      '06T12 PT2H',
    ])
  })

  test('returns each web page of an event once, also for a moved occurrence', async () => {
    // Two of these five entries are web pages to return. The first link repeats the address of the
    // video call, the phone number is no web page, and the enclosure is a file.
    await put({
      title: 'Call',
      start: '2032-06-02T10:00:00',
      virtualLocations: {
        v: { '@type': 'VirtualLocation', name: 'Join', uri: 'https://video.example/a' },
        w: { '@type': 'VirtualLocation', uri: 'tel:+49-30-123' },
      },
      links: {
        a: { '@type': 'Link', href: 'https://video.example/a', rel: 'describedby' },
        b: { '@type': 'Link', href: 'https://agenda.example/', rel: 'describedby' },
        c: { '@type': 'Link', href: 'https://files.example/plan.pdf', rel: 'enclosure' },
      },
      recurrenceRule: { frequency: 'daily', count: 2 },
      recurrenceOverrides: { '2032-06-03T10:00:00': { start: '2032-06-03T15:00:00' } },
    })
    const listed = await all('2032-06-02T00:00:00', '2032-06-05T00:00:00')
    expect(listed).toHaveLength(2)
    for (const { id } of listed) {
      const { webPages } = await calendars().event(id)
      // The repeated address appears once, with the name from the virtual location. The second
      // page has no name, hence the space at the start.
      expect(webPages.map(({ name, url }) => `${name} ${url}`)).toEqual([
        'Join https://video.example/a',
        ' https://agenda.example/',
      ])
    }
  })

  test('lists an occurrence in the hour that is repeated when clocks go back', async () => {
    await put({ title: 'Night', start: '2032-10-30T02:30:00', recurrenceRule: { frequency: 'daily', count: 3 } })
    const listed = await all('2032-10-30T00:00:00', '2032-11-02T00:00:00')
    // 02:30 happens twice on 31 October, but the occurrence is listed once.
    expect(times(listed)).toEqual(['10-30T02:30 Night', '10-31T02:30 Night', '11-01T02:30 Night'])
    expect(listed.map(({ recurrenceId, start }) => recurrenceId === start)).toEqual([true, true, true])
  })

  test('lists the start of a series even if it does not match the rule', async () => {
    // 7 June 2034 is a Wednesday, but the rule only gives Mondays: 12 and 19 June before it ends
    // on the 20th.
    const recurrenceRule = { frequency: 'weekly', byDay: [{ day: 'mo' }], until: '2034-06-20T10:00:00' }
    await put({ title: 'Course', start: '2034-06-07T10:00:00', recurrenceRule })
    // No Monday is in this range, so the start has to be found without help from the rule.
    expect(times(await all('2034-06-07T00:00:00', '2034-06-08T00:00:00'))).toEqual(['06-07T10:00 Course'])
    const listed = await all('2034-06-01T00:00:00', '2034-07-01T00:00:00')
    expect(times(listed).sort()).toEqual(['06-07T10:00 Course', '06-12T10:00 Course', '06-19T10:00 Course'])
  })

  test('lists events that end when clocks go forward, also all-day events where that is at midnight', async () => {
    // Four hours after 22:00 would be 02:00 on 27 March, the moment when clocks jump to 03:00.
    const night = { start: '2033-03-26T22:00:00', duration: 'PT4H' }
    await put({ title: 'Party', ...night })
    await put({
      title: 'Shift',
      ...night,
      start: '2033-03-19T22:00:00',
      recurrenceRule: { frequency: 'weekly', count: 3 },
    })
    const listed = await all('2033-03-26T00:00:00', '2033-03-28T00:00:00')
    // Of the three shifts on 19 March, 26 March and 2 April, only the second is in the range.
    expect(times(listed).sort()).toEqual(['03-26T22:00 Party', '03-26T22:00 Shift'])
    for (const { id, uid, recurrenceId, start } of listed)
      expect(await calendars().event(id, { uid, recurrenceId: recurrenceId ?? '' })).toMatchObject({ uid, start })

    // In Cairo, clocks skip midnight at the start of Friday, 29 April 2033. One event ends at that
    // midnight and the other starts at it. `readPageAt` searches in UTC for such ranges.
    const days = { duration: 'P1D', showWithoutTime: true, timeZone: null }
    await put({ title: 'Thursday', start: '2033-04-28T00:00:00', ...days })
    await put({ title: 'Friday', start: '2033-04-29T00:00:00', ...days })
    const inCairo = await all('2033-04-25T00:00:00', '2033-05-02T00:00:00', 'Africa/Cairo')
    expect(times(inCairo)).toEqual(['04-28T00:00 Thursday', '04-29T00:00 Friday'])
  })

  test('keeps the local times of all-day and floating events', async () => {
    const recurrenceRule = { frequency: 'weekly', count: 2 }
    await put({
      title: 'Days',
      start: '2033-03-07T00:00:00',
      duration: 'P2D',
      showWithoutTime: true,
      timeZone: null,
      recurrenceRule,
    })
    await put({ title: 'Tablet', start: '2033-03-08T07:00:00', timeZone: null, recurrenceRule })
    await put({ title: 'Once', start: '2033-03-09T00:00:00', duration: 'P1D', showWithoutTime: true, timeZone: null })
    const listed = await all('2033-03-08T00:00:00', '2033-03-16T00:00:00', 'Pacific/Auckland')
    // "Days" starts a day before the range but lasts two days, so it reaches into it. The times
    // are as stored, although the range is requested for Auckland.
    expect(times(listed)).toEqual([
      '03-07T00:00 Days',
      '03-08T07:00 Tablet',
      '03-09T00:00 Once',
      '03-14T00:00 Days',
      '03-15T07:00 Tablet',
    ])
    expect(listed.every(({ timeZone }) => timeZone === null)).toBe(true)
    expect(listed.map(({ showWithoutTime }) => showWithoutTime)).toEqual([true, false, true, true, false])
  })

  test('returns the due times of a repeating task', async () => {
    mail.faults.switches.hidesTaskRules = connection.isStalwart === false
    const recurrenceRule = { frequency: 'weekly', count: 3 }
    await put({ '@type': 'Task', title: 'Bins', due: '2034-03-20T18:00:00', duration: null, recurrenceRule })
    // This task starts a day before it is due, and the list has to show the day on which it is
    // due.
    await put({
      '@type': 'Task',
      title: 'Report',
      start: '2034-03-21T09:00:00',
      due: '2034-03-22T09:00:00',
      duration: null,
      recurrenceRule,
    })
    const listed = await all('2034-03-20T00:00:00', '2034-04-06T00:00:00')
    // Both tasks repeat weekly, and each occurrence appears at its own due time: 22 March, 29
    // March and 5 April for the report.
    expect(times(listed)).toEqual([
      '03-20T18:00 Bins',
      '03-22T09:00 Report',
      '03-27T18:00 Bins',
      '03-29T09:00 Report',
      '04-03T18:00 Bins',
      '04-05T09:00 Report',
    ])
  })

  test('returns each of 450 occurrences once, even if events are added between two pages', async () => {
    // Eight occurrences a day reach 450 on the 57th day, 26 February, so all of them are in the
    // range. They do not fit on one page of 400.
    const recurrenceRule = { frequency: 'daily', byHour: [8, 9, 10, 12, 13, 14, 16, 17], count: 450 }
    await put({ title: 'Often', start: '2035-01-01T08:00:00', duration: 'PT30M', recurrenceRule })
    const range = { after: '2035-01-01T00:00:00', before: '2035-03-04T00:00:00', timeZone: zone }
    const before = mail.seen.length
    const listed = await all(range.after, range.before)
    expect(new Set(listed.map(({ start }) => start)).size).toBe(450)
    expect(listed).toHaveLength(450)
    // The limit on requests makes sure that occurrences are not read one by one.
    expect(mail.seen.length - before).toBeLessThan(15)

    const { items, nextPosition, queryState } = await listEvents(calendars(), range)
    // Both events belong on the first page and move everything after them by two positions.
    // Reading on by position alone would return two occurrences again, while reading on after the
    // last known event does not.
    for (const title of ['New', 'Newer']) await put({ title, start: '2035-01-02T07:00:00' })
    const next = await listEvents(calendars(), { ...range, position: nextPosition!, queryState })
    expect([...items, ...next.items].map(({ start }) => start)).toEqual(listed.map(({ start }) => start))
  })

  test('lists all events of a crowded calendar except the series that would fill it, which is reported', async () => {
    // These rules have neither a count nor an end, so they go on through the whole range. The
    // minutely one alone has 1440 occurrences a day.
    const every = (frequency: string, title: string) =>
      put({ title, start: '2039-05-02T00:00:00', duration: 'PT5M', recurrenceRule: { frequency } })
    const crowding = await every('minutely', 'Team lunch')
    await every('hourly', 'Chime')
    // Starts that are 20 minutes apart put the last of the 2000 events on 31 May, well within the
    // range. They are added directly to the account, without a request for each.
    for (let one = 0; one < 2000; one++) {
      const start = Temporal.PlainDateTime.from('2039-05-03T08:00:00').add({ minutes: one * 20 })
      const content = {
        '@type': 'Event',
        uid: `single-${one}`,
        title: `Single ${one}`,
        timeZone: zone,
        duration: 'PT1H',
      }
      const calendarIds = new Set([account.calendars.defaultId])
      account.calendars.addEvent({
        calendarIds,
        content: { ...content, start: start.toString({ smallestUnit: 'second' }) },
      })
    }
    mail.faults.switches.plainFilters = true
    const range = { after: '2039-05-01T00:00:00', before: '2039-07-02T00:00:00', timeZone: zone }
    const pages: EventPage[] = []
    // Each round hands back the position and query state of the page before, until a page has no
    // next position.
    for (let position: number | null = 0; position !== null; position = pages.at(-1)!.nextPosition) {
      const { queryState } = pages.at(-1) ?? {}
      pages.push(await listEvents(calendars(), { ...range, position, queryState }))
    }
    const items = pages.flatMap((page) => page.items)
    const starts = items.map(({ start }) => start)
    // The order has to hold across pages too. Local times in this format sort correctly as text.
    expect(starts).toEqual(starts.toSorted())
    expect(new Set(items.filter(({ title }) => title.startsWith('Single')).map(({ title }) => title)).size).toBe(2000)
    // One an hour from 2 May to 1 July makes 61 days of 24.
    expect(items.filter(({ title }) => title === 'Chime')).toHaveLength(24 * 61)
    expect(items.some(({ title }) => title === 'Team lunch')).toBe(false)
    // Each page names the series that was left out, not just the first one.
    for (const { leftOut } of pages) expect(leftOut).toMatchObject([{ id: crowding, title: 'Team lunch' }])
  })

  test('a search without matches returns the nearest day that has one', async () => {
    // A random name keeps other events out of the search results.
    const name = crypto.randomUUID().slice(0, 8)
    await put({ title: `Regatta ${name}`, start: '2026-06-01T10:00:00' })
    const recurrenceRule = { frequency: 'yearly', count: 4 }
    await put({ title: `Regatta ${name}`, start: '2030-06-01T10:00:00', recurrenceRule })
    const nearest = async (after: string, before: string, query = name) =>
      (await listEvents(calendars(), { after, before, timeZone: zone, query })).nearest
    // June 2026 is seven months before this range, and the next match is more than three years
    // after it.
    expect(await nearest('2027-01-01T00:00:00', '2027-02-01T00:00:00')).toBe('2026-06-01')
    // The series has matches from 2030 to 2033. June 2032 is four months after the range, and June
    // 2031 is seven months before it.
    expect(await nearest('2032-01-01T00:00:00', '2032-02-01T00:00:00')).toBe('2032-06-01')
    expect(await nearest('2050-01-01T00:00:00', '2050-02-01T00:00:00')).toBeDefined()
    // The range has a match of its own here, so no other day is suggested.
    expect(await nearest('2030-05-20T00:00:00', '2030-06-20T00:00:00')).toBeUndefined()
    expect(await nearest('2030-01-01T00:00:00', '2030-02-01T00:00:00', 'nothing')).toBeUndefined()
  })

  test.runIf(connection.isStalwart).each([
    ['izmir', 'İzmir toplantısı'],
    ['controle', 'Contrôle'],
    ['mathématiques', 'MATHEMATIQUES 204'],
    ['sympo', 'Poster-Symposium'],
  ])('a search for %j finds %j', async (query, title) => {
    await put({ title, start: '2045-05-10T10:00:00' })
    const search = (after: string, before: string) => listEvents(calendars(), { after, before, timeZone: zone, query })
    expect((await search('2045-05-01T00:00:00', '2045-06-01T00:00:00')).items).toMatchObject([{ duration: 'PT1H' }])
    // A year later nothing matches, so the same search has to find the event through the nearest
    // day.
    expect(await search('2046-05-01T00:00:00', '2046-06-01T00:00:00')).toMatchObject({ nearest: '2045-05-10' })
  })

  test('returns one event, unless its id now belongs to another occurrence', async () => {
    // The description is one character longer than 50,000, so that it is returned truncated.
    const id = await put({ title: 'Talk', start: '2036-05-12T10:00:00', description: 'x'.repeat(50_001) })
    const [listed] = await all('2036-05-12T00:00:00', '2036-05-13T00:00:00')
    expect(listed).toMatchObject({ baseEventId: id, recurring: false })
    // An empty recurrence id stands for an event that does not repeat. If another one is expected,
    // as below, the id is taken to belong to something else by now.
    const expected = { uid: listed!.uid, recurrenceId: '' }
    expect(await calendars().event(listed!.id, expected)).toMatchObject({ title: 'Talk', descriptionTruncated: true })
    const other = calendars().event(listed!.id, { ...expected, recurrenceId: '2036-05-12T10:00:00' })
    await expect(other).rejects.toMatchObject({ code: 'CALENDAR_CHANGED' })
    await expect(calendars().event('zzzzzz')).rejects.toMatchObject({ code: 'EVENT_GONE' })
  })

  test('lists the calendars', async () => {
    const { items, state } = await calendars().calendars()
    expect(state).toBeTruthy()
    expect(items).toMatchObject([{ id: account.calendars.defaultId, isDefault: true, isVisible: true, color: null }])
    // An error of the mail server has to be reported as such and not as an empty list of
    // calendars.
    mail.faults.add({ at: 'Calendar/get', effect: 'status', status: 500 })
    await expect(calendars().calendars()).rejects.toMatchObject({ code: 'UPSTREAM_ERROR' })
  })
})

describe('Stalwart', () => {
  // These tests depend on the Stalwart server being the first in the list.
  const { mail, connection, putFile } = servers[0]!
  const { calendars, id } = mail.account(anna.login)

  test('lists an occurrence beside its exception if that has another sequence, but the calendar shows it once', async () => {
    // The series has sequence 2 and its exception sequence 1. The exception moves 13 May to the
    // 14th, where the series has an occurrence already.
    calendars.addEvent({
      calendarIds: new Set([calendars.defaultId]),
      content: {
        '@type': 'Event',
        uid: 'versions',
        title: 'Meeting',
        sequence: 2,
        start: '2037-05-12T10:00:00',
        duration: 'PT1H',
        timeZone: zone,
        recurrenceRule: { frequency: 'daily', count: 3 },
        recurrenceOverrides: {
          '2037-05-13T10:00:00': { start: '2037-05-14T10:00:00', title: 'Meeting', duration: 'PT1H', sequence: 1 },
        },
      },
    })
    const range = { after: '2037-05-12T00:00:00', before: '2037-05-16T00:00:00', timeZone: zone }
    const { items, scanned } = await listEvents(new CalendarsJmap(connection, id), range)
    // The server returns four entries for three occurrences, as 13 May comes both in its original
    // and in its moved form.
    expect(scanned).toBe(4)
    // Two occurrences start at the same time on the 14th and can come in either order, so their
    // ids are checked separately below.
    expect(items.map(({ start, recurrenceId }) => [start.slice(8, 13), recurrenceId?.slice(8, 13)])).toEqual([
      ['12T10', '12T10'],
      ['14T10', expect.any(String)],
      ['14T10', expect.any(String)],
    ])
    expect(items.map(({ recurrenceId }) => recurrenceId?.slice(8, 10)).sort()).toEqual(['12', '13', '14'])
  })

  // Both series end at 08:00 UTC, which is 10:00 in summer time and thus exactly the start of the
  // last occurrence. The range of the quarterly one only has this last occurrence, on the second
  // Tuesday of September.
  test.each([
    ['week', '20400604', 'WEEKLY;UNTIL=20400618T080000Z', '2040-06', ['04T10', '11T10', '18T10']],
    ['quarter', '20410312', 'MONTHLY;INTERVAL=3;BYDAY=2TU;UNTIL=20410910T080000Z', '2041-09', ['10T10']],
  ])(
    'omits the last occurrence of a series of each %s that ends with it, as Outlook writes them, but the calendar shows it',
    async (period, day, rule, month, dates) => {
      // The name of the zone contains commas and a colon, so iCalendar requires the quotes.
      const start = `DTSTART;TZID="(UTC+01:00) Sarajevo, Skopje, Warsaw, Zagreb":${day}T100000`
      const lines = [`UID:${period}`, 'SUMMARY:Plans', start, 'DURATION:PT1H', `RRULE:FREQ=${rule}`]
      await putFile(['BEGIN:VEVENT', ...lines, 'END:VEVENT'])
      const range = { after: `${month}-01T00:00:00`, before: `${month}-30T00:00:00`, timeZone: zone }
      const { items } = await listEvents(new CalendarsJmap(connection, id), range)
      expect(items.map((item) => item.start.slice(8, 13)).sort()).toEqual(dates)
    },
  )

  test('loses the time zone of an exception, but its time is still right', async () => {
    const recurrenceOverrides = {
      '2038-05-13T10:00:00': { start: '2038-05-13T10:00:00', duration: 'PT1H', timeZone: 'Asia/Tokyo' },
    }
    const content = {
      '@type': 'Event',
      uid: 'zones',
      title: 'Call',
      start: '2038-05-12T10:00:00',
      duration: 'PT1H',
      timeZone: zone,
    }
    const recurrenceRule = { frequency: 'daily', count: 2 }
    const calendarIds = new Set([calendars.defaultId])
    calendars.addEvent({ calendarIds, content: { ...content, recurrenceRule, recurrenceOverrides } })
    const range = { after: '2038-05-12T00:00:00', before: '2038-05-16T00:00:00', timeZone: zone }
    const { items } = await listEvents(new CalendarsJmap(connection, id), range)
    // 10:00 in Tokyo is 01:00 UTC, so the start is only right together with its zone. The test
    // checks both.
    expect(items[1]).toMatchObject({ title: 'Call', start: '2038-05-13T10:00:00', timeZone: 'Asia/Tokyo' })
  })
})

// A range includes its start but not its end. 20:00 in New York on 9 March is midnight UTC and
// already 10 March in `zone`. An unreadable start counts as an overlap, so that the event is not
// lost. Tasks count by their due time, even if they started months before.
test.each<[string, JsonObject, boolean]>([
  ['an event at the start', { start: '2025-03-10T00:00:00' }, true],
  ['an event at the end', { start: '2025-03-11T00:00:00' }, false],
  ['an event that ends at the start', { start: '2025-03-09T23:00:00', duration: 'PT1H' }, false],
  ['an all-day event', { start: '2025-03-10T00:00:00', duration: 'P1D', showWithoutTime: true }, true],
  [
    'an event in another time zone',
    { start: '2025-03-09T20:00:00', duration: 'PT1H', timeZone: 'America/New_York' },
    true,
  ],
  ['an event with an invalid start', { start: 'soon' }, true],
  ['a task without a time', { '@type': 'Task' }, false],
  ['a task that is due then', { '@type': 'Task', start: '2025-01-01T00:00:00', due: '2025-03-10T09:00:00' }, true],
])('a day overlaps %s: %s', (_, event, overlaps) => {
  expect(overlapsRange('2025-03-10T00:00:00', '2025-03-11T00:00:00', zone)(event)).toBe(overlaps)
})

// Each case changes one part of a valid query. The valid range is 62 days long, so one second more
// is too much. The others are an end equal to the start, a date or second that does not exist, a
// space in place of the T, an unknown zone, an offset as a zone, a tab in the search and a
// position that is not whole.
test.each([
  { before: '2025-05-01T00:00:01' },
  { before: '2025-02-28T00:00:00' },
  { after: '2025-02-30T00:00:00' },
  { after: '2025-02-28 00:00:00' },
  { after: '2025-02-28T00:00:60' },
  { timeZone: 'Mars/Base' },
  { timeZone: '+02:00' },
  { query: 'a\tb' },
  { position: 0.5 },
])('rejects %j', async (change) => {
  const { mail, connection } = servers[0]!
  const range = { after: '2025-02-28T00:00:00', before: '2025-05-01T00:00:00', timeZone: zone }
  const calendars = new CalendarsJmap(connection, mail.account(anna.login).id)
  // The unchanged range has to work first. This shows that the rejection below comes from the
  // change alone.
  const { items } = await listEvents(calendars, range)
  expect(items).toEqual([])
  await expect(listEvents(calendars, { ...range, ...change })).rejects.toMatchObject({ code: 'INVALID_CALENDAR_QUERY' })
})
