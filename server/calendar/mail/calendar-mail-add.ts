import type { MailEventAddResult } from '../../../shared/calendar/calendar-mail.ts'
import { overridesOf, rootOf, withOverrides } from '../../../shared/calendar/calendar-overrides.ts'
import { asObject, isObject, type JsonObject } from '../../../shared/lib/json.ts'
import type { JmapConnection } from '../../jmap/connection.ts'
import type { WriteFailures } from '../../jmap/object-write.ts'
import { Failure } from '../../lib/failure.ts'
import { isSameJson } from '../../lib/revision.ts'
import { ReadOnlyJmap } from '../../mail/reading/read-only-jmap.ts'
import { asNewEntry } from '../conversion/file-times.ts'
import { eventSummary } from '../entries/calendar-records.ts'
import { withoutConvertedProperties } from '../entries/file-form.ts'
import { isLocalTime, localTime, toZonedTime } from '../local-time.ts'
import { isCalendarId } from '../reading/calendars.ts'
import { ruleForStalwart } from '../recurrence/rule-for-stalwart.ts'
import { asSingleEvent, recurrenceIdInOwnZone } from '../recurrence/single-event.ts'
import { isTooFrequent, TOO_FREQUENT } from '../recurrence/too-frequent.ts'
import { normalizeCalendarAddress, organizerOf } from '../scheduling/calendar-address.ts'
import { holdsBlob } from '../transfer/embedded-files.ts'
import { CalendarActions, eventChanged, isUidRejected } from '../writing/calendar-actions.ts'
import { exceptionIdsOf, readStoredCopies, withoutMembers } from '../writing/stored-copies.ts'
import { isSelection, isWholeEvent, selectedEntry } from './mailed-entries.ts'

/** What the calendar says of an event for itself, and what concerns the message alone. */
const NOT_TAKEN = [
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
const REMINDERS = ['alerts', 'useDefaultAlerts']
const GUESTS = ['participants', 'organizerCalendarAddress', 'replyTo']
const OF_SERVER = ['@type', 'iCalendar', 'created', 'updated']

const changed = () =>
  new Failure(
    409,
    'CALENDAR_FILE_CHANGED',
    'The calendar or attachment changed. Reload the preview before adding this event.',
  )
const unverified = () =>
  new Failure(
    409,
    'CALENDAR_ADD_UNVERIFIED',
    'The event could not be verified. Retry to check whether it is already in your calendar.',
  )

const WRITE_FAILURES: WriteFailures = {
  changed: eventChanged,
  noResponse: unverified,
  rejected: (error) =>
    isUidRejected(error)
      ? unverified()
      : new Failure(
          422,
          'CALENDAR_ADD_REJECTED',
          'The server rejected this event. Check its destination calendar and file contents.',
        ),
}

/** Puts an event from a message into a calendar. That answers no invitation, and nobody is told. */
export async function addFromMail(
  connection: JmapConnection,
  mailAccountId: unknown,
  calendarAccountId: unknown,
  action: unknown,
): Promise<MailEventAddResult> {
  const actions = new CalendarActions(connection, calendarAccountId)
  const { calendarId, ...selection } = asObject(action)
  if (!isSelection(selection) || !isCalendarId(calendarId))
    throw new Failure(400, 'INVALID_CALENDAR_ADD', 'Choose a previewed event and destination calendar.')
  const mail = new ReadOnlyJmap(connection, mailAccountId)
  const { entry, entries } = await selectedEntry(mail, selection, changed)
  const { isStalwart } = actions.calendars
  if (!isWholeEvent(entry, entries, isStalwart))
    throw new Failure(422, 'CALENDAR_ADD_UNAVAILABLE', 'This calendar message cannot be added as a new whole event.')
  const event = newEvent(await withoutOwnGuests(actions, entry), calendarId, isStalwart)
  await actions.rights({ ...event, isOrigin: true })

  const [stored] = (await readStoredCopies(actions, entry.uid, 1, changed)).list
  if (stored) return { event: eventSummary(asSingleEvent(stored)), alreadyPresent: true }
  const { id } = await actions.create(event, { sendSchedulingMessages: false }, WRITE_FAILURES)
  return { event: eventSummary(asSingleEvent(await savedEvent(actions, id, event))), alreadyPresent: false }
}

/**
 * An entry without guests where it names the user as their organizer, or nobody: the mail server would take the user for
 * it, and tell all whom a stranger has listed of every change, in the user's name.
 */
async function withoutOwnGuests(actions: CalendarActions, entry: JsonObject): Promise<JsonObject> {
  const organizer = organizerOf(entry)
  const own = (await actions.organizers()).map((identity) => normalizeCalendarAddress(identity.calendarAddress))
  if (organizer && !own.includes(organizer)) return entry
  const without = (event: JsonObject) =>
    Object.fromEntries(Object.entries(event).filter(([pointer]) => !GUESTS.includes(rootOf(pointer))))
  return withOverrides(without(entry), without)
}

/** A mailed event as it goes into a calendar: without reminders, so that no stranger makes the calendar send mail. */
function newEvent(entry: JsonObject, calendarId: string, isStalwart: boolean): JsonObject {
  checkTimes(entry)
  if (isTooFrequent(entry)) throw new Failure(422, 'CALENDAR_ADD_FREQUENCY', TOO_FREQUENT)
  const { recurrenceRule: rule } = entry
  if (isObject(rule) && String(rule.rscale ?? 'gregorian').toLowerCase() !== 'gregorian')
    throw new Failure(
      422,
      'CALENDAR_ADD_RULE',
      'This event repeats by the dates of another calendar system, which cannot be shown here. Download the original calendar file.',
    )
  if (holdsBlob(entry))
    throw new Failure(
      422,
      'CALENDAR_ADD_ATTACHMENT',
      'This event contains embedded files that cannot yet be transferred. Download the original calendar file.',
    )
  const { recurrenceOverrides, ...members } = withOverrides(asNewEntry(entry), (patch) => {
    const kept = Object.entries(withoutConvertedProperties(patch)).filter(
      ([pointer]) => !REMINDERS.includes(rootOf(pointer)),
    )
    return Object.fromEntries(kept)
  })
  const taken = Object.entries(members).filter(([name, value]) => value !== null && !NOT_TAKEN.includes(name))
  return {
    ...Object.fromEntries(taken),
    ...(isStalwart && members.recurrenceRule ? { recurrenceRule: ruleForStalwart(members) } : {}),
    ...(isStalwart && recurrenceIdInOwnZone(members)),
    ...(recurrenceOverrides ? { recurrenceOverrides } : {}),
    calendarIds: { [calendarId]: true },
    ...(!isStalwart && { useDefaultAlerts: false }),
  }
}

function checkTimes(entry: JsonObject): void {
  const { start, duration = 'PT0S', timeZone, showWithoutTime } = entry
  try {
    const dates = Object.entries(overridesOf(entry)).flatMap(([date, patch]) => [date, patch.start ?? date])
    const { year } = localTime(start)
    const length = Temporal.Duration.from(String(duration))
    const end = toZonedTime(start, showWithoutTime === true || !timeZone ? 'UTC' : String(timeZone)).add(length)
    if (year < 1 || year > 9998 || length.sign < 0 || end.year > 9999 || !dates.every(isLocalTime))
      throw new RangeError('No such time.')
  } catch {
    throw new Failure(422, 'CALENDAR_ADD_TIME', 'This calendar file has an unreadable date or duration.')
  }
}

async function savedEvent(actions: CalendarActions, id: string, event: JsonObject): Promise<JsonObject> {
  const { saved } = await actions.readBack(id, unverified)
  if (!saved || saved.uid !== event.uid || saved.useDefaultAlerts === true) throw unverified()
  const hasReminders = isObject(saved.alerts) && Object.keys(saved.alerts).length > 0
  const [kept, wanted] = [withoutMembers(saved, OF_SERVER), withoutMembers(event, OF_SERVER)]
  if (hasReminders || !isSameJson(exceptionIdsOf(saved), exceptionIdsOf(event)) || !actions.holds(kept, wanted)) throw unverified()
  return saved
}
