import type {
  EventAction,
  EventEditorView,
  EventLocation,
  EventTarget,
  GuestEntry,
  ReminderChoice,
  RepeatChoice,
} from '../../../shared/calendar.ts'
import { cutToBytes } from '../../../shared/plain-text.ts'
import type { CalendarSource } from '../../api/calendar-source.ts'
import type { CalendarSlot } from '../../lib/calendar-dates.ts'
import { descriptionAsText } from '../../safe-html/description-text.ts'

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

/** Whether the user's reminders are the user's own: the main peer has one set for all who share a calendar. */
export function hasOwnReminders({ legacyCalendarAlerts, primaryAccountId }: CalendarSource, account: string): boolean {
  return !legacyCalendarAlerts || account === primaryAccountId
}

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
    title: cutToBytes(title.replace(/\s+/g, ' '), LONGEST_TITLE),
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

export function formOf({ fields, recurring }: EventEditorView): EventForm {
  const { start, end, title, allDay, timeZone, calendarIds, locations, attendees, reminder } = fields
  const { freeBusyStatus, privacy, status, description, descriptionContentType } = fields
  return {
    ...{ start, end, title, allDay, timeZone, calendarIds, locations, attendees, reminder },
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

/** A stored description that nobody touched is not sent: its formatting would be lost. */
export function saveAction(target: EventTarget, form: EventForm, shown: EventForm, isDraft: boolean): SaveAction {
  const { description, ...fields } = form
  const isEdited = target.id === undefined || description !== shown.description
  return { kind: 'save', ...target, ...fields, isDraft, ...(isEdited && { description }) }
}
