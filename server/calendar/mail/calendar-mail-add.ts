import type { MailEventAddResult } from '../../../shared/calendar/calendar-mail.ts'
import { overridesOf, rootOf } from '../../../shared/calendar/calendar-overrides.ts'
import { type JsonObject, object } from '../../../shared/lib/json.ts'
import type { JmapConnection } from '../../jmap/connection.ts'
import type { WriteWords } from '../../jmap/object-write.ts'
import { Failure } from '../../lib/failure.ts'
import { same } from '../../lib/revision.ts'
import { ReadOnlyJmap } from '../../mail/reading/read-only-jmap.ts'
import { asKept, withoutFileForm } from '../conversion/file-times.ts'
import { eventSummary } from '../entries/calendar-records.ts'
import { isLocalTime, localTime, placed } from '../local-time.ts'
import { isCalendarId } from '../reading/calendars.ts'
import { differences } from '../reading/event-changes.ts'
import { isTooFrequent, TOO_FREQUENT } from '../recurrence/frequent-dates.ts'
import { listedRule } from '../recurrence/listed-end.ts'
import { asSingle, dateOnOwnClock } from '../recurrence/single-dates.ts'
import { calendarAddress, organizerOf } from '../scheduling/calendar-address.ts'
import { holdsBlob } from '../transfer/embedded-files.ts'
import { CalendarActions, eventChanged, namesUid } from '../writing/calendar-actions.ts'
import { datesOf, storedCopies, withoutMembers } from '../writing/stored-copies.ts'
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

const WORDS: WriteWords = {
  changed: eventChanged,
  lost: unverified,
  rejected: (error) =>
    namesUid(error)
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
  const { calendarId, ...selection } = object(action) ? action : {}
  if (!isSelection(selection) || !isCalendarId(calendarId))
    throw new Failure(400, 'INVALID_CALENDAR_ADD', 'Choose a previewed event and destination calendar.')
  const mail = new ReadOnlyJmap(connection, mailAccountId)
  const { entry, entries } = await selectedEntry(mail, selection, changed)
  const { isMainPeer } = actions.calendars
  if (!isWholeEvent(entry, entries, isMainPeer))
    throw new Failure(422, 'CALENDAR_ADD_UNAVAILABLE', 'This calendar message cannot be added as a new whole event.')
  const event = newEvent(await withoutOwnGuests(actions, entry), calendarId, isMainPeer)
  await actions.rights({ ...event, isOrigin: true })

  const [stored] = (await storedCopies(actions, entry.uid, 1, changed)).list
  if (stored) return { event: eventSummary(asSingle(stored)), alreadyPresent: true }
  const { id } = await actions.create(event, { sendSchedulingMessages: false }, WORDS)
  return { event: eventSummary(asSingle(await savedEvent(actions, id, event))), alreadyPresent: false }
}

/**
 * An entry without guests where it names the user as their organizer, or nobody: the mail server would take the user for
 * it, and tell all whom a stranger has listed of every change, in the user's name.
 */
async function withoutOwnGuests(actions: CalendarActions, entry: JsonObject): Promise<JsonObject> {
  const organizer = organizerOf(entry)
  const own = (await actions.organizers()).map((identity) => calendarAddress(identity.calendarAddress))
  if (organizer && !own.includes(organizer)) return entry
  const without = (event: JsonObject) =>
    Object.fromEntries(Object.entries(event).filter(([pointer]) => !GUESTS.includes(rootOf(pointer))))
  const dates = Object.entries(overridesOf(entry)).map(([date, patch]) => [date, without(patch)])
  return { ...without(entry), ...(dates.length > 0 && { recurrenceOverrides: Object.fromEntries(dates) }) }
}

/** A mailed event as it goes into a calendar: without reminders, so that no stranger makes the calendar send mail. */
function newEvent(entry: JsonObject, calendarId: string, isMainPeer: boolean): JsonObject {
  checkTimes(entry)
  if (isTooFrequent(entry)) throw new Failure(422, 'CALENDAR_ADD_FREQUENCY', TOO_FREQUENT)
  const { recurrenceRule: rule } = entry
  if (object(rule) && String(rule.rscale ?? 'gregorian').toLowerCase() !== 'gregorian')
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
  const { recurrenceOverrides, ...members } = asKept(entry)
  const taken = Object.entries(members).filter(([name, value]) => value !== null && !NOT_TAKEN.includes(name))
  const dates = Object.entries(overridesOf(entry)).map(([date, patch]) => {
    const kept = Object.entries(withoutFileForm(patch)).filter(([pointer]) => !REMINDERS.includes(rootOf(pointer)))
    return [date, Object.fromEntries(kept)]
  })
  return {
    ...Object.fromEntries(taken),
    ...(isMainPeer && members.recurrenceRule ? { recurrenceRule: listedRule(members) } : {}),
    ...(isMainPeer && dateOnOwnClock(members)),
    ...(recurrenceOverrides ? { recurrenceOverrides: Object.fromEntries(dates) } : {}),
    calendarIds: { [calendarId]: true },
    ...(!isMainPeer && { useDefaultAlerts: false }),
  }
}

function checkTimes(entry: JsonObject): void {
  const { start, duration = 'PT0S', timeZone, showWithoutTime } = entry
  try {
    const dates = Object.entries(overridesOf(entry)).flatMap(([date, patch]) => [date, patch.start ?? date])
    const { year } = localTime(start)
    const length = Temporal.Duration.from(String(duration))
    const end = placed(start, showWithoutTime === true || !timeZone ? 'UTC' : String(timeZone)).add(length)
    if (year < 1 || year > 9998 || length.sign < 0 || end.year > 9999 || !dates.every(isLocalTime))
      throw new RangeError('No such time.')
  } catch {
    throw new Failure(422, 'CALENDAR_ADD_TIME', 'This calendar file has an unreadable date or duration.')
  }
}

async function savedEvent(actions: CalendarActions, id: string, event: JsonObject): Promise<JsonObject> {
  const { list } = await actions.snapshot(id).catch(() => {
    throw unverified()
  })
  const saved = list.find((each) => each.id === id)
  if (!saved || saved.uid !== event.uid || saved.useDefaultAlerts === true) throw unverified()
  const hasReminders = object(saved.alerts) && Object.keys(saved.alerts).length > 0
  const [kept, wanted] = [withoutMembers(saved, OF_SERVER), withoutMembers(event, OF_SERVER)]
  const isKept = Object.keys(differences(kept, wanted, actions.calendars.isMainPeer)).length === 0
  if (hasReminders || !same(datesOf(saved), datesOf(event)) || !isKept) throw unverified()
  return saved
}
