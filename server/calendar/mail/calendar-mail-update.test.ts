/*
 * Checks how a newer request from the organizer changes a meeting that is already in the calendar.
 * A test delivers an invitation, stores it with `accepted` together with the user's own edits,
 * delivers another message with `request`, and passes the resulting selection to `preview` and
 * then `apply`. The two calls are tied together by `reviewed`, because `apply` compares the ids
 * and revisions from the preview with what it loads itself. The servers live as long as the file
 * and keep their data between tests, so each test works with a fresh random UID. Results are read
 * back in two ways: `content` looks into the server's store, and `datesOf` asks for the expanded
 * occurrences.
 */
import { afterAll, beforeEach, describe, expect, test } from 'vitest'
import { anna } from '../../../mailserver/test-people.ts'
import type { MeetingUpdatePreview } from '../../../shared/calendar/calendar-mail.ts'
import type { JsonObject } from '../../../shared/lib/json.ts'
import { CalendarsJmap } from '../reading/calendars.ts'
import { startCalendarServers } from '../testing.ts'
import { addFromMail } from './calendar-mail-add.ts'
import { calendarMailPreview } from './calendar-mail-preview.ts'
import { CalendarMailUpdate } from './calendar-mail-update.ts'
import { receiveFiles, vevent } from './testing.ts'

/**
 * The servers have to run before `describe.each` is evaluated, which happens while tests are
 * collected. A `beforeAll` hook would be too late for that.
 */
const servers = await startCalendarServers()
// A test that fails halfway leaves its faults behind. Without this, they would hit the first
// matching call of the next test.
beforeEach(() => {
  for (const { mail } of servers) mail.faults.clear()
})
afterAll(() => Promise.all(servers.map(({ mail }) => mail.close())))

/**
 * Four dates starting on 3 May 2032 end on 24 May, so the whole series fits into the month that
 * `datesOf` queries.
 */
const weekly = 'RRULE:FREQ=WEEKLY;COUNT=4'
/**
 * The trigger is relative to the start: `reminder(45)` gives the offset `-PT45M`. The fixed key
 * `k1` lets a test change this very alert later on.
 */
const reminder = (minutes: number) => ({
  k1: { '@type': 'Alert', action: 'display', trigger: { '@type': 'OffsetTrigger', offset: `-PT${minutes}M` } },
})
/** The second occurrence of the series, moved by an hour. */
const moved = (uid: string, ...lines: string[]) =>
  vevent(uid, ['RECURRENCE-ID;TZID=Europe/Berlin:20320510T100000', ...lines], '2032-05-10T11:00:00')
/**
 * Exceptions are keyed by the time at which the date was planned in the series. This stays 10:00
 * although `moved` starts at 11:00.
 */
const second = '2032-05-10T10:00:00'

describe.each(servers)('$name', (server) => {
  const { mail, connection, accountId, change } = server
  const calendarId = mail.account(anna.login).calendars.defaultId
  // A new instance for each call, so `apply` can't profit from anything that `preview` has read
  // before.
  const service = () => new CalendarMailUpdate(connection, accountId, accountId)
  // Reduces a preview to what a client sends back. The patch is not part of it, since `apply`
  // computes that again.
  const reviewed = ({ targets }: MeetingUpdatePreview) => targets.map(({ id, revision }) => ({ id, revision }))

  // Delivers a message and returns the selection for it. The revision comes from `items[0]`, so
  // with a series and an exception in one file, the event that is written first is the one
  // selected.
  async function request(...lines: string[]) {
    const messageId = receiveFiles(server, 'REQUEST', lines)
    const { items } = await calendarMailPreview(connection, accountId, { messageId, partId: '', calendarAccountId: '' })
    return { messageId, partId: '', sourceRevision: items[0]!.sourceRevision }
  }
  /** Adds an invitation to the calendar, then applies the user's own changes. */
  async function accepted(lines: string[], own: JsonObject = {}): Promise<string> {
    // `addFromMail` takes the same selection as an update, plus the calendar to add to. The own
    // changes follow in a separate write, as if the user had edited the entry afterwards.
    const { event } = await addFromMail(connection, accountId, accountId, { ...(await request(...lines)), calendarId })
    await change(event.id, own)
    return event.id
  }
  /** The occurrences that the calendar shows. */
  async function datesOf(uid: string): Promise<JsonObject[]> {
    // With `expandRecurrences`, the query returns an id for each date instead of one for the
    // series. The events read by these ids show the title and alerts that are in effect on that
    // date.
    const calendars = new CalendarsJmap(connection, accountId)
    const filter = { uid, after: '2032-05-01T00:00:00', before: '2032-06-01T00:00:00' }
    const { ids } = await calendars.call('CalendarEvent/query', { filter, expandRecurrences: true })
    return (await calendars.readEvents(ids)).list
  }
  // Returns the stored object itself, not a copy: tests use `Object.assign` on it to bring an
  // entry into a state without a request to the server.
  const content = (id: string) => mail.account(anna.login).calendars.events.get(id)!.content

  test.each([
    ['its time zone', { timeZone: null }],
    ['its start', { timeZone: null, start: null }],
  ])('restores the time of a meeting that the mail server has stored without %s', async (_, lost) => {
    const uid = crypto.randomUUID()
    // The zone has a fixed offset of five and a half hours and a name that exists only in this
    // file, so the server has to find a known zone for it by its rules.
    const offsets = 'DTSTART:16010101T000000\r\nTZOFFSETFROM:+0530\r\nTZOFFSETTO:+0530'
    const zone = `BEGIN:VTIMEZONE\r\nTZID:Custom\r\nBEGIN:STANDARD\r\n${offsets}\r\nEND:STANDARD\r\nEND:VTIMEZONE`
    const lines = [zone, ...vevent(uid, ['DTSTART;TZID=Custom:20320503T100000', 'DURATION:PT1H'])]
    // The members in `lost` are set to null after adding, which leaves an entry without a time
    // zone, and in the second case also without a start.
    const id = await accepted(lines, lost)
    const selection = await request(...lines)
    const preview = await service().preview(selection)
    // The same lines are sent again, so the message is not newer than the entry. The preview still
    // has to report the lost members as changes and not reject the request as older.
    expect(preview).toMatchObject({
      unchanged: false,
      targets: [{ changes: expect.arrayContaining(Object.keys(lost)) }],
    })
    expect(await service().apply(selection, reviewed(preview))).toEqual({ updated: 1, unchanged: false })
    // The start is the local time in the file, 10:00. For the zone only the region is compared,
    // since several names can share an offset.
    expect(content(id)).toMatchObject({ start: '2032-05-03T10:00:00', timeZone: expect.stringMatching(/^Asia/) })
  })

  test('restores the time zone of a series, which Stalwart ignores if the first occurrence starts at the same moment', async () => {
    // In May, 04:00 in New York and 10:00 in Berlin are both 08:00 UTC. The two versions differ in
    // start and zone but not in the moment of the first date; later dates could drift apart when
    // clocks change.
    const lines = vevent(crypto.randomUUID(), [weekly, 'DTSTART;TZID=America/New_York:20320503T040000'])
    const id = await accepted(lines, { start: '2032-05-03T10:00:00', timeZone: 'Europe/Berlin' })
    // Sets the time of the last change to a fixed value, whatever the edit before has left there,
    // so the comparison of versions doesn't depend on the clock.
    Object.assign(content(id), { updated: '2032-01-01T00:00:00Z' })
    const selection = await request(...lines)
    await service().apply(selection, reviewed(await service().preview(selection)))
    expect(content(id)).toMatchObject({ start: '2032-05-03T04:00:00', timeZone: 'America/New_York' })
  })

  test("moves a meeting, keeps the user's own settings, and clears what the organizer has removed", async () => {
    const uid = crypto.randomUUID()
    // Three members that belong to the user. The update contradicts one of them: `TRANSP:OPAQUE`
    // marks the time as busy, while the user has chosen `free`.
    const own = { alerts: reminder(45), color: 'teal', freeBusyStatus: 'free' }
    const id = await accepted(vevent(uid, ['SEQUENCE:1', 'LOCATION:Kitchen']), own)
    // The new request has no `LOCATION`, which has to count as removed by the organizer and not as
    // left unsaid.
    const selection = await request(...vevent(uid, ['SEQUENCE:2', 'TRANSP:OPAQUE'], '2032-05-04T12:00:00'))
    const preview = await service().preview(selection)
    expect(preview).toMatchObject({
      unchanged: false,
      targets: [{ before: { start: '2032-05-03T10:00:00' }, after: { start: '2032-05-04T12:00:00', location: '' } }],
    })
    // The raised sequence is missing here because `preview` filters it out, and the reminder,
    // color and free status are missing because they don't change. Sorting makes the order
    // irrelevant.
    expect(preview.targets[0]!.changes.sort()).toEqual(['locations', 'start'])
    expect(preview.targets[0]!.responseRequested).toBe(true)

    // The server saves the change, but its response gets lost. The first `apply` can't know this
    // and reports the result as unverified.
    mail.faults.add({ at: 'CalendarEvent/set', effect: 'apply-then-drop' })
    const apply = () => service().apply(selection, reviewed(preview))
    await expect(apply()).rejects.toMatchObject({ code: 'MEETING_UPDATE_UNVERIFIED' })
    // The second attempt sends the old revision although the entry has changed. It is accepted
    // because a target that already has the new details needs no matching revision.
    expect(await apply()).toEqual({ updated: 0, unchanged: true })
    expect(content(id)).toMatchObject({ start: '2032-05-04T12:00:00', ...own })
    // Servers may store a removed member as null or leave it out. Both count as cleared.
    expect(content(id).locations ?? null).toBeNull()
    // An update must not answer the organizer, not even with the attempt that was repeated.
    expect(mail.sent()).toEqual([])

    // A sequence of 1 is below the stored 2, so the request is old even though it names a later
    // day.
    const older = await request(...vevent(uid, ['SEQUENCE:1'], '2032-05-05T12:00:00'))
    await expect(service().preview(older)).rejects.toMatchObject({ code: 'MEETING_UPDATE_OLDER' })
  })

  test.runIf(server.name === 'Stalwart').each([
    ['Outlook', []],
    ['Google', ['LAST-MODIFIED:20200101T095900Z']],
  ])('applies a change by %s that was written before the user responded, but not an older one', async (_, more) => {
    const uid = crypto.randomUUID()
    // Replaces the time in `DTSTAMP`: `written('1100')` gives `DTSTAMP:20200101T110000Z`. These
    // times lie before the moment at which the test edits the entry.
    const written = (time: string, ...lines: string[]) =>
      vevent(uid, lines).map((line) => (line.startsWith('DTSTAMP') ? `DTSTAMP:20200101T${time}00Z` : line))
    // The user's edit gets the current time of the server, which is later than all messages here.
    // If that time were compared, the update of 11:00 would wrongly look old.
    const id = await accepted(written('1000', ...more), { title: 'Plans', alerts: reminder(5) })
    const later = await request(...written('1100', 'SUMMARY:Talk'))
    expect(await service().apply(later, reviewed(await service().preview(later)))).toMatchObject({ updated: 1 })
    expect(content(id)).toMatchObject({ title: 'Talk' })
    // 10:30 is later than the invitation of 10:00 but earlier than the applied change of 11:00. It
    // must be compared with the latter, or the title would go back to an outdated one.
    const earlier = await request(...written('1030', 'SUMMARY:Song'))
    await expect(service().preview(earlier)).rejects.toMatchObject({ code: 'MEETING_UPDATE_OLDER' })
  })

  test.runIf(server.name === 'Stalwart')('moves a meeting into the hour that clocks repeat', async () => {
    const uid = crypto.randomUUID()
    await accepted(vevent(uid))
    // On 31 October 2032, clocks in Berlin go back from 03:00 to 02:00, so 02:30 happens twice.
    const selection = await request(...vevent(uid, ['SEQUENCE:1'], '2032-10-31T02:30:00'))
    await service().apply(selection, reviewed(await service().preview(selection)))
    // The file has to keep the local time with its zone. A detour through UTC would have to pick
    // one of the two moments and could shift the meeting by an hour.
    expect(await server.linesOf(uid)).toContain('DTSTART;TZID=Europe/Berlin:20321031T023000')
  })

  test('moves an all-day meeting', async () => {
    const uid = crypto.randomUUID()
    // A `DTSTART` with `VALUE=DATE` has neither a time nor a zone. JMAP represents it as midnight
    // together with `showWithoutTime`.
    const id = await accepted(vevent(uid, ['DTSTART;VALUE=DATE:20320503']))
    const selection = await request(...vevent(uid, ['DTSTART;VALUE=DATE:20320505', 'SEQUENCE:1']))
    await service().apply(selection, reviewed(await service().preview(selection)))
    expect(content(id)).toMatchObject({ start: '2032-05-05T00:00:00', showWithoutTime: true })
    // Asks the server as well, since its expanded dates have to follow the new day and not only
    // the stored object.
    expect(await datesOf(uid)).toMatchObject([{ start: '2032-05-05T00:00:00', showWithoutTime: true }])
  })

  test('finds no change in the message that the meeting was added from', async () => {
    const lines = vevent(crypto.randomUUID(), [weekly])
    await accepted(lines)
    // The lines are delivered a second time as a separate message, so the result depends on the
    // details and not on the id of the message.
    expect(await service().preview(await request(...lines))).toMatchObject({ unchanged: true })
  })

  test.each([0, 2])('does not restore a canceled meeting from an old invitation, sequence %i', async (sequence) => {
    const lines = vevent(crypto.randomUUID(), [`SEQUENCE:${sequence}`])
    const id = await accepted(lines)
    // Writes the cancellation straight into the store. One kind of server has no sequence
    // afterwards, so the status has to be enough there; elsewhere the stored 3 is above both 0 and
    // 2.
    Object.assign(content(id), { status: 'cancelled', sequence: server.name === 'Stalwart' ? undefined : 3 })
    const selection = await request(...lines)
    await expect(service().preview(selection)).rejects.toMatchObject({ code: 'MEETING_UPDATE_OLDER' })
    // The card of the same message must agree with the update: it calls the entry current and
    // offers nothing that `preview` would then refuse.
    const card = { messageId: selection.messageId, partId: '', calendarAccountId: accountId }
    expect((await calendarMailPreview(connection, accountId, card)).items).toMatchObject([
      { match: { isCurrent: true }, reason: expect.stringContaining('its latest details') },
    ])
  })

  test('keeps the reminder of occurrences that the organizer changes', async () => {
    const uid = crypto.randomUUID()
    const id = await accepted(vevent(uid, [weekly]), { alerts: reminder(45) })
    const series = vevent(uid, ['SEQUENCE:1', weekly])
    // Series and exception come in one file. The series is selected, and its update has to take
    // the exception along.
    const selection = await request(...series, ...moved(uid, 'SEQUENCE:1'))
    const preview = await service().preview(selection)
    // Entries are counted, not dates: the series and its moved date are one stored event.
    expect(await service().apply(selection, reviewed(preview))).toEqual({ updated: 1, unchanged: false })
    expect(await service().preview(selection)).toMatchObject({ unchanged: true })

    const list = await datesOf(uid)
    // The slice keeps month, day and hour: `2032-05-10T11:00:00` becomes `05-10T11`. The second
    // date is moved, and the other three stay at 10:00.
    expect(list.map(({ start }) => String(start).slice(5, 13)).sort()).toEqual([
      '05-03T10',
      '05-10T11',
      '05-17T10',
      '05-24T10',
    ])
    // The moved date must not lose the reminder that it had from the series.
    expect(list.map(({ alerts }) => alerts)).toMatchObject(Array(4).fill(reminder(45)))
    expect(content(id)).toMatchObject({ sequence: 1 })
  })

  test('updates a series with an occurrence that was changed more often than the rest', async () => {
    const uid = crypto.randomUUID()
    const id = await accepted([...vevent(uid, [weekly]), ...moved(uid, 'SEQUENCE:1')])
    const renamed = vevent(uid, [weekly, 'SUMMARY:Talk', 'DTSTAMP:20330101T000000Z'])
    // The stored exception has a higher sequence than the series in the message. That is no reason
    // to reject the request, because the message contains the same exception with the same
    // sequence: 1 is not greater than 1.
    const selection = await request(...renamed, ...moved(uid, 'SEQUENCE:1'))
    await service().apply(selection, reviewed(await service().preview(selection)))
    expect(content(id)).toMatchObject({ title: 'Talk' })
  })

  test("does not remove an exception that has the user's own reminder", async () => {
    const uid = crypto.randomUUID()
    const id = await accepted([...vevent(uid, [weekly]), ...moved(uid)])
    const { recurrenceOverrides } = content(id) as { recurrenceOverrides: Record<string, JsonObject> }
    // Copies the stored exception before adding the reminder, so title and times of the moved date
    // remain as the organizer sent them.
    const own = { ...recurrenceOverrides[second], alerts: reminder(5) }
    await change(id, { recurrenceOverrides: { [second]: own } })
    // This series has no exception any more. Applying it would put the date back and delete the
    // user's reminder with it, so the request is refused.
    const all = await request(...vevent(uid, ['SEQUENCE:1', weekly]))
    await expect(service().preview(all)).rejects.toMatchObject({ code: 'MEETING_UPDATE_LOCAL_EXCEPTION' })

    // Here the exception is still in the message, so it can be merged: the title comes from the
    // organizer and the alert from the user.
    const renamed = await request(...vevent(uid, ['SEQUENCE:1', weekly]), ...moved(uid, 'SEQUENCE:1', 'SUMMARY:Talk'))
    await service().apply(renamed, reviewed(await service().preview(renamed)))
    expect(content(id).recurrenceOverrides).toMatchObject({ [second]: { title: 'Talk', alerts: reminder(5) } })
  })

  test('updates a series whose reminder was dismissed', async () => {
    const uid = crypto.randomUUID()
    const id = await accepted(vevent(uid, [weekly]), { alerts: reminder(45) })
    // Sends an update whose `DTSTAMP` lies in the given year, so that the second call is newer
    // than the first.
    const follow = async (year: number, lines: string[]) => {
      const selection = await request(...lines.map((line) => line.replace('DTSTAMP:2032', `DTSTAMP:${year}`)))
      await service().apply(selection, reviewed(await service().preview(selection)))
    }
    await follow(2033, moved(uid, 'SEQUENCE:1'))
    // Dismissing a reminder adds `acknowledged` to the alert. The exception was stored before
    // that, so an alert saved with it could now differ from the one of the series without being a
    // choice of the user.
    await change(id, { alerts: { k1: { ...reminder(45).k1, acknowledged: '2032-05-03T07:15:00Z' } } })
    // Sequence 2 is above the 1 of the stored exception, which the message doesn't contain. With a
    // lower one, `checkExceptions` would reject the series as older.
    await follow(2034, vevent(uid, ['SEQUENCE:2', weekly], '2032-05-04T12:00:00'))
    // `toMatchObject` ignores additional members, so the alert may or may not still be marked as
    // dismissed.
    expect(content(id)).toMatchObject({ start: '2032-05-04T12:00:00', alerts: reminder(45) })
  })

  test('updates one occurrence, and rejects an older update afterwards', async () => {
    const uid = crypto.randomUUID()
    const id = await accepted(vevent(uid, [weekly]), { alerts: reminder(45) })
    // The stamp replaces the day of the `DTSTAMP`, which lets the messages be written in another
    // order than they arrive.
    const sent = (stamp: string, ...lines: string[]) =>
      request(...moved(uid, ...lines).map((line) => line.replace('DTSTAMP:20320101', `DTSTAMP:${stamp}`)))
    const selection = await sent('20320102', 'SEQUENCE:1', 'SUMMARY:Talk')
    const preview = await service().preview(selection)
    expect(preview.targets).toMatchObject([
      { recurrenceId: second, changes: expect.arrayContaining(['title', 'start']) },
    ])
    expect(await service().apply(selection, reviewed(preview))).toEqual({ updated: 1, unchanged: false })
    // The series itself keeps its title. The new one belongs to a single date.
    expect(content(id)).toMatchObject({ title: 'Plans', alerts: reminder(45) })
    // The entry still has to count as somebody else's event, or the next update would fail the
    // organizer check.
    expect(mail.account(anna.login).calendars.events.get(id)).toMatchObject({ isOrigin: false })
    // Checks the reminder of all four dates on each call, and returns texts such as `05-10T11
    // Talk` to compare.
    const listOccurrences = async () => {
      const list = await datesOf(uid)
      expect(list.map(({ alerts }) => alerts)).toMatchObject(Array(4).fill(reminder(45)))
      return list.map(({ start, title }) => `${String(start).slice(5, 13)} ${title}`).sort()
    }
    expect(await listOccurrences()).toEqual(['05-03T10 Plans', '05-10T11 Talk', '05-17T10 Plans', '05-24T10 Plans'])
    const { messageId } = selection
    const card = { messageId, partId: '', calendarAccountId: accountId }
    expect((await calendarMailPreview(connection, accountId, card)).items).toMatchObject([{ reason: '' }])
    // Repeating an applied request is reported as unchanged and not as older.
    expect(await service().preview(selection)).toMatchObject({ unchanged: true })

    const later = await sent('20320104', 'SEQUENCE:3', 'SUMMARY:Dance')
    await service().apply(later, reviewed(await service().preview(later)))
    expect(await listOccurrences()).toContain('05-10T11 Dance')
    // Arrives last but was written on 3 January, between the two others. It is newer than the
    // first update and older than the stored one, which is what counts.
    const between = await sent('20320103', 'SEQUENCE:2', 'SUMMARY:Song')
    await expect(service().preview(between)).rejects.toMatchObject({ code: 'MEETING_UPDATE_OLDER' })
    const older = { ...card, messageId: between.messageId }
    expect((await calendarMailPreview(connection, accountId, older)).items).toMatchObject([
      { match: { isCurrent: true } },
    ])
  })

  test.each(['dropped', 'refused'] as const)(
    'moves an occurrence although the time of its message is %s',
    async (exceptionCreated) => {
      // The server drops or refuses the message time inside an exception. With a refusal, the
      // first write fails, and `#write` tries again without that time.
      mail.faults.switches.exceptionCreated = exceptionCreated
      const uid = crypto.randomUUID()
      await accepted(vevent(uid, [weekly]))
      // The first round creates the exception, and the second changes the one that exists by then.
      // The index gives the sequences 1 and 2.
      for (const [sequence, title] of ['Talk', 'Dance'].entries()) {
        const selection = await request(...moved(uid, `SEQUENCE:${sequence + 1}`, `SUMMARY:${title}`))
        await service().apply(selection, reviewed(await service().preview(selection)))
        expect((await datesOf(uid)).map((date) => date.title)).toContain(title)
      }
      mail.faults.clear()
    },
  )

  test.each([
    [
      'a range of occurrences',
      (uid: string) => moved(uid).map((line) => line.replace('-ID;', '-ID;RANGE=THISANDFUTURE;')),
    ],
    [
      'an all-day occurrence',
      (uid: string) => vevent(uid, ['RECURRENCE-ID;VALUE=DATE:20320510', 'DTSTART;VALUE=DATE:20320510']),
    ],
  ])('rejects an update of %s', async (_, lines) => {
    const uid = crypto.randomUUID()
    await accepted(vevent(uid, [weekly]))
    const selection = await request(...lines(uid))
    // Neither message names one timed date: the first covers all later ones too, and the second
    // has a day instead of a time. Both have to end with the same code, before anything is
    // written.
    await expect(service().preview(selection)).rejects.toMatchObject({ code: 'MEETING_UPDATE_OCCURRENCE' })
  })
})
