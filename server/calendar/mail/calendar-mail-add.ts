/*
 * Copies one event from a message into a calendar and confirms the result by reading it back. The
 * selected entry is looked up again, forwarded occurrences are settled, guests are dropped where
 * needed, and the rest is reduced to what may be stored. Rights and an existing copy are checked
 * before anything is created, so a repeated request returns the stored event with `alreadyPresent`
 * instead of adding a second one. After the create, the saved event is compared with the one that
 * was sent, and a difference counts as unverified.
 */
import type { MailEventAddResult } from '../../../shared/calendar/calendar-mail.ts'
import { overridesOf, rootOf, withOverrides } from '../../../shared/calendar/calendar-overrides.ts'
import { isObject, type JsonObject, objectOf } from '../../../shared/lib/json.ts'
import type { JmapConnection } from '../../jmap/connection.ts'
import type { WriteFailures } from '../../jmap/object-write.ts'
import { Failure } from '../../lib/failure.ts'
import { same } from '../../lib/revision.ts'
import { ReadOnlyJmap } from '../../mail/reading/read-only-jmap.ts'
import { asNewEntry } from '../conversion/file-times.ts'
import { eventSummary } from '../entries/calendar-records.ts'
import { withoutConvertedProperties } from '../entries/file-form.ts'
import { isLocalTime, localTime, toZonedTime } from '../local-time.ts'
import { isCalendarId } from '../reading/calendars.ts'
import { ruleForStalwart } from '../recurrence/rule-for-stalwart.ts'
import { asSingleEvent, recurrenceIdInOwnZone } from '../recurrence/single-event.ts'
import { isTooFrequent, TOO_FREQUENT } from '../recurrence/too-frequent.ts'
import { calendarAddress, organizerOf } from '../scheduling/calendar-address.ts'
import { hasBlob } from '../transfer/embedded-files.ts'
import { CalendarActions } from '../writing/calendar-actions.ts'
import { eventChanged, isUidRejected } from '../writing/event-failures.ts'
import { exceptionIdsOf, readStoredCopies, withoutMembers } from '../writing/stored-copies.ts'
import { isAddable, isSelection, methodOf, selectedEntry } from './mailed-entries.ts'
import { isStoredAlone, separateForwarded } from './mailed-occurrences.ts'
import { withModificationTime } from './versions.ts'

/** Members that the calendar sets itself, that concern only the message, or that are the sender's reminders. */
const EXCLUDED_MEMBERS = [
  'id',
  'baseEventId',
  'calendarIds',
  'isDraft',
  'isOrigin',
  'method',
  'utcStart',
  'utcEnd',
  'iCalComponent',
  'alerts',
  'useDefaultAlerts',
]
/**
 * Removed from the exceptions of a series. The same members of the event itself are covered by
 * EXCLUDED_MEMBERS.
 */
const REMINDER_MEMBERS = ['alerts', 'useDefaultAlerts']
const SCHEDULING_MEMBERS = ['participants', 'organizerCalendarAddress', 'replyTo']
/**
 * Left out on both sides when the saved event is compared with the one that was sent.
 */
const SERVER_MEMBERS = ['@type', 'iCalendar', 'created', 'updated']

/**
 * Serves the lookup in the message as well as the lookup in the calendar, so both end in the same
 * request to reload.
 */
const changed = () =>
  new Failure(
    409,
    'CALENDAR_FILE_CHANGED',
    'The calendar or attachment changed. Reload the preview before adding this event.',
  )
/**
 * Asking for a retry does no harm, because addFromMail looks for the uid again before it creates
 * anything.
 */
const unverified = () =>
  new Failure(
    409,
    'CALENDAR_ADD_UNVERIFIED',
    'The event could not be verified. Retry to check whether it is already in your calendar.',
  )

const WRITE_FAILURES: WriteFailures = {
  changed: eventChanged,
  noResponse: unverified,
  // A rejected uid isn't reported as a refusal of the event: the retry that `unverified` asks for
  // looks up the uid and can return the stored copy.
  rejected: (error) =>
    isUidRejected(error)
      ? unverified()
      : new Failure(
          422,
          'CALENDAR_ADD_REJECTED',
          'The server rejected this event. Check its destination calendar and file contents.',
        ),
}

/** Adds an event from a message to a calendar, without responding to the invitation or notifying anybody. */
export async function addFromMail(
  connection: JmapConnection,
  mailAccountId: unknown,
  calendarAccountId: unknown,
  action: unknown,
): Promise<MailEventAddResult> {
  const actions = new CalendarActions(connection, calendarAccountId)
  // The calendar is split off because `isSelection` gets only the members that identify the entry
  // in the message.
  const { calendarId, ...selection } = objectOf(action)
  if (!isSelection(selection) || !isCalendarId(calendarId))
    throw new Failure(400, 'INVALID_CALENDAR_ADD', 'Choose a previewed event and destination calendar.')
  const mail = new ReadOnlyJmap(connection, mailAccountId)
  const selected = await selectedEntry(mail, selection, changed)
  const { isStalwart } = actions.calendars
  if (!isAddable(selected.entry, selected.entries, isStalwart))
    throw new Failure(422, 'CALENDAR_ADD_UNAVAILABLE', 'This calendar message cannot be added as a new whole event.')
  // From here on, `entry` counts instead of `selected.entry`: the lookup of stored copies and the
  // create must use the same uid.
  const entry = separateForwarded(selected.entry, await isUidTaken(actions, selected.entry))
  const source = isStalwart ? withModificationTime(entry) : entry
  const event = newEvent(await withoutGuestsIfOrganizer(actions, source), calendarId, isStalwart)
  // `isOrigin` is set on a copy for this check only. The event that is created doesn't contain it,
  // because newEvent removes it.
  await actions.checkRights({ ...event, isOrigin: true })

  // A stored copy is returned as it is, even if its contents differ from those of the message.
  const [stored] = (await readStoredCopies(actions, entry.uid, 1, changed)).list
  if (stored) return { event: eventSummary(asSingleEvent(stored)), alreadyPresent: true }
  const { id } = await actions.create(event, { sendSchedulingMessages: false }, WRITE_FAILURES)
  return { event: eventSummary(asSingleEvent(await readSavedEvent(actions, id, event))), alreadyPresent: false }
}

/** Whether the calendar has another occurrence of the series to which a forwarded one belongs. */
async function isUidTaken(actions: CalendarActions, entry: JsonObject): Promise<boolean> {
  // Only published entries for a single occurrence need the lookup; for others, the calendar isn't
  // read here.
  if (!entry.recurrenceId || methodOf(entry) !== 'publish') return false
  const [stored] = (await readStoredCopies(actions, entry.uid, 1, changed)).list
  return Boolean(stored?.recurrenceId) && !isStoredAlone(entry, stored!, actions.calendars.isStalwart)
}

/**
 * Removes the guests of an entry that has no organizer, or the user as its organizer. Otherwise, the mail server would
 * email every change in the user's name to everybody whom an outsider has listed there.
 */
async function withoutGuestsIfOrganizer(actions: CalendarActions, entry: JsonObject): Promise<JsonObject> {
  const organizer = organizerOf(entry)
  const ownAddresses = (await actions.identities.organizers()).map((identity) =>
    calendarAddress(identity.calendarAddress),
  )
  // A meeting organized by somebody else keeps its guests and organizer.
  if (organizer && !ownAddresses.includes(organizer)) return entry
  const without = (event: JsonObject) =>
    Object.fromEntries(Object.entries(event).filter(([pointer]) => !SCHEDULING_MEMBERS.includes(rootOf(pointer))))
  // Exceptions can list guests of their own, so the same filter runs on the event and on each
  // exception.
  return withOverrides(without(entry), without)
}

/** Converts a mailed event for storing. Removes its reminders, which could make the mail server send email. */
function newEvent(entry: JsonObject, calendarId: string, isStalwart: boolean): JsonObject {
  checkTimes(entry)
  if (isTooFrequent(entry)) throw new Failure(422, 'CALENDAR_ADD_FREQUENCY', TOO_FREQUENT)
  const { recurrenceRule: rule } = entry
  // A missing `rscale` counts as Gregorian and case is ignored: "GREGORIAN" passes, while "HEBREW"
  // is refused.
  if (isObject(rule) && String(rule.rscale ?? 'gregorian').toLowerCase() !== 'gregorian')
    throw new Failure(
      422,
      'CALENDAR_ADD_RULE',
      'This event repeats according to a calendar system that is not supported here. Download the original calendar file.',
    )
  if (hasBlob(entry))
    throw new Failure(
      422,
      'CALENDAR_ADD_ATTACHMENT',
      'This event contains embedded files that cannot yet be transferred. Download the original calendar file.',
    )
  // The exceptions are taken out of `members` so that the filter for null values below doesn't
  // reach them: in a patch, null removes a member of the series.
  const { recurrenceOverrides, ...members } = withOverrides(asNewEntry(entry), (patch) => {
    const remaining = Object.entries(withoutConvertedProperties(patch)).filter(
      ([pointer]) => !REMINDER_MEMBERS.includes(rootOf(pointer)),
    )
    return Object.fromEntries(remaining)
  })
  const included = Object.entries(members).filter(([name, value]) => value !== null && !EXCLUDED_MEMBERS.includes(name))
  // The order matters, because later members replace earlier ones: on Stalwart, the converted rule
  // takes the place of the original. The event ends up in the chosen calendar only. Other servers
  // are told explicitly not to add default reminders.
  return {
    ...Object.fromEntries(included),
    ...(isStalwart && members.recurrenceRule ? { recurrenceRule: ruleForStalwart(members) } : {}),
    ...(isStalwart && recurrenceIdInOwnZone(members)),
    ...(recurrenceOverrides ? { recurrenceOverrides } : {}),
    calendarIds: { [calendarId]: true },
    ...(!isStalwart && { useDefaultAlerts: false }),
  }
}

/**
 * Refuses times that can't be read or calculated with. Errors from parsing and the RangeError
 * below end in the same 422.
 */
function checkTimes(entry: JsonObject): void {
  const { start, duration = 'PT0S', timeZone, showWithoutTime } = entry
  try {
    // Checks the original date of each exception and its new start. Without a new start, the date
    // itself is used twice.
    const times = Object.entries(overridesOf(entry)).flatMap(([date, patch]) => [date, patch.start ?? date])
    const { year } = localTime(start)
    const length = Temporal.Duration.from(String(duration))
    // All-day events and those without a time zone are calculated in UTC.
    const end = toZonedTime(start, showWithoutTime === true || !timeZone ? 'UTC' : String(timeZone)).add(length)
    // The start may be at most in 9998 and the end in 9999: 9998-12-31 plus P1D passes, plus P2Y
    // fails. A missing duration is zero and passes, but -PT1H fails.
    if (year < 1 || year > 9998 || length.sign < 0 || end.year > 9999 || !times.every(isLocalTime))
      throw new RangeError('Time out of range.')
  } catch {
    throw new Failure(422, 'CALENDAR_ADD_TIME', 'This calendar file has an unreadable date or duration.')
  }
}

async function readSavedEvent(actions: CalendarActions, id: string, event: JsonObject): Promise<JsonObject> {
  const { saved } = await actions.readBack(id, unverified)
  // Default reminders that are switched on count as a failure, because the event was sent without
  // any reminders.
  if (!saved || saved.uid !== event.uid || saved.useDefaultAlerts === true) throw unverified()
  const hasReminders = isObject(saved.alerts) && Object.keys(saved.alerts).length > 0
  const [actual, required] = [withoutMembers(saved, SERVER_MEMBERS), withoutMembers(event, SERVER_MEMBERS)]
  // The exceptions must have the same ids on both sides, so one that was lost or added while
  // saving is noticed.
  if (hasReminders || !same(exceptionIdsOf(saved), exceptionIdsOf(event)) || !actions.holds(actual, required))
    throw unverified()
  return saved
}
