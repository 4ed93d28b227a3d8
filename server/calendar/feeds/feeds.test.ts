/*
 * Tests the way of a feed from its address to its events. Addresses and texts are checked
 * directly, with small calendars that `feed` and `event` assemble. Downloads go to a local HTTP
 * server, whose `pages` each behave in one particular way; `localTransport` leads the host names
 * there and records the addresses that were connected. The server is started once and shared, so
 * the pages keep no state.
 */
import { createServer, type RequestListener, type Server } from 'node:http'
import { afterAll, beforeAll, expect, test, vi } from 'vitest'
import { localTransport, PUBLIC } from '../../http/testing.ts'
import { calendarFeedUrl } from './feed-address.ts'
import { parseCalendarFeed } from './feed-events.ts'
import { fetchCalendarFeed } from './fetch-feed.ts'

const day = 86_400_000
const from = Date.parse('2031-03-03T00:00:00Z')
/**
 * Two days from a Monday, 0:00 UTC, which is 1:00 in Berlin. A daily event at 9:00 UTC therefore
 * occurs twice.
 */
const range = { from, to: from + 2 * day, timeZone: 'Europe/Berlin' }
const feed = (...lines: string[]) => ['BEGIN:VCALENDAR', 'VERSION:2.0', ...lines, 'END:VCALENDAR', ''].join('\r\n')
/**
 * Further lines are inserted before the end, so a test can add properties or whole components such
 * as alarms.
 */
const event = (uid: string, ...lines: string[]) =>
  ['BEGIN:VEVENT', `UID:${uid}`, 'DTSTART:20310303T090000Z', 'DURATION:PT1H', ...lines, 'END:VEVENT'].join('\r\n')

// Undefined stands for an address that must be rejected.
test.each([
  ['WebCal://cal.example/a?b=1', 'https://cal.example/a?b=1'],
  ['http://cal.example/', undefined],
  ['webcals://cal.example/', undefined],
  ['https://user@cal.example/', undefined],
  ['https://cal.example/#a', undefined],
  ['https://cal.example/a b', undefined],
])('normalizes the URL %s to %s', (address, expected) => {
  if (expected) expect(calendarFeedUrl(address)).toBe(expected)
  else expect(() => calendarFeedUrl(address)).toThrow()
})

test('returns the occurrences of a feed with stable ids, without canceled ones and tasks', () => {
  const text = feed(
    event('team', 'SUMMARY:Team', 'LOCATION:Room 1', 'RRULE:FREQ=DAILY'),
    event('team', 'RECURRENCE-ID:20310304T090000Z', 'STATUS:CANCELLED'),
    event('styled', 'STYLED-DESCRIPTION;FMTTYPE=text/html:<script>x</script><b>Fish &amp\\; chips</b>'),
    'BEGIN:VEVENT\r\nUID:day\r\nDTSTART;VALUE=DATE:20310304\r\nEND:VEVENT',
    'BEGIN:VTODO\r\nUID:task\r\nEND:VTODO',
  )
  // A second calendar in the same text. Its event in 2040 is outside the range, which does not
  // count as skipped; the journal entry does.
  const others = feed(
    event('styled', 'SUMMARY:Untitled event')
      .replace('styled', 'late')
      .replace(/DTSTART.*/, 'DTSTART:20400101T000000Z'),
    'BEGIN:VJOURNAL\r\nEND:VJOURNAL',
  )
  const { events, skippedTasks, skippedOthers } = parseCalendarFeed(text + others, range)
  expect([skippedTasks, skippedOthers]).toEqual([1, 1])
  // The first two both start at 9:00 UTC, so their hashed ids decide the order, and a change to
  // how ids are made can swap them. The override cancels the second day of "Team". The whole day
  // of 4 March begins at 23:00 UTC on 3 March, since Berlin is one hour ahead.
  expect(events).toMatchObject([
    { title: 'Untitled event', description: 'Fish & chips', recurrenceId: null, recurring: false },
    { title: 'Team', location: 'Room 1', utcStart: '2031-03-03T09:00:00.000Z', recurring: true },
    { uid: 'day', showWithoutTime: true, utcStart: '2031-03-03T23:00:00.000Z', utcEnd: '2031-03-04T23:00:00.000Z' },
  ])
  // Starts a day earlier, to show that ids do not depend on the range.
  const later = parseCalendarFeed(text, { ...range, from: from - day }).events
  expect(later.map(({ id }) => id)).toEqual(expect.arrayContaining(events.map(({ id }) => id)))
})

test('returns the readable events of a feed, and counts the others', () => {
  const blank = event('blank').replace('090000Z', '090000Z ')
  // A description continues without the required indentation, and other properties are malformed,
  // yet the event itself can be read.
  const torn = event('torn', 'DESCRIPTION:One', '- two', 'ORGANIZER;CN=Sixt SE', 'CREATED:once', 'X-RADIUS=49.9')
  const alarm = ['BEGIN:VALARM', 'ACTION:DISPLAY', 'TRIGGER:PT-2H', 'END:VALARM']
  // The space within BYDAY is tolerated: the event occurs on Monday and Tuesday.
  const trip = event('trip', 'RRULE:FREQ=WEEKLY;BYDAY=MO, TU', ...alarm)
  // Hides the number `day` from above; here it is the start of an event.
  const day = ['BEGIN:VEVENT', 'UID:days', 'DTSTART;VALUE=DATE:20310303']
  const days = [...day, 'RRULE:FREQ=DAILY;COUNT=2', 'END:VEVENT'].join('\r\n')
  // Names its occurrence with a time and a zone, although the series has whole days. It has to
  // replace the second occurrence, so "days" is expected twice and not three times.
  const moved = [...day, 'RECURRENCE-ID;TZID=UTC+01:20310304T000000', 'END:VEVENT'].join('\r\n')
  // The list of days is torn apart by a line break, so the rule is incomplete.
  const cut = event('cut', 'RRULE:FREQ=WEEKLY;BYDAY=MO,', 'TU')
  const text = feed(blank, torn, trip, days, moved, cut, event('late', 'EXDATE'), event('odd', 'RRULE:FREQ=OFTEN'))
  const { events, skippedOthers } = parseCalendarFeed(`\r\n  ${text}<!-- Made in 0.2 s -->\r\n`, range)
  // The three skipped events are "cut", "late" with its EXDATE without a value, and "odd" with an
  // unknown frequency.
  expect([events.map(({ uid }) => uid).sort(), skippedOthers]).toEqual([
    ['blank', 'days', 'days', 'torn', 'trip', 'trip'],
    3,
  ])
})

test('shows the events of Google and of websites that omit a series, a uid or a valid end', () => {
  // The two "busy" events have a RECURRENCE-ID, but no series. The two "Match" events differ only
  // in DTSTAMP and count as one. "Party" ends nine hours before it starts.
  const text = feed(
    event('busy', 'RECURRENCE-ID:20310303T080000Z', 'SUMMARY:Busy'),
    event('busy', 'RECURRENCE-ID:20310304T080000Z', 'SUMMARY:Busy later').replace('0303T09', '0304T09'),
    event('', 'SUMMARY:Choir'),
    event('club', 'SUMMARY:Match'),
    event('club', 'SUMMARY:Party').replace('DURATION:PT1H', 'DTEND:20310303T000000Z'),
    event('club', 'SUMMARY:Match', 'DTSTAMP:20310101T000000Z'),
    event('someday', 'SUMMARY:Some day').replace(/DTSTART.*\r\n/, ''),
  )
  const { events, skippedOthers } = parseCalendarFeed(text, range)
  const shown = events.map(({ title, duration, recurrenceId }) => [title, duration, recurrenceId])
  expect(shown.sort()).toEqual([
    ['Busy later', 'PT1H', '2031-03-04T08:00:00'],
    ['Busy', 'PT1H', '2031-03-03T08:00:00'],
    ['Choir', 'PT1H', null],
    ['Match', 'PT1H', null],
    ['Party', 'PT0S', null],
  ])
  // Events that share the uid "busy" or "club" still need different ids.
  expect(new Set(events.map(({ id }) => id)).size).toBe(5)
  expect(skippedOthers).toBe(1)
})

// In two days, a rule for every minute has 2880 occurrences, more than the 2000 allowed. Every
// three minutes makes 960, which is allowed, but with 32,000 characters each they exceed the limit
// for all descriptions.
test.each([
  ['the response to an invitation', feed('METHOD:REPLY', event('a')), 'not invitation replies'],
  [
    'an occurrence every minute, all of them excluded',
    feed(event('a', 'RRULE:FREQ=MINUTELY', 'EXRULE:FREQ=MINUTELY')),
    'too dense',
  ],
  [
    'a long description on many occurrences',
    feed(event('a', 'RRULE:FREQ=MINUTELY;INTERVAL=3', `DESCRIPTION:${'x'.repeat(32_000)}`)),
    'too complex',
  ],
])('rejects a feed with %s', (_, text, complaint) => {
  expect(() => parseCalendarFeed(text, range)).toThrow(complaint)
})

const good = feed(event('a'))
const pages: Record<string, RequestListener> = {
  '/good': ({ headers }, response) => {
    // Answers like a host whose feed has not changed since the given validator.
    if (headers['if-none-match'] === '"1"') response.writeHead(304).end()
    else
      response
        .writeHead(200, { etag: '"1"', 'content-type': 'text/calendar; charset="UTF-8"' })
        .end(`\uFEFF${good.replace(':', ':\0')}`)
  },
  '/comment': (_, response) => response.end(`${good}<!-- Made in 0.2 s -->`),
  '/torn': (_, response) => response.end(`${good}BEGIN:VCALENDAR\r\nBEGIN:VEVENT`),
  '/moved': (_, response) => response.writeHead(302, { location: '/good' }).end(),
  '/loop': (_, response) => response.writeHead(302, { location: '/loop' }).end(),
  '/plain': (_, response) => response.writeHead(302, { location: 'http://cal.example/good' }).end(),
  '/silent': () => {},
  '/gone': (_, response) => response.writeHead(404).end(),
  '/html': (_, response) => response.end('<html></html>'),
  '/latin': (_, response) => response.writeHead(200, { 'content-type': 'text/calendar;charset=iso-8859-1' }).end(good),
  '/bytes': (_, response) => response.end(Buffer.concat([Buffer.from(good), Buffer.from([0xff])])),
  '/large': (_, response) => {
    // Sent without a length, so the size only shows while the body is read. The spaces alone fill
    // the limit, and the calendar before them exceeds it.
    response.write(good)
    response.end(' '.repeat(4_194_304))
  },
  '/said-large': (_, response) => response.writeHead(200, { 'content-length': 4_194_305 }).flushHeaders(),
  '/upgrade': (_, response) =>
    response.socket!.end('HTTP/1.1 101 Switching Protocols\r\nConnection: upgrade\r\nUpgrade: x\r\n\r\n'),
  '/cut': (_, response) => {
    // Announces more than it sends, then breaks off. The delay lets the first part arrive.
    response.writeHead(200, { 'content-length': 9999 }).write(good)
    setTimeout(() => response.destroy(), 20)
  },
}
let host: Server
beforeAll(async () => {
  host = createServer((request, response) => pages[request.url!]!(request, response))
  // Port 0 lets the system choose a free port.
  await new Promise<void>((listening) => host.listen(0, '127.0.0.1', listening))
})
afterAll(() => {
  // `/silent` never answers, and `close` alone would wait for such connections.
  host.closeAllConnections()
  host.close()
})

test('downloads a feed through a redirect, removes control characters, and skips an unchanged one', async () => {
  const { transport, connected } = localTransport(host)
  const first = await fetchCalendarFeed('webcal://cal.example/moved', transport)
  // The URL is the one after the redirect. The byte order mark and the null character that the
  // page inserts are gone.
  expect(first).toEqual({ url: 'https://cal.example/good', text: good, etag: '"1"', modified: null })
  expect(connected).toEqual([PUBLIC, PUBLIC])
  const previous = { url: first.url, etag: '"1"', modified: null }
  // Requests the old address again. The validator from `/good` leads to a 304 there, so no text is
  // returned.
  const again = await fetchCalendarFeed('https://cal.example/moved', { ...transport, previous })
  expect(again).toEqual({ url: first.url, notModified: true })
  expect(await fetchCalendarFeed('https://cal.example/comment', transport)).toHaveProperty('text')
})

test.each([
  ['/loop', 'FEED_REDIRECT'],
  ['/plain', 'FEED_URL'],
  ['/gone', 'FEED_HTTP'],
  ['/html', 'FEED_FORMAT'],
  ['/torn', 'FEED_FORMAT'],
  ['/latin', 'FEED_ENCODING'],
  ['/bytes', 'FEED_ENCODING'],
  ['/large', 'FEED_SIZE'],
  ['/said-large', 'FEED_SIZE'],
  ['/cut', 'FEED_UNAVAILABLE'],
  ['/upgrade', 'FEED_UNAVAILABLE'],
])('%s fails with %s', async (path, code) => {
  await expect(fetchCalendarFeed(`https://cal.example${path}`, localTransport(host).transport)).rejects.toMatchObject({
    code,
  })
})

test('reports an unresponsive host, unless the download was canceled', async () => {
  const { transport } = localTransport(host)
  const canceled = fetchCalendarFeed('https://cal.example/silent', { ...transport, signal: AbortSignal.timeout(50) })
  await expect(canceled).rejects.toMatchObject({ code: 'FEED_CANCELLED' })
  // The inner call still runs the real function, since its result is only registered afterwards.
  // The next call, made by the download for its own deadline, gets this signal of 50 ms.
  const deadline = vi.spyOn(AbortSignal, 'timeout').mockReturnValueOnce(AbortSignal.timeout(50))
  const silent = fetchCalendarFeed('https://cal.example/silent', transport)
  await expect(silent).rejects.toMatchObject({ code: 'FEED_UNAVAILABLE' })
  deadline.mockRestore()
})

test('never connects to a host that also has a private address', async () => {
  // A single private address among the results is enough to refuse the host. The address written
  // directly into the URL is refused as well.
  const { transport, connected } = localTransport(host, [PUBLIC, { address: '192.168.1.1', family: 4 }])
  const blocked = { code: 'FEED_ADDRESS_BLOCKED' }
  await expect(fetchCalendarFeed('https://cal.example/good', transport)).rejects.toMatchObject(blocked)
  await expect(fetchCalendarFeed('https://[::1]/good', transport)).rejects.toMatchObject(blocked)
  // The refusal has to come before a connection is opened, not after.
  expect(connected).toEqual([])
})
