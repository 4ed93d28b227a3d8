export interface CalendarRights {
  mayReadFreeBusy: boolean
  mayReadItems: boolean
  mayWriteAll: boolean
  mayWriteOwn: boolean
  mayUpdatePrivate: boolean
  mayRSVP: boolean
  mayShare: boolean
  mayDelete: boolean
}

export interface CalendarItem {
  id: string
  name: string
  description: string
  /** "#" with three or six hexadecimal digits, a color name, or null. */
  color: string | null
  timeZone: string | null
  isDefault: boolean
  isSubscribed: boolean
  isVisible: boolean
  sortOrder: number
  myRights: CalendarRights
  /** The mail server only lets people who may edit the calendar change its settings, even for themselves. */
  hasFixedSettings?: true
}

export interface CalendarList {
  state: string
  items: CalendarItem[]
}

/** An event, or one occurrence of a series, as lists and grids show it. */
export interface EventSummary {
  id: string
  location: string
  uid: string
  calendarIds: string[]
  title: string
  /** A local date-time, "2031-03-03T10:00:00". It is floating if `timeZone` is null. */
  start: string
  /** ISO 8601, "PT1H". */
  duration: string
  timeZone: string | null
  /** Whether it takes the whole day. */
  showWithoutTime: boolean
  status: string
  privacy: string
  /** The start that the series' rule gives this occurrence. */
  recurrenceId: string | null
  /** The series that this occurrence belongs to. */
  baseEventId: string | null
  recurring: boolean
  isDraft: boolean
  isOrigin: boolean
  /** The user has declined the invitation. Only lists contain this. */
  isDeclined?: boolean
}

/** A task. Its `start` is where the calendar shows it: the due time, or the start if there is none. */
export interface TaskSummary extends EventSummary {
  due: string
  progress: string
  /** 1 is the highest, 0 means none. */
  priority: number
}

/** Selects the events that overlap a range of local times. */
export interface EventRange {
  after: string
  before: string
  timeZone?: string
  /** Empty for all calendars. */
  calendarId?: string
  query?: string
  position?: number
  /** The `queryState` of the previous page. */
  queryState?: string
}

export interface EventPage {
  items: EventSummary[]
  tasks: TaskSummary[]
  /** Series that are not shown because they repeat so often that the mail server would list nothing else. */
  leftOut?: EventSummary[]
  /** The nearest day with a match, if a search has none in the range. */
  nearest?: string
  /** The number of events that were checked for this page. Some may be outside the range. */
  scanned: number
  /**
   * Identifies the last event that was checked. The next page starts after it, even if earlier events were added or
   * removed.
   */
  queryState: string
  total: null
  nextPosition: number | null
}

export interface EventAttachment {
  id: string
  name: string
  contentType: string
  size: number | null
  /** Identifies a file that the mail server stores for the event. */
  managedId: string | null
  /** The file is stored on the mail server and is downloaded through Tavro. */
  internal: boolean
  /** The address of a web link; null for an internal file. */
  url: string | null
}

export interface EventDetail extends EventSummary {
  attachments: EventAttachment[]
  reminderSummary: ReminderSummary
  description: string
  descriptionContentType: string
  descriptionTruncated: boolean
  locations: { name: string; description: string }[]
  /** Links to the online meeting and to the page of the event. */
  webPages: { name: string; url: string }[]
  participants: { name: string; address: string; status: string; organizer: boolean }[]
  participantsTruncated: boolean
  locationsTruncated: boolean
  freeBusyStatus: string
}

/** "keep" leaves the stored reminders as they are, "default" uses those of the calendar. */
export type ReminderChoice =
  | { mode: 'keep' | 'default' | 'none'; minutes?: number }
  /** From 0 to 10,080 minutes before the start. */
  | { mode: 'before'; minutes: number }

export interface ReminderSummary {
  mode: 'default' | 'none' | 'before' | 'other'
  minutes?: number
  count: number
  /** The text to show. */
  label: string
}

export type RepeatFrequency = 'daily' | 'weekly' | 'monthly' | 'yearly'

export type RepeatChoice =
  | { mode: 'keep' | 'none' }
  /** Repeats forever if `count` is null. */
  | { mode: RepeatFrequency; interval: number; count: number | null }

/** A guest or the organizer of an event, as the editor shows and returns them. */
export interface GuestEntry {
  id: string
  name: string
  email: string
  optional: boolean
  /** Set by the server, and ignored when the page sends it back. */
  organizer: boolean
}

export interface EventLocation {
  id: string
  name: string
  description: string
}

export type EventScope = 'series' | 'occurrence'

/** The properties of an event that the editor both receives and sends. */
interface EventFields {
  title: string
  start: string
  end: string
  timeZone: string | null
  allDay: boolean
  calendarIds: string[]
  privacy: string
  freeBusyStatus: string
  status: string
  isDraft: boolean
}

export interface EventEditorFields extends EventFields {
  attendees: GuestEntry[]
  description: string
  descriptionContentType: string
  locations: EventLocation[]
  reminder: { mode: 'keep' }
  reminderSummary: ReminderSummary
  repeat: { mode: 'keep' }
  recurrenceRule: Record<string, unknown> | null
  hasOverrides: boolean
}

export interface EventEditorView {
  /** The id of the series, also if one occurrence is edited. */
  id: string
  uid: string
  /** Sent with a change, which fails if the event has changed since. */
  revision: string
  selectionId: string
  scope: EventScope
  recurrenceId: string | null
  recurring: boolean
  /** Whether the event has guests. */
  scheduled: boolean
  notificationsAvailable: boolean
  fields: EventEditorFields & { reminderDefaultsAvailable: boolean }
}

/** The event or occurrence to change. */
export interface EventTarget {
  /** Undefined when creating an event. */
  id?: string
  /** For a new event, "urn:uuid:" and a UUID created by the page. A repeated request finds the event by it. */
  uid: string
  /** The `revision` of the editor view. Required with `id`. */
  revision?: string
  scope: EventScope
  /** `selectionId` and `recurrenceId` are required for one occurrence. */
  selectionId?: string
  recurrenceId?: string
  /** Required if the event has guests. */
  notifyParticipants?: boolean
}

export type EventAction = EventTarget &
  (
    | { kind: 'delete' }
    | ({
        kind: 'save'
        attendees?: GuestEntry[]
        description?: string
        locations?: EventLocation[]
        repeat: RepeatChoice
        reminder?: ReminderChoice
        /** Allows the change to remove the exceptions of the series. */
        clearOverrides?: boolean
        /** The event was moved or resized in a grid, so only its time changes. */
        timeOnly?: true
      } & EventFields)
  )

export interface EventActionResult {
  id: string
  /** There was nothing to change. */
  unchanged?: true
}

/** The event or occurrence, as the calendar listed it. */
export interface ReminderSelection {
  uid: string
  scope: EventScope
  recurrenceId: string | null
}

export interface ReminderView extends ReminderSelection {
  id: string
  selectionId: string
  revision: string
  defaultsAvailable: boolean
  /** Whether an occurrence can have its own reminder. */
  canOverride: boolean
  title: string
  reminderSummary: ReminderSummary
}

export interface ReminderAction extends ReminderSelection {
  id: string
  selectionId: string
  revision: string
  reminder: ReminderChoice
}

export interface CalendarManagerView extends CalendarList {
  mayCreate: boolean
}

export interface CalendarSettings {
  name?: string
  color?: string | null
  timeZone?: string | null
  isVisible?: boolean
  isSubscribed?: boolean
}

/** `state` and `expectedName` are what the page showed to the user. */
export type CalendarChange =
  | { kind: 'create'; state: string; fields: CalendarSettings }
  | { kind: 'update'; state: string; id: string; expectedName: string; fields: CalendarSettings }
  | { kind: 'default' | 'delete'; state: string; id: string; expectedName: string }

export interface AvailabilityResult {
  status: 'free' | 'busy' | 'unknown'
  /** Only for "unknown". */
  reason?: 'notFound' | 'notShared' | 'permissionUnknown' | 'rateLimited' | 'rangeTooLarge'
  periods: BusyPeriod[]
}

export interface BusyPeriod {
  utcStart: string
  utcEnd: string
  status: 'confirmed' | 'tentative' | 'unavailable'
}
