/*
 * Runs the invitation service against the test servers, with Ben as the organizer and Anna as the
 * guest unless a test says otherwise. `meeting` stores an event in both calendars and returns its
 * uid, `open` looks that uid up in a listed month and fetches its view, and `response` turns the
 * view into the request that `respond` takes. Tests then compare the stored events and the sent
 * mail with what they expect. The servers are shared, and events, rights and sent mail outlive a
 * test, so meetings get random uids and mail is counted from an offset taken just before the
 * action.
 */
import { afterAll, beforeEach, describe, expect, onTestFinished, test, vi } from 'vitest'
import { CALENDAR_RIGHTS } from '../../../mailserver/store/calendars.ts'
import { allRights } from '../../../mailserver/store/sharing.ts'
import { anna, ben } from '../../../mailserver/test-people.ts'
import type { EventScope } from '../../../shared/calendar/calendar.ts'
import type { InvitationView } from '../../../shared/calendar/calendar-mail.ts'
import { overridesOf } from '../../../shared/calendar/calendar-overrides.ts'
import type { JsonObject } from '../../../shared/lib/json.ts'
import { connectionFor, withChanges } from '../../jmap/testing.ts'
import { convertedProperties } from '../entries/file-form.ts'
import { EventEditor } from '../events/event-editor.ts'
import { listEvents } from '../events/event-range.ts'
import { CalendarsJmap } from '../reading/calendars.ts'
import { CalendarReminders } from '../reminders/calendar-reminders.ts'
import { calendarAddress } from '../scheduling/calendar-address.ts'
import { memberOf, startCalendarServers, zone } from '../testing.ts'
import { CalendarIdentities } from '../writing/calendar-identities.ts'
import { CalendarInvitations } from './calendar-invitations.ts'

/**
 * Awaited at the top level because `describe.each` needs the list while tests are still being
 * collected, which is before any hook runs.
 */
const servers = await startCalendarServers()
// The servers outlive a test, so a fault that one test has set up would otherwise disturb the
// next.
beforeEach(() => {
  for (const { mail } of servers) mail.faults.clear()
})
afterAll(() => Promise.all(servers.map(({ mail }) => mail.close())))

// Scheme and mail address become lower case, while the path of a web address keeps its case. `%7e`
// is decoded to `~`, but an encoded slash stays encoded. A missing address, several addresses,
// header fields or a bare space result in an empty string.
test.each([
  ['MAILTO:Mira%7e@TAVRO.Test', 'mailto:mira~@tavro.test'],
  ['mailto:a%2Fb@tavro.test', 'mailto:a%2fb@tavro.test'],
  ['HTTPS://Calendars.Test/Mira', 'https://calendars.test/Mira'],
  ['mailto:@tavro.test', ''],
  ['mailto:a@tavro.test,b@tavro.test', ''],
  ['mailto:a@tavro.test?subject=Hi', ''],
  ['mailto:a b@tavro.test', ''],
  [undefined, ''],
])('normalizes the address %s to "%s"', (address, expected) => expect(calendarAddress(address)).toBe(expected))

/**
 * `own` is spread last, so it can add to or replace the properties of the invited guest. The slash
 * in the id `a/b` matters wherever a JSON pointer leads to this participant, as it must be escaped
 * there. The upper-case domain matches a lower-case login only after normalizing.
 */
const guests = (own: JsonObject = {}) => ({
  host: { '@type': 'Participant', calendarAddress: `mailto:${ben.login}`, roles: { owner: true } },
  'a/b': { '@type': 'Participant', calendarAddress: 'mailto:anna@TAVRO.test', expectReply: true, ...own },
})

describe.each(servers)('$name', (server) => {
  const { name, mail, connection, accountId, put } = server
  const isStalwart = name === 'Stalwart'
  const service = () => new CalendarInvitations(connection, accountId)
  const content = (user: typeof anna, uid: string) =>
    mail
      .account(user.login)
      .calendars.events.all()
      .find((event) => event.content.uid === uid)?.content

  /** Creates a meeting to which Ben has invited Anna, as the mail server stores it in both calendars. */
  async function meeting(more: JsonObject = {}): Promise<string> {
    // `content` and `open` find events by uid, so a fixed one could lead them to a meeting of an
    // earlier test.
    const uid = crypto.randomUUID()
    // `more` comes last and replaces whole properties. A test that passes `participants` must
    // therefore name everyone, not just the additional people.
    const event = {
      ...{ uid, title: 'Plans', start: '2032-05-03T10:00:00' },
      ...{ organizerCalendarAddress: `mailto:${ben.login}`, participants: guests() },
      ...more,
    }
    await put(event, ben)
    // With this flag off, the mail server informs the organizer itself. Tests that turn it on for
    // Stalwart expect Tavro to send the reply instead.
    mail.account(anna.login).calendars.events.get(await put(event))!.isUnscheduled = false
    return uid
  }

  // Reads Anna's calendars by default. Another reader can be passed to see what the organizer
  // sees.
  async function list(month: string, calendars = new CalendarsJmap(connection, accountId)) {
    const after = `${month}-01T00:00:00`
    // Temporal carries over into the next year: `2032-12` gives a range that ends at
    // 2033-01-01T00:00:00.
    const before = String(Temporal.PlainDateTime.from(after).add({ months: 1 }))
    return (await listEvents(calendars, { after, before, timeZone: zone })).items
  }

  // `start` is the start that the list shows, so for a moved occurrence it is the new time and not
  // the key of its override. Its first seven characters, such as `2032-05`, select the month to
  // list.
  async function open(uid: string, scope: EventScope = 'series', start = '2032-05-03T10:00:00') {
    const items = await list(start.slice(0, 7))
    // Occurrences of a series share their uid, so the start has to tell them apart. If nothing
    // matches, the next line throws and the test fails there.
    const item = items.find((one) => one.uid === uid && one.start === start)!
    const { recurrenceId } = item
    const view = await service().invitation(item.id, { uid, scope, recurrenceId })
    return { item, view }
  }

  function response(view: InvitationView, status: string): JsonObject {
    // Narrows the type: an unavailable view consists of nothing but `available: false`, so there
    // would be nothing to copy into a request.
    if (!view.available) throw new Error('No invitation')
    // The revision is that of the moment when the view was read. Tests rely on this to send a
    // request again after the event has changed.
    const { id, selectionId, uid, revision, scope, recurrenceId, participants } = view
    return {
      id,
      selectionId,
      uid,
      revision,
      scope,
      recurrenceId,
      participantId: participants[0]?.participantId,
      status,
    }
  }

  test('sends a response to the organizer, but only once', async () => {
    const uid = await meeting()
    const { view } = await open(uid)
    expect(view).toMatchObject({ canRespond: true, reason: '', participants: [{ status: 'needs-action' }] })
    const accept = response(view, 'accepted')
    expect(await service().respond(accept)).toMatchObject({ notification: 'requested' })
    expect(content(ben, uid)).toMatchObject({ participants: { 'a/b': { participationStatus: 'accepted' } } })
    // The first response has changed the event, so this request has an outdated revision. It still
    // succeeds because the status it asks for is already saved.
    expect(await service().respond(accept)).toMatchObject({ unchanged: true })
    // A different status with the same outdated revision is a conflict, not a repetition, and must
    // be refused.
    await expect(service().respond({ ...accept, status: 'declined' })).rejects.toMatchObject({
      code: 'INVITATION_CHANGED',
    })
  })

  test('accepts a response although another device changes a reminder at the same time', async () => {
    const { view } = await open(await meeting())
    if (!view.available) throw new Error('No invitation')
    const { events } = mail.account(anna.login).calendars
    const remind = (minutes: number) => {
      const trigger = { '@type': 'OffsetTrigger', offset: `-PT${minutes}M` }
      events.get(view.id)!.content.alerts = { 1: { '@type': 'Alert', trigger } }
      // The content above is changed directly in the store, without a method call, so the update
      // has to be recorded separately.
      events.recordUpdate(view.id)
    }
    // This change comes after the view was read, so a reminder alone must not make the response
    // count as outdated.
    remind(5)
    // The second change happens during the first `CalendarEvent/set` only. Without this flag,
    // every further attempt to save would meet yet another change.
    let isFirst = true
    mail.faults.meanwhile = (method) => {
      if (method !== 'CalendarEvent/set' || !isFirst) return
      isFirst = false
      remind(10)
    }
    expect(await service().respond(response(view, 'accepted'))).toMatchObject({ notification: 'requested' })
    // Both changes must survive: the reminder of 10 minutes set in the meantime, not the earlier
    // one of 5, and the response.
    expect(events.get(view.id)!.content).toMatchObject({
      alerts: { 1: { trigger: { offset: '-PT10M' } } },
      participants: { 'a/b': { participationStatus: 'accepted' } },
    })
  })

  test.runIf(isStalwart)('people respond for the owner of a calendar that they may change', async () => {
    const host = 'mailto:host@elsewhere.example'
    const { calendars, id: owner } = mail.account(ben.login)
    const { shareWith } = calendars.calendars.get(calendars.defaultId)!
    const participants = {
      host: { '@type': 'Participant', calendarAddress: host, roles: { owner: true } },
      guest: { '@type': 'Participant', calendarAddress: `mailto:${ben.login}` },
    }
    const uid = crypto.randomUUID()
    const id = await put({ uid, start: '2032-05-03T10:00:00', organizerCalendarAddress: host, participants }, ben)
    // Connects again for each use, so that the rights changed below aren't hidden by a session
    // that was read before.
    const shared = async () => new CalendarInvitations(await connectionFor(mail, anna), owner)
    const view = async () => (await shared()).invitation(id, { uid, scope: 'series', recurrenceId: null })

    // Somebody who may neither respond nor write sees no invitation at all, rather than one with
    // `canRespond: false`.
    shareWith.set(accountId, { ...allRights(CALENDAR_RIGHTS), mayRSVP: false, mayWriteAll: false })
    expect(await view()).toEqual({ available: false })
    shareWith.set(accountId, allRights(CALENDAR_RIGHTS))
    // Stalwart doesn't send the reply, and Tavro can't.
    expect(await view()).toMatchObject({ canRespond: false })
    // Now the mail server sends the reply, which is what makes a response on behalf of the owner
    // possible.
    calendars.events.get(id)!.isUnscheduled = false
    // The owner may be a team.
    const groups = vi.spyOn(CalendarIdentities.prototype, 'ofGroups').mockResolvedValue([participants.guest])
    // The spy replaces a method of the prototype, so it would affect every later instance if it
    // weren't restored.
    onTestFinished(() => groups.mockRestore())
    await (await shared()).respond(response(await view(), 'accepted'))
    expect(content(ben, uid)).toMatchObject({ participants: { guest: { participationStatus: 'accepted' } } })
    // Describes a duration that was converted from an end with its own time zone. The exception
    // below carries this note so that the test can see what becomes of it when a response is
    // saved.
    const end = { name: 'dtend', parameters: { tzid: 'W. Europe Standard Time' } }
    const iCalendar = { name: 'vevent', convertedProperties: { duration: end } }
    const moved = { start: '2032-05-11T10:00:00', duration: 'PT1H', organizerCalendarAddress: host, participants }
    Object.assign(calendars.events.get(id)!.content, {
      recurrenceRule: { frequency: 'weekly' },
      recurrenceOverrides: { '2032-05-10T10:00:00': { ...moved, iCalendar } },
    })
    await (await shared()).respond(response(await view(), 'tentative'))
    expect(content(ben, uid)).toMatchObject({ participants: { guest: { participationStatus: 'tentative' } } })
    const [exception] = Object.values(overridesOf(content(ben, uid)!))
    // Saving the response drops the `tzid` parameter but keeps the name, so the exception still
    // records that its duration comes from an end.
    expect(convertedProperties(exception)).toEqual({ duration: { name: 'dtend' } })
    const { content: stored } = calendars.events.get(id)!
    // Replaces all overrides of the series by one exception with the given participants, so the
    // cases below don't build on each other's exceptions.
    const withException = (guests: JsonObject) => {
      const exception = { organizerCalendarAddress: host, participants: guests }
      stored.recurrenceOverrides = { '2032-05-10T10:00:00': exception }
    }
    // Stalwart can't send the reply, so nothing may be saved.
    withException({ host: participants.host })
    // The exception now lists just the organizer and not the guest. The request is refused as a
    // whole, so the series keeps the `tentative` of the previous step.
    const decline = response(await view(), 'declined')
    await expect((await shared()).respond(decline)).rejects.toMatchObject({ code: 'INVITATION_UNAVAILABLE' })
    expect(content(ben, uid)).toMatchObject({ participants: { guest: { participationStatus: 'tentative' } } })
    // Stalwart might take the reply for that of a team to which the owner belongs.
    const team = { '@type': 'Participant', calendarAddress: 'mailto:team@tavro.test' }
    // From here on the owner belongs to the team instead of being invited through the mocked
    // group, and the exception lists both the team and the owner.
    groups.mockResolvedValue([team])
    withException({ ...participants, team })
    expect(await view()).toMatchObject({ canRespond: false })
    // It would take the user for the one who responds, or for the organizer.
    withException(participants)
    // Anna is the one who acts here, while Ben owns the calendar. First she is another guest of
    // the meeting, then its organizer.
    const self = { '@type': 'Participant', calendarAddress: `mailto:${anna.login}` }
    stored.participants = { ...participants, self }
    expect(await view()).toMatchObject({ canRespond: false })
    stored.organizerCalendarAddress = self.calendarAddress
    stored.participants = { ...participants, host: { ...self, roles: { owner: true } } }
    expect(await view()).toMatchObject({ canRespond: false })
  })

  test.runIf(isStalwart)('people respond for the owner of a calendar who was invited with an alias', async () => {
    const { calendars, identities, id: owner } = mail.account(ben.login)
    calendars.calendars.get(calendars.defaultId)!.shareWith.set(accountId, allRights(CALENDAR_RIGHTS))
    const [identity] = identities.all()
    // Gives Ben a second address. The event below invites him with it, so comparing participants
    // with his login alone would find nobody.
    identities.add({ ...identity!, id: identities.newId(), email: 'chair@tavro.test' })
    const host = 'mailto:host@elsewhere.example'
    const participants = {
      host: { '@type': 'Participant', calendarAddress: host, roles: { owner: true } },
      guest: { '@type': 'Participant', calendarAddress: 'mailto:chair@tavro.test' },
    }
    const uid = crypto.randomUUID()
    const id = await put({ uid, start: '2032-05-03T10:00:00', organizerCalendarAddress: host, participants }, ben)
    const shared = new CalendarInvitations(await connectionFor(mail, anna), owner)
    expect(await shared.invitation(id, { uid, scope: 'series', recurrenceId: null })).toMatchObject({
      participants: [{ address: 'mailto:chair@tavro.test' }],
    })
  })

  test.runIf(isStalwart)('a member of a group answers an invitation to its mailbox', async () => {
    const { view } = await open(await meeting())
    if (!view.available) throw new Error('No invitation')
    // Leaves the reply to Tavro, so that the test can check which sender it chooses.
    mail.account(anna.login).calendars.events.get(view.id)!.isUnscheduled = true
    const { calendars, id: ownId } = mail.account(ben.login)
    calendars.calendars.get(calendars.defaultId)!.shareWith.set(accountId, allRights(CALENDAR_RIGHTS))
    const both = await connectionFor(mail, anna)
    // Anna's connection reaches both accounts. Naming Ben's as the primary one makes her account
    // look like the mailbox of a group to which the user belongs.
    const session = { ...both.session, primaryCalendarAccountId: ownId }
    const member = new CalendarInvitations(withChanges(both, { session }), accountId)
    const sent = mail.sent().length
    await member.respond(response(view, 'accepted'))
    // The reply must come from the invited mailbox. The comparison of arrays also checks their
    // length, so a second mail would fail the test.
    expect(mail.sent().slice(sent)).toMatchObject([{ from: anna.login, to: [ben.login] }])
  })

  test.runIf(isStalwart)('a member of a group declines its meeting without canceling it for everyone', async () => {
    const { item, view } = await open(await meeting())
    if (!view.available) throw new Error('No invitation')
    // Stalwart takes the members of a group for the organizer of its meetings.
    mail.account(anna.login).calendars.events.get(view.id)!.isOrigin = true
    const member = memberOf(ben.login, connection)
    const sent = mail.sent().length
    // Reduces each new mail to its recipients and its method, such as `METHOD:REPLY`. The dot
    // doesn't match line breaks, so the match ends with the line.
    const outcomes = () =>
      mail
        .sent()
        .slice(sent)
        .map(({ to, source }) => [to, /METHOD:.*/.exec(String(source))?.[0]])
    const selection = { uid: view.uid, scope: 'series', recurrenceId: null }
    const invitations = new CalendarInvitations(member, accountId)
    await invitations.respond(response(await invitations.invitation(item.id, selection), 'accepted'))
    expect(outcomes()).toEqual([[[ben.login], 'METHOD:REPLY']])
    // The response has changed the event, so the revision of the earlier view can't be used for
    // the deletion. The reminders are read to get the current one.
    const { id, revision } = await new CalendarReminders(member, accountId).reminders(item.id, selection)
    const removal = { kind: 'delete', id, revision, uid: view.uid, scope: 'series', notifyParticipants: true }
    await new EventEditor(member, accountId).save(removal)
    // The first mail belongs to the acceptance. The deletion must add just a reply to the
    // organizer, not a cancellation to the guests.
    expect(outcomes().slice(1)).toEqual([[[ben.login], 'METHOD:REPLY']])
  })

  test.runIf(isStalwart)('somebody who is invited personally and with their group answers personally', async () => {
    const team = { '@type': 'Participant', calendarAddress: 'mailto:team@tavro.test' }
    // The team is listed before the personal entry, so taking the first matching participant would
    // select the wrong one.
    const { item } = await open(await meeting({ participants: { team, ...guests() } }))
    const { identities } = mail.account(anna.login).calendars
    const { id } = identities.add({ id: identities.newId(), name: 'Team', isDefault: false, ...team })
    const member = new CalendarInvitations(memberOf('team@tavro.test', connection), accountId)
    const view = await member.invitation(item.id, { uid: item.uid, scope: 'series', recurrenceId: null })
    expect(view).toMatchObject({ participants: [{ participantId: 'a/b' }] })
    // Stalwart could take the reply for that of the group, and send nothing.
    const sent = mail.sent().length
    await member.respond(response(view, 'accepted'))
    // Anna's account is shared with the following tests, which would otherwise also treat the
    // team's address as hers.
    identities.remove(id)
    expect(mail.sent().slice(sent)).toMatchObject([{ from: anna.login, to: [ben.login] }])
  })

  test('reports a lost server response, and finds the response saved on the next attempt', async () => {
    const accept = response((await open(await meeting())).view, 'accepted')
    // The server saves the change but the answer gets lost, so the service can't know the outcome
    // and must not report success or a plain failure.
    mail.faults.add({ at: 'CalendarEvent/set', effect: 'apply-then-drop' })
    await expect(service().respond(accept)).rejects.toMatchObject({ code: 'INVITATION_UNVERIFIED' })
    expect(await service().respond(accept)).toMatchObject({ unchanged: true })
  })

  test('responds to changed occurrences together with their series on Stalwart', async () => {
    // The exception has participants of its own, so a status saved in the series alone wouldn't
    // reach it.
    const moved = { title: 'Plans', duration: 'PT1H', start: '2032-05-10T15:00:00', participants: guests() }
    const organizerCalendarAddress = `mailto:${ben.login}`
    const uid = await meeting({
      recurrenceRule: { frequency: 'weekly', count: 3 },
      recurrenceOverrides: { '2032-05-10T10:00:00': { ...moved, organizerCalendarAddress } },
    })
    const { view } = await open(uid)
    if (!view.available) throw new Error('No invitation')
    if (isStalwart) mail.account(anna.login).calendars.events.get(view.id)!.isUnscheduled = true
    // The reply identifies the exception by its original start: 10:00 at two hours ahead of UTC is
    // `080000Z`. The new start at 15:00 would give `130000Z`.
    await service().respond(response(view, 'tentative'))
    // Here, Tavro sends the reply itself.
    if (isStalwart) expect(String(mail.sent().at(-1)!.source)).toMatch(/RECURRENCE-ID:20320510T080000Z.*TENTATIVE/s)
    const { recurrenceOverrides } = content(anna, uid) as { recurrenceOverrides: Record<string, JsonObject> }
    // Stalwart gets the status in the exception too. On the other server the exception keeps its
    // participant as it was.
    expect(recurrenceOverrides['2032-05-10T10:00:00']).toMatchObject({
      start: '2032-05-10T15:00:00',
      participants: { 'a/b': isStalwart ? { participationStatus: 'tentative' } : { expectReply: true } },
    })
  })

  test.runIf(isStalwart)(
    'lets guests confirm an occurrence that was moved after they had accepted the series',
    async () => {
      // These participants have no status, unlike those of the series. This difference is what
      // `hasOpenDates` reports.
      const moved = { title: 'Plans', duration: 'PT1H', start: '2032-05-10T15:00:00', participants: guests() }
      const exception = { ...moved, organizerCalendarAddress: `mailto:${ben.login}` }
      const uid = await meeting({
        participants: guests({ participationStatus: 'accepted' }),
        recurrenceRule: { frequency: 'weekly', count: 3 },
        recurrenceOverrides: { '2032-05-10T10:00:00': exception },
      })
      const { view } = await open(uid)
      expect(view).toMatchObject({ participants: [{ status: 'accepted', hasOpenDates: true }] })
      const accept = response(view, 'accepted')
      // The series is already accepted, but the exception is still open, so this is a real change.
      // Once both are answered, the same request changes nothing.
      expect(await service().respond(accept)).toMatchObject({ notification: 'requested' })
      expect(await service().respond(accept)).toMatchObject({ unchanged: true })
      expect(content(anna, uid)?.recurrenceOverrides).toMatchObject({
        '2032-05-10T10:00:00': { participants: { 'a/b': { participationStatus: 'accepted' } } },
      })
    },
  )

  test.runIf(isStalwart)('neither asks for a response to a canceled occurrence nor sends one', async () => {
    // The guest hasn't answered this exception either, but its cancelled status keeps it from
    // counting as an open date.
    const canceled = { title: 'Plans', duration: 'PT1H', start: '2032-05-10T10:00:00', status: 'cancelled' }
    const exception = { ...canceled, participants: guests(), organizerCalendarAddress: `mailto:${ben.login}` }
    const uid = await meeting({
      participants: guests({ participationStatus: 'accepted' }),
      recurrenceRule: { frequency: 'weekly', count: 3 },
      recurrenceOverrides: { [canceled.start]: exception },
    })
    const { view } = await open(uid)
    expect(view).toMatchObject({ participants: [{ status: 'accepted' }] })
    expect(view).not.toHaveProperty('participants.0.hasOpenDates')
    if (!view.available) throw new Error('No invitation')
    // Makes Tavro write the reply, so that its source can be searched for a part about the
    // canceled occurrence.
    mail.account(anna.login).calendars.events.get(view.id)!.isUnscheduled = true
    await service().respond(response(view, 'declined'))
    expect(String(mail.sent().at(-1)!.source)).not.toContain('RECURRENCE-ID')
    expect(overridesOf(content(anna, uid)!)[canceled.start]?.participants).toEqual(exception.participants)
  })

  test('responds to one occurrence, and informs the organizer once', async () => {
    const uid = await meeting({
      recurrenceRule: { frequency: 'weekly', count: 3 },
      ...(isStalwart ? {} : { recurrenceOverrides: { '2032-05-10T10:00:00': { start: '2032-05-10T15:00:00' } } }),
    })
    // On the other server the occurrence was moved to 15:00, and `open` searches by the start that
    // is shown.
    const start = isStalwart ? '2032-05-10T10:00:00' : '2032-05-10T15:00:00'
    const { view } = await open(uid, 'occurrence', start)
    const sent = mail.sent().length
    const decline = response(view, 'declined')
    expect(await service().respond(decline)).toMatchObject({ notification: 'requested' })
    expect(await service().respond(decline)).toMatchObject({ unchanged: true })
    // Two calls, one mail: the repeated request must not inform the organizer again.
    expect(mail.sent().slice(sent)).toMatchObject([{ to: [ben.login] }])
    const declined = { participants: [{ status: 'declined', isSeriesOpen: true }] }
    // `isSeriesOpen` tells that this date is answered while the series isn't. It has to disappear
    // once the series is accepted, as checked at the end.
    expect((await open(uid, 'occurrence', start)).view).toMatchObject(declined)
    const series = await open(uid)
    expect(series.view).toMatchObject({ participants: [{ status: 'needs-action' }] })

    await service().respond(response(series.view, 'accepted'))
    const { participants } = (await open(uid, 'occurrence', start)).view as { participants?: unknown }
    expect(participants).toEqual([expect.not.objectContaining({ isSeriesOpen: true })])
  })

  test('responds to a party until half past two in the night when clocks go forward', async () => {
    // Six and a half hours after 20:00 is 02:30 on 28 March, a time that the clocks skip that
    // night. An end computed from local times would be wrong.
    const start = '2032-03-27T20:00:00'
    const recurrenceRule = { frequency: 'weekly', count: 3 }
    const uid = await meeting({ start: '2032-03-20T20:00:00', duration: 'PT6H30M', recurrenceRule, sequence: 1 })
    const { view } = await open(uid, 'occurrence', start)
    expect(await service().respond(response(view, 'declined'))).toMatchObject({ notification: 'requested' })
    const organizer = new CalendarsJmap(await connectionFor(mail, ben), mail.account(ben.login).id)
    const starts = (await list('2032-03', organizer)).filter((event) => event.uid === uid).map((event) => event.start)
    // The three dates are 20 March, 27 March and 3 April, and the list covers March. The declined
    // occurrence must stay in the organizer's calendar at its old time.
    expect(starts).toEqual(['2032-03-20T20:00:00', start])
  })

  test.runIf(isStalwart)('replies to the right occurrence if it was moved to another time zone', async () => {
    const moved = {
      start: '2032-05-10T05:00:00',
      timeZone: 'America/New_York',
      title: 'Plans abroad',
      duration: 'PT1H',
    }
    const uid = await meeting({
      recurrenceRule: { frequency: 'weekly', count: 3 },
      recurrenceOverrides: {
        '2032-05-10T10:00:00': { ...moved, organizerCalendarAddress: `mailto:${ben.login}`, participants: guests() },
      },
    })
    // The list shows the start as the exception has it, in its own time zone, so the search is for
    // 05:00.
    const { view } = await open(uid, 'occurrence', moved.start)
    if (!view.available) throw new Error('No invitation')
    mail.account(anna.login).calendars.events.get(view.id)!.isUnscheduled = true
    await service().respond(response(view, 'accepted'))
    // The key of the override counts, in the time zone of the series: 10:00 becomes `080000Z`. The
    // moved start, 05:00 in New York at four hours behind UTC, would become `090000Z`.
    expect(String(mail.sent().at(-1)!.source)).toContain('RECURRENCE-ID:20320510T080000Z')
  })

  test.runIf(isStalwart)(
    'informs the organizer although an exception contains only another guest who has responded',
    async () => {
      const { host } = guests()
      const other = {
        '@type': 'Participant',
        calendarAddress: 'mailto:dora@tavro.test',
        participationStatus: 'declined',
      }
      // Anna is missing from this exception, so a response to the series has nothing to set there
      // and no reason to mention it in the reply.
      const own = { organizerCalendarAddress: host.calendarAddress, participants: { host, other } }
      const uid = await meeting({
        recurrenceRule: { frequency: 'weekly', count: 3 },
        recurrenceOverrides: { '2032-05-10T10:00:00': own },
      })
      // Both rounds use the same meeting: first the series is accepted, then 17 May is declined, a
      // date without an exception. The count of sent mail is taken anew in each round.
      for (const [scope, start] of [
        ['series', '2032-05-03T10:00:00'],
        ['occurrence', '2032-05-17T10:00:00'],
      ] as const) {
        const sent = mail.sent().length
        const accept = response((await open(uid, scope, start)).view, scope === 'series' ? 'accepted' : 'declined')
        expect(await service().respond(accept)).toMatchObject({ notification: 'requested' })
        expect(await service().respond(accept)).toMatchObject({ unchanged: true })
        const [reply, ...others] = mail.sent().slice(sent)
        expect([reply?.to, others]).toEqual([[ben.login], []])
        expect(String(reply!.source).includes('RECURRENCE-ID')).toBe(scope === 'occurrence')
      }
    },
  )

  test.runIf(isStalwart)(
    'offers no response to one day of an all-day series, which would hide the others',
    async () => {
      // An all-day event has no time zone, so its dates are plain days.
      const day = { start: '2032-05-03T00:00:00', duration: 'P1D', showWithoutTime: true, timeZone: null }
      const uid = await meeting({ ...day, recurrenceRule: { frequency: 'weekly', count: 3 } })
      const { view } = await open(uid, 'occurrence', '2032-05-10T00:00:00')
      expect(view).toMatchObject({ canRespond: false })
      // The request is sent although the view doesn't allow it, which shows that `respond` checks
      // this itself and doesn't depend on the caller.
      await expect(service().respond(response(view, 'declined'))).rejects.toMatchObject({
        code: 'INVITATION_UNAVAILABLE',
      })
    },
  )

  test('marks declined events in lists', async () => {
    const uid = await meeting({ recurrenceRule: { frequency: 'weekly', count: 2 } })
    const invited = await open(uid)
    expect(invited.item).not.toHaveProperty('isDeclined')
    await service().respond(response(invited.view, 'declined'))
    // The response was given once for the series, and the mark must appear on both of its dates.
    const dates = await Promise.all(['03', '10'].map((day) => open(uid, 'series', `2032-05-${day}T10:00:00`)))
    expect(dates.map(({ item }) => item.isDeclined)).toEqual([true, true])
  })

  test("ignores the user's own events, and explains why a canceled event or a forbidden recipient allows no response", async () => {
    const own = { organizerCalendarAddress: `mailto:${anna.login}` }
    expect((await open(await meeting(own))).view).toEqual({ available: false })
    expect((await open(await meeting({ status: 'cancelled' }))).view).toMatchObject({
      canRespond: false,
      reason: 'This event has been cancelled.',
    })
    const uid = await meeting()
    const { item } = await open(uid)
    // Ben isn't on the list of permitted recipients, so no reply could reach him, and a response
    // that can't be sent must not be offered.
    const restricted = withChanges(connection, { settings: { sendRecipientAllowlist: ['x@tavro.test'] } })
    const view = await new CalendarInvitations(restricted, accountId).invitation(item.id, {
      uid,
      scope: 'series',
      recurrenceId: null,
    })
    expect(view).toMatchObject({ canRespond: false })
  })
})
