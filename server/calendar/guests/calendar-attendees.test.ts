/*
 * Checks how an edited guest list becomes stored participants and how these are shown again, with
 * a calendar account on a test mail server behind it. Many cases change the entries that
 * attendeeView gives for one sample meeting and pass them to attendeePatch through the patch
 * helper; an empty stored event stands for a new one. The tests share one server and its
 * identities. The last two change these, so the order matters.
 */
import { afterAll, describe, expect, test } from 'vitest'
import { anna, ben } from '../../../mailserver/test-people.ts'
import type { GuestEntry } from '../../../shared/calendar/calendar.ts'
import { overridesOf } from '../../../shared/calendar/calendar-overrides.ts'
import type { JsonObject } from '../../../shared/lib/json.ts'
import { withChanges } from '../../jmap/testing.ts'
import { startCalendarServers } from '../testing.ts'
import { CalendarActions } from '../writing/calendar-actions.ts'
import { attendeePatch, attendeeView } from './calendar-attendees.ts'

const servers = await startCalendarServers()
afterAll(() => Promise.all(servers.map(({ mail }) => mail.close())))
const { mail, connection, accountId, put } = servers[0]!
const actions = new CalendarActions(connection, accountId)

const guest = (email: string, more: Partial<GuestEntry> = {}): GuestEntry => ({
  ...{ id: email, name: 'Somebody', email, optional: false, organizer: false },
  ...more,
})
const participant = (email: string, roles: string[], more: JsonObject = {}) => ({
  '@type': 'Participant',
  calendarAddress: `mailto:${email}`,
  roles: Object.fromEntries(roles.map((role) => [role, true])),
  ...more,
})
/**
 * The three entries cover an organizer, a guest who has replied, and a guest whose address is not
 * a valid email address but must survive edits.
 */
const meeting = {
  isOrigin: true,
  participants: {
    host: participant(anna.login, ['owner', 'attendee'], { name: 'Anna' }),
    ben: participant(ben.login, ['attendee', 'optional'], {
      name: 'Ben',
      participationStatus: 'accepted',
      expectReply: false,
    }),
    odd: participant('an odd one', ['attendee'], { name: 'Odd', language: 'sv' }),
  },
}
const [host, second, odd] = attendeeView(meeting) as [GuestEntry, GuestEntry, GuestEntry]
const patch = (attendees: unknown, stored: JsonObject = meeting, scope = 'series') =>
  attendeePatch(actions, { attendees, scope }, stored)

describe('the guests of a meeting', () => {
  test('stay as they are when the editor sends them back unchanged', async () => {
    // The comparison with the stored guests comes first, so neither the occurrence scope nor the
    // missing origin raises an error here.
    expect(await patch(attendeeView(meeting), { ...meeting, isOrigin: false }, 'occurrence')).toEqual({})
    expect(await patch(undefined)).toEqual({})
  })

  test('contain the organizer once, also after KDE has written their address differently', async () => {
    const { host: owner, ben: invited } = meeting.participants
    const kde = { ...owner, calendarAddress: `MAILTO:${anna.login}`, roles: { owner: true } }
    // The entries host and kde carry the same address, one with a plain role and one with the
    // owner role, so three stored participants have to come back as two guests.
    const organized = {
      participants: { host: { ...owner, roles: { required: true } }, ben: invited, kde },
      organizerCalendarAddress: kde.calendarAddress,
    }
    const [first, second] = ['2032-05-03T10:00:00', '2032-05-04T10:00:00'] as const
    // Puts the same participants into a changed occurrence, so that the loop below checks both the
    // series and the override after a round trip through the server.
    const recurrenceOverrides = { [second]: { title: 'Talk', ...organized } }
    const recurrenceRule = { frequency: 'daily', count: 2 }
    const id = await put({ title: 'Talks', start: first, recurrenceRule, recurrenceOverrides, ...organized })
    const { list } = await actions.calendars.readEvents([id])
    for (const event of [list[0]!, overridesOf(list[0]!)[second]!])
      expect(attendeeView(event)).toMatchObject([{ email: anna.login, organizer: true }, { email: ben.login }])
  })

  test('keep their response when their name changes, and lose it when their address does', async () => {
    const { participants } = await patch([
      host,
      { ...second, name: ' Benjamin ', optional: false },
      { ...odd, name: 'Even' },
    ])
    expect(participants).toMatchObject({
      ben: { name: 'Benjamin', participationStatus: 'accepted', expectReply: false, roles: { attendee: true } },
      odd: { name: 'Even', calendarAddress: 'mailto:an odd one', language: 'sv' },
    })
    expect(participants).not.toHaveProperty('ben.roles.optional')
    // The name of the host stays Anna because a stored organizer is copied as it is. Ben keeps his
    // key, which comes from the id of the entry, but his new address starts a fresh participant
    // without the accepted reply.
    const changed = await patch([
      { ...host, name: 'Other' },
      { ...second, email: 'ben@example.org' },
    ])
    expect(changed.participants).toMatchObject({
      host: { name: 'Anna' },
      ben: { participationStatus: 'needs-action', expectReply: true, email: 'ben@example.org' },
    })
  })

  test('include the user as the owner, also if they are already in the list', async () => {
    const created = await patch([guest(ben.login)], {})
    // The owner is added behind the guests, so theirs is the second key.
    const [, key] = Object.keys(created.participants!)
    expect(key).toMatch(/^owner-[0-9a-f-]{36}$/)
    expect(created.participants![key!]).toMatchObject({
      email: anna.login,
      roles: { owner: true },
      participationStatus: 'accepted',
    })
    // The address matches regardless of case, so the entry with the id "me" becomes the owner and
    // no generated key is added.
    const listed = await patch([guest(ben.login), guest(anna.login.toUpperCase(), { id: 'me' })], {})
    expect(Object.keys(listed.participants!)).toEqual([ben.login, 'me'])
    expect(listed.participants!.me).toMatchObject({ roles: { owner: true } })
    expect(await patch([], { participants: { ben: meeting.participants.ben }, isOrigin: true })).toEqual({
      participants: null,
    })
  })

  // The text in the row with an invalid address would pass for the entry "odd", but only because
  // that id already has it stored. The 201 entries are valid one by one and fail on the limit of
  // 200.
  test.each<[string, unknown, string]>([
    ['a duplicate address', [host, second, guest(ben.login.toUpperCase())], 'INVALID_ATTENDEES'],
    ['a name with a tab', [host, guest('a@example.org', { name: 'a\tb' })], 'INVALID_ATTENDEES'],
    ['an invalid address', [host, guest('an odd one')], 'INVALID_ATTENDEES'],
    ['too many entries', Array.from({ length: 201 }, (_, index) => guest(`${index}@example.org`)), 'INVALID_ATTENDEES'],
    ['no organizer', [second, odd], 'EVENT_ORGANIZER'],
    ['another address for the organizer', [{ ...host, email: 'a@example.org' }, second], 'EVENT_ORGANIZER'],
  ])('are rejected with %s', async (_, attendees, code) => {
    await expect(patch(attendees)).rejects.toMatchObject({ code })
  })

  test('are rejected with the address that has to be corrected', async () => {
    await expect(patch([host, second, guest('odd one@b.test')])).rejects.toThrow('"odd one@b.test" is not')
    await expect(patch([host, second, guest('BEN@tavro.test')])).rejects.toThrow('"BEN@tavro.test" is listed twice')
  })

  test('are invited from the main address of a group, not from one that it had before', async () => {
    const { identities } = mail.account(anna.login).calendars
    const [main] = identities.all()
    identities.remove(main!.id)
    // The old address goes in first, so simply taking the first identity would fail the test. The
    // session below belongs to Ben, which leaves the account name as the way to find the main
    // address.
    for (const calendarAddress of ['mailto:old@tavro.test', main!.calendarAddress])
      identities.add({ ...main!, id: identities.newId(), calendarAddress })
    const member = withChanges(connection, { session: { ...connection.session, username: ben.login } })
    const created = await attendeePatch(
      new CalendarActions(member, accountId),
      { attendees: [guest('a@example.org')], scope: 'series' },
      {},
    )
    expect(created).toMatchObject({ organizerCalendarAddress: `mailto:${anna.login}` })
  })

  test('can only be changed by the organizer, who needs a calendar identity', async () => {
    await expect(patch([host], { ...meeting, isOrigin: false })).rejects.toMatchObject({ code: 'EVENT_ORIGIN' })
    const { identities } = mail.account(anna.login).calendars
    // With the identities gone, there is no address to enter as the organizer. Tests that add an
    // owner have to run before this one.
    for (const { id } of identities.all()) identities.remove(id)
    await expect(patch([guest(ben.login)], {})).rejects.toMatchObject({ code: 'CALENDAR_IDENTITY' })
  })
})
