import type { CalendarItem, EventRange } from '../../../shared/calendar/calendar.ts'
import type { FeedEvents, FeedRange, FeedSubscription } from '../../../shared/calendar/calendar-feeds.ts'
import { toSearchForm, toSearchText } from '../../../shared/lib/search-form.ts'
import type { CalendarSource } from '../../api/calendar-source.ts'
import { type Clock, pause } from '../../lib/clock.ts'
import { errorMessage } from '../../lib/error-message.ts'
import { pluralize } from '../../lib/pluralize.ts'
import {
  emptyPage,
  FEED_CALENDAR_PREFIX,
  feedCalendarRecord,
  isFeedCalendarId,
  type SubscribedEvent,
  subscribedEvent,
} from '../virtual-calendars.ts'
import { FeedQueue, type Feeds, withFeedQueue } from './feed-queue.ts'

/** Says what went wrong with a subscription, or which of its entries can't be shown. */
export interface FeedNotice {
  id: string
  name: string
  message: string
}

interface FeedOptions {
  clock: Clock
  /** The number of refreshes so far. Responses are kept until it changes. */
  refreshCount(): number
  /** Replaces all notices of an account. */
  setNotices(accountId: string, notices: FeedNotice[]): void
  /** Called when events have arrived after the calendar was displayed without them. */
  onLateEvents(): void
}

interface FeedResult {
  /** If there is an error, this is the previous response. */
  response?: FeedEvents
  error?: string
}

/** The request for one feed and one range of time. */
interface FeedRequest {
  feed: FeedSubscription
  refreshCount: number
  /** The previous or cached result until the host has responded. */
  result: FeedResult
  /** Resolves once the server has returned its saved copy. Never rejects, and neither does `finished`. */
  cached: Promise<void>
  finished: Promise<void>
  isFinished: boolean
  /** Whether the calendar was displayed before the host had responded. */
  isMissing: boolean
  /** The signals of everyone who waits for the response. If all are aborted, the request isn't sent. */
  signals: AbortSignal[]
  isCanceled: boolean
}

type FetchFeed = (cachedOnly: boolean) => Promise<FeedEvents | undefined>

interface Subscriptions {
  /** If there is an error, these are the previous subscriptions. */
  items: FeedSubscription[]
  error?: string
}

interface RequestContext {
  accountId: string
  range: FeedRange
  signal: AbortSignal
}

/** The maximum time that the user's own events wait for all feeds together. */
const FEEDS_TIMEOUT_MS = 1500
/** Feeds that arrive late within this time are displayed together. */
const LATE_EVENTS_DELAY_MS = 250
const LIST_ERROR = 'Subscriptions could not load.'

/** Adds the subscribed calendars and their events to those of the mail server. */
export function withSubscribedFeeds(source: CalendarSource, options: FeedOptions): CalendarSource {
  if (!source.feeds) return source
  const queue = new FeedQueue(options.clock)
  const feeds = new SubscribedFeeds(source, source.feeds, queue, options)
  return {
    ...source,
    feeds: withFeedQueue(source.feeds, queue),
    async calendars(accountId, signal) {
      const [own, added] = await Promise.all([source.calendars(accountId, signal), feeds.calendars(accountId, signal)])
      return [...own, ...added]
    },
    async tasks(accountId, range, signal) {
      return isFeedCalendarId(range.calendarId) ? emptyPage() : source.tasks(accountId, range, signal)
    },
    async list(accountId, range, signal) {
      const { calendarId, position } = range
      const isFeed = isFeedCalendarId(calendarId)
      const own = isFeed ? emptyPage() : source.list(accountId, range, signal)
      if (position || (calendarId && !isFeed)) return own
      const [page, added] = await Promise.all([own, feeds.events(accountId, range, signal)])
      return { ...page, items: [...page.items, ...added] }
    },
  }
}

class SubscribedFeeds {
  readonly #source: CalendarSource
  readonly #feeds: Feeds
  readonly #queue: FeedQueue
  readonly #options: FeedOptions
  readonly #lists = new Map<string, { refreshCount: number; list: Promise<Subscriptions> }>()
  readonly #requests = new Map<string, FeedRequest>()
  /** Feeds that didn't respond in time. They don't delay the calendar again until they have loaded successfully. */
  readonly #slowFeeds = new Set<string>()
  /** The last request for each feed. The server refuses to load a feed twice at the same time. */
  readonly #lastRequests = new Map<string, Promise<void>>()
  #cancelReload = () => {}

  constructor(source: CalendarSource, feeds: Feeds, queue: FeedQueue, options: FeedOptions) {
    this.#source = source
    this.#feeds = feeds
    this.#queue = queue
    this.#options = options
  }

  async calendars(accountId: string, signal?: AbortSignal): Promise<CalendarItem[]> {
    const { items, error } = await this.#subscriptions(accountId)
    signal?.throwIfAborted()
    if (error)
      this.#options.setNotices(accountId, [
        subscriptionsNotice(`${LIST_ERROR} Your other calendars are still available.`),
      ])
    return items.map(feedCalendarRecord)
  }

  async events(
    accountId: string,
    { after, before, timeZone = 'UTC', calendarId, query = '' }: EventRange,
    signal = new AbortController().signal,
  ): Promise<SubscribedEvent[]> {
    const range = { from: epochMsOfBoundary(after, timeZone), to: epochMsOfBoundary(before, timeZone), timeZone }
    const { items, error } = await this.#subscriptions(accountId)
    signal.throwIfAborted()
    const feeds = items.filter(({ id, visible }) => (calendarId ? FEED_CALENDAR_PREFIX + id === calendarId : visible))
    const requests = feeds.map((feed) => this.#request(feed, { accountId, range, signal }))
    await this.#waitFor(requests, signal)
    const problem = error ?? (calendarId && !feeds.length && 'This subscription was removed.')
    const notices = problem ? [subscriptionsNotice(problem)] : []
    this.#options.setNotices(accountId, [...notices, ...requests.flatMap(feedNotices)])
    return requests.flatMap((request) => feedEvents(accountId, request, query))
  }

  #subscriptions(accountId: string): Promise<Subscriptions> {
    const refreshCount = this.#options.refreshCount()
    const existing = this.#lists.get(accountId)
    if (existing?.refreshCount === refreshCount) return existing.list
    const list = this.#list(accountId, existing?.list)
    this.#lists.set(accountId, { refreshCount, list })
    for (const [key, request] of this.#requests) if (request.refreshCount < refreshCount - 1) this.#requests.delete(key)
    return list
  }

  async #list(accountId: string, previous?: Promise<Subscriptions>): Promise<Subscriptions> {
    if (!this.#source.accounts.some(({ id }) => id === accountId))
      return { items: [], error: 'This calendar account is unavailable.' }
    try {
      return { items: (await this.#feeds.list(accountId)).items }
    } catch (error) {
      return { items: (await previous)?.items ?? [], error: errorMessage(error, LIST_ERROR) }
    }
  }

  #request(feed: FeedSubscription, context: RequestContext): FeedRequest {
    const { accountId, range, signal } = context
    const { id, revision, visible } = feed
    const key = JSON.stringify([accountId, id, revision, range])
    const refreshCount = this.#options.refreshCount()
    const existing = this.#requests.get(key)
    if (existing?.refreshCount === refreshCount && !existing.isCanceled) {
      existing.signals.push(signal)
      return existing
    }
    const { result = {} } = existing ?? {}
    const state = { isFinished: false, isMissing: false, isCanceled: false }
    const resolved = Promise.resolve()
    const request: FeedRequest = {
      feed,
      refreshCount,
      result,
      signals: [signal],
      cached: resolved,
      finished: resolved,
      ...state,
    }
    this.#requests.set(key, request)
    const fetchFeed = async (cachedOnly: boolean) => {
      request.isCanceled = request.signals.every(({ aborted }) => aborted)
      // The server loads a hidden calendar only if it is forced to.
      const force = !visible
      return request.isCanceled
        ? undefined
        : this.#feeds.events(accountId, { id, revision, force, kept: cachedOnly, range })
    }
    if (!result.response) request.cached = this.#fetchCached(request, fetchFeed)
    request.finished = this.#fetchFresh(request, fetchFeed)
    this.#lastRequests.set(id, request.finished)
    return request
  }

  /** Shows the server's saved copy without waiting for the host. */
  async #fetchCached(request: FeedRequest, fetchFeed: FetchFeed): Promise<void> {
    try {
      const response = await this.#queue.run(() => fetchFeed(true))
      if (response && !isDue(response)) this.#finish(request, { response })
      else if (response && 'lastSuccessAt' in response && response.lastSuccessAt) this.#setResult(request, { response })
    } catch {
      // The saved copy may be damaged. The request to the host replaces it, or fails with the same error.
    }
  }

  async #fetchFresh(request: FeedRequest, fetchFeed: FetchFeed): Promise<void> {
    const { id } = request.feed
    const previous = this.#lastRequests.get(id)
    await request.cached
    if (request.isFinished) return
    try {
      await previous
      const response = await this.#queue.run(() => fetchFeed(false), { isSlow: () => this.#slowFeeds.has(id) })
      if (response) this.#finish(request, { response })
    } catch (error) {
      this.#finish(request, {
        response: request.result.response,
        error: errorMessage(error, 'This subscription could not load.'),
      })
    }
  }

  #finish(request: FeedRequest, result: FeedResult): void {
    request.isFinished = true
    if (!result.error && !isStale(result.response)) this.#slowFeeds.delete(request.feed.id)
    this.#setResult(request, result)
  }

  #setResult(request: FeedRequest, result: FeedResult): void {
    const hasChanged = visibleContent(result) !== visibleContent(request.result)
    request.result = result
    if (!request.isMissing || !hasChanged) return
    this.#cancelReload()
    this.#cancelReload = this.#options.clock.after(LATE_EVENTS_DELAY_MS, this.#options.onLateEvents)
  }

  async #waitFor(requests: FeedRequest[], signal: AbortSignal): Promise<void> {
    const pending = requests.filter(({ isFinished }) => !isFinished)
    if (pending.length) {
      const timeout = pause(this.#options.clock, FEEDS_TIMEOUT_MS, signal)
      const responses = pending.map(({ feed, cached, finished }) => (this.#slowFeeds.has(feed.id) ? cached : finished))
      await Promise.race([timeout, Promise.all(responses)])
    }
    for (const request of requests) {
      request.isMissing ||= !request.isFinished
      if (!request.isFinished) this.#slowFeeds.add(request.feed.id)
    }
  }
}

/** Whether this is a saved copy that is due for a refresh. */
const isDue = (response?: FeedEvents) => response !== undefined && 'isDue' in response && response.isDue
const isStale = (response?: FeedEvents) => response !== undefined && 'stale' in response && response.stale

/** Tells the user that the address is correct, and that trying again won't help. */
const INVALID_FILE =
  'The calendar was found, but it cannot be shown. It may have too many events, or its file may be invalid.'

function feedNotices({ feed: { id, name }, result: { response, error } }: FeedRequest): FeedNotice[] {
  const notice = (message: string, key = id) => ({ id: key, name, message })
  if (error) return [notice(error)]
  if (!response) return [notice('Still loading. Its events will appear when they are ready.')]
  const notices: FeedNotice[] = []
  if (isDue(response)) notices.push(notice('Refreshing. Showing the last saved events.'))
  else if ('stale' in response && response.stale) {
    notices.push(
      notice(
        response.lastSuccessAt
          ? 'Refresh failed. Showing the last saved events.'
          : 'This calendar could not load. Open Subscriptions to check its address or try again.',
      ),
    )
    if (response.errorCode === 'FEED_PARSE') notices.push(notice(INVALID_FILE, `${id}:unreadable`))
  }
  const { skippedTasks, skippedOthers } = response
  if (skippedTasks)
    notices.push(
      notice(
        `${pluralize(skippedTasks, 'task')} in this feed ${skippedTasks === 1 ? 'is' : 'are'} not shown as calendar events.`,
        `${id}:tasks`,
      ),
    )
  if (skippedOthers)
    notices.push(
      notice(
        `${skippedOthers} other ${skippedOthers === 1 ? 'entry' : 'entries'} in this feed cannot be shown.`,
        `${id}:others`,
      ),
    )
  return notices
}

function feedEvents(accountId: string, { feed, result: { response } }: FeedRequest, query: string): SubscribedEvent[] {
  if (!response) return []
  const { lastSuccessAt, stale } = 'stale' in response ? response : { lastSuccessAt: 0, stale: false }
  const searchText = toSearchText(query)
  return response.events
    .filter(({ title, description, location }) =>
      toSearchForm(`${title} ${description} ${location}`).includes(searchText),
    )
    .map((event) => subscribedEvent(accountId, feed, event, { lastSuccessAt, stale }))
}

/** Returns everything of a result that is visible, to detect changes. */
function visibleContent({ response, error }: FeedResult): string {
  const { events, skippedTasks, skippedOthers } = response ?? {}
  return JSON.stringify([error, events, skippedTasks, skippedOthers, isStale(response), isDue(response)])
}

function subscriptionsNotice(message: string): FeedNotice {
  return { id: 'subscriptions', name: 'Subscriptions', message }
}

/** Accepts a local time in `timeZone`, or a time with an offset. */
function epochMsOfBoundary(time: string, timeZone: string): number {
  if (/(Z|[+-]\d\d:\d\d)$/.test(time)) return Date.parse(time)
  return Temporal.PlainDateTime.from(time).toZonedDateTime(timeZone).epochMilliseconds
}
