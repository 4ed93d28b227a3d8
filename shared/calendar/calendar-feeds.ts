/** What the user decides about a subscribed calendar. */
export interface FeedFields {
  name: string
  url: string
  /** "#" and six hexadecimal digits. */
  color: string
  /** Shown among the user's own calendars. */
  visible: boolean
  /** From a quarter of an hour to seven days. */
  refreshMinutes: number
}

export interface FeedSubscription extends FeedFields {
  id: string
  revision: string
}

export interface FeedSubscriptionList {
  version: 1
  items: FeedSubscription[]
}

/** `id` is a UUID that the page makes; `expectedRevision` is null for a new subscription. */
export type FeedAction =
  | { kind: 'save'; id: string; expectedRevision: string | null; feed: FeedFields }
  | { kind: 'delete'; id: string; expectedRevision: string | null }

export interface FeedRange {
  /** Both in milliseconds. */
  from: number
  to: number
  /** In which times without a zone are read. */
  timeZone: string
}

/** One date of an event in a subscribed calendar. */
export interface FeedEvent {
  /** The same for the same date each time. */
  id: string
  uid: string
  recurrenceId: string | null
  title: string
  start: string
  duration: string
  timeZone: string | null
  showWithoutTime: boolean
  utcStart: string
  utcEnd: string
  description: string
  descriptionContentType: 'text/plain'
  location: string
  recurring: boolean
  readOnly: true
}

export interface FeedExpansion {
  events: FeedEvent[]
  /** How many tasks the feed has; none is shown. */
  skippedTasks: number
  /** How many entries are neither events nor tasks, such as those of a journal. */
  skippedOthers: number
}

interface FeedStatus {
  /** The last attempt to read the feed failed: these are the events of an earlier one. */
  stale: boolean
  errorCode: string | null
  /** In milliseconds; 0 for never. */
  lastCheckedAt: number
  lastSuccessAt: number
  nextRefreshAt: number
  /** It is time to read the feed again, which was not wanted. */
  isDue: boolean
}

export type FeedEvents = FeedExpansion & (FeedStatus | { hidden: true })

export interface CalendarFeedAnswers {
  'calendar-feeds': FeedSubscriptionList
  'calendar-feed-events': FeedEvents
}

export interface CalendarFeedRequests {
  'calendar-feeds': { accountId: string; action: FeedAction }
  'calendar-feed-events': {
    accountId: string
    id: string
    revision: string
    range: FeedRange
    force: boolean
    /** What was read before is enough, however old it is: its host is not asked. */
    kept?: boolean
  }
}
