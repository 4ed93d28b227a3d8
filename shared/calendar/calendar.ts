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
  /** "#" with three or six hexadecimal digits, a colour's name, or null. */
  color: string | null
  timeZone: string | null
  isDefault: boolean
  isSubscribed: boolean
  isVisible: boolean
  sortOrder: number
  myRights: CalendarRights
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
  /** A local date-time, "2031-03-03T10:00:00"; without a zone when `timeZone` is null. */
  start: string
  /** ISO 8601, "PT1H". */
  duration: string
  timeZone: string | null
  /** All-day. */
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
  /** The user has told the organizer not to come. Lists alone say so. */
  isDeclined?: boolean
}

/** A task; its `start` is where a calendar shows it: when it is due, else when it starts. */
export interface TaskSummary extends EventSummary {
  due: string
  progress: string
  /** 1 is the highest, 0 means none. */
  priority: number
}

/** What to ask for: the events that overlap a time on the clock. */
export interface EventRange {
  after: string
  before: string
  timeZone?: string
  /** One calendar; empty for all. */
  calendarId?: string
  query?: string
  position?: number
  /** As the page before answered it. */
  queryState?: string
}

export interface EventPage {
  items: EventSummary[]
  tasks: TaskSummary[]
  /** Series that repeat so often that the mail server lists nothing beside them. */
  leftOut?: EventSummary[]
  /** For a search that finds nothing here: the nearest day on which it does. */
  nearest?: string
  /** How many candidates were looked at for this page; some may lie outside the range. */
  scanned: number
  /** Names the last candidate: the next page begins behind it, whatever has come or gone before it since. */
  queryState: string
  total: null
  nextPosition: number | null
}

export interface EventAttachment {
  id: string
  name: string
  contentType: string
  size: number | null
  /** Names a file that the mail server keeps for the event. */
  managedId: string | null
  /** The file lies on the mail server and is downloaded through Tavro. */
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
  /** Where it takes place online, and its own page. */
  webPages: { name: string; url: string }[]
  participants: { name: string; address: string; status: string; organizer: boolean }[]
  participantsTruncated: boolean
  locationsTruncated: boolean
  freeBusyStatus: string
}

/** "keep" leaves the stored reminders as they are, "default" takes the calendar's. */
export type ReminderChoice =
  | { mode: 'keep' | 'default' | 'none'; minutes?: number }
  /** From 0 to 10,080 minutes before the start. */
  | { mode: 'before'; minutes: number }

export interface ReminderSummary {
  mode: 'default' | 'none' | 'before' | 'other'
  minutes?: number
  count: number
  /** What to show. */
  label: string
}

export type RepeatFrequency = 'daily' | 'weekly' | 'monthly' | 'yearly'

export type RepeatChoice =
  | { mode: 'keep' | 'none' }
  /** `count` null repeats without end. */
  | { mode: RepeatFrequency; interval: number; count: number | null }

/** A guest of an event, as the editor shows and returns it. */
export interface GuestEntry {
  id: string
  name: string
  email: string
  optional: boolean
  /** Told by the server; ignored when it is sent back. */
  organizer: boolean
}

export interface EventLocation {
  id: string
  name: string
  description: string
}

export type EventScope = 'series' | 'occurrence'

/** The part of an event that the editor both shows and sends. */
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
  /** The series, also when one occurrence is edited. */
  id: string
  uid: string
  /** Binds a later save to what was shown here. */
  revision: string
  selectionId: string
  scope: EventScope
  recurrenceId: string | null
  recurring: boolean
  /** Guests take part. */
  scheduled: boolean
  notificationsAvailable: boolean
  fields: EventEditorFields & { reminderDefaultsAvailable: boolean }
}

/** Which event, or which date of a series, a change is about. */
export interface EventTarget {
  /** Missing for a new event. */
  id?: string
  /** For a new event "urn:uuid:" and a UUID made by the page, so that a repeated request finds it. */
  uid: string
  /** As the editor view gave it; needed with `id`. */
  revision?: string
  scope: EventScope
  /** Both for one occurrence. */
  selectionId?: string
  recurrenceId?: string
  /** Needed when guests take part. */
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
        /** Allows dropping the series' exceptions. */
        clearOverrides?: boolean
        /** Moved or resized in a grid: nothing but the time changes. */
        timeOnly?: true
      } & EventFields)
  )

export interface EventActionResult {
  id: string
  /** Nothing had to be written. */
  unchanged?: true
}

/** An event or occurrence as it was listed. */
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
  /** One occurrence can have a reminder of its own. */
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

/** `state` and `expectedName` are as the user was shown them. */
export type CalendarChange =
  | { kind: 'create'; state: string; fields: CalendarSettings }
  | { kind: 'update'; state: string; id: string; expectedName: string; fields: CalendarSettings }
  | { kind: 'default' | 'delete'; state: string; id: string; expectedName: string }

export interface AvailabilityResult {
  status: 'free' | 'busy' | 'unknown'
  /** Only with "unknown". */
  reason?: 'notFound' | 'notShared' | 'permissionUnknown' | 'rateLimited' | 'rangeTooLarge'
  periods: BusyPeriod[]
}

export interface BusyPeriod {
  utcStart: string
  utcEnd: string
  status: 'confirmed' | 'tentative' | 'unavailable'
}
