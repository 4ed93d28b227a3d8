import { afterAll, describe, expect, test } from 'vitest'
import { anna, ben } from '../../../mailserver/test-people.ts'
import type { GuestEntry } from '../../../shared/calendar/calendar.ts'
import type { JsonObject } from '../../../shared/lib/json.ts'
import { families } from '../testing.ts'
import { CalendarActions } from '../writing/calendar-actions.ts'
import { attendeePatch, attendeeView } from './calendar-attendees.ts'

const servers = await families()
afterAll(() => Promise.all(servers.map(({ mail }) => mail.close())))
const { mail, connection, accountId } = servers[0]!
const actions = new CalendarActions(connection, accountId)

const guest = (email: string, more: Partial<GuestEntry> = {}): GuestEntry => ({
  ...{ id: email, name: 'Somebody', email, optional: false, organizer: false },
  ...more,
})
const place = (email: string, roles: string[], more: JsonObject = {}) => ({
  '@type': 'Participant',
  calendarAddress: `mailto:${email}`,
  roles: Object.fromEntries(roles.map((role) => [role, true])),
  ...more,
})
const meeting = {
  isOrigin: true,
  participants: {
    host: place(anna.login, ['owner', 'attendee'], { name: 'Anna' }),
    ben: place(ben.login, ['attendee', 'optional'], {
      name: 'Ben',
      participationStatus: 'accepted',
      expectReply: false,
    }),
    odd: place('an odd one', ['attendee'], { name: 'Odd', language: 'sv' }),
  },
}
const [host, second, odd] = attendeeView(meeting) as [GuestEntry, GuestEntry, GuestEntry]
const patch = (attendees: unknown, stored: JsonObject = meeting, scope = 'series') =>
  attendeePatch(actions, { attendees, scope }, stored)

describe('the guests of a meeting', () => {
  test('change nothing when they come back as they were, also for one date or a copy', async () => {
    expect(await patch(attendeeView(meeting), { ...meeting, isOrigin: false }, 'occurrence')).toEqual({})
    expect(await patch(undefined)).toEqual({})
  })

  test('keep their answers under another name, and lose them with another address', async () => {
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
    const moved = await patch([
      { ...host, name: 'Other' },
      { ...second, email: 'ben@example.org' },
    ])
    expect(moved.participants).toMatchObject({
      host: { name: 'Anna' },
      ben: { participationStatus: 'needs-action', expectReply: true, email: 'ben@example.org' },
    })
  })

  test('get the user as their owner, in the place that the user has among them', async () => {
    const fresh = await patch([guest(ben.login)], {})
    const [, key] = Object.keys(fresh.participants!)
    expect(key).toMatch(/^owner-[0-9a-f-]{36}$/)
    expect(fresh.participants![key!]).toMatchObject({
      email: anna.login,
      roles: { owner: true },
      participationStatus: 'accepted',
    })
    const among = await patch([guest(ben.login), guest(anna.login.toUpperCase(), { id: 'me' })], {})
    expect(Object.keys(among.participants!)).toEqual([ben.login, 'me'])
    expect(among.participants!.me).toMatchObject({ roles: { owner: true } })
    expect(await patch([], { participants: { ben: meeting.participants.ben }, isOrigin: true })).toEqual({
      participants: null,
    })
  })

  test.each<[string, unknown, string]>([
    ['two with one address', [host, second, guest(ben.login.toUpperCase())], 'INVALID_ATTENDEES'],
    ['a name with a tab', [host, guest('a@example.org', { name: 'a\tb' })], 'INVALID_ATTENDEES'],
    ['an odd address typed anew', [host, guest('an odd one')], 'INVALID_ATTENDEES'],
    ['too many', Array.from({ length: 201 }, (_, index) => guest(`${index}@example.org`)), 'INVALID_ATTENDEES'],
    ['no organizer', [second, odd], 'EVENT_ORGANIZER'],
    ['an organizer elsewhere', [{ ...host, email: 'a@example.org' }, second], 'EVENT_ORGANIZER'],
  ])('with %s are refused', async (_, attendees, code) => {
    await expect(patch(attendees)).rejects.toMatchObject({ code })
  })

  test('are changed by the organizer alone, and only with an address to write from', async () => {
    await expect(patch([host], { ...meeting, isOrigin: false })).rejects.toMatchObject({ code: 'EVENT_ORIGIN' })
    const { identities } = mail.account(anna.login).calendars
    for (const { id } of identities.all()) identities.remove(id)
    await expect(patch([guest(ben.login)], {})).rejects.toMatchObject({ code: 'CALENDAR_IDENTITY' })
  })
})
