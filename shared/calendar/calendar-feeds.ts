/** The settings of a subscribed calendar. */
export interface FeedFields {
  name: string
  url: string
  /** "#" and six hexadecimal digits. */
  color: string
  /** Whether its events are shown. */
  visible: boolean
  /** From 15 minutes to seven days. */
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

/** `id` is a UUID created by the page. `expectedRevision` is null for a new subscription. */
export type FeedAction =
  | { kind: 'save'; id: string; expectedRevision: string | null; feed: FeedFields }
  | { kind: 'delete'; id: string; expectedRevision: string | null }

export interface FeedRange {
  /** `from` and `to` are in milliseconds since 1970. */
  from: number
  to: number
  /** The time zone of events for which the feed specifies none. */
  timeZone: string
}

/** One occurrence of an event in a subscribed calendar. */
export interface FeedEvent {
  /** Stays the same each time the feed is read. */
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
  /** The number of tasks in the feed, which are not shown. */
  skippedTasks: number
  /** The number of other entries that are not shown, such as journal entries and events without a readable time. */
  skippedOthers: number
}

interface FeedStatus {
  /** The feed could not be read, so these are the events of an earlier attempt. */
  stale: boolean
  errorCode: string | null
  /** In milliseconds since 1970; 0 if never. */
  lastCheckedAt: number
  lastSuccessAt: number
  nextRefreshAt: number
  /** The feed should be read again. Only set for a request with `kept`. */
  isDue: boolean
}

export type FeedEvents = FeedExpansion & (FeedStatus | { hidden: true })

export interface CalendarFeedResponses {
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
    /** Only returns cached events, however old, without a request to the host of the feed. */
    kept?: boolean
  }
}
