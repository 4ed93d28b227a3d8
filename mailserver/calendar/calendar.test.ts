/*
 * Sends calendar requests as one or two accounts to running mail servers and checks the answers.
 * Both servers start once, before the tests are defined, and stay up until the end, so events,
 * sent messages, the clock and switches carry over from one test to the next. Tests therefore pick
 * their own dates or uids, and the list of sent messages depends on the order of the tests. Events
 * usually go in through `create` and come back through `findOccurrences` or a direct
 * `CalendarEvent/get`.
 */
import { afterAll, describe, expect, test } from 'vitest'
import type { JsonObject } from '../../shared/lib/json.ts'
import { startMailServer } from '../server.ts'
import { TestClient } from '../test-client.ts'
import { anna, ben } from '../test-people.ts'

/**
 * The order of the flags decides which server is which: `false` gives `stalwart`, `true` gives
 * `standard`. This has to be awaited at the top level, because the table of `test.each` reads both
 * servers while the tests are being collected.
 */
const [stalwart, standard] = await Promise.all(
  [false, true].map((followsStandards) =>
    startMailServer({ accounts: [anna, ben], rateLimits: false, followsStandards }),
  ),
)
afterAll(() => Promise.all([stalwart!.close(), standard!.close()]))

/**
 * Without arguments, the client belongs to the first account on `stalwart`. Two clients of the
 * same account see the same data, so a new client doesn't mean an empty calendar.
 */
function createClient(server = stalwart!, { login, password } = anna) {
  const client = new TestClient(server, login, password)
  client.using = ['core', 'calendars', 'calendars:parse', 'blob', 'principals', 'principals:availability'].map(
    (name) => `urn:ietf:params:jmap:${name}`,
  )
  return client
}

type Listed = { list: JsonObject[] }

/**
 * Puts the event into the first calendar that the server lists. The members of `event` come last
 * and replace the defaults, so a test can pass `timeZone: null` to get rid of Europe/Berlin.
 * `args` are arguments of the whole call, not of the event.
 */
async function create(client: TestClient, event: JsonObject, args: JsonObject = {}): Promise<string> {
  const { list } = await client.call<Listed>('Calendar/get')
  const calendarIds = { [String(list[0]!.id)]: true }
  const entry = { '@type': 'Event', duration: 'PT1H', timeZone: 'Europe/Berlin', calendarIds, ...event }
  const response = await client.call<{ created?: { e: { id: string } } }>('CalendarEvent/set', {
    create: { e: entry },
    ...args,
  })
  // A rejected event fails here, with the server's response in the message, instead of with a type
  // error on the next line.
  expect(response).toHaveProperty('created')
  return response.created!.e.id
}

/**
 * The query returns one id for each occurrence rather than one for the series, so a series of
 * three days gives up to three rows. Callers rely on the order by start when they pick a row by
 * index.
 */
async function findOccurrences(client: TestClient, after: string, before: string): Promise<JsonObject[]> {
  const args = { expandRecurrences: true, filter: { after, before }, sort: [{ property: 'start' }] }
  const { ids } = await client.call<{ ids: string[] }>('CalendarEvent/query', args)
  return (await client.call<Listed>('CalendarEvent/get', { ids })).list
}

const daily = { start: '2032-05-12T10:00:00', recurrenceRule: { frequency: 'daily', count: 3 }, title: 'Walk' }
const movedOccurrence = { '2032-05-13T10:00:00': { start: '2032-05-13T15:00:00', duration: 'PT2H' } }

describe('a series with a moved occurrence', () => {
  test.each([
    [
      'Stalwart returns it under its new start, without the members of the series',
      stalwart!,
      '2032-05-13T15:00:00',
      undefined,
    ],
    [
      'a standard server returns it under its original start, with all members',
      standard!,
      '2032-05-13T10:00:00',
      'Walk',
    ],
  ])('%s', async (_, server, recurrenceId, title) => {
    const client = createClient(server)
    const baseEventId = await create(client, { ...daily, recurrenceOverrides: movedOccurrence })
    const rows = await findOccurrences(client, '2032-05-12T00:00:00', '2032-05-15T00:00:00')
    expect(rows.map(({ start }) => start)).toEqual([
      '2032-05-12T10:00:00',
      '2032-05-13T15:00:00',
      '2032-05-14T10:00:00',
    ])
    // The duration comes from the exception, but the time zone only from the series, so both
    // servers have to fill it in. They differ in the recurrence id: 15:00 is the new start, 10:00
    // the one that the rule results in.
    expect(rows[1]).toMatchObject({ recurrenceId, duration: 'PT2H', timeZone: 'Europe/Berlin' })
    expect(rows[1]!.title).toBe(title)
    // The id of a single occurrence can't be destroyed, only that of the series. The series is
    // therefore removed with `baseEventId` afterwards, which clears these days in May for later
    // tests.
    const response = await client.call('CalendarEvent/set', { destroy: [rows[1]!.id] })
    expect(response).toMatchObject({ notDestroyed: { [String(rows[1]!.id)]: { type: 'invalidProperties' } } })
    await client.call('CalendarEvent/set', { destroy: [baseEventId] })
  })

  test('Stalwart: a changed occurrence hides its all-day series, and the next write loses the time zone of an exception', async () => {
    const client = createClient()
    const allDay = { ...daily, start: '2033-05-12T00:00:00', timeZone: null, showWithoutTime: true, duration: 'P1D' }
    const days = await create(client, { ...allDay, recurrenceOverrides: { '2033-05-13T00:00:00': { title: 'Run' } } })
    // The start equals the recurrence id, so the time zone is the only real difference from the
    // series.
    const zoned = { '2033-06-02T10:00:00': { start: '2033-06-02T10:00:00', duration: 'PT1H', timeZone: 'Asia/Tokyo' } }
    const timed = await create(client, { ...daily, start: '2033-06-01T10:00:00', recurrenceOverrides: zoned })
    const getEvent = async (id: string) => (await client.call<Listed>('CalendarEvent/get', { ids: [id] })).list[0]!
    expect(await getEvent(days)).toMatchObject({ title: 'Run', start: '2033-05-13T00:00:00' })
    expect(await getEvent(days)).not.toHaveProperty('recurrenceRule')
    // The range begins after the first occurrence has ended (11:00 on June 1) and ends before the
    // third, so the first row is the second occurrence. It is found in either time zone: 10:00 in
    // Tokyo is 03:00 in Berlin on the same day.
    const getSecondOccurrence = async () =>
      (await findOccurrences(client, '2033-06-01T12:00:00', '2033-06-03T00:00:00'))[0]
    expect(await getSecondOccurrence()).toMatchObject({ timeZone: 'Asia/Tokyo' })
    // Only the title of the series changes, yet the exception moves: 10:00 in Tokyo is 01:00 UTC,
    // while 10:00 in Berlin is 08:00 UTC in summer.
    await client.call('CalendarEvent/set', { update: { [timed]: { title: 'Later' } } })
    expect(await getSecondOccurrence()).toMatchObject({ start: '2033-06-02T10:00:00', timeZone: 'Europe/Berlin' })
  })
})

test('events at a skipped local time or without any occurrence are not listed, and do not affect others', async () => {
  const client = createClient()
  // February never has 30 days, so this rule is valid but has no occurrence.
  const never = { frequency: 'monthly', byMonth: ['2'], byMonthDay: [30] }
  await create(client, { title: 'Never', start: '2032-09-01T10:00:00', recurrenceRule: never })
  // Clocks in Berlin go from 02:00 to 03:00 on this day, so 02:30 doesn't exist. The event is
  // still stored and can be read by its id, but has no `start`.
  const skipped = await create(client, { title: 'Skipped', start: '2032-03-28T02:30:00' })
  expect((await client.call<Listed>('CalendarEvent/get', { ids: [skipped] })).list[0]).not.toHaveProperty('start')
  await create(client, { title: 'Once', start: '2032-09-02T10:00:00' })
  const rows = await findOccurrences(client, '2032-03-01T00:00:00', '2032-09-04T00:00:00')
  // Other tests share this calendar, so further rows in the range are allowed.
  expect(rows.map(({ title }) => title)).toEqual(expect.arrayContaining(['Once']))
  expect(rows.filter(({ title }) => title === 'Never' || title === 'Skipped')).toEqual([])
})

test('a guest on the same server is invited, replies and receives changes', async () => {
  const [host, guest] = [createClient(), createClient(stalwart!, ben)]
  const participants = {
    me: { '@type': 'Participant', calendarAddress: 'mailto:anna@tavro.test', roles: { owner: true, attendee: true } },
    you: { '@type': 'Participant', calendarAddress: 'mailto:ben@tavro.test', roles: { attendee: true } },
  }
  const sendSchedulingMessages = true
  const id = await create(host, { ...daily, uid: 'talk', participants }, { sendSchedulingMessages })
  const getGuestEvent = async () =>
    (await guest.call<Listed>('CalendarEvent/get')).list.find(({ uid }) => uid === 'talk')!
  const invitation = await getGuestEvent()
  // The guest has a copy with an id of its own, which is why it is looked up by `uid`. Changes by
  // the guest need the id of that copy, not the host's `id`.
  expect(invitation).toMatchObject({ isOrigin: false, organizerCalendarAddress: 'mailto:anna@tavro.test', sequence: 1 })

  const update = { [String(invitation.id)]: { 'participants/you/participationStatus': 'accepted' } }
  await guest.call('CalendarEvent/set', { update, sendSchedulingMessages })
  const [hostEvent] = (await host.call<Listed>('CalendarEvent/get', { ids: [id] })).list
  expect(hostEvent).toMatchObject({ participants: { you: { participationStatus: 'accepted' } } })

  await host.call('CalendarEvent/set', { update: { [id]: { title: 'Longer walk' } }, sendSchedulingMessages })
  // A new title reaches the guest but doesn't count as a new version, so the sequence stays at 1.
  expect(await getGuestEvent()).toMatchObject({ title: 'Longer walk', sequence: 1 })
  await host.call('CalendarEvent/set', { destroy: [id], sendSchedulingMessages })
  // Destroying the host's event doesn't remove the guest's copy, which is only marked as
  // cancelled.
  expect(await getGuestEvent()).toMatchObject({ status: 'cancelled' })
  // The recipients are those of the invitation, the reply, the new title and the cancellation.
  // `sent` covers the whole server, so an earlier test that sends a message would break this list.
  expect(stalwart!.sent().map(({ to }) => to[0])).toEqual([ben, anna, ben, ben].map(({ login }) => login))
})

test('Stalwart: guests who have declined or need not reply receive no changes, unless the organizer expects a reply again', async () => {
  const [host, guest] = [createClient(), createClient(stalwart!, ben)]
  const sendSchedulingMessages = true
  const participant = { '@type': 'Participant', roles: { attendee: true } }
  const participants = {
    me: { ...participant, calendarAddress: 'mailto:anna@tavro.test', roles: { owner: true, attendee: true } },
    you: { ...participant, calendarAddress: 'mailto:ben@tavro.test', expectReply: true },
  }
  const getGuestEvent = async () =>
    (await guest.call<Listed>('CalendarEvent/get')).list.find(({ uid }) => uid === 'swim')!
  const id = await create(host, { uid: 'swim', start: '2033-07-01T10:00:00', participants }, { sendSchedulingMessages })
  const reply = async (patch: JsonObject) => {
    const fields = Object.fromEntries(Object.entries(patch).map(([name, value]) => [`participants/you/${name}`, value]))
    await guest.call('CalendarEvent/set', {
      update: { [String((await getGuestEvent()).id)]: fields },
      sendSchedulingMessages,
    })
  }
  // Moves the event and checks whether the guest's copy follows. Each call needs a different hour,
  // because a copy that already has that start would look like a notified one. The hour needs two
  // digits to give a valid time.
  const isGuestNotified = async (hour: number, patch: JsonObject = {}) => {
    const start = `2033-07-01T${hour}:00:00`
    await host.call('CalendarEvent/set', { update: { [id]: { start, ...patch } }, sendSchedulingMessages })
    return (await getGuestEvent()).start === start
  }
  await reply({ participationStatus: 'accepted' })
  expect(await isGuestNotified(11)).toBe(true)
  // The guest's copy now stays at 11:00 while the host's moves to 12:00. Setting `expectReply`
  // again brings it straight to 13:00.
  await reply({ participationStatus: 'tentative', expectReply: false })
  expect(await isGuestNotified(12)).toBe(false)
  expect(await isGuestNotified(13, { 'participants/you/expectReply': true })).toBe(true)
  await reply({ participationStatus: 'declined' })
  expect(await isGuestNotified(14)).toBe(false)
})

test('Stalwart: a sharee gets the ids of all calendars, but can only read the shared ones', async () => {
  const [owner, sharee] = [createClient(), createClient(stalwart!, ben)]
  const shareWith = { [sharee.accountId]: { mayReadItems: true } }
  const { created } = await owner.call<{ created: { c: { id: string } } }>('Calendar/set', {
    create: { c: { name: 'Club', shareWith } },
  })
  const { ids } = await sharee.call<{ ids: string[] }>('Calendar/query', { accountId: owner.accountId })
  const { list, notFound } = await sharee.call<Listed & { notFound: string[] }>('Calendar/get', {
    accountId: owner.accountId,
    ids,
  })
  expect(list.map(({ id }) => id)).toEqual([created.c.id])
  // The query reveals every id, but `get` reports all except the shared one as not found. The next
  // check makes sure that there is at least one such id, as otherwise a length of 0 would pass.
  expect(notFound).toHaveLength(ids.length - 1)
  expect(ids.length).toBeGreaterThan(1)
})

test('an alert is sent when it is due', async () => {
  const client = createClient()
  // The stream is opened before the event exists, so the alert can't be missed. Without pings, the
  // first chunk to arrive is the alert itself.
  const events = await client.fetch('/jmap/eventsource/?types=CalendarAlert&closeafter=no&ping=0')
  // The start is one hour ahead on the server's clock, not the real one. Cutting off the
  // milliseconds can only make it earlier, so the alert is due at most 50 minutes from now, which
  // is exactly how far the clock advances.
  const start = new Date(stalwart!.clock.now() + 3_600_000).toISOString().slice(0, 19)
  const trigger = { '@type': 'OffsetTrigger', offset: '-PT10M' }
  const id = await create(client, { start, timeZone: 'Etc/UTC', alerts: { soon: { '@type': 'Alert', trigger } } })
  stalwart!.clock.advance(3_000_000)
  const reader = events.body!.getReader()
  const message = new TextDecoder().decode((await reader.read()).value)
  expect(message).toMatch(/^event: calendarAlert\n/)
  expect(JSON.parse(message.split('data: ')[1]!)).toMatchObject({
    alertId: 'soon',
    calendarEventId: id,
    recurrenceId: null,
  })
  await reader.cancel()
})

test('attachments of events can be added once that is switched on, and only the owner can read them', async () => {
  const [host, guest] = [createClient(), createClient(stalwart!, ben)]
  const home = `/dav/cal/${encodeURIComponent(anna.login)}/`
  const id = await create(host, { uid: 'with-file', start: '2035-01-01T10:00:00' })
  // The search matches the uid, which leads to the path of the event's file.
  const query = '<x><C:text-match xmlns:C="c">with-file</C:text-match></x>'
  const results = await (await host.fetch(`${home}default/`, { method: 'REPORT', body: query })).text()
  const [, path] = /<D:href>([^<]+\.ics)</.exec(results) ?? []
  const add = () => {
    const headers = { 'content-type': 'text/plain', 'content-disposition': 'attachment; filename="plan.txt"' }
    return host.fetch(`${path}?action=attachment-add`, { method: 'POST', body: 'Dig here', headers })
  }
  expect((await add()).status).toBe(412)
  // The same request gave 412 before this. The switch stays on for the tests that follow.
  stalwart!.faults.switches.keepsEventFiles = true
  expect((await host.fetch(home, { method: 'OPTIONS' })).headers.get('dav')).toContain('calendar-managed-attachments')
  expect((await add()).status).toBe(201)
  const [event] = (await host.call<Listed>('CalendarEvent/get', { ids: [id] })).list
  const [link] = Object.values(event!.links as Record<string, { href: string; size: number }>)
  expect(link).toMatchObject({ size: 8, contentType: 'text/plain' })
  expect(await (await host.fetch(link!.href)).text()).toBe('Dig here')
  expect((await guest.fetch(link!.href)).status).toBe(403)
})

test('busy times are returned without details', async () => {
  const client = createClient()
  await create(client, { title: 'Secret lunch', start: '2034-01-02T12:00:00' })
  const range = { id: client.accountId, utcStart: '2034-01-02T00:00:00Z', utcEnd: '2034-01-03T00:00:00Z' }
  // 12:00 in Berlin is 11:00 UTC in winter, and the default duration of an hour gives the end.
  // `toEqual` also rejects additional members, so a title would fail the test.
  const busy = {
    utcStart: '2034-01-02T11:00:00Z',
    utcEnd: '2034-01-02T12:00:00Z',
    busyStatus: 'confirmed',
    event: null,
  }
  expect(await client.call('Principal/getAvailability', range)).toEqual({ list: [busy] })
  // The second account asks about the first one, and gets an empty list instead of an error.
  expect(await createClient(stalwart!, ben).call('Principal/getAvailability', range)).toEqual({ list: [] })
})

test('a calendar file is read, but the connection is closed if it has no event', async () => {
  const client = createClient()
  // The empty last element ends the file with a line break. The result is looked up by the id of
  // the uploaded blob.
  const parse = async (...lines: string[]) => {
    const body = ['BEGIN:VCALENDAR', 'VERSION:2.0', ...lines, 'END:VCALENDAR', ''].join('\r\n')
    const upload = await client.fetch(`/jmap/upload/${client.accountId}/`, { method: 'POST', body })
    const { blobId } = (await upload.json()) as { blobId: string }
    const { parsed } = await client.call<{ parsed: Record<string, JsonObject[]> }>('CalendarEvent/parse', {
      blobIds: [blobId],
    })
    return parsed[blobId]!
  }
  const event = (...lines: string[]) => ['BEGIN:VEVENT', 'UID:u1', ...lines, 'END:VEVENT']
  const zone = 'TZID=W. Europe Standard Time'
  // Two entries with the same uid become one event, the second as an exception. `UNTIL` is in UTC
  // and is converted to the event's time zone: 08:00 UTC on February 2 is 09:00 in Berlin.
  const entries = await parse(
    ...event(`DTSTART;${zone}:20320105T090000`, 'RRULE:FREQ=WEEKLY;UNTIL=20320202T080000Z', 'SUMMARY:Stand-up'),
    ...event(`RECURRENCE-ID;${zone}:20320119T090000`, `DTSTART;${zone}:20320120T100000`),
  )
  expect(entries).toHaveLength(1)
  expect(entries[0]).toMatchObject({
    timeZone: 'Europe/Berlin',
    recurrenceRule: { frequency: 'weekly', until: '2032-02-02T09:00:00' },
    recurrenceOverrides: { '2032-01-19T09:00:00': { start: '2032-01-20T10:00:00' } },
  })
  await expect(parse('BEGIN:VFREEBUSY', 'UID:u2', 'END:VFREEBUSY')).rejects.toThrow()
})
