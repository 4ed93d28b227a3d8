import type { CalendarItem, EventDetail, EventSummary, TaskSummary } from '../../../shared/calendar/calendar.ts'
import { type JsonObject, object, text, trueKeys, whole } from '../../../shared/lib/json.ts'
import type { ServerEntry } from '../../config-types.ts'
import { shortText } from '../../jmap/answers.ts'
import { reminderSummary } from './calendar-alerts.ts'
import { eventAttachments } from './calendar-links.ts'

const COLOR = /^(#[0-9a-f]{3}|#[0-9a-f]{6}|[a-z]{1,30})$/i
const LONGEST_DESCRIPTION = 50_000
const LONGEST_ADDRESS = 4_096
const MOST_LOCATIONS = 50
const MOST_PARTICIPANTS = 100

export function calendarItem(calendar: JsonObject): CalendarItem {
  const { id, name, description, color, timeZone, sortOrder } = calendar
  const rights = trueKeys(calendar.myRights)
  return {
    id: String(id),
    name: shortText(name),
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

/** Whether an event or a task has several dates, or is one of them. */
function isRecurring(event: JsonObject): boolean {
  return Boolean(event.recurrenceId) || repeats(event)
}

/** Whether an event or a task is a series itself. */
export function repeats({ recurrenceRule, recurrenceRules, recurrenceOverrides }: JsonObject): boolean {
  const filled = (value: unknown) => typeof value === 'object' && value !== null && Object.keys(value).length > 0
  return Boolean(recurrenceRule) || filled(recurrenceRules) || filled(recurrenceOverrides)
}

/** How long an event is: without an end, those of whole days take their day. */
export function lengthOf({ duration, showWithoutTime }: JsonObject): unknown {
  return duration ?? (showWithoutTime === true ? 'P1D' : 'PT0S')
}

export function participantsOf({ participants }: JsonObject): JsonObject[] {
  return objects(participants)
}

export function eventSummary(event: JsonObject): EventSummary {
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
    duration: shortText(lengthOf(event), 100),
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

export function taskSummary(task: JsonObject): TaskSummary {
  const due = shortText(task.due, 40)
  return {
    ...eventSummary({ ...task, start: due || task.start, duration: 'PT0S' }),
    title: shortText(task.title) || 'Untitled task',
    due,
    progress: shortText(task.progress, 40) || 'needs-action',
    priority: whole(task.priority, 0, 9) ? task.priority : 0,
  }
}

export function eventDetail(event: JsonObject, server: ServerEntry): EventDetail {
  const { description } = event
  const participants = participantsOf(event)
  return {
    ...eventSummary(event),
    attachments: eventAttachments(event, server),
    reminderSummary: reminderSummary(event),
    description: shortText(description, LONGEST_DESCRIPTION),
    descriptionContentType: shortText(event.descriptionContentType, 100) || 'text/plain',
    descriptionTruncated: typeof description === 'string' && description.length > LONGEST_DESCRIPTION,
    locations: placesOf(event),
    webPages: webPagesOf(event),
    participants: participants.slice(0, MOST_PARTICIPANTS).map((one) => ({
      name: shortText(one.name),
      address: shortText(addressOf(one)),
      status: shortText(one.participationStatus, 100),
      organizer: trueKeys(one.roles).some((role) => role === 'owner' || role === 'chair'),
    })),
    participantsTruncated: participants.length > MOST_PARTICIPANTS,
    locationsTruncated: objects(event.locations).length > MOST_LOCATIONS,
    freeBusyStatus: shortText(event.freeBusyStatus, 100),
  }
}

function addressOf({ email, calendarAddress, sendTo }: JsonObject): unknown {
  return [email, calendarAddress, object(sendTo) ? sendTo.imip : undefined].find((address) => text(address))
}

function placesOf({ locations }: JsonObject): { name: string; description: string }[] {
  return objects(locations)
    .slice(0, MOST_LOCATIONS)
    .map(({ name, description }) => ({ name: shortText(name), description: shortText(description, 5000) }))
}

/** Phones keep the address of an event apart from its files, and that of a video call apart from its place. */
function webPagesOf({ links, virtualLocations }: JsonObject): EventDetail['webPages'] {
  const own = objects(links).filter(({ rel }) => rel === 'describedby')
  return [...objects(virtualLocations), ...own]
    .map(({ name, title, uri, href }) => ({ name: shortText(name ?? title), url: String(uri ?? href) }))
    .filter(({ url }) => /^https?:/i.test(url) && url.length <= LONGEST_ADDRESS && URL.canParse(url))
    .slice(0, MOST_LOCATIONS)
    .filter(({ url }, index, all) => all.findIndex((page) => page.url === url) === index)
}

const objects = (map: unknown) => (object(map) ? Object.values(map).filter(object) : [])

export const isDone = ({ progress }: JsonObject) => progress === 'completed'
