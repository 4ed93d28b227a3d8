/*
 * Runs calendar edits against a mail server inside the test process and checks which copy of a
 * meeting ends up in a guest's own calendar. Each test shares a calendar, connects as one person
 * and saves a meeting through the event editor. Reminders, replies and timestamps are then written
 * straight into the server's stored objects, to imitate changes made elsewhere, and results are
 * read from the same store. All tests use one server, so events left by one are still there in the
 * next.
 */
import { afterAll, expect, test, vi } from 'vitest'
import { startMailServer } from '../../../mailserver/server.ts'
import { CALENDAR_RIGHTS } from '../../../mailserver/store/calendars.ts'
import { allRights } from '../../../mailserver/store/sharing.ts'
import { anna, ben } from '../../../mailserver/test-people.ts'
import { applyOverride, overridesOf } from '../../../shared/calendar/calendar-overrides.ts'
import { CALENDARS } from '../../jmap/capabilities.ts'
import type { Fetcher } from '../../jmap/protocol.ts'
import { connectionFor, withChanges } from '../../jmap/testing.ts'
import { EventEditor } from '../events/event-editor.ts'
import { calendarMailPreview } from '../mail/calendar-mail-preview.ts'
import { receiveFiles, vevent } from '../mail/testing.ts'
import { zone } from '../testing.ts'
import { CalendarActions } from '../writing/calendar-actions.ts'
import { updateCopiesFromGroup, updateOwnCopy } from './own-copy.ts'

/**
 * Has everything of ben except the login, so it is a separate account that can play a group.
 */
const crew = { ...ben, login: 'crew@tavro.test' }
const mail = await startMailServer({ accounts: [anna, ben, crew], rateLimits: false })
afterAll(() => mail.close())

test('guests who change a meeting in the calendar of its organizer see the change in their own', async () => {
  const [organizer, guest] = [mail.account(anna.login), mail.account(ben.login)]
  const { calendars, defaultId } = organizer.calendars
  // Ben gets full rights to Anna's calendar, because he edits her meeting there while also being
  // its guest.
  calendars.get(defaultId)!.shareWith.set(guest.id, allRights(CALENDAR_RIGHTS))
  const connection = await connectionFor(mail, ben)
  const uid = `urn:uuid:${crypto.randomUUID()}`
  // Stalwart finds a new event by its uid only after a moment.
  const fetcher: Fetcher = (url, init) => {
    const body = String(init.body)
    const isSearch = body.includes('CalendarEvent/query') && body.includes(`"accountId":"${organizer.id}"`)
    // In searches of the organizer's account, the uid is replaced by one that no event has, so
    // they find nothing. Other requests pass unchanged, including searches in the guest's
    // calendar.
    return connection.fetcher(url, isSearch ? { ...init, body: body.replaceAll(uid, 'unknown') } : init)
  }
  // This editor uses the plain connection, so the later steps can find the meeting by its uid.
  const editor = new EventEditor(connection, organizer.id)
  // Reads the meeting again on each call, because a save or delete has to carry the current
  // revision.
  const view = () => editor.editor('', { uid, recurrenceId: '', scope: 'series' })
  // Takes the first event of the account, so it relies on Ben's calendar being empty when this
  // test starts.
  const ownCopy = () => guest.calendars.events.all()[0]!

  await new EventEditor(withChanges(connection, { fetcher }), organizer.id).save({
    ...{ kind: 'save', uid, scope: 'series', title: 'Board', allDay: false, timeZone: zone, notifyParticipants: true },
    ...{ start: '2032-05-03T10:00:00', end: '2032-05-03T11:00:00', calendarIds: [defaultId], privacy: 'public' },
    ...{
      freeBusyStatus: 'busy',
      status: 'confirmed',
      isDraft: false,
      repeat: { mode: 'weekly', interval: 1, count: 3 },
    },
    attendees: [{ id: 'ben', name: '', email: ben.login, optional: false, organizer: false }],
    reminder: { mode: 'before', minutes: 10 },
  })
  expect(ownCopy()).toMatchObject({ isOrigin: false, content: { uid, title: 'Board', start: '2032-05-03T10:00:00' } })
  // A new copy starts with the meeting's own reminder, here 10 minutes before.
  expect(ownCopy().content.alerts).toMatchObject({ 1: { trigger: { offset: '-PT10M' } } })

  // The guest now chooses 5 minutes. Later updates must keep this, as reminders are copied from
  // the meeting only when the copy is created.
  const alerts = { 1: { '@type': 'Alert', trigger: { '@type': 'OffsetTrigger', offset: '-PT5M' } } }
  Object.assign(ownCopy().content, { alerts })
  const { fields, ...event } = await view()
  const later = { start: '2032-05-03T14:00:00', end: '2032-05-03T15:00:00' }
  // The order of the spreads matters: the new times have to come after the fields that were read,
  // or the old ones would win.
  await editor.save({ ...event, kind: 'save', notifyParticipants: true, ...fields, ...later })
  expect(ownCopy().content).toMatchObject({ start: later.start, alerts })

  // On Stalwart, a moved occurrence repeats the title of its series.
  for (const { content } of [...organizer.calendars.events.all(), ownCopy()]) {
    // The key has to be a real date of the series at its new time: 3 May at 14:00 plus one week is
    // 10 May at 14:00. That date moves to 11 May.
    const { title, duration, participants, organizerCalendarAddress, sequence } = content
    const moved = { title, duration, participants, organizerCalendarAddress, sequence, start: '2032-05-11T14:00:00' }
    content.recurrenceOverrides = { '2032-05-10T14:00:00': moved }
  }
  const { fields: repeated, ...series } = await view()
  await editor.save({ ...series, kind: 'save', notifyParticipants: true, ...repeated, title: 'Council' })
  // The exception has a title of its own, so renaming only the series would leave the old name on
  // the moved date.
  expect(Object.values(overridesOf(ownCopy().content))).toMatchObject([{ title: 'Council' }])

  const { id, revision } = await view()
  await editor.save({ kind: 'delete', id, uid, revision, scope: 'series', notifyParticipants: true })
  // The copy stays in the calendar and is marked as cancelled, so the guest can see what happened.
  expect(ownCopy().content).toMatchObject({ status: 'cancelled' })
})

// The flag decides whether the organizer's account counts as a group. If it does, updateOwnCopy
// leaves out the guests that are groups, and no copy is expected.
test.each([
  ['somebody else, whose mail the member cannot send', false, [{ isOrigin: false, content: { title: 'Briefing' } }]],
  ['another group, which sends it a message', true, []],
])('a group is invited by its member in the calendar of %s', async (_, mayCreateCalendar, copies) => {
  const [organizer, member, group] = [anna, ben, crew].map(({ login }) => mail.account(login))
  for (const { calendars } of [organizer!, group!])
    calendars.calendars.get(calendars.defaultId)!.shareWith.set(member!.id, allRights(CALENDAR_RIGHTS))
  const connection = await connectionFor(mail, ben)
  // The mail server itself can't deliver anything to this address, like Stalwart.
  const address = 'team@tavro.test'
  // Only the session that the client sees is changed. The group's account takes the invited
  // address as its name, while the server still knows it by its login.
  const { calendarAccounts, accountCapabilities } = connection.session
  const session = {
    ...connection.session,
    calendarAccounts: calendarAccounts.map((each) => (each.id === group!.id ? { ...each, name: address } : each)),
    accountCapabilities: {
      ...accountCapabilities,
      [group!.id]: { [CALENDARS]: { mayCreateCalendar: true } },
      [organizer!.id]: { ...accountCapabilities[organizer!.id], [CALENDARS]: { mayCreateCalendar } },
    },
  }
  const uid = `urn:uuid:${crypto.randomUUID()}`
  const asMember = withChanges(connection, { session })
  const { id } = await new EventEditor(asMember, organizer!.id).save({
    ...{
      kind: 'save',
      uid,
      scope: 'series',
      title: 'Briefing',
      allDay: false,
      timeZone: zone,
      repeat: { mode: 'none' },
    },
    ...{ start: '2032-05-03T10:00:00', end: '2032-05-03T11:00:00', calendarIds: [organizer!.calendars.defaultId] },
    ...{ privacy: 'public', freeBusyStatus: 'busy', status: 'confirmed', isDraft: false },
    attendees: [{ id: 'team', name: '', email: address, optional: false, organizer: false }],
  })
  await updateOwnCopy(new CalendarActions(asMember, organizer!.id), id, uid)
  const added = group!.calendars.events.all().filter(({ content }) => content.uid === uid)
  // The lengths of the lists are compared too, so the first case allows exactly one copy, even if
  // the save has already written it.
  expect(added).toMatchObject(copies)
})

test('members see in their own calendar when another member has moved or deleted a meeting of their group', async () => {
  const [member, group] = [anna, crew].map(({ login }) => mail.account(login))
  const { calendars, defaultId } = group!.calendars
  calendars.get(defaultId)!.shareWith.set(member!.id, allRights(CALENDAR_RIGHTS))
  const connection = await connectionFor(mail, anna)
  const { accountCapabilities } = connection.session
  const session = {
    ...connection.session,
    accountCapabilities: { ...accountCapabilities, [group!.id]: { [CALENDARS]: { mayCreateCalendar: true } } },
  }
  // Counts the requests, to show later that an unchanged meeting causes no further reads or
  // writes.
  const fetcher = vi.fn(connection.fetcher)
  const asMember = withChanges(connection, { session, fetcher })
  // The date has to be in the future, because only events that end after yesterday are compared. A
  // fixed date would drop out one day.
  const tomorrow = Temporal.Now.plainDateISO().add({ days: 1 })
  const uid = `urn:uuid:${crypto.randomUUID()}`
  const guest = { name: '', optional: false, organizer: false }
  const { id } = await new EventEditor(asMember, group!.id).save({
    ...{ kind: 'save', uid, scope: 'series', title: 'Drill', allDay: false, timeZone: zone, repeat: { mode: 'none' } },
    ...{ start: `${tomorrow}T10:00:00`, end: `${tomorrow}T11:00:00`, calendarIds: [defaultId], isDraft: false },
    ...{ privacy: 'public', freeBusyStatus: 'busy', status: 'confirmed', notifyParticipants: true },
    attendees: [
      { ...guest, id: 'anna', email: anna.login },
      { ...guest, id: 'ben', email: ben.login },
    ],
  })
  // Searches by uid, because Anna's account may hold events of the other tests.
  const ownCopy = () => member!.calendars.events.all().find(({ content }) => content.uid === uid)!.content
  expect(ownCopy()).toMatchObject({ start: `${tomorrow}T10:00:00` })

  const { content } = group!.calendars.events.get(id)!
  Object.assign(content, { start: `${tomorrow}T15:00:00`, sequence: Number(content.sequence ?? 0) + 1 })
  // As after a reply to the old time from a phone.
  Object.assign(ownCopy(), { sequence: content.sequence, updated: `${tomorrow}T00:00:00Z` })
  // Neither the sequence nor the update time makes the copy look old. On a first comparison, only
  // the different start, 10:00 against 15:00, reveals the change.
  await updateCopiesFromGroup(asMember, group!.id)
  expect(ownCopy()).toMatchObject({ start: `${tomorrow}T15:00:00` })

  // Stalwart doesn't send the group a reply from a phone.
  const replied = { anna: { participationStatus: 'accepted' }, ben: { participationStatus: 'declined' } }
  // Each side now knows a reply that the other lacks. A new title doesn't make replies outdated,
  // so the update has to keep Anna's from her copy and take Ben's from the meeting.
  Object.assign(ownCopy(), applyOverride(ownCopy(), { 'participants/anna/participationStatus': 'accepted' }))
  Object.assign(content, applyOverride(content, { 'participants/ben/participationStatus': 'declined' }))
  // The sequence stays the same when an occurrence is deleted.
  Object.assign(content, { title: 'Fire drill', updated: `${tomorrow}T00:00:00Z` })
  await updateCopiesFromGroup(asMember, group!.id)
  expect(ownCopy()).toMatchObject({ title: 'Fire drill', participants: replied })

  // The message about a change is often opened before the reminder stream has noticed the change.
  Object.assign(content, { title: 'Boat drill', updated: `${tomorrow}T00:30:00Z` })
  // The sample message names ben, so his login is replaced by that of the group.
  const lines = vevent(uid, ['SUMMARY:Boat drill']).map((line) => line.replace(ben.login, crew.login))
  const selection = { messageId: receiveFiles({ mail }, 'REQUEST', lines), partId: '', calendarAccountId: member!.id }
  // Nothing has updated the copy since the title changed, so the preview has to do this itself
  // before it shows the matching event.
  const { items } = await calendarMailPreview(asMember, member!.id, selection)
  expect(items).toMatchObject([{ match: { event: { title: 'Boat drill' } } }])

  fetcher.mockClear()
  // The meeting equals the one remembered from the last comparison, so the only request is the one
  // that reads both calendars.
  await updateCopiesFromGroup(asMember, group!.id)
  expect(fetcher, 'the copy stays older than the meeting, but has the same content').toHaveBeenCalledOnce()

  // With a recurrenceId, the copy stands for a single date. The changed meeting is noticed, but
  // updateCopy returns before writing, so the title stays "Boat drill".
  const date = { recurrenceId: `${tomorrow}T15:00:00`, recurrenceIdTimeZone: zone }
  Object.assign(ownCopy(), date)
  Object.assign(content, { title: 'Drills', updated: `${tomorrow}T01:00:00Z` })
  await updateCopiesFromGroup(asMember, group!.id)
  expect(ownCopy(), 'a date that was added without its series').toMatchObject({ ...date, title: 'Boat drill' })

  // Makes the copy a whole event again, which updates may change.
  Object.assign(ownCopy(), { recurrenceId: undefined })
  group!.calendars.events.remove(id)
  // The deletion is noticed only because earlier calls remembered the meeting. Its remembered id
  // then leads to an empty read, which cancels the copy.
  await updateCopiesFromGroup(asMember, group!.id)
  expect(ownCopy()).toMatchObject({ status: 'cancelled' })
})
