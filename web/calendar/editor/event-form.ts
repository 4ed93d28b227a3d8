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
import { type CalendarSlot, isoDateTime } from '../../lib/calendar-dates.ts'
import { descriptionAsText } from '../../safe-html/description-text.ts'
import { changedFields } from '../../ui/use-form.ts'
import { inZone, isUtc } from './event-times.ts'

/** What the fields of the editor hold. */
export interface EventForm extends CalendarSlot {
  title: string
  allDay: boolean
  /** Null is the same time on every clock. */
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

const LONGEST_TITLE = 1000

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
    // The subject of a message may have more than one line.
    title: truncateToBytes(title.replace(/\s+/g, ' '), LONGEST_TITLE),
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

/** When an event is, as it is told to somebody who lives by the clock of `zone`. A series keeps the clock that it follows. */
export function shownTimes(
  { fields, recurring }: EventEditorView,
  zone: string,
  { start, end }: CalendarSlot = fields,
): Pick<EventForm, 'start' | 'end' | 'timeZone'> {
  const { timeZone, allDay } = fields
  if (recurring || allDay || !isUtc(timeZone)) return { start, end, timeZone }
  const shown = (time: string) => isoDateTime(inZone(time, timeZone, zone))
  return { start: shown(start), end: shown(end), timeZone: zone }
}

export function formOf(view: EventEditorView, zone: string): EventForm {
  const { fields, recurring } = view
  const { title, allDay, calendarIds, locations, attendees, reminder } = fields
  const { freeBusyStatus, privacy, status, description, descriptionContentType } = fields
  return {
    ...shownTimes(view, zone),
    ...{ title, allDay, calendarIds, locations, attendees, reminder },
    ...{ freeBusyStatus, privacy, status },
    repeat: recurring ? fields.repeat : { mode: 'none' },
    description: descriptionAsText(description, descriptionContentType),
    clearOverrides: false,
  }
}

/** Which event, or which date of a series, a change is about. */
export function targetOf({ id, uid, revision, scope, selectionId, recurrenceId }: EventEditorView): EventTarget {
  return { id, uid, revision, scope, ...(recurrenceId && { selectionId, recurrenceId }) }
}

type SaveAction = Extract<EventAction, { kind: 'save' }>

const TIMES: (keyof EventForm)[] = ['start', 'end', 'timeZone', 'allDay', 'repeat']

/**
 * A stored description that nobody touched is not sent: its formatting would be lost. Times that nobody touched go back
 * as they are stored: where a clock has an hour twice, what it shows would not say which one was meant.
 */
export function saveAction(
  target: EventTarget,
  form: EventForm,
  shown: EventForm,
  stored?: EventEditorView['fields'],
): SaveAction {
  const { description, ...fields } = form
  const isEdited = target.id === undefined || description !== shown.description
  const isMoved = changedFields(shown, form).some((field) => TIMES.includes(field))
  const { start, end, timeZone } = isMoved || !stored ? form : stored
  return {
    kind: 'save',
    ...target,
    ...{ ...fields, start, end, timeZone },
    isDraft: stored?.isDraft ?? false,
    ...(isEdited && { description }),
  }
}
