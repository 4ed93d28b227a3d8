/*
 * Runs reminder streams end to end against one mail server and one Tavro server that are started
 * once and shared, so stored events and the advanced mail clock carry over from test to test. A
 * typical test puts an event into a calendar, signs in, opens a stream with `open` and reads it
 * through an `EventStream`. Reading consumes the stream, so the order of the expectations is part
 * of what they check: 'ready' comes first, then the notices by due time. Some tests move the mail
 * server's clock to make a reminder due, others place it a few seconds ahead and wait.
 */
import { afterAll, beforeAll, expect, test } from 'vitest'
import { type MailServer, startMailServer } from '../mailserver/server.ts'
import { CALENDAR_RIGHTS } from '../mailserver/store/calendars.ts'
import { allRights } from '../mailserver/store/sharing.ts'
import { ann, anna, ben } from '../mailserver/test-people.ts'
import { Client, startTavro, type Tavro, testServer } from './tavro.ts'

/**
 * These accounts differ from Ann's in nothing but the login, so her password works for them too.
 * The first one also serves as the user of the shared calendar further down.
 */
const others = Array.from({ length: 80 }, (_, index) => ({
  ...ann,
  login: `user${index}@tavro.test`,
}))
let mail: MailServer
let tavro: Tavro

beforeAll(async () => {
  mail = await startMailServer({ accounts: [ann, anna, ben, ...others], rateLimits: false })
  // Tavro has to start second, because its configuration contains the address of the running mail
  // server.
  tavro = await startTavro([testServer(`${mail.url}/jmap/session`)])
})
afterAll(async () => {
  // If `beforeAll` fails halfway, one or both servers are still undefined. The optional calls keep
  // that first error from being followed by another one here.
  await tavro?.close()
  await mail?.close()
})

/** Reads the events of a stream, except for its progress and heartbeats. `next` resolves to undefined at its end. */
class EventStream {
  readonly #chunks: AsyncIterator<Uint8Array>
  /**
   * Text that has arrived but has not been returned yet. A chunk of the response can hold several
   * events or just a part of one.
   */
  #text = ''

  constructor(response: Response) {
    this.#chunks = response.body![Symbol.asyncIterator]()
  }

  /**
   * Returns the first complete block of the buffer and reads more chunks only while there is none.
   * An event ends at a blank line, so `event: ready`, `data: {}` and a blank line become ['ready',
   * {}]. A `continue` runs the loop's update expression, which searches the shortened text again
   * before anything is read from the network.
   */
  async next(): Promise<[event: string, data: unknown] | undefined> {
    for (let end = this.#text.indexOf('\n\n'); ; end = this.#text.indexOf('\n\n')) {
      if (end >= 0) {
        // A block without an event line followed by a data line doesn't match. The empty array
        // then lets the defaults apply, and the block is skipped as a heartbeat before
        // `JSON.parse` could throw on its missing data.
        const [, event = 'heartbeat', data = ''] = /^event: (.+)\ndata: (.+)$/.exec(this.#text.slice(0, end)) ?? []
        this.#text = this.#text.slice(end + 2)
        if (/^(delivered|sourceDelivered|heartbeat)$/.test(event)) continue
        return [event, JSON.parse(data)]
      }
      const { done, value } = await this.#chunks.next()
      // By now the buffer has no complete block left, so events that came shortly before the end
      // have been returned first. An unfinished block is dropped.
      if (done) return undefined
      this.#text += Buffer.from(value).toString()
    }
  }
}

/**
 * Takes the query as pairs instead of an object, since a key such as `accountId` or `source` may
 * occur more than once. The cookies of the client are sent by hand because `fetch` keeps none
 * here. The promise resolves as soon as the headers have arrived, while the body of a stream stays
 * open for reading.
 */
function open(client: Client, path: string, query: string[][], headers = {}): Promise<Response> {
  const cookie = Array.from(client.cookies, ([name, value]) => `${name}=${value}`).join('; ')
  return fetch(`${client.url}${path}?${new URLSearchParams(query)}`, { headers: { cookie, ...headers } })
}

/** Adds an event in half an hour. Returns the reminder that is due ten minutes before it. */
async function addCall(client: Client, accountId: string) {
  // The time comes from the mail server's clock, which the tests advance. Once it is 25 minutes
  // ahead, an event 30 minutes after the real time would start in 5 minutes there, and its
  // reminder would be in the past.
  const now = Temporal.Instant.fromEpochMilliseconds(mail.clock.now()).toZonedDateTimeISO('UTC').toPlainDateTime()
  // Cuts off the fraction of a second, which gives a local time such as 2031-03-04T10:30:00. It
  // has no offset and is read together with the time zone UTC below. Start and end are equal, so
  // the event has no length.
  const start = now.add({ minutes: 30 }).toString({ smallestUnit: 'second' })
  const { body: calendars } = await client.get<{ items: { id: string }[] }>('api/calendars', { accountId })
  const action = {
    ...{ kind: 'save', uid: `urn:uuid:${crypto.randomUUID()}`, scope: 'series', title: 'Call', allDay: false },
    ...{ start, end: start, timeZone: 'UTC', calendarIds: [calendars.items[0]!.id], privacy: 'public' },
    ...{ freeBusyStatus: 'busy', status: 'confirmed', isDraft: false, repeat: { mode: 'none' } },
    reminder: { mode: 'before', minutes: 10 },
  }
  const { body: saved } = await client.post('api/calendar-event-action', { accountId, action })
  // This is the notice as the stream is expected to send it. The server assigns `id`, the UID was
  // chosen above, and `recurrenceId` is null because the event doesn't repeat.
  return { accountId, id: saved.id, uid: action.uid, recurrenceId: null, alertId: '1' }
}

test('delivers reminders to each of many users', async () => {
  // The users sign in and open their streams concurrently. `Promise.all` makes sure that the 80
  // streams are ready and the 80 events are saved before the clock moves.
  const streams = await Promise.all(
    others.map(async ({ login, password }) => {
      const client = new Client(tavro.url)
      const { primaryCalendarAccountId } = await client.signIn(login, password)
      const accountId = primaryCalendarAccountId!
      const listener = new EventStream(await open(client, 'api/calendar-alerts', [['accountId', accountId]]))
      expect(await listener.next()).toEqual(['ready', {}])
      return { listener, notice: await addCall(client, accountId) }
    }),
  )
  // The reminder is due after 30 - 10 = 20 minutes. Advancing by 25 passes that moment, while the
  // event itself is still 5 minutes away.
  mail.clock.advance(25 * 60_000)
  // The streams can be read one after the other, as an event waits in its response until it is
  // read. The notices differ in account and UID, so one that reached the wrong user would fail
  // here.
  for (const { listener, notice } of streams) expect(await listener.next()).toEqual(['calendarAlert', notice])
})

test('delivers reminders, rejects a third stream, and ends the others at sign-out', async () => {
  const client = new Client(tavro.url)
  const session = await client.signIn(ann.login, ann.password)
  expect(session.calendarAlertsAvailable).toBe(true)
  const accountId = session.primaryCalendarAccountId!
  const { connectionId, connectionVersion } = session
  const query = [['accountId', accountId]]
  const single = new EventStream(await open(client, 'api/calendar-alerts', query))
  expect(await single.next()).toEqual(['ready', {}])

  const identity = { connectionId, connectionVersion }
  // Two sources share one stream: the real connection, and one with an ID that belongs to no
  // sign-in. The second has no version at all, as `JSON.stringify` writes just what the object
  // contains.
  const sources = [identity, { connectionId: 'x'.repeat(22) }].map((source) => [
    'source',
    JSON.stringify({ ...source, accounts: [accountId] }),
  ])
  const several = new EventStream(await open(client, 'api/calendar-alerts-connections', sources))
  expect(await several.next()).toEqual(['ready', {}])
  // The failing source is reported by its ID and doesn't end the stream, since the other source
  // becomes ready afterwards. The error is expected first, although that source is listed second.
  expect(await several.next()).toEqual(['sourceError', { connectionId: 'x'.repeat(22), code: 'SESSION_EXPIRED' }])
  expect(await several.next()).toEqual(['sourceReady', identity])

  // `single` and `several` are both still open, so this request would be the third stream of the
  // user. The refusal is an ordinary JSON response, which is why it isn't wrapped in an
  // `EventStream`.
  const third = await open(client, 'api/calendar-alerts', query)
  expect([third.status, await third.json()]).toMatchObject([429, { code: 'CALENDAR_STREAM_LIMIT' }])
  const notice = await addCall(client, accountId)
  mail.clock.advance(25 * 60_000)
  expect(await single.next()).toEqual(['calendarAlert', notice])
  // The same reminder reaches both streams. With several connections, the notice is nested and
  // accompanied by the identity of its connection, so that the receiver can tell the sources
  // apart.
  expect(await several.next()).toEqual(['calendarAlert', { ...identity, notice }])

  // Signing out ends the first stream without a word. The second one has to name the connection
  // that has expired before it ends, because its other sources could have gone on.
  await client.post('api/logout', {})
  expect(await single.next()).toBeUndefined()
  expect(await several.next()).toEqual(['sourceError', { ...identity, code: 'SESSION_EXPIRED' }])
  expect(await several.next()).toBeUndefined()
})

test('a restart of Tavro ends a stream without reporting that the sign-in has expired', async () => {
  // This test closes its server, so it starts one of its own. The shared one is still needed by
  // the tests that follow.
  const restarted = await startTavro([testServer(`${mail.url}/jmap/session`)])
  const client = new Client(restarted.url)
  const { primaryCalendarAccountId, connectionId, connectionVersion } = await client.signIn(ann.login, ann.password)
  const source = JSON.stringify({ connectionId, connectionVersion, accounts: [primaryCalendarAccountId] })
  const stream = new EventStream(await open(client, 'api/calendar-alerts-connections', [['source', source]]))
  expect(await stream.next()).toEqual(['ready', {}])
  expect(await stream.next()).toEqual(['sourceReady', { connectionId, connectionVersion }])
  // Closes just the application at first, so that the end of the stream can be observed. The next
  // result must be undefined at once: a 'sourceError' with SESSION_EXPIRED, as after signing out,
  // would fail the test. The rest is shut down afterwards.
  restarted.application.close()
  expect(await stream.next()).toBeUndefined()
  await restarted.close()
})

test('a stream can be opened again whenever its connection breaks, even if the server has not noticed that', async () => {
  const client = new Client(tavro.url)
  const { primaryCalendarAccountId, connectionId, connectionVersion } = await client.signIn(ann.login, ann.password)
  const accounts = [primaryCalendarAccountId!]
  const routes: [string, string[]][] = [
    ['api/calendar-alerts', ['accountId', accounts[0]!]],
    ['api/calendar-alerts-connections', ['source', JSON.stringify({ connectionId, connectionVersion, accounts })]],
  ]
  // None of these responses is read or closed, so the server has no sign that the earlier ones
  // were given up. Without a `stream` value, a third stream was refused with 429 above. Here the
  // three attempts on a route use the same value, and the third must still get 200.
  for (const [path, source] of routes)
    for (let attempt = 1; attempt <= 3; attempt++)
      expect((await open(client, path, [source, ['stream', path]])).status, `${path} ${attempt}`).toBe(200)
})

test('delivers the reminders of a shared calendar that the user has selected, although Stalwart leaves them out', async () => {
  const [{ login, password }] = others as [typeof ann]
  const [owner, user] = [mail.account(anna.login), mail.account(login)]
  const [calendar] = owner.calendars.calendars.all()
  // Grants the rights directly in the store, before the user signs in, so that the new session can
  // already contain the owner's account.
  calendar!.shareWith.set(user.id, allRights(CALENDAR_RIGHTS))
  const client = new Client(tavro.url)
  await client.signIn(login, password)

  // Counted from the real time, not from the mail server's clock, which earlier tests have
  // advanced. With an offset of ten minutes, the reminder is due in about two seconds. Cutting off
  // the fraction later makes it up to one second less.
  const start = Temporal.Now.plainDateTimeISO('UTC').add({ minutes: 10, seconds: 2 })
  // The owner has dismissed it already.
  const acknowledged = String(Temporal.Now.instant().add({ minutes: 1 }))
  // `acknowledged` is a minute ahead and thus later than the due time, which marks the alert as
  // dismissed. The notices expected below belong to events with this very alert, so the mark must
  // not hold them back.
  const alert = { '@type': 'Alert', trigger: { '@type': 'OffsetTrigger', offset: '-PT10M' }, acknowledged }
  const flight = { '@type': 'Event', uid: 'flight', title: 'Flight', timeZone: 'Etc/UTC', alerts: { 1: alert } }
  const { id } = owner.calendars.addEvent({
    calendarIds: new Set([calendar!.id]),
    content: { ...flight, start: start.toString({ smallestUnit: 'second' }) },
  })
  // The user is invited to this one, so it is also in their own calendar.
  const meeting = {
    ...flight,
    uid: 'meeting',
    start: start.subtract({ seconds: 1 }).toString({ smallestUnit: 'second' }),
  }
  // The same UID now exists in both accounts, but one notice is expected, for the user's own copy.
  // The meeting is due a second before the flight. A second notice for the owner's copy would
  // therefore arrive ahead of 'flight' and fail the expectation after it.
  for (const { calendars } of [owner, user])
    calendars.addEvent({ calendarIds: new Set([calendars.defaultId]), content: meeting })
  const query = [
    ['accountId', owner.id],
    ['accountId', user.id],
    ['selected', '1'],
  ]
  const listener = new EventStream(await open(client, 'api/calendar-alerts', query))
  expect(await listener.next()).toEqual(['ready', {}])
  expect(await listener.next()).toMatchObject(['calendarAlert', { accountId: user.id, uid: 'meeting' }])
  const notice = { accountId: owner.id, id, uid: 'flight', recurrenceId: null, alertId: '1' }
  expect(await listener.next()).toMatchObject(['calendarAlert', notice])
  // The user's client asks for an event in the owner's account. This shows that a notice from a
  // shared calendar can be turned into a visible reminder with its title.
  const detail = await client.get('api/calendar-alert-detail', { ...notice, recurrenceId: '', purpose: 'notify' })
  expect(detail.body).toMatchObject({ item: { title: 'Flight' } })
})

test('delivers all reminders that were due while the device was asleep, although Stalwart sends none', async () => {
  const { id: accountId, calendars } = mail.account(ben.login)
  const now = Temporal.Now.instant().round('second')
  const alert = (when: Temporal.Instant) => ({
    '@type': 'Alert',
    trigger: { '@type': 'AbsoluteTrigger', when: String(when) },
  })
  // The alerts were due 90 and 30 seconds ago. `since` is set to 120 seconds ago below, so both
  // fall into the time to catch up on. The event starts in ten minutes and is not over yet.
  const alerts = { 1: alert(now.subtract({ seconds: 90 })), 2: alert(now.subtract({ seconds: 30 })) }
  const start = now.add({ minutes: 10 }).toZonedDateTimeISO('UTC').toPlainDateTime().toString()
  const content = { '@type': 'Event', uid: 'train', title: 'Train', start, timeZone: 'Etc/UTC', alerts }
  calendars.addEvent({ calendarIds: new Set([calendars.calendars.all()[0]!.id]), content })
  const client = new Client(tavro.url)
  await client.signIn(ben.login, ben.password)
  const query = [
    ['accountId', accountId],
    ['since', String(now.subtract({ minutes: 2 }).epochMilliseconds)],
  ]
  const listener = new EventStream(await open(client, 'api/calendar-alerts', query))
  expect(await listener.next()).toEqual(['ready', {}])
  // The missed reminders arrive by due time, the older one first.
  for (const alertId of ['1', '2'])
    expect(await listener.next()).toMatchObject(['calendarAlert', { uid: 'train', alertId }])
})

test('delivers the reminder of a whole day at the time of the user, although Stalwart takes it for UTC', async () => {
  const { id: accountId, calendars } = mail.account(anna.login)
  const calendarIds = new Set([calendars.calendars.all()[0]!.id])
  // Adds a whole day whose reminder is due two seconds after `now` in the given zone. The offset
  // is counted from midnight: if it is due at 09:00 in Tokyo, the offset is PT9H and the start is
  // that date at 00:00. The event has no time zone of its own, so the same offset read in UTC
  // would mean 09:00 UTC, nine hours later.
  const addDay = (uid: string, now: number, timeZone: string) => {
    const due = Temporal.Instant.fromEpochMilliseconds(now).add({ seconds: 2 }).toZonedDateTimeISO(timeZone)
    const offset = due.since(due.startOfDay()).round('second').toString()
    const alerts = { 1: { '@type': 'Alert', trigger: { '@type': 'OffsetTrigger', offset } } }
    const start = `${due.toPlainDate()}T00:00:00`
    const content = { '@type': 'Event', uid, title: uid, start, duration: 'P1D', showWithoutTime: true, alerts }
    return calendars.addEvent({ calendarIds, content }).id
  }
  const client = new Client(tavro.url)
  await client.signIn(anna.login, anna.password)
  // This one would be due in two seconds if the day were taken for UTC. For a user in Tokyo the
  // same wall-clock time was nine hours earlier, so it has passed. Its notice would come before
  // the one for 'Birthday' and fail the test.
  addDay('Too late', mail.clock.now(), 'UTC')
  // The additional second makes this reminder due three seconds from now, which leaves time to
  // open the stream.
  const id = addDay('Birthday', Date.now() + 1000, 'Asia/Tokyo')
  const query = [
    ['accountId', accountId],
    ['timeZone', 'Asia/Tokyo'],
  ]
  const listener = new EventStream(await open(client, 'api/calendar-alerts', query))
  expect(await listener.next()).toEqual(['ready', {}])
  const notice = { accountId, id, uid: 'Birthday', recurrenceId: null, alertId: '1' }
  expect(await listener.next()).toMatchObject(['calendarAlert', notice])
})

test('delivers the reminder of a weekly day that is two weeks ahead', async () => {
  const { id: accountId, calendars } = mail.account(ben.login)
  const due = Temporal.Instant.fromEpochMilliseconds(mail.clock.now()).add({ seconds: 3 }).toZonedDateTimeISO('UTC')
  // The offset leads from midnight in 14 days back to the due time, so it is negative. If that is
  // 10:00 today, it is -PT326H, as 14 * 24 - 10 = 326. The series starts today, so the reminder
  // belongs to its third day, and looking at the coming week alone would miss it.
  const offset = due
    .since(due.startOfDay().add({ days: 14 }))
    .round('second')
    .toString()
  const content = {
    ...{ '@type': 'Event', uid: 'rent', title: 'Rent', start: `${due.toPlainDate()}T00:00:00`, duration: 'P1D' },
    ...{ showWithoutTime: true, recurrenceRule: { '@type': 'RecurrenceRule', frequency: 'weekly' } },
    alerts: { 1: { '@type': 'Alert', trigger: { '@type': 'OffsetTrigger', offset } } },
  }
  calendars.addEvent({ calendarIds: new Set([calendars.calendars.all()[0]!.id]), content })
  const client = new Client(tavro.url)
  await client.signIn(ben.login, ben.password)
  const listener = new EventStream(await open(client, 'api/calendar-alerts', [['accountId', accountId]]))
  expect(await listener.next()).toEqual(['ready', {}])
  expect(await listener.next()).toMatchObject(['calendarAlert', { uid: 'rent' }])
})

test('delivers each reminder of an event, although Stalwart may send only the first', async () => {
  const { id: accountId, calendars } = mail.account(anna.login)
  const start = Temporal.Now.plainDateTimeISO('UTC').add({ minutes: 60, seconds: 2 })
  const alertBefore = (offset: string) => ({ '@type': 'Alert', trigger: { '@type': 'OffsetTrigger', offset } })
  // The event starts in 60 minutes and 2 seconds, so these are due in two and in three seconds.
  // The keys of `alerts` come back as the `alertId` of the notices.
  const alerts = { hour: alertBefore('-PT60M'), later: alertBefore('-PT59M59S') }
  const hearing = { '@type': 'Event', uid: 'hearing', title: 'Hearing', timeZone: 'Etc/UTC', alerts }
  const { id } = calendars.addEvent({
    calendarIds: new Set([calendars.calendars.all()[0]!.id]),
    content: { ...hearing, start: start.toString({ smallestUnit: 'second' }) },
  })
  const client = new Client(tavro.url)
  await client.signIn(anna.login, anna.password)
  const listener = new EventStream(await open(client, 'api/calendar-alerts', [['accountId', accountId]]))
  expect(await listener.next()).toEqual(['ready', {}])
  for (const alertId of ['hour', 'later'])
    expect(await listener.next()).toMatchObject([
      'calendarAlert',
      { accountId, id, uid: 'hearing', recurrenceId: null, alertId },
    ])
})

test('guests can respond to an occurrence soon after another one, although Stalwart ignores them at first', async () => {
  const { id: accountId, calendars } = mail.account(anna.login)
  // The reminder of the first occurrence is due in about three seconds. The start is kept as a
  // string because the key of the override is derived from it.
  const start = Temporal.Now.plainDateTimeISO('UTC')
    .add({ minutes: 10, seconds: 3 })
    .toString({ smallestUnit: 'second' })
  const guest = ({ login }: { login: string }) => ({ '@type': 'Participant', calendarAddress: `mailto:${login}` })
  const participants = { anna: { ...guest(anna), roles: { owner: true } }, ann: guest(ann), ben: guest(ben) }
  const alert = { '@type': 'Alert', trigger: { '@type': 'OffsetTrigger', offset: '-PT10M' } }
  const { id, content } = calendars.addEvent({
    calendarIds: new Set([calendars.calendars.all()[0]!.id]),
    content: {
      ...{ '@type': 'Event', uid: 'choir', title: 'Choir', start, duration: 'PT1H', timeZone: 'Etc/UTC' },
      ...{ recurrenceRule: { '@type': 'RecurrenceRule', frequency: 'daily' }, alerts: { 1: alert }, participants },
    },
  })
  const client = new Client(tavro.url)
  await client.signIn(anna.login, anna.password)
  const listener = new EventStream(await open(client, 'api/calendar-alerts', [['accountId', accountId]]))
  expect(await listener.next()).toEqual(['ready', {}])
  // Holds the change back until the mail server has seen at least two queries, so that it happens
  // while the stream is at work.
  await expect.poll(() => mail.seen.filter(({ at }) => at === 'CalendarEvent/query').length).toBeGreaterThan(1)

  // An override is found by the local start of its occurrence. The key must have the same form as
  // `start`, one day later and without a fraction.
  const tomorrow = Temporal.PlainDateTime.from(start).add({ days: 1 }).toString({ smallestUnit: 'second' })
  const response = { ...participants.ben, participationStatus: 'declined' }
  // The override replaces the participants of that one day. It holds Anna and the answer of Ben,
  // who declines, while Ann is missing from it.
  const exception = { participants: { anna: participants.anna, ben: response } }
  // Changes the content in place and then has the store record an update of the event.
  content.recurrenceOverrides = { [tomorrow]: exception }
  calendars.events.recordUpdate(id)
  // The calendar is checked again when a reminder is due.
  expect(await listener.next()).toMatchObject(['calendarAlert', { uid: 'choir' }])
  // Ann must be back among the guests of that day, with the answer of Ben intact. This happens in
  // the background, so the stored event is polled instead of read once.
  const invited = { ...exception.participants, ann: expect.anything() }
  await expect
    .poll(() => calendars.events.get(id)!.content.recurrenceOverrides)
    .toMatchObject({ [tomorrow]: { participants: invited } })
})

// The columns are the reason for the title, the path, the query, additional headers, and the
// expected status and code. The source '{' is JSON that breaks off, and it gets the same answer as
// no source at all.
test.each<[string, string, string[][], object, number, string]>([
  ['another site', 'api/calendar-alerts-connections', [], { origin: 'https://elsewhere.test' }, 403, 'INVALID_ORIGIN'],
  ['a missing connection', 'api/calendar-alerts-connections', [], {}, 400, 'INVALID_CONNECTION'],
  ['an invalid connection', 'api/calendar-alerts-connections', [['source', '{']], {}, 400, 'INVALID_CONNECTION'],
  ['a missing account', 'api/calendar-alerts', [], {}, 403, 'CALENDAR_ALERTS_UNAVAILABLE'],
])('rejects a reminder stream because of %s', async (_, path, query, headers, status, code) => {
  const client = new Client(tavro.url)
  // The user is signed in for each case, so the refusal is caused by the request itself and not by
  // a missing session.
  await client.signIn(ann.login, ann.password)
  const response = await open(client, path, query, headers)
  expect([response.status, await response.json()]).toMatchObject([status, { code }])
})
