import type {
  EventAction,
  EventEditorView,
  EventLocation,
  EventTarget,
  GuestEntry,
  ReminderChoice,
  RepeatChoice,
} from '../../../shared/calendar/calendar.ts'
import { truncateToBytes } from '../../../shared/lib/plain-text.ts'
import { typedAddresses } from '../../../shared/mail/mail-address.ts'
import { type CalendarSlot, isoDateTime } from '../../lib/calendar-dates.ts'
import { isUtc } from '../../lib/local-date-time.ts'
import { descriptionAsText } from '../../safe-html/description-text.ts'
import { changedFields } from '../../ui/use-form.ts'
import { convertToZone } from './event-times.ts'

/** The values of the event editor. */
export interface EventForm extends CalendarSlot {
  title: string
  allDay: boolean
  /** Null for the same local time in every time zone. */
  timeZone: string | null
  calendarIds: string[]
  description: string
  locations: EventLocation[]
  attendees: GuestEntry[]
  repeat: RepeatChoice
  reminder: ReminderChoice
  freeBusyStatus: string
  privacy: string
  status: string
  clearOverrides: boolean
}

const MAX_TITLE_BYTES = 1000

export function newEvent(
  slot: CalendarSlot,
  {
    title = '',
    zone,
    calendarId,
    hasDefaults,
  }: { title?: string; zone: string; calendarId?: string; hasDefaults: boolean },
): EventForm {
  return {
    ...slot,
    // The subject of a message may contain line breaks.
    title: truncateToBytes(title.replace(/\s+/g, ' '), MAX_TITLE_BYTES),
    allDay: false,
    timeZone: zone,
    calendarIds: calendarId === undefined ? [] : [calendarId],
    description: '',
    locations: [],
    attendees: [],
    repeat: { mode: 'none' },
    reminder: { mode: hasDefaults ? 'default' : 'keep' },
    freeBusyStatus: 'busy',
    privacy: 'public',
    status: 'confirmed',
    clearOverrides: false,
  }
}

/**
 * Returns the times that the form shows. Single events in UTC are converted to `zone`. All others keep their own time
 * zone.
 */
export function displayTimes(
  { fields, recurring }: EventEditorView,
  zone: string,
  { start, end }: CalendarSlot = fields,
): Pick<EventForm, 'start' | 'end' | 'timeZone'> {
  const { timeZone, allDay } = fields
  if (recurring || allDay || !isUtc(timeZone)) return { start, end, timeZone }
  const toDisplayZone = (time: string) => isoDateTime(convertToZone(time, timeZone, zone))
  return { start: toDisplayZone(start), end: toDisplayZone(end), timeZone: zone }
}

export function toForm(view: EventEditorView, zone: string): EventForm {
  const { fields, recurring } = view
  const { title, allDay, calendarIds, locations, attendees, reminder } = fields
  const { freeBusyStatus, privacy, status, description, descriptionContentType } = fields
  return {
    ...displayTimes(view, zone),
    ...{ title, allDay, calendarIds, locations, attendees, reminder },
    ...{ freeBusyStatus, privacy, status },
    repeat: recurring ? fields.repeat : { mode: 'none' },
    description: descriptionAsText(description, descriptionContentType),
    clearOverrides: false,
  }
}

/** Returns the addresses of all guests. A field may contain several until it loses the focus. */
export function guestAddresses({ attendees }: EventForm): string[] {
  return [...new Set(attendees.flatMap(({ email }) => typedAddresses(email)))]
}

/** Identifies the event or the occurrence to change. */
export function toTarget({ id, uid, revision, scope, selectionId, recurrenceId }: EventEditorView): EventTarget {
  return { id, uid, revision, scope, ...(recurrenceId && { selectionId, recurrenceId }) }
}

type SaveAction = Extract<EventAction, { kind: 'save' }>

const TIME_FIELDS: (keyof EventForm)[] = ['start', 'end', 'timeZone', 'allDay', 'repeat']

/**
 * An unchanged description isn't sent, because it would lose its formatting. Unchanged times are sent as they are
 * stored, because local times are ambiguous when the clocks are set back.
 */
export function createSaveAction(
  target: EventTarget,
  form: EventForm,
  initial: EventForm,
  stored?: EventEditorView['fields'],
): SaveAction {
  const { description, ...fields } = form
  const isDescriptionEdited = target.id === undefined || description !== initial.description
  const isTimeEdited = changedFields(initial, form).some((field) => TIME_FIELDS.includes(field))
  const { start, end, timeZone } = isTimeEdited || !stored ? form : stored
  return {
    kind: 'save',
    ...target,
    ...{ ...fields, start, end, timeZone },
    isDraft: stored?.isDraft ?? false,
    ...(isDescriptionEdited && { description }),
  }
}
