/*
 * Plays an organizer and three guests against one shared mail server, and checks that the
 * calendars of the guests agree with that of the organizer after edits, replies and deletions.
 * `calendarOf` signs a person in and bundles the actions that the tests drive; a save by the host
 * travels through the server to the guests, whose calendars are then read back and compared.
 * Server, accounts and the count of recipients live on from test to test, while several helpers
 * take the first event they find. Every test but the last therefore ends by deleting the meeting,
 * removing the copies of the guests and discarding the recipients so far.
 */
import { afterAll, expect, test } from 'vitest'
import { startMailServer } from '../../../mailserver/server.ts'
import { TestClient } from '../../../mailserver/test-client.ts'
import type { EventEditorFields, EventScope, EventSummary, GuestEntry } from '../../../shared/calendar/calendar.ts'
import type { JsonObject } from '../../../shared/lib/json.ts'
import { connectionFor } from '../../jmap/testing.ts'
import { EventEditor } from '../events/event-editor.ts'
import { listEvents } from '../events/event-range.ts'
import { CalendarInvitations } from '../mail/calendar-invitations.ts'
import { completeExceptions } from '../notices/complete-exceptions.ts'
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
/**
 * The order follows `people`. The cast to a tuple gives each of the four names a type without
 * `undefined`.
 */
const [host, ben, cleo, dora] = (await Promise.all(people.map(calendarOf))) as [Person, Person, Person, Person]
type Person = Awaited<ReturnType<typeof calendarOf>>

/** What one person can see and do in Tavro. */
async function calendarOf({ login, password }: { login: string; password: string }) {
  const connection = await connectionFor(mail, { login, password })
  const { id: accountId, calendars } = mail.account(login)
  const editor = new EventEditor(connection, accountId)
  const invitations = new CalendarInvitations(connection, accountId)
  const reminders = new CalendarReminders(connection, accountId)
  // Occurrences outside these dates don't show up. A monthly series of nine that starts on 3 May
  // is listed with 3 May and 3 June.
  const range = { after: '2032-05-01T00:00:00', before: '2032-06-20T00:00:00', timeZone: zone }
  const reader = new CalendarsJmap(connection, accountId)
  const occurrences = async () => (await listEvents(reader, range)).items
  // Relies on a calendar that isn't empty: without an item, the result is `undefined`, and
  // `change` and `respond` throw when they destructure it.
  const first = async () => (await occurrences())[0]!

  return {
    ...{ login, connection, accountId, reader },
    calendarId: calendars.defaultId,
    editor,
    occurrences,
    /** Each occurrence that takes place, with its participants. */
    async overview() {
      // Works on the occurrences that take place, because a deleted one is gone for the organizer
      // but still listed as canceled for guests. Without the filter, the two overviews would
      // differ.
      const details = (await occurrences()).filter(takesPlace).map(async ({ id }) => {
        const { start, duration, title, status, participants } = await reader.event(id)
        // The four fixed values come first, so `slice(4)` of an entry gives just the addresses.
        // Lower case and sorting make the entries of two people comparable. How somebody has
        // responded is not part of it, so equal overviews prove nothing about replies.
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
    // Loads the fields of the editor, lays the given ones over them and saves everything. With
    // `date`, the change applies to that occurrence, otherwise to the series, which is found by
    // its first occurrence. A function receives the current fields, for changes that depend on
    // them, such as taking one guest off the list.
    async change(more: JsonObject | ((fields: EventEditorFields) => JsonObject), date?: EventSummary) {
      const { id, uid, recurrenceId } = date ?? (await first())
      const selection = { uid, recurrenceId: recurrenceId ?? '', scope: date ? 'occurrence' : 'series' }
      const { fields, ...event } = await editor.editor(id, selection)
      const changed = typeof more === 'function' ? more(fields) : more
      // The order of the spreads matters: `changed` comes last, so that `{ kind: 'delete' }`
      // replaces `save` and turns the same call into a deletion.
      await editor.save({ ...event, kind: 'save', notifyParticipants: true, ...fields, ...changed })
    },
    /** Removes an event that somebody else organizes from the calendar: one occurrence or the series. */
    async remove({ id: selectionId, uid, recurrenceId }: EventSummary, scope: EventScope, notifyParticipants = false) {
      // Reads the reminders for the `id` and `revision` that the deletion has to name. This `id`
      // can differ from the one of the selected occurrence, which is passed along separately as
      // `selectionId`.
      const { id, revision } = await reminders.reminders(selectionId, { uid, recurrenceId, scope })
      // For a series this is `false`, and spreading `false` adds no properties.
      const date = scope === 'occurrence' && { selectionId, recurrenceId }
      await editor.save({ kind: 'delete', id, uid, revision, scope, ...date, notifyParticipants })
    },
    // Answers for the whole series, even though the view is opened from its first occurrence. The
    // first participant in the view is taken as the person who answers. Throws if there is nothing
    // to respond to, so a missing invitation fails the test here.
    async respond(status: string) {
      const { id, uid, recurrenceId } = await first()
      const view = await invitations.invitation(id, { uid, scope: 'series', recurrenceId })
      if (!view.available) throw new Error('Nothing to answer')
      // Takes out what the response must not contain; whatever else the view has is sent back
      // unchanged as the target.
      const { available: _, participants, organizer: __, canRespond: ___, reason: ____, ...target } = view
      await invitations.respond({ ...target, participantId: participants[0]!.participantId, status })
    },
  }
}

/** Guests keep a canceled occurrence in their calendars. */
const takesPlace = ({ status }: EventSummary) => status !== 'cancelled'

/** The organizer has typed the address with a capital letter. */
const guest = ({ login }: Person) => {
  const email = `${login[0]!.toUpperCase()}${login.slice(1)}`
  return { id: login, name: '', email, optional: false, organizer: false }
}
let recipientCount = 0
/** The recipients of all mail since the last call. */
function newRecipients(): string[] {
  // One entry for each recipient of each message, so whoever gets two messages is listed twice.
  // The count moves on with every call, which is why a call that ignores the result discards all
  // mail up to then. Sorting makes the result independent of the order of sending.
  const all = mail.sent().flatMap(({ to }) => to)
  const newOnes = all.slice(recipientCount)
  recipientCount = all.length
  return newOnes.sort()
}

/** Responds to the series and to one occurrence like other programs, which also clear `expectReply`. */
async function respondElsewhere({ login }: Person, respond: string, date = '2032-05-24T10:00:00') {
  const client = new TestClient(mail, login, 'tavro')
  client.using = ['urn:ietf:params:jmap:core', 'urn:ietf:params:jmap:calendars']
  const { list } = await client.call<{ list: JsonObject[] }>('CalendarEvent/get')
  // Takes the first event in the calendar, so the person must not have any other at this point.
  const { id, participants, recurrenceOverrides, ...series } = list[0]!
  const { title, duration, status, organizerCalendarAddress, sequence } = series
  // Copies all participants and changes the entry of this person alone. The address is converted
  // to lower case because the organizer has typed it with a capital letter.
  const withStatus = (participationStatus: string) =>
    Object.fromEntries(
      Object.entries(participants as Record<string, JsonObject>).map(([key, one]) => [
        key,
        String(one.calendarAddress).toLowerCase() === `mailto:${login}`
          ? { ...one, participationStatus, expectReply: false }
          : one,
      ]),
    )
  // Values for an occurrence that has no exception yet. Those of an existing exception are spread
  // over them, so a date that already has its own title or time keeps it.
  const own = { title, duration, status, organizerCalendarAddress, sequence, start: date }
  const previousOverrides = recurrenceOverrides as Record<string, JsonObject>
  const overrides = {
    ...previousOverrides,
    [date]: { ...own, ...previousOverrides[date], participants: withStatus('declined') },
  }
  // Sends the complete `recurrenceOverrides`, which replaces the stored ones. The previous
  // exceptions are included above, since they would be lost otherwise.
  const update = { [String(id)]: { participants: withStatus(respond), recurrenceOverrides: overrides } }
  await client.call('CalendarEvent/set', { update, sendSchedulingMessages: true })
}

/** Changes the event like a phone, which does not update `sequence`. */
async function changeElsewhere(change: JsonObject) {
  const client = new TestClient(mail, host.login, 'tavro')
  client.using = ['urn:ietf:params:jmap:core', 'urn:ietf:params:jmap:calendars']
  const { list } = await client.call<{ list: JsonObject[] }>('CalendarEvent/get')
  // A key can be a path: `recurrenceOverrides/2032-05-10T10:00:00/title` sets one property and
  // leaves the others as they are, while a plain `recurrenceOverrides` replaces all exceptions.
  await client.call('CalendarEvent/set', { update: { [String(list[0]!.id)]: change }, sendSchedulingMessages: true })
}

/**
 * A meeting of one hour on Monday, 3 May 2032, with a new `uid` for each call. `more` is spread
 * last and can replace any of the defaults.
 */
const choir = (more: JsonObject) => ({
  ...{ kind: 'save', uid: `urn:uuid:${crypto.randomUUID()}`, scope: 'series', title: 'Choir', allDay: false },
  ...{ start: '2032-05-03T10:00:00', end: '2032-05-03T11:00:00', timeZone: zone, calendarIds: [host.calendarId] },
  ...{ privacy: 'public', freeBusyStatus: 'busy', status: 'confirmed', isDraft: false, notifyParticipants: true },
  ...more,
})

test('guests who declined a series are invited again when an occurrence moves, and notified once of other changes', async () => {
  await host.editor.save(
    choir({ repeat: { mode: 'weekly', interval: 1, count: 2 }, attendees: [guest(ben), guest(cleo)] }),
  )
  await ben.respond('accepted')
  await cleo.respond('declined')
  newRecipients()
  await host.change({ start: '2032-05-10T15:00:00', end: '2032-05-10T16:00:00' }, (await host.occurrences())[1])
  // Cleo gets the message although she has declined the series, and nobody gets a second one.
  expect(newRecipients()).toEqual([ben.login, cleo.login])
  expect((await cleo.overview()).map(([start]) => start)).toEqual(['2032-05-03T10:00:00', '2032-05-10T15:00:00'])
  await host.change({ title: 'Concert' })
  expect(newRecipients()).toEqual([ben.login, cleo.login])
  await host.change({ kind: 'delete' }, (await host.occurrences())[0])
  expect(newRecipients()).toEqual([ben.login, cleo.login])
  await cleo.respond('accepted')
  expect(await cleo.overview()).toEqual(await host.overview())
  await host.change({ kind: 'delete' })
  // Deleting the meeting leaves canceled copies with the guests. The next test would find them as
  // the first event.
  for (const one of [ben, cleo]) await one.remove((await one.occurrences())[0]!, 'series')
  newRecipients()
})

test('guests see a new title even after one occurrence was changed', async () => {
  await host.editor.save(choir({ repeat: { mode: 'weekly', interval: 1, count: 2 }, attendees: [guest(ben)] }))
  // Gives the first occurrence an exception of its own. From now on, a title can be stored in two
  // places, and the loop changes them in turn: `Concert` for the occurrence, then `Concert again`
  // for the series.
  await host.change({ end: '2032-05-03T12:00:00' }, (await host.occurrences())[0])
  for (const title of ['Concert', 'Party']) {
    await host.change({ title }, (await host.occurrences())[0])
    expect(await ben.overview()).toEqual(await host.overview())
    await host.change({ title: `${title} again` })
    expect(await ben.overview()).toEqual(await host.overview())
  }
  await host.change({ start: '2032-05-03T11:00:00' }, (await host.occurrences())[0])
  await changeElsewhere({ title: 'Given on the phone' })
  expect(await ben.overview()).toEqual(await host.overview())
  await host.change({ kind: 'delete' })
  await ben.remove((await ben.occurrences())[0]!, 'series')
  newRecipients()
})

test('guests see a change to an occurrence that a phone has changed before, with a higher sequence number', async () => {
  await host.editor.save(choir({ repeat: { mode: 'weekly', interval: 1, count: 2 }, attendees: [guest(ben)] }))
  await host.change({ title: 'Concert' }, (await host.occurrences())[1])
  const exception = 'recurrenceOverrides/2032-05-10T10:00:00'
  // The exception now has the number 9, which the series knows nothing about. The next change by
  // the host has to go beyond it, or the guest would keep the older version.
  await changeElsewhere({ [`${exception}/title`]: 'Given on the phone', [`${exception}/sequence`]: 9 })
  await host.change({ title: 'Party' }, (await host.occurrences())[1])
  expect(await ben.overview()).toEqual(await host.overview())
  await changeElsewhere({ [`${exception}/title`]: 'Again on the phone', [`${exception}/sequence`]: 19 })
  await host.change({ status: 'cancelled' }, (await host.occurrences())[1])
  // The phone has stored 19 in the exception, so the cancellation has to carry 20. The `s` flag
  // lets the pattern span the lines between the two properties.
  expect(String(mail.sent().at(-1)!.source)).toMatch(/METHOD:CANCEL.*SEQUENCE:20/s)
  await host.change({ kind: 'delete' })
  await ben.remove((await ben.occurrences())[0]!, 'series')
  newRecipients()
})

test('guests are notified of a new description, even if its content type was stored before', async () => {
  await host.editor.save(choir({ description: 'Bring scores', repeat: { mode: 'none' }, attendees: [guest(ben)] }))
  newRecipients()
  await host.change({ description: 'Bring pencils' })
  expect(newRecipients()).toEqual([ben.login])
  await changeElsewhere({ descriptionContentType: 'text/plain' })
  // Discards whatever the change on the phone has sent, so that the next check counts the new
  // description alone.
  newRecipients()
  await host.change({ description: 'Bring tea' })
  expect(newRecipients()).toEqual([ben.login])
  expect((await ben.reader.event((await ben.occurrences())[0]!.id)).description).toBe('Bring tea')
  await host.change({ kind: 'delete' })
  await ben.remove((await ben.occurrences())[0]!, 'series')
  newRecipients()
})

test('an all-day series keeps all its days when a guest declines one of them', async () => {
  const days = { allDay: true, start: '2032-05-03T00:00:00', end: '2032-05-04T00:00:00' }
  await host.editor.save(choir({ ...days, repeat: { mode: 'weekly', interval: 1, count: 3 }, attendees: [guest(ben)] }))
  // The reply leaves an exception for 10 May with the organizer. The changes that follow must not
  // turn it into a date without the length or title of the series.
  await ben.remove((await ben.occurrences())[1]!, 'occurrence', true)
  for (const change of [{ reminder: { mode: 'before', minutes: 10 } }, { title: 'Fair' }, { title: 'Market' }])
    await host.change(change)
  const overview = await host.overview()
  expect(overview.map(([start, duration, title]) => [start!.slice(5, 10), duration, title])).toEqual([
    ['05-03', 'P1D', 'Market'],
    ['05-10', 'P1D', 'Market'],
    ['05-17', 'P1D', 'Market'],
  ])
  // Ben has removed 10 May himself, but the later changes to the series bring it back to his
  // calendar.
  expect(await ben.overview()).toEqual(overview)
  await host.change({ kind: 'delete' })
  await ben.remove((await ben.occurrences())[0]!, 'series')
  newRecipients()
})

// Both rows expect the same result and differ in what completes the exception. They are functions
// because the completion has to run after Ben has declined.
test.each([
  ['with the next change', () => host.change({ description: 'Bring tea' })],
  ['while Tavro is open', () => completeExceptions(host.connection, host.accountId)],
])(
  'an exception that only has the response of a guest gets a time and title %s, as Thunderbird needs them',
  async (_, complete) => {
    await host.editor.save(choir({ repeat: { mode: 'weekly', interval: 1, count: 2 }, attendees: [guest(ben)] }))
    await completeExceptions(host.connection, host.accountId)
    await ben.remove((await ben.occurrences())[1]!, 'occurrence', true)
    await complete()
    // Looks at the stored event and not at what `reader` returns, because the exception itself
    // must have the values. The comparison also demands that there is exactly one exception.
    const { content } = mail.account(host.login).calendars.events.all().at(-1)!
    expect(Object.values(content.recurrenceOverrides as JsonObject)).toMatchObject([
      { title: 'Choir', start: '2032-05-10T10:00:00', duration: 'PT1H' },
    ])
    await host.change({ kind: 'delete' })
    await ben.remove((await ben.occurrences())[0]!, 'series')
    newRecipients()
  },
)

test('the organizer keeps the reminder of an occurrence to which a guest has responded', async () => {
  const reminder = { mode: 'before', minutes: 10 }
  await host.editor.save(
    choir({ repeat: { mode: 'weekly', interval: 1, count: 2 }, attendees: [guest(ben)], reminder }),
  )
  await ben.remove((await ben.occurrences())[1]!, 'occurrence', true)
  const reminderOfSecond = async () => (await host.reader.event((await host.occurrences())[1]!.id)).reminderSummary
  expect(await reminderOfSecond()).toMatchObject(reminder)
  await host.change({ description: 'Bring tea' })
  expect(await reminderOfSecond()).toMatchObject(reminder)
  await host.change({ kind: 'delete' })
  await ben.remove((await ben.occurrences())[0]!, 'series')
  newRecipients()
})

test('the organizer sees everyone who has declined an occurrence, also after the series got more dates', async () => {
  await host.editor.save(
    choir({ repeat: { mode: 'weekly', interval: 1, count: 2 }, attendees: [guest(ben), guest(cleo), guest(dora)] }),
  )
  await completeExceptions(host.connection, host.accountId)
  mail.faults.switches.indexLag = 0
  // Both while the organizer is away. Stalwart ignores the second one.
  await ben.remove((await ben.occurrences())[1]!, 'occurrence', true)
  // Puts 200 unrelated messages between the two replies, so that the one from Ben is no longer
  // among the latest in the mailbox.
  for (let count = 0; count < 200; count++) mail.deliver(host.login, `From: ${ben.login}\r\nSubject: Tea\r\n\r\nHi`)
  await cleo.remove((await cleo.occurrences())[1]!, 'occurrence', true)
  await completeExceptions(host.connection, host.accountId)
  const expectAway = async () => {
    const { participants } = await host.reader.event((await host.occurrences())[1]!.id)
    const away = participants.filter(({ status }) => status === 'declined').map(({ address }) => address.toLowerCase())
    // Compares the complete list, so it would also fail if Dora, who has not responded, were
    // counted as away.
    expect(away.sort()).toEqual([ben.login, cleo.login])
  }
  await expectAway()
  // Saves the whole series with a third date, 17 May. Both refusals for 10 May have to survive
  // that.
  await host.change({ repeat: { mode: 'weekly', interval: 1, count: 3 } })
  await expectAway()
  await host.change({ kind: 'delete' })
  for (const one of [ben, cleo, dora]) await one.remove((await one.occurrences())[0]!, 'series')
  newRecipients()
})

test('a reply to the series counts where another guest has declined, also after a later occurrence was deleted', async () => {
  await host.editor.save(
    choir({ repeat: { mode: 'weekly', interval: 1, count: 3 }, attendees: [guest(ben), guest(cleo)] }),
  )
  await ben.respond('accepted')
  await completeExceptions(host.connection, host.accountId)
  await cleo.remove((await cleo.occurrences())[1]!, 'occurrence', true)
  await completeExceptions(host.connection, host.accountId)
  const replyOfBen = async ({ reader, occurrences }: Person) => {
    const { participants } = await reader.event((await occurrences())[1]!.id)
    return participants.find(({ address }) => address.toLowerCase().includes(ben.login))!.status
  }
  // The refusal by Cleo gave 10 May its own exception, made while Ben had accepted. His new
  // response to the series has to count there, too, and not just on the other dates.
  await ben.respond('tentative')
  expect(await replyOfBen(host)).toBe('tentative')
  await host.change({ kind: 'delete' }, (await host.occurrences())[2])
  expect(await replyOfBen(ben)).toBe('tentative')
  await ben.respond('accepted')
  expect(await replyOfBen(host)).toBe('accepted')
  await host.change({ freeBusyStatus: 'free' })
  await ben.respond('tentative')
  expect(await replyOfBen(host)).toBe('tentative')
  await host.change({ kind: 'delete' })
  for (const one of [ben, cleo]) await one.remove((await one.occurrences())[0]!, 'series')
  newRecipients()
})

test('a reply to the series also counts for an occurrence in another room', async () => {
  await host.editor.save(choir({ repeat: { mode: 'weekly', interval: 1, count: 2 }, attendees: [guest(ben)] }))
  await host.change({ locations: [{ id: 'room', name: 'Room 2', description: '' }] }, (await host.occurrences())[1])
  // Stalwart adds a reply from Outlook or Google only to the series.
  const { content } = mail.account(host.login).calendars.events.all().at(-1)!
  // Changes the participants of the series alone, one after the other and including the organizer.
  // The exception for the other room is left untouched.
  for (const id of Object.keys(content.participants as JsonObject))
    await changeElsewhere({ [`participants/${id}/participationStatus`]: 'accepted' })
  const statuses = async ({ reader, occurrences }: Person) =>
    (await reader.event((await occurrences())[1]!.id)).participants.map(({ status }) => status)
  expect(await statuses(host)).toEqual(['accepted', 'accepted'])
  await host.change({ title: 'Concert' })
  expect(await statuses(ben)).toEqual(['accepted', 'accepted'])
  await host.change({ kind: 'delete' })
  await ben.remove((await ben.occurrences())[0]!, 'series')
  newRecipients()
})

test('an occurrence that was moved and moved back needs new replies, which can be replies to the series', async () => {
  await host.editor.save(choir({ repeat: { mode: 'weekly', interval: 1, count: 2 }, attendees: [guest(ben)] }))
  await ben.respond('accepted')
  // Moves the second occurrence from 10 to 11 May and back. The occurrences are read again in each
  // round, as the first move has changed the one to edit.
  for (const day of ['2032-05-11', '2032-05-10'])
    await host.change({ start: `${day}T10:00:00`, end: `${day}T11:00:00` }, (await host.occurrences())[1])
  const replyOfBen = async ({ reader, occurrences }: Person) => {
    const { participants } = await reader.event((await occurrences())[1]!.id)
    return participants.find(({ address }) => address.toLowerCase().includes(ben.login))!.status
  }
  expect(await Promise.all([host, ben].map(replyOfBen))).toEqual(['needs-action', 'needs-action'])
  // Saving the series must not carry its earlier `accepted` over to the occurrence that still
  // waits for a reply.
  await host.change({ title: 'Concert' })
  expect(await Promise.all([host, ben].map(replyOfBen))).toEqual(['needs-action', 'needs-action'])

  const { content } = mail.account(host.login).calendars.events.all().at(-1)!
  const [id] = Object.entries(content.participants as JsonObject).find(([, one]) =>
    JSON.stringify(one).includes('ben'),
  )!
  // This response is newer than the move, so it counts for the occurrence as well, unlike the
  // `accepted` from before.
  await changeElsewhere({ [`participants/${id}/participationStatus`]: 'declined' })
  expect(await replyOfBen(host)).toBe('declined')
  await host.change({ kind: 'delete' })
  await ben.remove((await ben.occurrences())[0]!, 'series')
  newRecipients()
})

test('an occurrence that was moved back no longer contains the address of a guest who was removed from the series', async () => {
  await host.editor.save(
    choir({ repeat: { mode: 'weekly', interval: 1, count: 2 }, attendees: [guest(ben), guest(cleo)] }),
  )
  await ben.respond('accepted')
  for (const day of ['2032-05-11', '2032-05-10'])
    await host.change({ start: `${day}T10:00:00`, end: `${day}T11:00:00` }, (await host.occurrences())[1])
  await host.change(({ attendees }) => ({ attendees: attendees.filter(({ id }) => id !== ben.login) }))
  const { content } = mail.account(host.login).calendars.events.all().at(-1)!
  // Searches the complete event, including its exceptions, where the list of participants from the
  // time of the move could still contain Ben.
  expect(JSON.stringify(content).toLowerCase()).not.toContain(ben.login)
  await host.change({ kind: 'delete' })
  for (const person of [ben, cleo]) await person.remove((await person.occurrences())[0]!, 'series')
  newRecipients()
})

test('guests follow a series to another time zone, although its first occurrence starts at the same moment', async () => {
  await host.editor.save(choir({ repeat: { mode: 'monthly', interval: 1, count: 9 }, attendees: [guest(ben)] }))
  // In May, 04:00 in New York is 08:00 UTC. Nine monthly dates reach into January, past the change
  // of clocks in autumn, so the time zone matters although the first start stays the same.
  await host.change({ timeZone: 'America/New_York', start: '2032-05-03T04:00:00', end: '2032-05-03T05:00:00' })
  expect(mail.account(ben.login).calendars.events.all().at(-1)!.content).toMatchObject({
    start: '2032-05-03T04:00:00',
    timeZone: 'America/New_York',
  })
  expect(
    mail
      .sent()
      .slice(-2)
      .map(({ source }) => /DTSTART.*T\d{4}/.exec(String(source))?.[0]),
  ).toEqual(Array(2).fill('DTSTART;TZID=America/New_York:20320503T0400'))
  await host.change({ kind: 'delete' })
  await ben.remove((await ben.occurrences())[0]!, 'series')
  newRecipients()
})

test('a late reply to an occurrence at its old time does not invite everyone to that, too', async () => {
  await host.editor.save(choir({ repeat: { mode: 'weekly', interval: 1, count: 2 }, attendees: [guest(ben)] }))
  await host.change({ start: '2032-05-03T12:00:00', end: '2032-05-03T13:00:00' })
  const participants = { b: { calendarAddress: `mailto:${ben.login}`, participationStatus: 'declined' } }
  // The series has moved from 10:00 to 12:00, so it has no date at this key any more. An exception
  // at such a key counts as an additional occurrence, which would make three instead of two.
  await changeElsewhere({ recurrenceOverrides: { '2032-05-10T10:00:00': { participants, sequence: 1 } } })
  await completeExceptions(host.connection, host.accountId)
  const starts = async (person: Person) => (await person.occurrences()).map(({ start }) => start)
  const agreed = ['2032-05-03T12:00:00', '2032-05-10T12:00:00']
  expect(await starts(host)).toEqual(agreed)
  await host.change({ title: 'Concert' })
  expect(await starts(ben)).toEqual(agreed)
  await host.change({ kind: 'delete' })
  await ben.remove((await ben.occurrences())[0]!, 'series')
  newRecipients()
})

test('guests always see what the organizer sees, and get mail only when that changes', async () => {
  // Expects mail to exactly `receivers` since the previous step, then compares each of `guests`
  // with the host. `2032-05-03T10:00:00` is shortened to `05-03T10`. As each call uses up the
  // recipients, a step covers just the actions directly before it.
  const step = async (receivers: Person[], guests: Person[], starts: string[]) => {
    expect(newRecipients()).toEqual(receivers.map(({ login }) => login).sort())
    const own = await host.overview()
    expect(own.map(([start]) => start!.slice(5, 13))).toEqual(starts)
    for (const date of own) expect(date.slice(4)).toEqual([host, ...guests].map(({ login }) => login).sort())
    for (const one of guests) expect(await one.overview()).toEqual(own)
  }
  await host.editor.save(
    choir({ repeat: { mode: 'weekly', interval: 1, count: 4 }, attendees: [guest(ben), guest(cleo)] }),
  )
  await step([ben, cleo], [ben, cleo], ['05-03T10', '05-10T10', '05-17T10', '05-24T10'])
  await ben.respond('accepted')
  await cleo.respond('accepted')
  await step([host, host], [ben, cleo], ['05-03T10', '05-10T10', '05-17T10', '05-24T10'])

  const [, second] = await host.occurrences()
  await host.change({ start: '2032-05-10T15:00:00', end: '2032-05-10T16:00:00' }, second)
  await step([ben, cleo], [ben, cleo], ['05-03T10', '05-10T15', '05-17T10', '05-24T10'])
  await host.change({ kind: 'delete' }, (await host.occurrences())[2])
  await step([ben, cleo], [ben, cleo], ['05-03T10', '05-10T15', '05-24T10'])
  // Reminder and availability concern the organizer alone, so the next step expects no mail.
  await host.change({ reminder: { mode: 'before', minutes: 10 }, freeBusyStatus: 'free' })
  await step([], [ben, cleo], ['05-03T10', '05-10T15', '05-24T10'])

  await respondElsewhere(cleo, 'tentative')
  await step([host, host], [ben, cleo], ['05-03T10', '05-10T15', '05-24T10'])
  await host.change({ title: 'Concert' }, (await host.occurrences())[2])
  await step([ben, cleo], [ben, cleo], ['05-03T10', '05-10T15', '05-24T10'])

  // Shifts the series by a day and an hour: `05-03T10` becomes `05-04T11` and `05-24T10` becomes
  // `05-25T11`. The occurrence that was moved separately stays at `05-10T15`, and the deleted one
  // does not return.
  await host.change({ start: '2032-05-04T11:00:00', end: '2032-05-04T12:00:00' })
  await step([ben, cleo], [ben, cleo], ['05-04T11', '05-10T15', '05-25T11'])

  await respondElsewhere(cleo, 'accepted', '2032-05-25T11:00:00')
  const isStaying = ({ email }: GuestEntry) => email.toLowerCase() !== cleo.login
  await host.change(({ attendees }) => ({ attendees: [...attendees.filter(isStaying), guest(dora)] }))
  // Cleo had declined one occurrence, was invited again when the series moved, and has declined again.
  await step([host, host, ben, cleo, dora], [ben, dora], ['05-04T11', '05-10T15', '05-25T11'])
  await respondElsewhere(ben, 'tentative', '2032-05-25T11:00:00')
  await step([host, host], [ben, dora], ['05-04T11', '05-10T15', '05-25T11'])

  // Removes the date without notifying anybody, so the host must not get mail and still sees Ben
  // on that date.
  await ben.remove((await ben.occurrences())[1]!, 'occurrence')
  expect((await ben.occurrences()).map(({ start, isOrigin }) => [start.slice(5, 13), isOrigin])).toEqual([
    ['05-04T11', false],
    ['05-25T11', false],
  ])
  expect(newRecipients()).toEqual([])
  await dora.remove((await dora.occurrences())[0]!, 'series', true)
  expect(await dora.occurrences()).toEqual([])
  expect(newRecipients()).toEqual([host.login])

  await host.change({ kind: 'delete' })
  // Dora is still on the guest list after removing her copy and is told about the cancellation.
  // Cleo was taken off the list before and gets no further message.
  expect(newRecipients()).toEqual([ben.login, dora.login])
  // Uses `occurrences`, since `overview` leaves out canceled dates. Ben has three again, including
  // the one he had removed.
  for (const one of [ben, cleo])
    expect((await one.occurrences()).map(({ status }) => status)).toEqual(['cancelled', 'cancelled', 'cancelled'])
})
