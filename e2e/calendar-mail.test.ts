/*
 * Takes meetings through the whole way between messages and calendars, against a real mail server
 * and the running app. In the first test, a host invites, changes and cancels while a guest
 * answers and cleans up. In the second, messages are put straight into a mailbox, and the user
 * adds and updates the meeting by hand. Actions send back ids and revisions from the preview
 * before them, so each step needs the result of an earlier one.
 */
import { afterAll, beforeAll, expect, test } from 'vitest'
import { type MailServer, startMailServer } from '../mailserver/server.ts'
import { ann, anna, ben } from '../mailserver/test-people.ts'
import { receiveFiles, vevent } from '../server/calendar/mail/testing.ts'
import type { CalendarList, EventAction, EventEditorView, EventPage } from '../shared/calendar/calendar.ts'
import type {
  CancellationPreview,
  InvitationView,
  MailCalendarPreview,
  MeetingUpdatePreview,
} from '../shared/calendar/calendar-mail.ts'
import { Client, startTavro, type Tavro, testServer } from './tavro.ts'

let mail: MailServer
let tavro: Tavro

beforeAll(async () => {
  mail = await startMailServer({ accounts: [ann, ben, anna], rateLimits: false })
  tavro = await startTavro([testServer(`${mail.url}/jmap/session`)])
})
afterAll(async () => {
  await tavro?.close()
  await mail?.close()
})

/**
 * Covers one day in May 2032, on which the meetings of both tests take place.
 */
const range = { after: '2032-05-12T00:00:00', before: '2032-05-13T00:00:00', timeZone: 'Europe/Berlin' }

async function signIn({ login, password }: typeof ann) {
  const client = new Client(tavro.url)
  const { primaryCalendarAccountId } = await client.signIn(login, password)
  const accountId = primaryCalendarAccountId!
  const events = async () => (await client.get<EventPage>('api/calendar-events', { accountId, ...range })).body.items
  return { client, accountId, events }
}

/** Waits until a user has more than `knownCount` messages, and returns the id of the newest one. */
async function waitForMessage(login: string, knownCount: number): Promise<string> {
  const messages = () => mail.account(login).messages.inOrder()
  // The newest message is the right one only if the count is exact. The first test passes 0, 1 and
  // 2, so it relies on Ben's mailbox being empty at its start.
  await expect.poll(() => messages().length).toBeGreaterThan(knownCount)
  return messages().at(-1)!.id
}

test('lets a guest respond to an invitation, see its changes and remove the canceled event', async () => {
  const host = await signIn(ann)
  const guest = await signIn(ben)
  const { accountId } = guest
  const [calendar] = (await host.client.get<CalendarList>('api/calendars', { accountId: host.accountId })).body.items
  const change = async (action: object) => {
    const reply = await host.client.post('api/calendar-event-action', { accountId: host.accountId, action })
    // A refused change stops the test here, rather than later while it waits for a message that
    // does not come.
    expect(reply).toMatchObject({ status: 200 })
  }
  const action: EventAction = {
    ...{ kind: 'save', uid: `urn:uuid:${crypto.randomUUID()}`, scope: 'series', title: 'Walk', allDay: false },
    ...{ start: '2032-05-12T10:00:00', end: '2032-05-12T11:00:00', timeZone: 'Europe/Berlin', isDraft: false },
    ...{ calendarIds: [calendar!.id], privacy: 'public', freeBusyStatus: 'busy', status: 'confirmed' },
    ...{ repeat: { mode: 'none' }, notifyParticipants: true },
    attendees: [{ id: 'b', name: 'Ben', email: ben.login, optional: false, organizer: false }],
  }
  await change(action)
  const messageId = await waitForMessage(ben.login, 0)
  const preview = async (id: string) => {
    const query = { accountId, id, calendarAccountId: accountId }
    return (await guest.client.get<MailCalendarPreview>('api/calendar-mail', query)).body.items
  }
  const [invitation] = await preview(messageId)
  // `match` is the event in the guest's own calendar, which is already there without the guest
  // having added it.
  expect(invitation).toMatchObject({ method: 'request', match: { canRespond: true }, reason: '' })

  // These identify the guest's copy. The host's event is looked up separately below.
  const { id, uid } = invitation!.match!.event
  const invitationQuery = { accountId, id, uid, scope: 'series' }
  const { body: view } = await guest.client.get<InvitationView>('api/calendar-invitation', invitationQuery)
  // Also narrows the type, so that the fields of an available invitation can be read.
  if (!view.available) throw new Error('No invitation')
  // Drops the fields that merely describe the invitation. The rest goes back with the answer.
  const { available: _, participants, organizer: __, canRespond: ___, reason: ____, ...invitationFields } = view
  const accept = { ...invitationFields, participantId: participants[0]!.participantId, status: 'accepted' }
  const reply = await guest.client.post('api/calendar-respond', { accountId, action: accept })
  expect(reply.body).toEqual({ id: view.id, notification: 'requested' })

  const [meeting] = await host.events()
  const open = { accountId: host.accountId, id: meeting!.id, uid: meeting!.uid, scope: 'series' }
  // Read after the guest's answer, so that the revision and the attendees are the current ones.
  const { body: editor } = await host.client.get<EventEditorView>('api/calendar-editor', open)
  const target = { id: editor.id, uid, revision: editor.revision, scope: 'series', notifyParticipants: true }
  // Later spreads win: `target` adds the id and revision of the stored event to the first action,
  // and the new title replaces "Walk".
  await change({ ...action, ...target, attendees: editor.fields.attendees, title: 'Run' })
  const updated = await waitForMessage(ben.login, 1)
  const [update] = await preview(updated)
  expect(update).toMatchObject({ match: { event: { title: 'Run' }, canRespond: true }, reason: '' })
  // The mail server has already updated the guest's calendar, so the message contains nothing new.
  const selection = { messageId: updated, sourceRevision: update!.sourceRevision, calendarAccountId: accountId }
  const difference = await guest.client.get('api/calendar-mail-update-preview', { accountId, ...selection })
  expect(difference).toMatchObject({ status: 409, body: { code: 'MEETING_UPDATE_OLDER' } })

  // The change to "Run" came after the last read, so the deletion needs a newly read revision.
  const { body: last } = await host.client.get<EventEditorView>('api/calendar-editor', open)
  await change({ ...target, kind: 'delete', revision: last.revision })
  const canceled = await waitForMessage(ben.login, 2)
  const [cancellation] = await preview(canceled)
  const cancellationSelection = { messageId: canceled, partId: '', sourceRevision: cancellation!.sourceRevision }
  const { body: removal } = await guest.client.get<CancellationPreview>('api/calendar-mail-cancellation', {
    accountId,
    calendarAccountId: accountId,
    ...cancellationSelection,
  })
  expect(removal).toMatchObject({ scope: 'series', targets: [{ kind: 'destroy' }] })
  // Sends the reviewed targets back without their event details.
  const targets = removal.targets.map(({ event: _, ...review }) => review)
  const remove = { accountId, calendarAccountId: accountId, selection: cancellationSelection, targets }
  expect((await guest.client.post('api/calendar-mail-cancel', remove)).body).toEqual({ removed: 1, unchanged: false })
  // The guest's calendar is empty again for that day, so the canceled meeting has really gone.
  expect(await guest.events()).toEqual([])
})

test('adds a meeting from a message to the calendar, and updates it from a later message', async () => {
  const { client, accountId, events } = await signIn(anna)
  const [calendar] = (await client.get<CalendarList>('api/calendars', { accountId })).body.items
  const account = { accountId, calendarAccountId: accountId }
  const receive = async (...lines: string[]) => {
    // Puts the message into the mailbox directly, with no host who sends it. The returned
    // `selection` ties later actions to this message and to the revision that was previewed.
    const messageId = receiveFiles({ mail }, 'REQUEST', lines)
    const query = { ...account, id: messageId }
    const [item] = (await client.get<MailCalendarPreview>('api/calendar-mail', query)).body.items
    return { item, selection: { messageId, partId: '', sourceRevision: item!.sourceRevision } }
  }
  const uid = crypto.randomUUID()
  const invitation = await receive(...vevent(uid, [], '2032-05-12T10:00:00'))
  // Unlike the invitation in the first test, this one has no event in the calendar yet, so it can
  // be added.
  expect(invitation.item).toMatchObject({ canAdd: true, match: null })
  const add = { ...account, action: { ...invitation.selection, calendarId: calendar!.id } }
  const added = await client.post('api/calendar-mail-add', add)
  expect(added).toMatchObject({ status: 200, body: { event: { uid }, alreadyPresent: false } })
  // Sending the same request again finds the event by then and adds no second one.
  expect((await client.post('api/calendar-mail-add', add)).body).toMatchObject({ alreadyPresent: true })

  // In iCalendar, the same UID with a raised SEQUENCE stands for a newer version of the meeting.
  // The start moves from 10:00 to 15:00, and nothing else is reported as changed.
  const { selection } = await receive(...vevent(uid, ['SEQUENCE:1'], '2032-05-12T15:00:00'))
  const change = { ...account, ...selection }
  const { body: preview } = await client.get<MeetingUpdatePreview>('api/calendar-mail-update-preview', change)
  expect(preview).toMatchObject({ unchanged: false, targets: [{ changes: ['start'], responseRequested: true }] })
  // The id and revision are enough to say which state of the event the user has reviewed.
  const targets = preview.targets.map(({ id, revision }) => ({ id, revision }))
  const update = { ...account, selection, targets }
  expect((await client.post('api/calendar-mail-update', update)).body).toEqual({ updated: 1, unchanged: false })
  // The repeated update finds the calendar up to date and reports 0 changes instead of an error.
  expect((await client.post('api/calendar-mail-update', update)).body).toEqual({ updated: 0, unchanged: true })
  // One event with the new start shows that the update replaced the time and did not add a copy.
  expect(await events()).toMatchObject([{ uid, start: '2032-05-12T15:00:00', isOrigin: false }])
})
