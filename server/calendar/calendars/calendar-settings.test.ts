/*
 * Checks reminders, the management of calendars and availability against test mail servers. The
 * first two groups run on each server, the last one only on the first. The servers and their
 * accounts are shared between the tests, so the reminder tests use dates of their own, and several
 * tests remove the calendars they add directly from the store. Where Stalwart shows subscriptions
 * differently, the expected values depend on `isStalwart`.
 */
import { afterAll, beforeEach, describe, expect, test } from 'vitest'
import { CALENDAR_RIGHTS, NEW_CALENDAR } from '../../../mailserver/store/calendars.ts'
import { allRights } from '../../../mailserver/store/sharing.ts'
import { anna, ben } from '../../../mailserver/test-people.ts'
import type {
  CalendarChange,
  CalendarItem,
  CalendarSettings,
  ReminderChoice,
  ReminderView,
} from '../../../shared/calendar/calendar.ts'
import { JmapConnection } from '../../jmap/connection.ts'
import { connectionFor } from '../../jmap/testing.ts'
import { listEvents } from '../events/event-range.ts'
import { availabilityAccounts, CalendarAvailability } from '../guests/calendar-availability.ts'
import { CalendarsJmap } from '../reading/calendars.ts'
import { CalendarReminders } from '../reminders/calendar-reminders.ts'
import { TaskEditor } from '../tasks/task-editor.ts'
import { startCalendarServers, zone } from '../testing.ts'
import { CalendarManagement } from './calendar-management.ts'

/**
 * Started here and not in a hook, since `describe.each` needs the list while the tests are being
 * collected.
 */
const servers = await startCalendarServers()
beforeEach(() => {
  // A fault that a test has left behind must not affect the next one.
  for (const { mail } of servers) mail.faults.clear()
})
afterAll(() => Promise.all(servers.map(({ mail }) => mail.close())))

describe.each(servers)('$name: reminders', ({ mail, connection, accountId, put }) => {
  const reminders = () => new CalendarReminders(connection, accountId)
  // Lists the events from midnight of a date, for a number of days. For 2032-06-01 and 3 days the
  // range ends before 2032-06-04T00:00:00.
  const day = async (date: string, days = 1) => {
    const before = `${Temporal.PlainDate.from(date).add({ days })}T00:00:00`
    const range = { after: `${date}T00:00:00`, before, timeZone: zone }
    return (await listEvents(new CalendarsJmap(connection, accountId), range)).items
  }
  // Turns a view into the action that saves it: four fields that are only for display are dropped,
  // the choice is added, and the rest is sent back as it was read.
  const withReminder = (
    { title: _, reminderSummary: __, defaultsAvailable: ___, canOverride: ____, ...view }: ReminderView,
    reminder: ReminderChoice,
  ) => ({
    ...view,
    reminder,
  })

  test('of an event can be changed, also by a repeated request, but not after somebody else has changed them', async () => {
    await put({ title: 'Walk', start: '2032-05-12T10:00:00' })
    const [{ id, uid } = { id: '', uid: '' }] = await day('2032-05-12')
    const selection = { uid, scope: 'series', recurrenceId: null }
    const view = await reminders().reminders(id, selection)
    expect(view).toMatchObject({ title: 'Walk', canOverride: true, reminderSummary: { label: 'No reminder' } })
    const action = withReminder(view, { mode: 'before', minutes: 30 })
    // The server applies the change but its answer is lost, so the save can't tell what happened.
    // The same action is then sent again and has to recognize its own change.
    mail.faults.add({ at: 'CalendarEvent/set', effect: 'apply-then-drop' })
    await expect(reminders().saveReminders(action)).rejects.toMatchObject({ code: 'REMINDER_UNVERIFIED' })
    expect(await reminders().saveReminders(action)).toEqual({ id: view.id, unchanged: true })
    // Built from the view that was read before the first save. It asks for something else than
    // what is stored now, so it is a conflict and not a repetition.
    const other = withReminder(view, { mode: 'before', minutes: 5 })
    await expect(reminders().saveReminders(other)).rejects.toMatchObject({ code: 'REMINDER_CHANGED' })
    await expect(reminders().saveReminders(withReminder(view, { mode: 'keep' }))).rejects.toMatchObject({
      code: 'INVALID_REMINDER',
    })
  })

  test('of one occurrence do not affect the others', async () => {
    Object.assign(mail.faults.switches, { dropsAlertOnlyExceptions: true, hidesDefaultAlertFlag: true })
    await put({ title: 'Daily', start: '2032-06-01T10:00:00', recurrenceRule: { frequency: 'daily', count: 3 } })
    // The series has one occurrence on each of the three days, so this is the one on June 2.
    const second = (await day('2032-06-01', 3))[1]!
    const { id, uid, recurrenceId } = second
    const view = await reminders().reminders(id, { uid, recurrenceId, scope: 'occurrence' })
    await reminders().saveReminders(withReminder(view, { mode: 'before', minutes: 60 }))
    const dates = await day('2032-06-01', 3)
    // The slice keeps day and hour, as in `01T10`. This shows that the changed occurrence was
    // neither moved nor renamed nor lost.
    expect(dates.map(({ start, title }) => `${start.slice(8, 13)} ${title}`)).toEqual([
      '01T10 Daily',
      '02T10 Daily',
      '03T10 Daily',
    ])
    const details = await Promise.all(dates.map((date) => new CalendarsJmap(connection, accountId).event(date.id)))
    // The 60 minutes appear only at the second occurrence, in the label as one hour.
    expect(details.map(({ reminderSummary }) => reminderSummary.label)).toEqual([
      'No reminder',
      '1 hour before',
      'No reminder',
    ])
  })
})

describe.each(servers)('$name: calendars', ({ mail, connection, accountId, put }) => {
  const management = () => new CalendarManagement(connection, accountId)
  const manage = (action: CalendarChange) => management().manage(action)
  // Takes the state and the calendar from the same answer, so that they belong together. The
  // calendar is undefined once it has been deleted.
  const current = async (id: string): Promise<{ state: string; item: CalendarItem | undefined }> => {
    const { state, items } = await management().manager()
    return { state, item: items.find((calendar) => calendar.id === id) }
  }

  test('can be created, changed, created the default, and deleted when they are empty', async () => {
    const { state, mayCreate } = await management().manager()
    expect(mayCreate).toBe(true)
    const { id } = await manage({ kind: 'create', state, fields: { name: ' Garden ', color: '#00aa00' } })
    const created = await current(id)
    expect(created.item).toMatchObject({ name: 'Garden', isSubscribed: true, color: '#00aa00' })
    const target = { id, expectedName: 'Garden' }
    // Keeps the state from just after the creation. The steps below send it again on purpose when
    // it is no longer current.
    const update = {
      kind: 'update',
      state: created.state,
      ...target,
      fields: { color: '#AA0000', timeZone: 'Asia/Calcutta' },
    } as const
    // Changes the state of the account but not the calendar Garden, so the update with the older
    // state must still be accepted.
    await manage({ kind: 'create', state: created.state, fields: { name: crypto.randomUUID() } })
    expect(await manage(update)).toEqual({ id })
    // The repeated update finds its own settings, although its state is outdated. The capital
    // letters in the color and an alias of the time zone must not look like differences.
    expect(await manage(update)).toEqual({ id, unchanged: true })
    // With the same old state but a setting that isn't there yet, the request is a conflict, since
    // Garden has changed since then.
    await expect(manage({ ...update, fields: { name: 'Pond' } })).rejects.toMatchObject({ code: 'CALENDAR_CHANGED' })

    // Remembered to make the old calendar the default again. Without that, the deletion below
    // would go on being refused.
    const before = mail.account(anna.login).calendars.defaultId
    expect(await manage({ kind: 'default', state: (await current(id)).state, ...target })).toEqual({ id })
    // Reads the state just before each deletion, so that a refusal comes from the check under test
    // and not from an outdated state.
    const remove = async () => manage({ kind: 'delete', state: (await current(id)).state, ...target })
    await expect(remove()).rejects.toMatchObject({ code: 'CALENDAR_IS_DEFAULT' })
    mail.account(anna.login).calendars.defaultId = before
    const eventId = await put({ title: 'Frog day', start: '2031-01-01T10:00:00', calendarIds: { [id]: true } })
    await expect(remove()).rejects.toMatchObject({ code: 'CALENDAR_NOT_EMPTY' })
    // Removed directly in the store, which leaves the calendar empty for the next attempt.
    mail.account(anna.login).calendars.events.remove(eventId)
    expect(await remove()).toEqual({ id })
    expect(await remove()).toEqual({ id, unchanged: true })
  })

  test('from a phone are visible without a subscription, until the user hides them or unsubscribes', async () => {
    const isStalwart = connection.isStalwart
    // Added to the store without going through `manage()`, so nothing has set a subscription.
    const { id } = mail.account(anna.login).calendars.addCalendar({ ...NEW_CALENDAR, name: 'Phone' })
    const settings = async () => {
      const { isSubscribed, isVisible } = (await current(id)).item!
      return { isSubscribed, isVisible }
    }
    const set = async (fields: CalendarSettings) =>
      manage({ kind: 'update', state: (await current(id)).state, id, expectedName: 'Phone', fields })
    // Stalwart implies the subscription from the visible calendar. On the other server it counts
    // as unsubscribed, but must be shown all the same.
    expect(await settings()).toEqual({ isSubscribed: isStalwart, isVisible: true })
    await set({ isSubscribed: true, isVisible: false })
    expect(await settings()).toEqual({ isSubscribed: true, isVisible: false })
    await set({ isSubscribed: false, isVisible: false })
    // The visibility is left open here, since on Stalwart an unsubscribed calendar doesn't count
    // as hidden in addition.
    expect(await settings()).toMatchObject({ isSubscribed: false })
    // Sent with a current state, so it is the comparison of the settings that finds nothing to do.
    expect(await set({ isSubscribed: false })).toEqual({ id, unchanged: true })
    await set({ isSubscribed: true, isVisible: true, color: '#00aa00' })
    expect(await settings()).toEqual({ isSubscribed: true, isVisible: true })
    mail.account(anna.login).calendars.calendars.remove(id)
  })

  test('without a name, as in a group, are called "Calendar" until they get one', async () => {
    const { id } = mail.account(anna.login).calendars.addCalendar({ ...NEW_CALENDAR, isSubscribed: true })
    const { state, item } = await current(id)
    expect(item).toMatchObject({ name: 'Calendar' })
    // The expected name is the substitute that the page shows, not what the server has stored.
    await manage({ kind: 'update', state, id, expectedName: 'Calendar', fields: { name: 'Shifts' } })
    expect((await current(id)).item).toMatchObject({ name: 'Shifts' })
    mail.account(anna.login).calendars.calendars.remove(id)
  })

  // The first name is one byte too long, the short color lacks digits, an offset is not a time
  // zone, and `ownerId` is no known setting. In the last row the color is fine, since null means
  // automatic, but a new calendar needs a name.
  test.each([
    [{ name: 'x'.repeat(256) }, 'INVALID_CALENDAR_NAME'],
    [{ name: 'New', color: '#abc' }, 'INVALID_CALENDAR_COLOR'],
    [{ name: 'New', timeZone: '+02:00' }, 'INVALID_CALENDAR_ZONE'],
    [{ name: 'New', ownerId: 'me' }, 'INVALID_CALENDAR'],
    [{ color: null }, 'INVALID_CALENDAR_NAME'],
  ])('rejects %j', async (fields, code) => {
    const { state } = await management().manager()
    await expect(manage({ kind: 'create', state, fields })).rejects.toMatchObject({ code })
  })

  test('of somebody else can be listed when the owner shares only some of them', async () => {
    const { calendars, id: ownerId } = mail.account(ben.login)
    const club = calendars.addCalendar({ ...NEW_CALENDAR, name: 'Club' })
    // Grants nothing but reading. The other calendars of the owner stay unshared, so the list must
    // contain this one alone.
    club.shareWith.set(accountId, { ...allRights(CALENDAR_RIGHTS, false), mayReadItems: true })
    // A new sign-in is needed, since the session of the shared connection is older than the share.
    const { items } = await new CalendarsJmap(await connectionFor(mail, anna), ownerId).calendars()
    expect(items.map(({ name }) => name)).toEqual(['Club'])
    calendars.calendars.remove(club.id)
  })

  test('of somebody else stay visible when the owner hides them, until the user does', async () => {
    const { calendars, id: ownerId } = mail.account(ben.login)
    const { isStalwart } = connection
    // How a calendar looks on Stalwart after its owner has hidden it. These flags must not decide
    // what the other user sees.
    const hidden = { ...NEW_CALENDAR, isVisible: false, isSubscribed: false }
    const add = (name: string, rights: object) => {
      const added = calendars.addCalendar({ ...(isStalwart ? hidden : NEW_CALENDAR), name })
      added.shareWith.set(accountId, { ...allRights(CALENDAR_RIGHTS, false), mayReadItems: true, ...rights })
      return added.id
    }
    // The same order is used below: the first calendar can only be read, the second one can also
    // be written.
    const ids = [add('Read', {}), add('Write', { mayWriteAll: true })]
    const management = new CalendarManagement(await connectionFor(mail, anna), ownerId)
    const { state, items } = await management.manager()
    const visible = { isSubscribed: isStalwart, isVisible: true }
    expect(items).toMatchObject([visible, visible])
    // Only the calendar without the right to write has fixed settings, and only on Stalwart.
    // Elsewhere the property is missing, hence undefined instead of false.
    expect(items.map(({ hasFixedSettings }) => hasFixedSettings)).toEqual([isStalwart || undefined, undefined])
    const change = { kind: 'update', state, id: ids[1]!, expectedName: 'Write' }
    await management.manage({ ...change, fields: { isSubscribed: true, color: '#00aa00' } })
    expect((await management.manager()).items[1]).toMatchObject({ isSubscribed: true, isVisible: true })
    // The first change has made the old state outdated for this calendar, so a new one is read
    // before the second change.
    await management.manage({ ...change, state: (await management.manager()).state, fields: { isSubscribed: false } })
    expect((await management.manager()).items[1]).toMatchObject({ isSubscribed: false })
    for (const id of ids) calendars.calendars.remove(id)
  })

  test('cannot be changed on a read-only connection', () => {
    const { server, session, authorization, fetcher } = connection
    // Has the same session and sign-in as the shared connection, so only the setting of the server
    // can be the reason for the error.
    const readOnlyConnection = new JmapConnection({ ...server, mailActions: false }, session, authorization, fetcher)
    expect(() => new CalendarManagement(readOnlyConnection, accountId)).toThrow('Calendar changes are not enabled')
    expect(() => new CalendarManagement(connection, 'other')).toThrow('Calendars are unavailable')
  })
})

describe('availability', () => {
  const { mail, connection, accountId, put } = servers[0]!
  const range = { utcStart: '2034-01-02T00:00:00Z', utcEnd: '2034-01-03T00:00:00Z' }
  // Fields in `more` replace those of the range, which lets a test change a single value.
  const check = (email: string, more = {}) =>
    new CalendarAvailability(connection, accountId).check({ email, ...range, ...more })

  test('returns when the user is busy, limited to the range', async () => {
    // 23:00 local time is 22:00 UTC in January. The event lasts until 03:00 UTC on the next day,
    // so its busy period is cut off at the end of the range.
    await put({ title: 'Late', start: '2034-01-02T23:00:00', duration: 'PT5H' })
    expect(availabilityAccounts(connection.session)).toEqual([accountId])
    expect(await check(anna.login)).toEqual({
      status: 'busy',
      periods: [{ utcStart: '2034-01-02T22:00:00Z', utcEnd: range.utcEnd, status: 'confirmed' }],
    })
    // The case of an email address must not matter.
    expect(await check(anna.login.toUpperCase())).toMatchObject({ status: 'busy' })
    // For an unknown address the answer is "unknown". Reporting the person as free would be a
    // false promise.
    expect(await check('nobody@example.org')).toEqual({ status: 'unknown', reason: 'notFound', periods: [] })
  })

  test('ignores tasks', async () => {
    const task = {
      ...{
        kind: 'save',
        uid: `urn:uuid:${crypto.randomUUID()}`,
        title: 'Bins',
        allDay: false,
        done: false,
        priority: 0,
      },
      ...{ due: '2034-01-05T08:00:00', timeZone: zone, calendarIds: [mail.account(anna.login).calendars.defaultId] },
    }
    await new TaskEditor(connection, accountId).saveTask(task)
    const day = { utcStart: '2034-01-05T00:00:00Z', utcEnd: '2034-01-06T00:00:00Z' }
    // The task is due at 07:00 UTC and thus within this day, but a due time doesn't make anybody
    // busy.
    expect(await check(anna.login, day)).toMatchObject({ status: 'free' })
  })

  test('of others is unknown until they share their free/busy times', async () => {
    // Runs before the calendar is shared below, so the order of these steps matters.
    expect(await check(ben.login)).toMatchObject({ status: 'unknown', reason: 'permissionUnknown' })
    const [calendar] = mail.account(ben.login).calendars.calendars.all()
    // Allows free/busy times only, not reading the events.
    calendar!.shareWith.set(accountId, {
      ...allRights(CALENDAR_RIGHTS, false),
      mayReadFreeBusy: true,
    })
    // Stored for the other user. 10:00 local time is the 09:00 UTC expected below.
    await put({ title: 'Secret', start: '2034-01-02T10:00:00' }, ben)
    // Signs in again, because the earlier session doesn't know the account that has just been
    // shared.
    const after = await connectionFor(mail, anna)
    const result = await new CalendarAvailability(after, accountId).check({ email: ben.login, ...range })
    expect(result).toMatchObject({ status: 'busy', periods: [{ utcStart: '2034-01-02T09:00:00Z' }] })
    // Searches the whole answer, so the title may not turn up in any field.
    expect(JSON.stringify(result)).not.toContain('Secret')
  })

  // The rows are an incomplete address, a range of seven days and one second, an empty range, and
  // a start without `Z`, which isn't a UTC time.
  test.each([
    [{ email: 'ben' }, 'INVALID_AVAILABILITY'],
    [{ utcEnd: '2034-01-09T00:00:01Z' }, 'INVALID_AVAILABILITY'],
    [{ utcEnd: range.utcStart }, 'INVALID_AVAILABILITY'],
    [{ utcStart: '2034-01-02T00:00:00' }, 'INVALID_AVAILABILITY'],
  ])('rejects %j', async (change, code) => {
    await expect(check(anna.login, change)).rejects.toMatchObject({ code })
  })
})
