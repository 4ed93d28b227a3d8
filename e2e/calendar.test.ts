/*
 * Runs Tavro's calendar routes over HTTP against a development mail server that has one account.
 * Both servers start once and are shared, so what one test stores is visible to the next. The
 * order matters: the first test creates and moves an event, and the second attaches a file to that
 * same event. The last test only needs a signed-in session.
 */
import { afterAll, beforeAll, expect, test } from 'vitest'
import { type MailServer, startMailServer } from '../mailserver/server.ts'
import { ann } from '../mailserver/test-people.ts'
import type { CalendarList, EventAction, EventDetail, EventEditorView, EventPage } from '../shared/calendar/calendar.ts'
import { Client, startTavro, type Tavro, testServer } from './tavro.ts'

let mail: MailServer
let tavro: Tavro

beforeAll(async () => {
  mail = await startMailServer({ accounts: [ann], rateLimits: false })
  tavro = await startTavro([testServer(`${mail.url}/jmap/session`)])
})
afterAll(async () => {
  // Tavro closes before the mail server it talks to. The optional calls cover a setup that failed
  // before a variable was assigned.
  await tavro?.close()
  await mail?.close()
})

test('creates, finds, opens and moves an event', async () => {
  const client = new Client(tavro.url)
  const session = await client.signIn(ann.login, ann.password)
  const accountId = session.primaryCalendarAccountId!
  expect(session).toMatchObject({ calendarSchedulingAvailable: true, calendarAvailabilityAccounts: [accountId] })
  const [calendar] = (await client.get<CalendarList>('api/calendars', { accountId })).body.items
  const action: EventAction = {
    ...{ kind: 'save', uid: `urn:uuid:${crypto.randomUUID()}`, scope: 'series', title: 'Walk', allDay: false },
    ...{ start: '2032-05-12T10:00:00', end: '2032-05-12T11:00:00', timeZone: 'Europe/Berlin' },
    ...{ calendarIds: [calendar!.id], privacy: 'public', freeBusyStatus: 'busy', status: 'confirmed', isDraft: false },
    ...{ description: 'Far. '.repeat(8000), repeat: { mode: 'none' } },
  }
  const saved = await client.post('api/calendar-event-action', { accountId, action })
  expect(saved).toMatchObject({ status: 200, body: { id: expect.any(String) } })

  const range = { accountId, after: '2032-05-12T00:00:00', before: '2032-05-13T00:00:00', timeZone: 'Europe/Berlin' }
  const listEvents = async () => (await client.get<EventPage>('api/calendar-events', range)).body.items
  const [{ id, uid } = { id: '', uid: '' }] = await listEvents()
  const detail = await client.get('api/calendar-event', { accountId, id, uid, recurrenceId: '' })
  // This holds only until the next test sets `keepsEventFiles` on the shared mail server, after
  // which the same field is expected to be true.
  expect(detail.body).toMatchObject({ title: 'Walk', attachmentsWritable: false })
  const { body: view } = await client.get<EventEditorView>('api/calendar-editor', {
    accountId,
    id,
    uid,
    scope: 'series',
  })
  // Only the start changes. The end is still 11:00, so starting at 09:00 instead of 10:00 turns
  // one hour into `PT2H`. The id and revision come from the editor view and make this an update:
  // the list below must still have exactly one event.
  const moved = { ...action, id: view.id, revision: view.revision, start: '2032-05-12T09:00:00', timeOnly: true }
  expect(await client.post('api/calendar-event-action', { accountId, action: moved })).toMatchObject({ status: 200 })
  expect(await listEvents()).toMatchObject([{ start: moved.start, duration: 'PT2H' }])

  const rejected = await client.post('api/calendar-event-action', { accountId, action }, { 'x-tavro-csrf': 'x' })
  expect(rejected).toMatchObject({ status: 403, body: { message: 'Reconnect before changing the calendar.' } })
})

test('attaches a file to an event and downloads it', async () => {
  mail.faults.switches.keepsEventFiles = true
  const client = new Client(tavro.url)
  const { primaryCalendarAccountId } = await client.signIn(ann.login, ann.password)
  const accountId = primaryCalendarAccountId!
  const range = { accountId, after: '2032-05-12T00:00:00', before: '2032-05-13T00:00:00', timeZone: 'Europe/Berlin' }
  // Finds the event that the first test left on this day. If this test runs alone, the list is
  // empty and `event!.id` throws.
  const [event] = (await client.get<EventPage>('api/calendar-events', range)).body.items
  // The account and event go into the query because the request body is the raw content of the
  // file.
  const address = new URLSearchParams({ accountId, id: event!.id })
  const headers = { 'content-type': 'text/plain', 'x-tavro-filename': encodeURIComponent('Weg.txt') }
  const added = await client.request<EventDetail>(`api/calendar-attachment-add?${address}`, {
    method: 'POST',
    body: 'Left, then right',
    headers,
  })
  expect(added).toMatchObject({ status: 200, body: { attachmentsWritable: true, attachments: [{ name: 'Weg.txt' }] } })
  const [{ id: link } = { id: '' }] = added.body.attachments
  const file = await client.get('api/calendar-attachment', { accountId, id: event!.id, link })
  expect(file).toMatchObject({ status: 200, body: 'Left, then right' })
  expect(file.headers.get('content-disposition')).toContain('Weg.txt')
})

test('limits weather requests to ten per minute, including invalid ones', async () => {
  const client = new Client(tavro.url)
  await client.signIn(ann.login, ann.password)
  const requestWeather = async () =>
    (await client.post('api/calendar-weather', { latitude: 91, longitude: 0 })).body.code
  // Latitude 91 is outside the range of -90 to 90, so ten requests fail on the location. The
  // eleventh gets the limit instead, which shows that rejected requests count too.
  for (let count = 0; count < 10; count++) expect(await requestWeather()).toBe('WEATHER_LOCATION')
  expect(await requestWeather()).toBe('WEATHER_LIMIT')
})
