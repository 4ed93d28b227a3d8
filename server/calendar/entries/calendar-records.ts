/*
 * Converts calendars, events and tasks from loosely typed JSON into the shapes that the client
 * receives. Values of the wrong type are replaced by defaults, and long texts and lists are
 * limited. `eventSummary` is the common base: `taskSummary` feeds it a task reshaped as an event,
 * and `eventDetail` extends it with attachments, reminders, places, web pages and participants.
 * The small helpers at the end read maps of objects and are shared by these conversions.
 */
import type { CalendarItem, EventDetail, EventSummary, TaskSummary } from '../../../shared/calendar/calendar.ts'
import { isNonEmptyString, isObject, isWholeNumber, type JsonObject, trueKeys } from '../../../shared/lib/json.ts'
import type { ServerEntry } from '../../config-types.ts'
import { shortText } from '../../jmap/responses.ts'
import { reminderSummary } from './calendar-alerts.ts'
import { eventAttachments } from './calendar-links.ts'

/**
 * Accepts short or long hex colors and plain names made of letters. `#fff` and `teal` pass;
 * `rgb(1,2,3)` doesn't, and `calendarItem` then returns null.
 */
const COLOR = /^(#[0-9a-f]{3}|#[0-9a-f]{6}|[a-z]{1,30})$/i
const MAX_DESCRIPTION_LENGTH = 50_000
const MAX_URL_LENGTH = 4_096
const MAX_LOCATIONS = 50
const MAX_PARTICIPANTS = 100

/**
 * Missing flags have different defaults: a calendar is visible unless `isVisible` is exactly
 * false, but it is the default or subscribed only if the flag is exactly true. Each right has to
 * be granted explicitly in `myRights`.
 */
export function calendarItem(calendar: JsonObject): CalendarItem {
  const { id, name, description, color, timeZone, sortOrder } = calendar
  const rights = trueKeys(calendar.myRights)
  return {
    id: String(id),
    // On Stalwart, a new calendar of a group only has a name for the member who has created it.
    name: shortText(name) || 'Calendar',
    description: shortText(description, 5000),
    color: typeof color === 'string' && COLOR.test(color) ? color : null,
    timeZone: shortText(timeZone, 200) || null,
    isDefault: calendar.isDefault === true,
    isSubscribed: calendar.isSubscribed === true,
    isVisible: calendar.isVisible !== false,
    sortOrder: Number.isFinite(sortOrder) ? (sortOrder as number) : 0,
    myRights: {
      mayReadFreeBusy: rights.includes('mayReadFreeBusy'),
      mayReadItems: rights.includes('mayReadItems'),
      mayWriteAll: rights.includes('mayWriteAll'),
      mayWriteOwn: rights.includes('mayWriteOwn'),
      mayUpdatePrivate: rights.includes('mayUpdatePrivate'),
      mayRSVP: rights.includes('mayRSVP'),
      mayShare: rights.includes('mayShare'),
      mayDelete: rights.includes('mayDelete'),
    },
  }
}

/** Whether an event or a task is a series or an occurrence of one. */
function isRecurring(event: JsonObject): boolean {
  // A single occurrence may carry no rule of its own, so its `recurrenceId` is enough.
  return Boolean(event.recurrenceId) || isSeries(event)
}

/** Whether an event or a task has several occurrences. */
export function isSeries({ recurrenceRule, recurrenceRules, recurrenceOverrides }: JsonObject): boolean {
  // Works for arrays and maps alike. An empty `[]` or `{}` doesn't make a series.
  const isFilled = (value: unknown) => typeof value === 'object' && value !== null && Object.keys(value).length > 0
  return Boolean(recurrenceRule) || isFilled(recurrenceRules) || isFilled(recurrenceOverrides)
}

/** The duration of an event. If none is given, an all-day event takes one day. */
export function durationOf({ duration, showWithoutTime }: JsonObject): unknown {
  // Only a missing or null duration is replaced, so an all-day event with `P3D` keeps its three
  // days.
  return duration ?? (showWithoutTime === true ? 'P1D' : 'PT0S')
}

export function participantsOf({ participants }: JsonObject): JsonObject[] {
  return objects(participants)
}

export function eventSummary(event: JsonObject): EventSummary {
  // The location is the first one whose name isn't blank, or an empty string. An untitled private
  // event is labeled `Busy`. An entry marked `taskRecurrenceUnverified` counts as recurring even
  // if it has no rule or overrides.
  return {
    id: String(event.id),
    location:
      placesOf(event)
        .find(({ name }) => name.trim())
        ?.name.trim() ?? '',
    uid: shortText(event.uid, 2048),
    calendarIds: trueKeys(event.calendarIds),
    title: shortText(event.title) || (event.privacy === 'private' ? 'Busy' : 'Untitled event'),
    start: shortText(event.start, 40),
    duration: shortText(durationOf(event), 100),
    timeZone: typeof event.timeZone === 'string' ? shortText(event.timeZone, 200) : null,
    showWithoutTime: event.showWithoutTime === true,
    status: shortText(event.status, 40),
    privacy: shortText(event.privacy, 40),
    recurrenceId: shortText(event.recurrenceId, 40) || null,
    baseEventId: shortText(event.baseEventId, 2048) || null,
    recurring: event.taskRecurrenceUnverified === true || isRecurring(event),
    isDraft: event.isDraft === true,
    isOrigin: event.isOrigin === true,
  }
}

/**
 * Places a task in the calendar at the moment it is due, or at its start if it has no due date,
 * with no duration. A task that starts on the 1st and is due on the 5th therefore appears on the
 * 5th.
 */
export function taskSummary(task: JsonObject): TaskSummary {
  const due = shortText(task.due, 40)
  // The spread has to come first: the title after it replaces the event fallback, so that an
  // untitled private task reads `Untitled task` instead of `Busy`. A priority outside 0 to 9, or
  // one that isn't a whole number, becomes 0.
  return {
    ...eventSummary({ ...task, start: due || task.start, duration: 'PT0S' }),
    title: shortText(task.title) || 'Untitled task',
    due,
    progress: shortText(task.progress, 40) || 'needs-action',
    priority: isWholeNumber(task.priority, 0, 9) ? task.priority : 0,
  }
}

export function eventDetail(event: JsonObject, server: ServerEntry): EventDetail {
  const { description } = event
  // The full list is kept, because the truncation flag compares its length with the limit: 100
  // participants are complete, 101 are truncated.
  const participants = participantsOf(event)
  return {
    ...eventSummary(event),
    attachments: eventAttachments(event, server),
    reminderSummary: reminderSummary(event),
    description: shortText(description, MAX_DESCRIPTION_LENGTH),
    descriptionContentType: shortText(event.descriptionContentType, 100) || 'text/plain',
    descriptionTruncated: typeof description === 'string' && description.length > MAX_DESCRIPTION_LENGTH,
    locations: placesOf(event),
    webPages: webPagesOf(event),
    participants: participants.slice(0, MAX_PARTICIPANTS).map((participant) => ({
      name: shortText(participant.name),
      address: shortText(addressOf(participant)),
      status: shortText(participant.participationStatus, 100),
      organizer: trueKeys(participant.roles).some((role) => role === 'owner' || role === 'chair'),
    })),
    participantsTruncated: participants.length > MAX_PARTICIPANTS,
    locationsTruncated: objects(event.locations).length > MAX_LOCATIONS,
    freeBusyStatus: shortText(event.freeBusyStatus, 100),
  }
}

function addressOf({ email, calendarAddress, sendTo }: JsonObject): unknown {
  // The first filled address wins, in this order. If all are empty or missing, the result is
  // undefined.
  return [email, calendarAddress, isObject(sendTo) ? sendTo.imip : undefined].find((address) =>
    isNonEmptyString(address),
  )
}

function placesOf({ locations }: JsonObject): { name: string; description: string }[] {
  // Cutting here also limits where `eventSummary` looks for a name. `eventDetail` counts the uncut
  // map to tell whether places were left out.
  return objects(locations)
    .slice(0, MAX_LOCATIONS)
    .map(({ name, description }) => ({ name: shortText(name), description: shortText(description, 5000) }))
}

/** The web pages of an event and of its video calls. Phones store them separately from files and locations. */
function webPagesOf({ links, virtualLocations }: JsonObject): EventDetail['webPages'] {
  // `eventAttachments` rejects this relation, so a link isn't listed both as a file and as a web
  // page.
  const pages = objects(links).filter(({ rel }) => rel === 'describedby')
  // Video calls come first, and of several entries with the same address the first is kept, so the
  // name of the call wins. An entry without an address becomes the text `undefined` and fails the
  // check for `http`.
  return [...objects(virtualLocations), ...pages]
    .map(({ name, title, uri, href }) => ({ name: shortText(name ?? title), url: String(uri ?? href) }))
    .filter(({ url }) => /^https?:/i.test(url) && url.length <= MAX_URL_LENGTH && URL.canParse(url))
    .slice(0, MAX_LOCATIONS)
    .filter(({ url }, index, pages) => pages.findIndex((page) => page.url === url) === index)
}

/**
 * Drops the keys and skips entries that aren't objects; anything but a map gives an empty list, so
 * callers needn't check.
 */
const objects = (map: unknown) => (isObject(map) ? Object.values(map).filter(isObject) : [])

export const isDone = ({ progress }: JsonObject) => progress === 'completed'
