import { isChangedDate, overrideAt, rootOf, withOverrides } from '../../../shared/calendar/calendar-overrides.ts'
import { isObject, type JsonObject } from '../../../shared/lib/json.ts'
import { resultReference } from '../../jmap/batched-reads.ts'
import type { JmapConnection } from '../../jmap/connection.ts'
import { maxObjectsPerCall } from '../../jmap/limits.ts'
import { perUser } from '../../jmap/per-sign-in.ts'
import { objectsIn } from '../../jmap/responses.ts'
import { same } from '../../lib/revision.ts'
import { participantsOf } from '../entries/calendar-records.ts'
import { address, participantAddress } from '../entries/guest-address.ts'
import { isOrganizer, withoutReplies, withRepliesFrom, withRepliesToSeries } from '../entries/series-guests.ts'
import { formatLocalTime } from '../local-time.ts'
import { CalendarsJmap } from '../reading/calendars.ts'
import { differences } from '../reading/event-changes.ts'
import { addressesOfGroup, groupAccounts, isGroupMember } from '../reading/group-meetings.ts'
import { CalendarActions, type Snapshot } from '../writing/calendar-actions.ts'
import { EVENT_WRITE_FAILURES, eventChanged } from '../writing/event-failures.ts'
import { readStoredCopies } from '../writing/stored-copies.ts'

/** What the organizer of a meeting decides, also for a single occurrence. */
const ORGANIZER_MEMBERS = [
  ...['title', 'description', 'descriptionContentType', 'locations', 'virtualLocations', 'links', 'status', 'sequence'],
  ...['start', 'duration', 'timeZone', 'showWithoutTime', 'participants', 'organizerCalendarAddress'],
]
const SERIES_MEMBERS = [...ORGANIZER_MEMBERS, 'recurrenceRule', 'recurrenceOverrides']
/** Guests have to reply again if one of these changes. */
export const REPLIED_MEMBERS = ['start', 'duration', 'timeZone', 'showWithoutTime', 'recurrenceRule', 'status']

/**
 * Writes a meeting to the user's own calendar after they have changed it in a calendar that its organizer shares, and to
 * those of their groups. Stalwart notifies all other guests, but assumes that these need no invitation.
 *
 * The meeting is read by its id, because Stalwart finds new events by their uid only after a moment.
 */
export async function updateOwnCopy(actions: CalendarActions, id: string, uid: string): Promise<void> {
  const { connection, accountId, isStalwart } = actions.calendars
  const { primaryCalendarAccountId } = connection.session
  if (!isStalwart || !primaryCalendarAccountId || accountId === primaryCalendarAccountId) return
  const groups = groupAccounts(connection).filter((group) => group.id !== accountId)
  const [meetings, identities, organizers, groupGuests] = await Promise.all([
    actions.snapshot(id),
    actions.identities.ofUser(),
    actions.identities.organizers(),
    Promise.all(groups.map(async (group) => ({ id: group.id, addresses: await addressesOfGroup(connection, group) }))),
  ])
  const [ownAddresses, organizerAddresses] = [identities, organizers].map((list) =>
    list.map(({ calendarAddress }) => address(calendarAddress)),
  ) as [string[], string[]]
  const personalAddresses = ownAddresses.filter((own) => !groupGuests.some(({ addresses }) => addresses.includes(own)))
  const [meeting] = meetings.list
  const source = { meeting: meeting && (await actions.inSingleZone(meeting, meetings.state)), organizerAddresses }
  // Tavro sends them messages about the meetings of another group, from which Stalwart updates their calendars. These
  // messages have a higher sequence than the meeting, so a copy of it would look outdated.
  const updatedGroups = isGroupMember(connection, accountId) ? [] : groupGuests
  const guests = [{ id: primaryCalendarAccountId, addresses: personalAddresses }, ...updatedGroups]
  await Promise.all(
    guests.map(({ id, addresses }) => updateCopy(new CalendarActions(connection, id), addresses, uid, source)),
  )
}

/**
 * By group and UID, the meetings with which the user's copies were last compared. A copy can stay older than its meeting,
 * for example if only the reminders have changed.
 */
const comparedMeetingsOf = perUser(() => new Map<string, Map<unknown, JsonObject>>())

/**
 * Updates the user's own calendar after another member of a group has changed or deleted its meetings. Stalwart notifies
 * the user, but takes the address of the group for one of their own, and doesn't change their calendar.
 */
export async function updateCopiesFromGroup(connection: JmapConnection, groupId: string): Promise<void> {
  const { session } = connection
  if (!connection.isStalwart || !isGroupMember(connection, groupId)) return
  const [meetings = [], copies = []] = await Promise.all(
    [groupId, session.primaryCalendarAccountId].map((id) => upcomingEvents(new CalendarsJmap(connection, id))),
  )
  const meetingsByUid = new Map(meetings.map((meeting) => [meeting.uid, meeting]))
  const lastCompared = comparedMeetingsOf(session).get(groupId)
  const compared = new Map<unknown, JsonObject>()
  const actions = new CalendarActions(connection, groupId)
  for (const copy of copies) {
    const { uid } = copy
    const [previous, meeting] = [lastCompared?.get(uid), meetingsByUid.get(uid)]
    // If the meeting has disappeared, it may have been deleted.
    const isOutdated = previous ? !same(previous, meeting) : meeting !== undefined && isCopyOutdated(copy, meeting)
    try {
      if (isOutdated) await updateOwnCopy(actions, String((meeting ?? previous)!.id), String(uid))
      if (meeting) compared.set(uid, meeting)
    } catch {
      // A copy that can't be written must not affect the others. The next attempt includes it.
      if (previous) compared.set(uid, previous)
    }
  }
  comparedMeetingsOf(session).set(groupId, compared)
}

/**
 * Whether a copy may be older than the meeting. If an occurrence is deleted, the sequence stays the same. And if the guest
 * replies to the old time on a phone, the copy looks as new as the meeting.
 */
function isCopyOutdated(copy: JsonObject, meeting: JsonObject): boolean {
  return hasOldSequence(copy, meeting) || String(copy.updated) < String(meeting.updated) || copy.start !== meeting.start
}

function hasOldSequence(copy: JsonObject, meeting: JsonObject): boolean {
  return Number(copy.sequence ?? 0) < Number(meeting.sequence ?? 0)
}

export async function updateCopiesFromGroups(connection: JmapConnection): Promise<void> {
  await Promise.all(groupAccounts(connection).map(({ id }) => updateCopiesFromGroup(connection, id)))
}

async function upcomingEvents({ call, connection }: CalendarsJmap): Promise<JsonObject[]> {
  const query = call('CalendarEvent/query', {
    filter: { after: formatLocalTime(Temporal.Now.plainDateTimeISO('UTC').subtract({ days: 1 })) },
    sort: [{ property: 'start' }],
    limit: maxObjectsPerCall(connection),
    expandRecurrences: false,
  })
  const args = { ids: resultReference(query, '/ids'), properties: ['id', 'uid', 'sequence', 'updated', 'start'] }
  return objectsIn(await call('CalendarEvent/get', args), 'The events could not load.')
}

interface Source {
  /** Undefined if the meeting has been deleted. */
  meeting: JsonObject | undefined
  organizerAddresses: string[]
}

/** Writes a meeting to the calendar of the guest who has one of these addresses. */
async function updateCopy(
  actions: CalendarActions,
  addresses: string[],
  uid: string,
  { meeting, organizerAddresses }: Source,
): Promise<void> {
  const copies = await readStoredCopies(actions, uid, 1, eventChanged)
  const guestIn = (event: JsonObject) =>
    organizerAddresses.includes(address(event.organizerCalendarAddress))
      ? participantsOf(event).find((guest) => !isOrganizer(guest) && addresses.includes(participantAddress(guest)))
      : undefined

  const [copy] = copies.list
  // A single date that the guest has added without its series, which would replace it.
  if (copy?.recurrenceId) return
  const guest = meeting && guestIn(meeting)
  if (!guest) {
    if (copy && copy.status !== 'cancelled' && guestIn(copy))
      await write(await actions.withExceptions(copy, { status: 'cancelled' }, copies))
    return
  }
  if (copy) {
    const patch = await patchFor(copy, guestIn(copy), meeting, actions, copies)
    return Object.keys(patch).length > 0 ? write(patch) : undefined
  }
  if (guest.participationStatus === 'declined') return
  const { items } = await actions.calendars.calendars()
  const calendar = items.find(({ isDefault }) => isDefault) ?? items[0]
  if (!calendar) return
  // All other guests get the reminders of the organizer from Stalwart.
  const { alerts = null } = meeting
  const members = { ...membersFor({ alerts }, meeting), alerts }
  const filled = Object.fromEntries(Object.entries(members).filter(([, value]) => value !== null))
  const event = { '@type': 'Event', uid, ...filled, calendarIds: { [calendar.id]: true } }
  await actions.create(event, { sendSchedulingMessages: false }, EVENT_WRITE_FAILURES)

  async function write(patch: JsonObject): Promise<void> {
    const target = actions.writeTarget(copies, { sendSchedulingMessages: false })
    await actions.update(target, String(copy!.id), patch, EVENT_WRITE_FAILURES)
  }
}

/**
 * Returns the change that brings a guest's copy up to date. Keeps their reply, because Stalwart doesn't send a group what
 * its members reply on their phones.
 */
async function patchFor(
  copy: JsonObject,
  guest: JsonObject | undefined,
  meeting: JsonObject,
  actions: CalendarActions,
  copies: Snapshot,
): Promise<JsonObject> {
  const changes = differences(contentOf(copy), contentOf(meeting), true)
  if (!hasOldSequence(copy, meeting) && Object.keys(changes).length === 0) return {}
  const members = membersFor(copy, meeting)
  const isReplyOld = REPLIED_MEMBERS.some((name) => name in changes)
  const { participants } = isReplyOld ? members : withRepliesFrom({ participants: { guest } }, members)
  const { recurrenceOverrides, ...series }: JsonObject = { ...members, participants }
  const patch = differences(copy, series, true)
  const hasOtherExceptions = isReplyOld || 'recurrenceOverrides' in changes
  return hasOtherExceptions ? { ...patch, recurrenceOverrides } : actions.withExceptions(copy, patch, copies)
}

/** Returns what a guest's copy of a meeting gets from the organizer. Exceptions keep the guest's own reminders. */
function membersFor(copy: JsonObject | undefined, meeting: JsonObject): JsonObject {
  const series = withOverrides(meeting, (patch, date) => {
    if (!isChangedDate(patch)) return patch
    const answered = withRepliesToSeries(patch, meeting, date)
    const members = Object.entries(answered).filter(([pointer]) => ORGANIZER_MEMBERS.includes(rootOf(pointer)))
    // On Stalwart, exceptions don't inherit the reminders of their series.
    const { alerts } = (copy && overrideAt(copy, date)) ?? copy ?? {}
    return { ...Object.fromEntries(members), ...(isObject(alerts) && { alerts }) }
  })
  return Object.fromEntries(SERIES_MEMBERS.map((name) => [name, series[name] ?? null]))
}

/** Returns what an organizer has entered, without the replies of guests. */
function contentOf(event: JsonObject): JsonObject {
  const { sequence: _, ...content } = withoutReplies(membersFor(undefined, event))
  return content
}
