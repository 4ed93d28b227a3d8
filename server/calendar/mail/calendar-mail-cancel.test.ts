/*
 * Tests how a cancellation received by mail removes a meeting, or some of its occurrences, from a
 * calendar. A typical test stores a meeting, delivers a cancellation for it, asks for a preview,
 * passes the reviewed targets back for removal and then lists the days that are left. The suite
 * runs once for each server from `startCalendarServers`. These servers are shared by all tests, so
 * each meeting gets a random uid, and the listed days are filtered by it.
 */
import { afterAll, beforeEach, describe, expect, test } from 'vitest'
import { anna } from '../../../mailserver/test-people.ts'
import type { CancellationPreview } from '../../../shared/calendar/calendar-mail.ts'
import type { JsonObject } from '../../../shared/lib/json.ts'
import type { Fetcher } from '../../jmap/protocol.ts'
import { withChanges } from '../../jmap/testing.ts'
import { listEvents } from '../events/event-range.ts'
import { CalendarsJmap } from '../reading/calendars.ts'
import { startCalendarServers, zone } from '../testing.ts'
import { CalendarMailCancel } from './calendar-mail-cancel.ts'
import { calendarMailPreview } from './calendar-mail-preview.ts'
import { cancellationRecurrenceId } from './mailed-occurrences.ts'
import { receiveFiles, vevent } from './testing.ts'

/**
 * Awaited at the top level because `describe.each` needs the list while tests are being collected,
 * before hooks run.
 */
const servers = await startCalendarServers()
// A fault left behind by one test would otherwise hit the next.
beforeEach(() => {
  for (const { mail } of servers) mail.faults.clear()
})
afterAll(() => Promise.all(servers.map(({ mail }) => mail.close())))

const berlin = { timeZone: zone }
const allDay = { showWithoutTime: true, timeZone: null }
const id = (recurrenceId: string, more: JsonObject) => ({ recurrenceId, ...more })

// In May, Berlin is two hours ahead of UTC, so 08:00 UTC becomes 10:00. In the Stalwart row, 10:00
// stays 10:00 although it is marked as UTC. For all-day series, midnight is accepted but 10:00 is
// not. In the last row, 02:30 doesn't exist in Berlin on 2032-03-28, because clocks go from 02:00
// to 03:00. Where the expected value is undefined, the conversion must throw.
test.each([
  [id('2032-05-10T08:00:00', { recurrenceIdTimeZone: 'Etc/UTC', ...berlin }), berlin, false, '2032-05-10T10:00:00'],
  [id('2032-05-10T10:00:00', { recurrenceIdTimeZone: 'Etc/UTC', ...berlin }), berlin, true, '2032-05-10T10:00:00'],
  [id('2032-05-10T00:00:00', {}), { showWithoutTime: true }, false, '2032-05-10T00:00:00'],
  [id('2032-05-10T10:00:00', {}), { showWithoutTime: true }, false, undefined],
  [id('2032-03-28T02:30:00', { recurrenceIdTimeZone: zone }), { timeZone: 'Etc/UTC' }, false, undefined],
])('converts the recurrence id of %j to the time zone of %j (Stalwart: %s)', (entry, series, isStalwart, expected) => {
  // Wrapped in a function so that `expect` can catch the error in the rows that must fail.
  const find = () => cancellationRecurrenceId(entry, series, isStalwart)
  if (expected) expect(find()).toBe(expected)
  else expect(find).toThrow('exact occurrence')
})

describe.each(servers)('$name', (server) => {
  const { mail, connection, accountId, put } = server
  // Each call creates a new instance, so a removal can't depend on anything that the preview kept
  // in its own.
  const service = () => new CalendarMailCancel(connection, accountId, accountId)

  // Stores a meeting of another organizer on six Mondays at 10:00, from 05-03 to 06-07. Members in
  // `more` replace these defaults.
  async function meeting(more: JsonObject = {}): Promise<string> {
    const uid = crypto.randomUUID()
    const organizerCalendarAddress = 'mailto:ben@tavro.test'
    const recurrenceRule = { frequency: 'weekly', count: 6 }
    await put({ uid, title: 'Plans', start: '2032-05-03T10:00:00', organizerCalendarAddress, recurrenceRule, ...more })
    return uid
  }
  // Delivers a cancellation with sequence 1, which is newer than a meeting stored without a
  // sequence. The revision of the source has to come from a preview of the message, as it does for
  // a user.
  async function cancellation(uid: string, ...lines: string[]) {
    const messageId = receiveFiles(server, 'CANCEL', vevent(uid, ['SEQUENCE:1', 'STATUS:CANCELLED', ...lines]))
    const { items } = await calendarMailPreview(connection, accountId, { messageId, partId: '', calendarAccountId: '' })
    return { messageId, partId: '', sourceRevision: items[0]!.sourceRevision }
  }
  // Drops the event details and keeps the rest of each target, which is what a removal expects as
  // confirmation.
  const reviewed = ({ targets }: CancellationPreview) => targets.map(({ event: _, ...review }) => review)
  // Returns the month and day of each occurrence: "2032-05-24T10:00:00" becomes "05-24". The range
  // covers all six default dates.
  async function days(uid: string): Promise<string[]> {
    const range = { after: '2032-05-01T00:00:00', before: '2032-07-01T00:00:00', timeZone: zone }
    const { items } = await listEvents(new CalendarsJmap(connection, accountId), range)
    return items.filter((item) => item.uid === uid).map(({ start }) => start.slice(5, 10))
  }

  test('removes the fourth and all later occurrences, once', async () => {
    const uid = await meeting()
    // 05-24 is the fourth Monday, so the first three remain.
    const selection = await cancellation(uid, 'RECURRENCE-ID;RANGE=THISANDFUTURE;TZID=Europe/Berlin:20320524T100000')
    const preview = await service().preview(selection)
    expect(preview).toMatchObject({
      scope: 'future',
      targets: [{ kind: 'truncate', event: { start: '2032-05-24T10:00:00' } }],
    })
    // Counts targets, not occurrences: three dates disappear, but only one event is truncated.
    expect(await service().remove(selection, reviewed(preview))).toEqual({ removed: 1, unchanged: false })
    expect(await days(uid)).toEqual(['05-03', '05-10', '05-17'])
    expect(await service().preview(selection)).toMatchObject({ alreadyRemoved: true })
    // Repeating the removal with the old preview must succeed without changing anything.
    expect(await service().remove(selection, reviewed(preview))).toEqual({ removed: 0, unchanged: true })
  })

  test('removes an added occurrence after the end of the rule', async () => {
    // The rule ends on 05-10, and the empty exception adds 05-20. Shortening the rule alone
    // wouldn't remove that date.
    const uid = await meeting({
      recurrenceRule: { frequency: 'weekly', count: 2 },
      recurrenceOverrides: { '2032-05-20T10:00:00': {} },
    })
    expect(await days(uid)).toEqual(['05-03', '05-10', '05-20'])
    const selection = await cancellation(uid, 'RECURRENCE-ID;RANGE=THISANDFUTURE;TZID=Europe/Berlin:20320520T100000')
    const preview = await service().preview(selection)
    expect(await service().remove(selection, reviewed(preview))).toEqual({ removed: 1, unchanged: false })
    expect(await days(uid)).toEqual(['05-03', '05-10'])
    expect(await service().preview(selection)).toMatchObject({ alreadyRemoved: true })
  })

  test('removes one occurrence and keeps a moved one, also when retrying after a lost response', async () => {
    // Moves the occurrence of 05-10 to 05-11. It must survive when its neighbour on 05-17 is
    // removed.
    const moved = { title: 'Plans', duration: 'PT1H', start: '2032-05-11T10:00:00' }
    const uid = await meeting({ recurrenceOverrides: { '2032-05-10T10:00:00': moved } })
    const selection = await cancellation(uid, 'RECURRENCE-ID;TZID=Europe/Berlin:20320517T100000')
    const preview = await service().preview(selection)
    expect(preview).toMatchObject({ scope: 'occurrence', targets: [{ kind: 'exclude' }] })
    // A confirmation must match what the preview offered: excluding one date can't be turned into
    // deleting the whole series.
    const others = reviewed(preview).map((review) => ({ ...review, kind: 'destroy' }))
    await expect(service().remove(selection, others)).rejects.toMatchObject({ code: 'CANCELLATION_CHANGED' })

    // The server saves the change, but its response is lost. The first attempt therefore can't
    // tell whether it worked, and the second finds the date already gone.
    mail.faults.add({ at: 'CalendarEvent/set', effect: 'apply-then-drop' })
    const remove = () => service().remove(selection, reviewed(preview))
    await expect(remove()).rejects.toMatchObject({ code: 'CANCELLATION_UNVERIFIED' })
    expect(await remove()).toEqual({ removed: 0, unchanged: true })
    expect(await days(uid)).toEqual(['05-03', '05-11', '05-24', '05-31', '06-07'])
  })

  test('removes a canceled occurrence also after the series was changed', async () => {
    // The series has sequence 2 and the cancellation only 1. It still applies, because this
    // occurrence is already marked as cancelled.
    const exception = { title: 'Plans', duration: 'PT1H', status: 'cancelled' }
    const uid = await meeting({ sequence: 2, recurrenceOverrides: { '2032-05-17T10:00:00': exception } })
    const selection = await cancellation(uid, 'RECURRENCE-ID;TZID=Europe/Berlin:20320517T100000')
    expect(await service().preview(selection)).toMatchObject({ targets: [{ kind: 'exclude' }] })
  })

  test('keeps an occurrence that takes place after all', async () => {
    // Sequence 2 of this one occurrence is higher than the 1 of the cancellation, so the
    // cancellation is outdated even though the series has no sequence.
    const exception = { title: 'Plans', duration: 'PT1H', sequence: 2 }
    const uid = await meeting({ recurrenceOverrides: { '2032-05-17T10:00:00': exception } })
    const selection = await cancellation(uid, 'RECURRENCE-ID;TZID=Europe/Berlin:20320517T100000')
    await expect(service().preview(selection)).rejects.toMatchObject({ code: 'CANCELLATION_OLDER' })
  })

  test('keeps an occurrence that takes place after all according to a newer message', async () => {
    const uid = await meeting()
    // 08:00 UTC is 10:00 in Berlin, so this names the same occurrence as the later request, which
    // uses local time.
    const inUtc = ['DTSTART:20320517T080000Z', 'DURATION:PT1H', 'RECURRENCE-ID:20320517T080000Z']
    const selection = await cancellation(uid, ...inUtc)
    // Shows that the cancellation is valid until the newer message arrives.
    expect(await service().preview(selection)).toMatchObject({ targets: [{ kind: 'exclude' }] })
    // Makes the request arrive later than the cancellation.
    mail.clock.advance(1000)
    const confirmed = vevent(uid, ['RECURRENCE-ID;TZID=Europe/Berlin:20320517T100000'], '2032-05-17T10:00:00')
    // The calendar itself isn't updated. Only this message, stamped one day later, makes the
    // cancellation outdated.
    receiveFiles(
      server,
      'REQUEST',
      confirmed.map((line) => line.replace('DTSTAMP:20320101', 'DTSTAMP:20320102')),
    )
    await expect(service().preview(selection)).rejects.toMatchObject({ code: 'CANCELLATION_OLDER' })
  })

  test('stops if somebody else changes the event at the same time', async () => {
    const uid = await meeting()
    const selection = await cancellation(uid, 'RECURRENCE-ID;TZID=Europe/Berlin:20320517T100000')
    const preview = await service().preview(selection)
    // Changes the title just before the write is passed on, after the service has read the event.
    const fetcher: Fetcher = async (url, init) => {
      if (String(init?.body).includes('CalendarEvent/set'))
        await server.change(preview.targets[0]!.id, { title: 'New' })
      return connection.fetcher(url, init)
    }
    const slow = new CalendarMailCancel(withChanges(connection, { fetcher }), accountId, accountId)
    await expect(slow.remove(selection, reviewed(preview))).rejects.toMatchObject({ code: 'CANCELLATION_UNVERIFIED' })
    // All six dates remain, so the conflicting write removed nothing.
    expect(await days(uid)).toHaveLength(6)
  })

  test.each([
    ['a whole meeting', {}],
    ['an all-day meeting', { start: '2032-05-03T00:00:00', duration: 'P1D', ...allDay, recurrenceRule: null }],
  ])('removes %s without notifying anybody', async (_, more) => {
    const uid = await meeting(more)
    // An all-day meeting is cancelled with a start that is a date without a time.
    const selection = await cancellation(uid, ...('showWithoutTime' in more ? ['DTSTART;VALUE=DATE:20320503'] : []))
    const preview = await service().preview(selection)
    expect(preview).toMatchObject({ scope: 'series', targets: [{ kind: 'destroy', recurrenceId: null }] })
    expect(await service().remove(selection, reviewed(preview))).toEqual({ removed: 1, unchanged: false })
    expect(await days(uid)).toEqual([])
    // The organizer must not receive a reply just because the user removes the meeting.
    expect(mail.sent()).toEqual([])
  })

  test.runIf(server.name === 'Stalwart')('removes a meeting to which the user has responded since', async () => {
    // With sequence 1 on both sides, the time decides. The stored event was modified at 10:00 UTC,
    // so a cancellation from 09:00 is outdated and one from 11:00 applies.
    const modified = ['last-modified', {}, 'unknown', '20200101T100000Z']
    const uid = await meeting({ sequence: 1, iCalendar: { name: 'vevent', properties: [modified] } })
    // Replaces the timestamp of the message, which the shared `cancellation` helper can't do.
    const cancel = (time: string) =>
      vevent(uid, ['SEQUENCE:1', 'STATUS:CANCELLED']).map((line) => line.replace(/^DTSTAMP.*/, `DTSTAMP:${time}`))
    const preview = async (time: string) => {
      const messageId = receiveFiles(server, 'CANCEL', cancel(time))
      const selection = { messageId, partId: '', calendarAccountId: '' }
      const { items } = await calendarMailPreview(connection, accountId, selection)
      return service().preview({ messageId, partId: '', sourceRevision: items[0]!.sourceRevision })
    }
    await expect(preview('20200101T090000Z')).rejects.toMatchObject({ code: 'CANCELLATION_OLDER' })
    expect(await preview('20200101T110000Z')).toMatchObject({ targets: [{ kind: 'destroy' }] })
  })

  // Each row fails for its own reason: sequence 2 is higher than the 1 of the cancellation, the
  // user is the organizer, or a date without a time can't identify an occurrence at 10:00.
  test.each([
    ['an older cancellation', { sequence: 2 }, [], 'CANCELLATION_OLDER'],
    ["the user's own event", { organizerCalendarAddress: `mailto:${anna.login}` }, [], 'CANCELLATION_ORGANIZER'],
    ['an unconverted recurrence id', {}, ['RECURRENCE-ID;VALUE=DATE:20320517'], 'CANCELLATION_DATE_SCOPE'],
  ])('removes nothing: %s', async (_, more, lines, code) => {
    const uid = await meeting(more)
    await expect(service().preview(await cancellation(uid, ...lines))).rejects.toMatchObject({ code })
  })
})
