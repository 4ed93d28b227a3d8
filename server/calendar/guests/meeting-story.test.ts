import { afterAll, expect, test } from 'vitest'
import { TestClient } from '../../../mailserver/client.ts'
import { startMailServer } from '../../../mailserver/server.ts'
import type { EventEditorFields, EventScope, EventSummary, GuestEntry } from '../../../shared/calendar/calendar.ts'
import type { JsonObject } from '../../../shared/lib/json.ts'
import { serviceFor } from '../../jmap/testing.ts'
import { EventEditor } from '../events/event-editor.ts'
import { listEvents } from '../events/event-range.ts'
import { CalendarInvitations } from '../mail/calendar-invitations.ts'
import { completeChangedDates } from '../notices/changed-dates.ts'
import { CalendarsJmap } from '../reading/calendars.ts'
import { CalendarReminders } from '../reminders/calendar-reminders.ts'
import { zone } from '../testing.ts'

const people = ['host', 'ben', 'cleo', 'dora'].map((name) => ({
  login: `${name}@tavro.test`,
  password: 'tavro',
  displayName: name,
}))
const mail = await startMailServer({ accounts: people, rateLimits: false })
afterAll(() => mail.close())
const [host, ben, cleo, dora] = (await Promise.all(people.map(calendarOf))) as [Person, Person, Person, Person]
type Person = Awaited<ReturnType<typeof calendarOf>>

/** What one person sees and does in Tavro. */
async function calendarOf({ login, password }: { login: string; password: string }) {
  const connection = await serviceFor(mail, { login, password })
  const { id: accountId, calendars } = mail.account(login)
  const editor = new EventEditor(connection, accountId)
  const invitations = new CalendarInvitations(connection, accountId)
  const reminders = new CalendarReminders(connection, accountId)
  const range = { after: '2032-05-01T00:00:00', before: '2032-06-20T00:00:00', timeZone: zone }
  const reader = new CalendarsJmap(connection, accountId)
  const dates = async () => (await listEvents(reader, range)).items
  const first = async () => (await dates())[0]!

  return {
    ...{ login, connection, accountId, reader },
    calendarId: calendars.defaultId,
    editor,
    dates,
    /** Each date with whoever takes part in it. */
    async shown() {
      const details = (await dates()).map(async ({ id }) => {
        const { start, duration, title, status, participants } = await reader.event(id)
        return [
          start,
          duration,
          title,
          status,
          ...participants.map(({ address }) => address.toLowerCase().replace('mailto:', '')).sort(),
        ]
      })
      return Promise.all(details)
    },
    async change(more: JsonObject | ((fields: EventEditorFields) => JsonObject), date?: EventSummary) {
      const { id, uid, recurrenceId } = date ?? (await first())
      const wanted = { uid, recurrenceId: recurrenceId ?? '', scope: date ? 'occurrence' : 'series' }
      const { fields, ...event } = await editor.editor(id, wanted)
      const changed = typeof more === 'function' ? more(fields) : more
      await editor.save({ ...event, kind: 'save', notifyParticipants: true, ...fields, ...changed })
    },
    /** Takes out of the own calendar what somebody else organizes: one date, or all of them. */
    async remove({ id: selectionId, uid, recurrenceId }: EventSummary, scope: EventScope, notifyParticipants = false) {
      const { id, revision } = await reminders.reminders(selectionId, { uid, recurrenceId, scope })
      const date = scope === 'occurrence' && { selectionId, recurrenceId }
      await editor.save({ kind: 'delete', id, uid, revision, scope, ...date, notifyParticipants })
    },
    async answer(status: string) {
      const { id, uid, recurrenceId } = await first()
      const view = await invitations.invitation(id, { uid, scope: 'series', recurrenceId })
      if (!view.available) throw new Error('Nothing to answer')
      const { available: _, participants, organizer: __, canRespond: ___, reason: ____, ...target } = view
      await invitations.respond({ ...target, participantId: participants[0]!.participantId, status })
    },
  }
}

/** As the organizer types it: with a capital letter. */
const guest = ({ login }: Person) => {
  const email = `${login[0]!.toUpperCase()}${login.slice(1)}`
  return { id: login, name: '', email, optional: false, organizer: false }
}
let seen = 0
/** Who got mail since the last step. */
function told(): string[] {
  const all = mail.sent().flatMap(({ to }) => to)
  const fresh = all.slice(seen)
  seen = all.length
  return fresh.sort()
}

/** What other programs write: an answer to the series and one to a single date, and that no reply is expected any more. */
async function answerElsewhere({ login }: Person, answer: string, date = '2032-05-24T10:00:00') {
  const client = new TestClient(mail, login, 'tavro')
  client.using = ['urn:ietf:params:jmap:core', 'urn:ietf:params:jmap:calendars']
  const { list } = await client.call<{ list: JsonObject[] }>('CalendarEvent/get')
  const { id, participants, recurrenceOverrides, ...series } = list[0]!
  const { title, duration, status, organizerCalendarAddress, sequence } = series
  const said = (participationStatus: string) =>
    Object.fromEntries(
      Object.entries(participants as Record<string, JsonObject>).map(([key, one]) => [
        key,
        String(one.calendarAddress).toLowerCase() === `mailto:${login}`
          ? { ...one, participationStatus, expectReply: false }
          : one,
      ]),
    )
  const own = { title, duration, status, organizerCalendarAddress, sequence, start: date }
  const known = recurrenceOverrides as Record<string, JsonObject>
  const overrides = { ...known, [date]: { ...own, ...known[date], participants: said('declined') } }
  const update = { [String(id)]: { participants: said(answer), recurrenceOverrides: overrides } }
  await client.call('CalendarEvent/set', { update, sendSchedulingMessages: true })
}

/** What a phone writes: it knows nothing of versions. */
async function changeElsewhere(change: JsonObject) {
  const client = new TestClient(mail, host.login, 'tavro')
  client.using = ['urn:ietf:params:jmap:core', 'urn:ietf:params:jmap:calendars']
  const { list } = await client.call<{ list: JsonObject[] }>('CalendarEvent/get')
  await client.call('CalendarEvent/set', { update: { [String(list[0]!.id)]: change }, sendSchedulingMessages: true })
}

const choir = (more: JsonObject) => ({
  ...{ kind: 'save', uid: `urn:uuid:${crypto.randomUUID()}`, scope: 'series', title: 'Choir', allDay: false },
  ...{ start: '2032-05-03T10:00:00', end: '2032-05-03T11:00:00', timeZone: zone, calendarIds: [host.calendarId] },
  ...{ privacy: 'public', freeBusyStatus: 'busy', status: 'confirmed', isDraft: false, notifyParticipants: true },
  ...more,
})

test('who has declined a series is asked anew for a date that moves, and hears once of what else happens', async () => {
  await host.editor.save(
    choir({ repeat: { mode: 'weekly', interval: 1, count: 2 }, attendees: [guest(ben), guest(cleo)] }),
  )
  await ben.answer('accepted')
  await cleo.answer('declined')
  told()
  await host.change({ start: '2032-05-10T15:00:00', end: '2032-05-10T16:00:00' }, (await host.dates())[1])
  expect(told()).toEqual([ben.login, cleo.login])
  expect((await cleo.shown()).map(([start]) => start)).toEqual(['2032-05-03T10:00:00', '2032-05-10T15:00:00'])
  await host.change({ title: 'Concert' })
  expect(told()).toEqual([ben.login, cleo.login])
  await host.change({ kind: 'delete' }, (await host.dates())[0])
  expect(told()).toEqual([ben.login, cleo.login])
  await cleo.answer('accepted')
  expect(await cleo.shown()).toEqual(await host.shown())
  await host.change({ kind: 'delete' })
  for (const one of [ben, cleo]) await one.remove((await one.dates())[0]!, 'series')
  told()
})

test('a new title reaches the guests also after a single date was changed', async () => {
  await host.editor.save(choir({ repeat: { mode: 'weekly', interval: 1, count: 2 }, attendees: [guest(ben)] }))
  await host.change({ end: '2032-05-03T12:00:00' }, (await host.dates())[0])
  for (const title of ['Concert', 'Party']) {
    await host.change({ title }, (await host.dates())[0])
    expect(await ben.shown()).toEqual(await host.shown())
    await host.change({ title: `${title} again` })
    expect(await ben.shown()).toEqual(await host.shown())
  }
  await host.change({ start: '2032-05-03T11:00:00' }, (await host.dates())[0])
  await changeElsewhere({ title: 'Given on the phone' })
  expect(await ben.shown()).toEqual(await host.shown())
  await host.change({ kind: 'delete' })
  await ben.remove((await ben.dates())[0]!, 'series')
  told()
})

test('the guests are told of new notes, also where their kind was stated before', async () => {
  await host.editor.save(choir({ description: 'Bring scores', repeat: { mode: 'none' }, attendees: [guest(ben)] }))
  told()
  await host.change({ description: 'Bring pencils' })
  expect(told()).toEqual([ben.login])
  await changeElsewhere({ descriptionContentType: 'text/plain' })
  told()
  await host.change({ description: 'Bring tea' })
  expect(told()).toEqual([ben.login])
  expect((await ben.reader.event((await ben.dates())[0]!.id)).description).toBe('Bring tea')
  await host.change({ kind: 'delete' })
  await ben.remove((await ben.dates())[0]!, 'series')
  told()
})

test('an all-day series stays whole when a guest does not come on one of its days', async () => {
  const days = { allDay: true, start: '2032-05-03T00:00:00', end: '2032-05-04T00:00:00' }
  await host.editor.save(choir({ ...days, repeat: { mode: 'weekly', interval: 1, count: 3 }, attendees: [guest(ben)] }))
  await ben.remove((await ben.dates())[1]!, 'occurrence', true)
  for (const change of [{ reminder: { mode: 'before', minutes: 10 } }, { title: 'Fair' }, { title: 'Market' }])
    await host.change(change)
  const shown = await host.shown()
  expect(shown.map(([start, duration, title]) => [start!.slice(5, 10), duration, title])).toEqual([
    ['05-03', 'P1D', 'Market'],
    ['05-10', 'P1D', 'Market'],
    ['05-17', 'P1D', 'Market'],
  ])
  expect(await ben.shown()).toEqual(shown)
  await host.change({ kind: 'delete' })
  await ben.remove((await ben.dates())[0]!, 'series')
  told()
})

test('a date for which a guest has answered alone gets its time and title, by which Thunderbird goes, with the next change', async () => {
  await host.editor.save(choir({ repeat: { mode: 'weekly', interval: 1, count: 2 }, attendees: [guest(ben)] }))
  await ben.remove((await ben.dates())[1]!, 'occurrence', true)
  await host.change({ description: 'Bring tea' })
  const { content } = mail.account(host.login).calendars.events.all().at(-1)!
  expect(Object.values(content.recurrenceOverrides as JsonObject)).toMatchObject([
    { title: 'Choir', start: '2032-05-10T10:00:00', duration: 'PT1H' },
  ])
  await host.change({ kind: 'delete' })
  await ben.remove((await ben.dates())[0]!, 'series')
  told()
})

test('the organizer sees everybody who does not come on a date, and not just who said so first', async () => {
  await host.editor.save(
    choir({ repeat: { mode: 'weekly', interval: 1, count: 2 }, attendees: [guest(ben), guest(cleo), guest(dora)] }),
  )
  await completeChangedDates(host.connection, host.accountId)
  for (const one of [ben, cleo]) {
    await one.remove((await one.dates())[1]!, 'occurrence', true)
    await completeChangedDates(host.connection, host.accountId)
  }
  const { participants } = await host.reader.event((await host.dates())[1]!.id)
  const isAway = ({ status }: { status: string }) => status === 'declined'
  const away = participants.filter(isAway).map(({ address }) => address.toLowerCase())
  expect(away.sort()).toEqual([ben.login, cleo.login])
  await host.change({ kind: 'delete' })
  for (const one of [ben, cleo, dora]) await one.remove((await one.dates())[0]!, 'series')
  told()
})

test('the guests of a series see what the organizer sees, to its end, and get no mail but that', async () => {
  const step = async (receivers: Person[], guests: Person[], starts: string[]) => {
    expect(told()).toEqual(receivers.map(({ login }) => login).sort())
    const own = await host.shown()
    expect(own.map(([start]) => start!.slice(5, 13))).toEqual(starts)
    for (const date of own) expect(date.slice(4)).toEqual([host, ...guests].map(({ login }) => login).sort())
    for (const one of guests) expect(await one.shown()).toEqual(own)
  }
  await host.editor.save(
    choir({ repeat: { mode: 'weekly', interval: 1, count: 4 }, attendees: [guest(ben), guest(cleo)] }),
  )
  await step([ben, cleo], [ben, cleo], ['05-03T10', '05-10T10', '05-17T10', '05-24T10'])
  await ben.answer('accepted')
  await cleo.answer('accepted')
  await step([host, host], [ben, cleo], ['05-03T10', '05-10T10', '05-17T10', '05-24T10'])

  const [, second] = await host.dates()
  await host.change({ start: '2032-05-10T15:00:00', end: '2032-05-10T16:00:00' }, second)
  await step([ben, cleo], [ben, cleo], ['05-03T10', '05-10T15', '05-17T10', '05-24T10'])
  await host.change({ kind: 'delete' }, (await host.dates())[2])
  await step([ben, cleo], [ben, cleo], ['05-03T10', '05-10T15', '05-24T10'])
  await host.change({ reminder: { mode: 'before', minutes: 10 }, freeBusyStatus: 'free' })
  await step([], [ben, cleo], ['05-03T10', '05-10T15', '05-24T10'])

  await answerElsewhere(cleo, 'tentative')
  await step([host, host], [ben, cleo], ['05-03T10', '05-10T15', '05-24T10'])
  await host.change({ title: 'Concert' }, (await host.dates())[2])
  await step([ben, cleo], [ben, cleo], ['05-03T10', '05-10T15', '05-24T10'])

  await host.change({ start: '2032-05-04T11:00:00', end: '2032-05-04T12:00:00' })
  await step([ben, cleo], [ben, cleo], ['05-04T11', '05-10T15', '05-25T11'])

  await answerElsewhere(cleo, 'accepted', '2032-05-25T11:00:00')
  const isStaying = ({ email }: GuestEntry) => email.toLowerCase() !== cleo.login
  await host.change(({ attendees }) => ({ attendees: [...attendees.filter(isStaying), guest(dora)] }))
  // Cleo, who had declined one date, was asked anew when the series moved, and has declined again.
  await step([host, host, ben, cleo, dora], [ben, dora], ['05-04T11', '05-10T15', '05-25T11'])
  await answerElsewhere(ben, 'tentative', '2032-05-25T11:00:00')
  await step([host, host], [ben, dora], ['05-04T11', '05-10T15', '05-25T11'])

  await ben.remove((await ben.dates())[1]!, 'occurrence')
  expect((await ben.dates()).map(({ start, isOrigin }) => [start.slice(5, 13), isOrigin])).toEqual([
    ['05-04T11', false],
    ['05-25T11', false],
  ])
  expect(told()).toEqual([])
  await dora.remove((await dora.dates())[0]!, 'series', true)
  expect(await dora.dates()).toEqual([])
  expect(told()).toEqual([host.login])

  await host.change({ kind: 'delete' })
  expect(told()).toEqual([ben.login, dora.login])
  for (const one of [ben, cleo])
    expect((await one.dates()).map(({ status }) => status)).toEqual(['cancelled', 'cancelled', 'cancelled'])
})
