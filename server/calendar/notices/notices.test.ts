/*
 * Tests reminders from the computed time through the stream to opening, dismissing and snoozing,
 * and then the completion of changed occurrences. The main block runs once for each test mail
 * server, and the later ones use the first server. The servers live as long as the file, and so do
 * the events that the tests add, which is why tests pick out their own notices by id. Advancing
 * `mail.clock` makes reminders due for the stream, whereas `CalendarNoticeDetail` compares with
 * `Date.now()`, so its events lie minutes from the real time.
 */
import { afterAll, beforeEach, describe, expect, test, vi } from 'vitest'
import { NEW_CALENDAR } from '../../../mailserver/store/calendars.ts'
import { anna } from '../../../mailserver/test-people.ts'
import { overridesOf } from '../../../shared/calendar/calendar-overrides.ts'
import type { CalendarAlertNotice } from '../../../shared/calendar/reminders.ts'
import type { JsonObject } from '../../../shared/lib/json.ts'
import { linkSignIns } from '../../jmap/per-sign-in.ts'
import type { Fetcher } from '../../jmap/protocol.ts'
import { withChanges } from '../../jmap/testing.ts'
import { NO_REMINDER, reminderSummary } from '../entries/calendar-alerts.ts'
import { exceptionsAfterChange } from '../recurrence/series-exceptions.ts'
import { TaskEditor } from '../tasks/task-editor.ts'
import { startCalendarServers } from '../testing.ts'
import { CalendarAlertActions } from './alert-actions.ts'
import { alertInstant } from './alert-instant.ts'
import { calendarNotice, calendarStreamUrl, streamCalendarNotices } from './calendar-notices.ts'
import { completeExceptions } from './complete-exceptions.ts'
import { CalendarNoticeDetail } from './notice-detail.ts'

/** It has no daylight saving time, so times relative to now are the same on each day. */
const zone = 'Africa/Lagos'
/**
 * Awaited at the top level, because `describe.each` needs the list of servers while the tests are
 * being collected.
 */
const servers = await startCalendarServers()
// The servers are shared, so a fault that one test has not used up would otherwise hit a request
// of the next.
beforeEach(() => {
  for (const { mail } of servers) mail.faults.clear()
})
afterAll(() => Promise.all(servers.map(({ mail }) => mail.close())))

/**
 * Builds a single reminder with the id `1`, which is also the default of `noticeOf`. Members in
 * `more` replace the usual ones, so `action: undefined` removes the action.
 */
const alerts = (offset: string, more: JsonObject = {}) => ({
  1: {
    '@type': 'Alert',
    action: 'display',
    trigger: { '@type': 'OffsetTrigger', offset, relativeTo: 'start' },
    ...more,
  },
})
/**
 * Returns local time in Lagos without an offset, which fits the `timeZone` that `put` adds. Most
 * tests combine `fromNow(3)` with `-PT5M`: the event is still ahead, but its reminder was due two
 * minutes ago.
 */
const fromNow = (minutes: number) =>
  Temporal.Now.zonedDateTimeISO(zone).add({ minutes }).toPlainDateTime().toString({ smallestUnit: 'second' })

// Lagos is an hour ahead of UTC, so ten minutes before 10:00 is 08:50Z. The tasks have no time
// zone and use Tokyo, where 10:00 is 01:00Z. In Berlin, clocks change on the morning of 30 March:
// 10:00 on the day before is 09:00Z, while subtracting 24 hours would give 08:00Z.
test.each<[string, JsonObject, JsonObject, string | undefined]>([
  ['before the start', { start: '2031-03-03T10:00:00', timeZone: zone }, { offset: '-PT10M' }, '2031-03-03T08:50:00Z'],
  [
    'at the end',
    { start: '2031-03-03T10:00:00', duration: 'PT1H', timeZone: zone },
    { offset: 'PT0S', relativeTo: 'end' },
    '2031-03-03T10:00:00Z',
  ],
  [
    'when a task is due',
    { '@type': 'Task', start: '2031-03-03T10:00:00', due: '2031-03-04T10:00:00' },
    { offset: 'PT0S', relativeTo: 'end' },
    '2031-03-04T01:00:00Z',
  ],
  [
    'for a task without a start',
    { '@type': 'Task', due: '2031-03-04T10:00:00' },
    { offset: 'PT0S', relativeTo: 'start' },
    '2031-03-04T01:00:00Z',
  ],
  [
    'a day before, across a clock change',
    { start: '2031-03-30T10:00:00', timeZone: 'Europe/Berlin' },
    { offset: '-P1D' },
    '2031-03-29T09:00:00Z',
  ],
  ['with an invalid offset', { start: '2031-03-03T10:00:00' }, { offset: 'soon' }, undefined],
])('a reminder %s', (_, event, trigger, expected) => {
  // Tokyo only counts for rows without a time zone of their own, and differs from the others, so
  // using the wrong zone would show.
  const instant = alertInstant(event, { trigger: { '@type': 'OffsetTrigger', ...trigger } }, 'Asia/Tokyo')
  // Keeps undefined as it is, since `Date.parse` would turn it into NaN.
  expect(instant).toBe(expected && Date.parse(expected))
})

describe.each(servers)('$name', ({ mail, connection, accountId, putFile, change, ...server }) => {
  // The event comes last, so that a test can replace the time zone, or pass null for a floating
  // event.
  const put = (event: JsonObject) => server.put({ timeZone: zone, ...event })
  const detail = new CalendarNoticeDetail(connection, accountId)
  const actions = new CalendarAlertActions(connection, accountId)
  // Looks into the store of the server rather than asking over JMAP, and does so anew at each
  // call, so that a test sees what was really written.
  const stored = (id: string) => mail.account(anna.login).calendars.events.get(id)!.content
  // The uid has to be that of the stored event, because `inspect` answers CALENDAR_ALERT_GONE if
  // it differs.
  const noticeOf = (id: string, recurrenceId: string | null = null, alertId = '1') => ({
    ...{ id, uid: stored(id).uid, recurrenceId, alertId },
  })
  // Reads the revision first, as a client does when it shows the choices. Each call makes a new
  // operation id, so a test that wants to repeat a request has to save the same object again.
  const act = async (notice: JsonObject, more: JsonObject) => {
    const { revision } = await actions.options(notice, zone)
    return { ...notice, revision, timeZone: zone, operationId: crypto.randomUUID(), ...more }
  }

  // The reminder is due in five minutes, and the clock of the server jumps by six.
  test('streams a reminder when it is due, until the stream is stopped', async () => {
    const id = await put({ title: 'Soon', start: fromNow(10), alerts: alerts('-PT5M') })
    const stop = new AbortController()
    const received = Promise.withResolvers<CalendarAlertNotice>()
    const streaming = streamCalendarNotices(connection, {
      accounts: [accountId],
      signal: stop.signal,
      // The clock only moves once the stream is ready, so that the reminder becomes due while
      // somebody listens.
      ready: () => mail.clock.advance(6 * 60_000),
      receive: received.resolve,
    })
    const { uid } = stored(id)
    expect(await received.promise).toEqual({ accountId, id, uid, recurrenceId: null, alertId: '1' })
    // Aborting has to end the stream without an error, otherwise the next line would throw.
    stop.abort()
    await streaming
  })

  test('shows reminders of a calendar from a phone where this needs no subscription', async () => {
    const calendar = mail.account(anna.login).calendars.addCalendar({ ...NEW_CALENDAR, name: 'Phone' })
    const calendarIds = { [calendar.id]: true }
    const id = await put({ title: 'Now', start: fromNow(3), alerts: alerts('-PT5M'), calendarIds })
    const { item } = await detail.resolve(noticeOf(id), 'notify', zone)
    // Elsewhere, a calendar without a subscription is left out by `inspect`, and no calendar
    // remains from which the reminder could be active.
    expect(item !== null).toBe(connection.isStalwart)
    // Once the calendar is hidden for the user, Stalwart shows no reminder either.
    calendar.views.values().next().value!.isVisible = false
    expect(await detail.resolve(noticeOf(id), 'notify', zone)).toEqual({ item: null })
  })

  // The second event has a recurrence id but no series around it. `inspect` then has to use the
  // stored event itself instead of searching for an occurrence.
  test.each<[string, JsonObject]>([
    ['an event', {}],
    ['an occurrence without its series', { recurrenceId: fromNow(3) }],
  ])('opens and dismisses the reminder of %s, and does not show it again', async (_, date) => {
    // Other programs omit the action of a reminder, especially for sounds.
    const start = fromNow(3)
    const id = await put({ title: 'Now', start, alerts: alerts('-PT5M', { action: undefined }), ...date })
    // Takes `start` and not the date from the table, which was computed when the tests were
    // collected and may be some seconds older. On Stalwart, `inspect` ignores the recurrence id
    // here only if it equals the stored start.
    const notice = noticeOf(id, date.recurrenceId ? start : null)
    expect(await detail.resolve(notice, 'notify', zone)).toMatchObject({ kind: 'event', item: { title: 'Now' } })
    expect(await actions.options(notice, zone)).toMatchObject({ active: true, canChange: true, title: 'Now' })
    const dismiss = await act(notice, { kind: 'dismiss' })
    expect(await actions.save(dismiss)).toEqual({ id, kind: 'dismiss', snoozeId: null })
    // The request still has the revision from before the dismissal. Saving it again reports that
    // nothing has changed, so a client can retry, but a different action with the same revision
    // and operation id is refused.
    expect(await actions.save(dismiss)).toMatchObject({ unchanged: true })
    await expect(actions.save({ ...dismiss, kind: 'snooze', minutes: 5 })).rejects.toMatchObject({
      code: 'ALERT_CHANGED',
    })
    expect(await detail.resolve(notice, 'notify', zone)).toEqual({ item: null })
    // Opening needs no active reminder, so a notification that is still on the screen leads to its
    // event even after the dismissal.
    expect(await detail.resolve(notice, 'open', zone)).toMatchObject({ item: { id } })
  })

  test('snoozes the reminder of a phone, whose summary stays the same', async () => {
    // Turns the instant into the basic format of iCalendar, such as 20310303T090000Z.
    const start = Temporal.Now.instant().add({ minutes: 3 }).toString({ smallestUnit: 'second' }).replace(/[-:]/g, '')
    const reminder = ['BEGIN:VALARM', 'UID:5A3C', 'ACTION:DISPLAY', 'TRIGGER:-PT5M', 'END:VALARM']
    await putFile([
      'BEGIN:VEVENT',
      'UID:phone',
      'SUMMARY:Swim',
      `DTSTART:${start}`,
      'DURATION:PT1H',
      ...reminder,
      'END:VEVENT',
    ])
    const { id } = mail
      .account(anna.login)
      .calendars.events.all()
      .find(({ content }) => content.uid === 'phone')!
    // The reminder from the file is addressed as `k1`, neither by the UID of its alarm nor by the
    // usual `1`.
    await actions.save(await act(noticeOf(id, null, 'k1'), { kind: 'snooze', minutes: 5 }))
    // The snoozed reminder is stored beside the original one, but the summary must still describe
    // only the five minutes that the user chose on the phone.
    expect(Object.keys(stored(id).alerts as JsonObject)).toHaveLength(2)
    expect(reminderSummary(stored(id))).toMatchObject({ mode: 'before', minutes: 5 })
  })

  test('dismisses a reminder although a guest has responded, and keeps the response', async () => {
    const guest = { '@type': 'Participant', calendarAddress: 'mailto:ben@tavro.test', roles: { attendee: true } }
    const owner = { '@type': 'Participant', calendarAddress: `mailto:${anna.login}`, roles: { owner: true } }
    const participants = { a: owner, b: guest }
    const organizerCalendarAddress = owner.calendarAddress
    const id = await put({
      title: 'Now',
      start: fromNow(3),
      alerts: alerts('-PT5M'),
      organizerCalendarAddress,
      participants,
    })
    // The order matters: the revision is read before the guest responds, and saved after it. A
    // response must neither make that revision outdated nor be overwritten by the dismissal.
    const dismiss = await act(noticeOf(id), { kind: 'dismiss' })
    await change(id, { 'participants/b/participationStatus': 'accepted' })
    expect(await actions.save(dismiss)).toMatchObject({ kind: 'dismiss' })
    expect(stored(id)).toMatchObject({
      alerts: { 1: { acknowledged: expect.any(String) } },
      participants: { b: { participationStatus: 'accepted' } },
    })
  })

  test('shows no reminder of a meeting that the user has declined', async () => {
    const organizer = { '@type': 'Participant', calendarAddress: 'mailto:ben@tavro.test', roles: { owner: true } }
    const calendarAddress = `mailto:${anna.login}`
    const guest = {
      '@type': 'Participant',
      calendarAddress,
      roles: { attendee: true },
      participationStatus: 'accepted',
    }
    const id = await put({
      ...{ title: 'Now', start: fromNow(3), alerts: alerts('-PT5M') },
      ...{ organizerCalendarAddress: organizer.calendarAddress, participants: { organizer, guest } },
    })
    // Shows that the reminder is active while the user takes part, so that the result below can
    // only come from the declined response.
    expect(await detail.resolve(noticeOf(id), 'notify', zone)).toMatchObject({ item: { title: 'Now' } })
    await change(id, { 'participants/guest/participationStatus': 'declined' })
    expect(await detail.resolve(noticeOf(id), 'notify', zone)).toEqual({ item: null })
  })

  test('adds only one reminder if the response to a snooze is lost, and can snooze that again', async () => {
    const id = await put({ title: 'Later', start: fromNow(3), alerts: alerts('-PT5M') })
    const snooze = await act(noticeOf(id), { kind: 'snooze', minutes: 10 })
    // The server stores the snooze, but its answer gets lost. The client cannot know whether it
    // worked, and has to try again.
    mail.faults.add({ at: 'CalendarEvent/set', effect: 'apply-then-drop' })
    await expect(actions.save(snooze)).rejects.toMatchObject({ code: 'ALERT_UNVERIFIED' })
    // The id of the new reminder comes from the operation id. This is how a second attempt can
    // find the reminder of the first one instead of adding another.
    const snoozeId = `tavro-${snooze.operationId}`
    expect(await actions.save(snooze)).toEqual({ id, kind: 'snooze', snoozeId, unchanged: true })
    expect(Object.keys(stored(id).alerts as JsonObject).sort()).toEqual(['1', snoozeId])

    // The snoozed reminder would only be due in ten minutes. Moving it to a minute ago lets the
    // test snooze it at once, and the rest of it stays as the first snooze has written it.
    const past = {
      '@type': 'AbsoluteTrigger',
      when: Temporal.Now.instant().subtract({ minutes: 1 }).toString({ smallestUnit: 'second' }),
    }
    const all = stored(id).alerts as Record<string, JsonObject>
    await change(id, { alerts: { ...all, [snoozeId]: { ...all[snoozeId], trigger: past } } })
    const again = await act(noticeOf(id, null, snoozeId), { kind: 'snooze', minutes: 5 })
    const second = `tavro-${again.operationId}`
    expect(await actions.save(again)).toMatchObject({ snoozeId: second })
    // The second snooze refers to the original reminder `1`, not to the first snooze, and takes
    // the place of that one. However often a reminder is snoozed, there are two entries here.
    expect(stored(id).alerts).toMatchObject({ [second]: { relatedTo: { 1: { relation: { snooze: true } } } } })
    expect(Object.keys(stored(id).alerts as JsonObject).sort()).toEqual(['1', second])
  })

  test('streams a snoozed reminder again', async () => {
    const id = await put({ title: 'Again', start: fromNow(3), alerts: alerts('-PT5M') })
    const { snoozeId } = await actions.save(await act(noticeOf(id), { kind: 'snooze', minutes: 10 }))
    const stop = new AbortController()
    const received = Promise.withResolvers<CalendarAlertNotice>()
    const streaming = streamCalendarNotices(connection, {
      accounts: [accountId],
      signal: stop.signal,
      ready: () => mail.clock.advance(11 * 60_000),
      // Reminders of events from earlier tests can become due in these eleven minutes too, and
      // must not settle the promise.
      receive: (notice) => notice.id === id && received.resolve(notice),
    })
    expect(await received.promise).toMatchObject({ recurrenceId: null, alertId: snoozeId })
    stop.abort()
    await streaming
  })

  test('streams the snoozed reminder of one occurrence only once, for that occurrence', async () => {
    // The series began two days ago, so that its third occurrence, `today`, starts in three
    // minutes.
    const start = fromNow(3 - 2 * 24 * 60)
    const today = Temporal.PlainDateTime.from(start).add({ days: 2 }).toString({ smallestUnit: 'second' })
    const id = await put({ title: 'Stand-up', start, alerts: alerts('-PT5M'), recurrenceRule: { frequency: 'daily' } })
    const { snoozeId } = await actions.save(await act(noticeOf(id, today), { kind: 'snooze', minutes: 60 }))
    const notices: CalendarAlertNotice[] = []
    const stop = new AbortController()
    // Marks the end of the test. It is due after 65 minutes and the snoozed reminder after 60, so
    // by the time its notice arrives, the other one should have come. Tomorrow's regular reminder
    // is almost a day away and cannot be among the notices.
    const later = await put({ title: 'After it', start: fromNow(65), alerts: alerts('PT0S') })
    await streamCalendarNotices(connection, {
      accounts: [accountId],
      signal: stop.signal,
      ready: () => mail.clock.advance(70 * 60_000),
      receive: (notice) => (notice.id === later ? stop.abort() : notice.id === id && notices.push(notice)),
    })
    expect(notices.map(({ alertId }) => alertId)).toEqual([snoozeId])
    // The snoozed reminder is stored on the series, not on an exception for today.
    const alert = (stored(id).alerts as Record<string, JsonObject>)[snoozeId!]
    // Only the clock of the server has moved, and by the real time the reminder would not be due
    // for an hour. It is therefore set to now before asking for the detail, which must still lead
    // to today's occurrence.
    const due = { '@type': 'AbsoluteTrigger', when: Temporal.Now.instant().toString({ smallestUnit: 'second' }) }
    await change(id, { [`alerts/${snoozeId}`]: { ...alert, trigger: due } })
    expect(await detail.resolve(notices[0]!, 'notify', zone)).toMatchObject({ item: { recurrenceId: today } })
  })

  test('dismisses the reminder of a moved occurrence, but not that of its series', async () => {
    // The series began 22 hours ago, so its second occurrence would start in two hours. The
    // exception moves it to three minutes from now, and only there is its reminder already due.
    const start = fromNow(-24 * 60 + 120)
    const moved = Temporal.PlainDateTime.from(start).add({ days: 1 }).toString({ smallestUnit: 'second' })
    const id = await put({
      ...{ title: 'Daily', start, alerts: alerts('-PT5M'), recurrenceRule: { frequency: 'daily', count: 4 } },
      recurrenceOverrides: {
        [moved]: { start: fromNow(3), title: 'Moved', duration: 'PT1H', alerts: alerts('-PT5M') },
      },
    })
    const exception = () => (stored(id).recurrenceOverrides as Record<string, JsonObject>)[moved]!
    // Stalwart names a moved occurrence by its new start, others by its original date. Both have
    // to lead to the same occurrence, with the original date as its recurrence id.
    const notices = noticeOf(id, connection.isStalwart ? String(exception().start) : moved)
    expect(await detail.resolve(notices, 'notify', zone)).toMatchObject({
      item: { title: 'Moved', recurrenceId: moved },
    })
    expect(await actions.save(await act(notices, { kind: 'dismiss' }))).toMatchObject({ kind: 'dismiss' })
    // The dismissal belongs in the exception. On the series, it would also count for the other
    // dates.
    expect(exception().alerts).toMatchObject({ 1: { acknowledged: expect.any(String) } })
    expect(stored(id).alerts).not.toHaveProperty('1.acknowledged')
    expect(await detail.resolve(notices, 'notify', zone)).toEqual({ item: null })
  })

  test('finds the moved occurrences and the tasks without a start that the server has sent reminders for', async () => {
    // Far enough ahead that no reminder is due by the real time, yet within the 45 days by which
    // the clock jumps below.
    const day = Temporal.Now.plainDateISO().add({ days: 40 })
    const at = (time: string, days = 0) => `${day.add({ days })}T${time}`
    const early = alerts('-PT5M')
    const series = await put({
      ...{ title: 'Daily', start: at('10:00:00'), alerts: early, recurrenceRule: { frequency: 'daily', count: 3 } },
      recurrenceOverrides: {
        [at('10:00:00', 1)]: { start: at('15:00:00', 1), title: 'Moved', duration: 'PT1H', alerts: early },
      },
    })
    const bins = await put({
      ...{ '@type': 'Task', title: 'Bins', due: at('07:00:00'), duration: undefined, alerts: early },
      recurrenceRule: { frequency: 'daily', count: 2 },
    })
    const editor = new TaskEditor(connection, accountId)
    const task = await editor.saveTask({
      ...{
        kind: 'save',
        uid: `urn:uuid:${crypto.randomUUID()}`,
        title: 'Due',
        allDay: false,
        done: false,
        priority: 0,
      },
      ...{ calendarIds: [mail.account(anna.login).calendars.defaultId], due: at('12:00:00', 1), timeZone: zone },
      reminder: { mode: 'custom', minutes: [10] },
    })
    const stop = new AbortController()
    const notices: CalendarAlertNotice[] = []
    const all = Promise.withResolvers<void>()
    const streaming = streamCalendarNotices(connection, {
      accounts: [accountId],
      signal: stop.signal,
      ready: () => mail.clock.advance(45 * 24 * 3_600_000),
      receive: (notice) => {
        if ([series, bins, task.id].includes(notice.id)) notices.push(notice)
        // Three dates of the series, two of the bins and one of the task make six.
        if (notices.length === 6) all.resolve()
      },
    })
    await all.promise
    stop.abort()
    await streaming
    // Uses `open`, because by the real time these reminders are still weeks away and `notify`
    // would return no item.
    const details = await Promise.all(notices.map((notice) => detail.resolve(notice, 'open', zone)))
    // `slice(11)` leaves the time after the date and the `T`. Sorting makes the result independent
    // of the order in which the notices arrived.
    expect(details.map(({ item }) => `${item?.title} ${item?.start.slice(11)}`).sort()).toEqual([
      'Bins 07:00:00',
      'Bins 07:00:00',
      'Daily 10:00:00',
      'Daily 10:00:00',
      'Due 12:00:00',
      'Moved 15:00:00',
    ])
  })

  // Each row changes one thing about an event whose reminder would otherwise be shown. With
  // `-PT1M`, it is due only in two minutes.
  test.each<[string, JsonObject]>([
    ['a draft', { isDraft: true }],
    ['a canceled event', { status: 'cancelled' }],
    ['an alert by email', { alerts: alerts('-PT5M', { action: 'email' }) }],
    ['an alert that is not due yet', { alerts: alerts('-PT1M') }],
  ])('shows no reminder for %s', async (_, more) => {
    const id = await put({ title: 'Quiet', start: fromNow(3), alerts: alerts('-PT5M'), ...more })
    expect(await detail.resolve(noticeOf(id), 'notify', zone)).toEqual({ item: null })
  })

  test('the reminder of a floating event is due when the server sends it', async () => {
    // The event began a minute ago if its time is read as UTC, but is hours away in New York. For
    // Stalwart, `isDue` takes the earlier of both instants, since the notice is not sent again
    // later. For others, only New York counts.
    const start = Temporal.Now.zonedDateTimeISO('UTC').subtract({ minutes: 1 }).toPlainDateTime()
    const id = await put({
      title: 'Tea',
      start: start.toString({ smallestUnit: 'second' }),
      timeZone: null,
      alerts: alerts('PT0S'),
    })
    const { item } = await detail.resolve(noticeOf(id), 'notify', 'America/New_York')
    expect(item !== null).toBe(connection.isStalwart)
  })

  test('shows reminders on a read-only connection', async () => {
    const id = await put({ title: 'Look', start: fromNow(3), alerts: alerts('-PT5M') })
    const readOnlyConnection = withChanges(connection, { settings: { mailActions: false } })
    const readOnlyActions = new CalendarAlertActions(readOnlyConnection, accountId)
    expect(await readOnlyActions.options(noticeOf(id), zone)).toMatchObject({ active: true, canChange: false })
    // Even an empty request gets this error, so the permission is checked before the content.
    await expect(readOnlyActions.save({})).rejects.toMatchObject({ code: 'CALENDAR_READ_ONLY' })
    await expect(detail.resolve({ ...noticeOf(id), uid: 'x' })).rejects.toMatchObject({ code: 'CALENDAR_ALERT_GONE' })
  })

  // The three known placeholders are filled in. An unknown one, an address on another host, and an
  // account that is listed twice all throw before any request is made.
  test('fills in the URL template of the stream, and rejects unknown placeholders', () => {
    const at = (eventSourceUrl: string) =>
      calendarStreamUrl(withChanges(connection, { session: { ...connection.session, eventSourceUrl } }), [accountId])
    const address = at(`${mail.url}/e?t={types}&c={closeafter}&p={ping}`)
    expect(address).toBe(`${mail.url}/e?t=CalendarAlert&c=no&p=30`)
    expect(() => at(`${mail.url}/e?a={accountId}`)).toThrow('placeholder')
    expect(() => at('https://elsewhere.test/')).toThrow('trusted')
    expect(() => calendarStreamUrl(connection, [accountId, accountId])).toThrow('unavailable')
  })
})

// The second type differs from the right one only in its last letter, so comparing the beginning
// would not be enough. The last row has a parameter after the type, which is allowed, and fails
// only because `{` is not complete JSON.
test.each<[string, Response, string]>([
  [
    'closes the stream',
    new Response('', { headers: { 'content-type': 'text/event-stream' } }),
    'CALENDAR_STREAM_ENDED',
  ],
  [
    'sends another content type',
    new Response('', { headers: { 'content-type': 'text/event-streams' } }),
    'CALENDAR_STREAM_UNAVAILABLE',
  ],
  ['rejects the sign-in', new Response('', { status: 403 }), 'AUTH_REQUIRED'],
  [
    'sends invalid data',
    new Response('event: calendarAlert\ndata: {\n\n', { headers: { 'content-type': 'text/event-stream; x=y' } }),
    'CALENDAR_STREAM_INVALID',
  ],
])('fails if the mail server %s', async (_, response, code) => {
  const [{ connection, accountId }] = servers as [(typeof servers)[0]]
  const broken = withChanges(connection, { fetcher: async () => response })
  const listener = { accounts: [accountId], signal: new AbortController().signal, ready: () => {}, receive: () => {} }
  await expect(streamCalendarNotices(broken, listener)).rejects.toMatchObject({ code })
})

test('logs that a proxy holds back the reminders', async () => {
  vi.useFakeTimers()
  const log = vi.spyOn(console, 'error').mockImplementation(() => {})
  const { connection } = servers[0]!
  // Never answers, like a proxy that holds back the response, and only fails when the caller gives
  // up and aborts.
  const fetcher: Fetcher = (_, { signal }) =>
    new Promise((_, reject) => signal!.addEventListener('abort', () => reject(signal!.reason)))
  const listener = { accounts: [servers[0]!.accountId], signal: new AbortController().signal, ready() {}, receive() {} }
  // Set up before the clock moves, so that the rejection already has a handler when it happens.
  // Awaiting it only afterwards could count as an unhandled rejection.
  const rejection = expect(streamCalendarNotices(withChanges(connection, { fetcher }), listener)).rejects.toMatchObject(
    { code: 'CALENDAR_STREAM_TIMEOUT' },
  )
  await vi.advanceTimersByTimeAsync(45_000)
  await rejection
  expect(log.mock.calls.flat()).toEqual([expect.stringContaining('proxy_buffering off')])
  vi.useRealTimers()
  log.mockRestore()
})

// Null stands for an event without a recurrence, but leaving the member out makes the notice
// invalid. A date that does not exist, such as 30 February, is rejected too.
test('rejects notices of other accounts, and with a missing or invalid recurrence id', () => {
  const alert = { '@type': 'CalendarAlert', accountId: 'a', calendarEventId: 'e', uid: 'u', alertId: '1' }
  expect(calendarNotice({ ...alert, recurrenceId: null }, ['a'])).toBeDefined()
  expect(calendarNotice(alert, ['a'])).toBeUndefined()
  expect(calendarNotice({ ...alert, recurrenceId: null }, ['b'])).toBeUndefined()
  expect(calendarNotice({ ...alert, recurrenceId: '2031-02-30T10:00:00' }, ['a'])).toBeUndefined()
})

// The reminder of the occurrence differs from that of the series only by its acknowledgment, so it
// is no choice of its own. It follows the series from five to nine minutes and loses the
// acknowledgment, while the changed start stays.
test('an occurrence with a dismissed reminder still gets a new reminder of its series', () => {
  const exception = { start: '2031-03-04T12:00:00', alerts: alerts('-PT5M', { acknowledged: '2031-03-04T10:00:00Z' }) }
  const series = { alerts: alerts('-PT5M'), recurrenceOverrides: { '2031-03-04T10:00:00': exception } }
  const after = exceptionsAfterChange(series, { alerts: alerts('-PT9M') }, true)
  expect(after).toEqual({ '2031-03-04T10:00:00': { ...exception, alerts: alerts('-PT9M') } })
})

describe('Stalwart: occurrences that an organizer has changed', () => {
  const [{ mail, connection, accountId }] = servers as [(typeof servers)[number]]
  const { calendars } = mail.account(anna.login)
  const dateAfter = (days: number) => fromNow(days * 1440)
  // These are the five dates of the series that `invited` creates, so each can be the key of an
  // exception.
  const [first, second, third, fourth, fifth] = [dateAfter(1), dateAfter(2), dateAfter(3), dateAfter(4), dateAfter(5)]
  // Starts 2 hours and 40 minutes after the first date. Its sequence is higher than the 1 of the
  // series, as after a change by the organizer to this date alone.
  const moved = { title: 'Choir', duration: 'PT1H', start: fromNow(1600), sequence: 2 }
  /** Somebody else's daily meeting, with an acknowledged reminder. */
  const invited = (recurrenceOverrides: JsonObject) => {
    const times = { start: first, duration: 'PT1H', timeZone: zone, recurrenceRule: { frequency: 'daily', count: 5 } }
    const event = { '@type': 'Event', uid: crypto.randomUUID(), title: 'Choir', sequence: 1, ...times }
    // The acknowledgment belongs to the series. The tests expect it to be missing from the
    // reminders that the exceptions receive, which would otherwise count as dismissed already.
    const acknowledged = alerts('-PT5M', { acknowledged: '2026-01-01T00:00:00Z' })
    const calendarIds = new Set([calendars.defaultId])
    return calendars.addEvent({
      calendarIds,
      isOrigin: false,
      content: { ...event, recurrenceOverrides, alerts: acknowledged },
    }).id
  }
  // Keeps the order of the exceptions, with undefined for one that has no reminders of its own.
  const remindersOfDates = (id: string) =>
    Object.values(overridesOf(calendars.events.get(id)!.content)).map((patch) => patch.alerts)

  test('get reminders, except where they are canceled or the user wants none', async () => {
    const id = invited({
      [first]: moved,
      [second]: { ...moved, alerts: NO_REMINDER },
      // A guest had replied to this date before the organizer changed the whole series.
      [third]: { ...moved, start: third, sequence: 1 },
      // The organizer has changed the whole series since.
      [fourth]: { ...moved, sequence: 1 },
      [fifth]: { ...moved, status: 'cancelled' },
    })
    await completeExceptions(connection, accountId)
    const [changed, none, replied, later, canceled] = remindersOfDates(id)
    // The first, third and fourth date get the reminder of the series, without its acknowledgment.
    // The canceled one gets none, and the second keeps the user's choice.
    expect([changed, replied, later, canceled]).toEqual([...Array(3).fill(alerts('-PT5M')), undefined])
    expect(reminderSummary({ alerts: none })).toMatchObject({ mode: 'none' })
  })

  test('get no reminders again on another device after the user has removed them on a phone', async () => {
    // A copied session is a different object, as after signing in on a second device. Linking the
    // two lets them share what is remembered for each sign-in.
    const otherDevice = withChanges(connection, { session: { ...connection.session } })
    linkSignIns([connection.session, otherDevice.session])
    const id = invited({ [first]: moved })
    await completeExceptions(connection, accountId)
    const event = calendars.events.get(id)!
    const { content } = event
    // Puts the exception back without alerts, as if the user had removed them on a phone. The
    // other device must recognize that this date was completed before.
    Object.assign(event, { isOrigin: false, content: { ...content, recurrenceOverrides: { [first]: moved } } })
    await completeExceptions(otherDevice, accountId)
    expect(remindersOfDates(id)).toEqual([undefined])
  })

  test('belong to a meeting that was added three times, of which one copy stays with the response to another', async () => {
    // Each call creates a separate event with its own uid. They become copies of one meeting only
    // when the loop below gives them the same uid.
    const copies = [1, 2, 3, 4, 5].map(() => calendars.events.get(invited({}))!)
    // `first` is a copy of the meeting here, and hides the date of the same name. The third copy
    // needs no name: it adds nothing and should simply disappear.
    const [first, answered, , singleDate, singleDay] = copies
    const uid = crypto.randomUUID()
    const calendarAddress = `mailto:${anna.login}`
    const withStatus = (participationStatus: string) => ({ anna: { calendarAddress, participationStatus } })
    for (const { content } of copies) Object.assign(content, { uid, participants: withStatus('needs-action') })
    answered!.content.participants = withStatus('accepted')
    // Invitations to single dates are not extra copies and have to stay. One is recognized by its
    // recurrence id, the other, for a whole day, only by the property in its file form.
    singleDate!.content.recurrenceId = second
    singleDay!.content.iCalendar = { properties: [['recurrence-id', {}, 'DATE', '20310304']] }
    await completeExceptions(connection, accountId)
    expect(copies.filter(({ id }) => calendars.events.get(id))).toEqual([first, singleDate, singleDay])
    // The first copy was unanswered, so it has to take over the response before the copy that
    // holds it is removed.
    expect(first!.content.participants).toMatchObject(withStatus('accepted'))
  })

  test('get reminders even if another meeting cannot be written', async () => {
    const ids = [1, 2].map(() => invited({ [first]: moved }))
    mail.faults.add({ at: 'CalendarEvent/set', effect: 'drop' })
    await expect(completeExceptions(connection, accountId)).rejects.toThrow()
    // One of the two writes fails, and the other must still be made, whichever comes first. The
    // error is reported all the same, and the next run completes the meeting that was missed.
    expect(ids.flatMap(remindersOfDates).filter(Boolean)).toEqual([alerts('-PT5M')])
    await completeExceptions(connection, accountId)
    expect(ids.flatMap(remindersOfDates)).toEqual([alerts('-PT5M'), alerts('-PT5M')])
  })

  test('are skipped if they span a hundred years, which would take too many requests', async () => {
    // Replaces only the year, so that there is one exception on the same day of each of a hundred
    // years.
    const dates = Array.from({ length: 100 }, (_, years) => `${Number(first.slice(0, 4)) + years}${first.slice(4)}`)
    invited(Object.fromEntries(dates.map((start) => [start, { ...moved, start }])))
    const before = mail.seen.length
    await completeExceptions(connection, accountId)
    // Counts the requests of the whole run, which also covers the meetings left by earlier tests.
    expect(mail.seen.length - before).toBeLessThan(10)
  })
})
