import type { CalendarItem, EventRange } from '../../../shared/calendar/calendar.ts'
import type { FeedEvents, FeedRange, FeedSubscription } from '../../../shared/calendar/calendar-feeds.ts'
import type { CalendarSource } from '../../api/calendar-source.ts'
import { type Clock, pause } from '../../lib/clock.ts'
import { pluralize } from '../../lib/pluralize.ts'
import { errorMessage } from '../../lib/error-message.ts'
import {
  emptyPage,
  FEED_CALENDAR_PREFIX,
  feedCalendarRecord,
  isFeedCalendarId,
  type SubscribedEvent,
  subscribedEvent,
} from '../added-calendars.ts'
import { FeedQueue, type Feeds, withFeedQueue } from './feed-queue.ts'

/** What went wrong with a subscription, or is not shown of it. */
export interface FeedNotice {
  id: string
  name: string
  message: string
}

interface FeedReader {
  clock: Clock
  /** Rises when every calendar is to be asked for again; until then the answers are kept. */
  round(): number
  /** All notices of an account, in place of those before. */
  tell(accountId: string, notices: FeedNotice[]): void
  /** Something came after the events had been listed without it. */
  arrived(): void
}

interface Outcome {
  /** With a failure, the one before. */
  answer?: FeedEvents
  failure?: string
}

/** What is known of one feed in one stretch of time. */
interface Reading {
  feed: FeedSubscription
  round: number
  /** That of the round before, or what the server has kept, while this one's is awaited. */
  outcome: Outcome
  /** What the server has kept is there. Never fails, nor does the next. */
  known: Promise<void>
  ended: Promise<void>
  isOver: boolean
  /** The events were listed without it. */
  isMissed: boolean
  /** Of those who wait for it: nobody asks for what nobody wants any more. */
  signals: AbortSignal[]
  isGivenUp: boolean
}

type Ask = (kept: boolean) => Promise<FeedEvents | undefined>

interface Subscriptions {
  /** With a failure, those before. */
  items: FeedSubscription[]
  failure?: string
}

interface Wanted {
  accountId: string
  range: FeedRange
  signal: AbortSignal
}

/** So long the user's own events wait for all feeds together. */
const PATIENCE = 1500
/** Several that come late are shown together. */
const GATHERING = 250
const NOT_LISTED = 'Subscriptions could not load.'

/** Shows each subscribed calendar beside those of the mail server, in all that lists calendars or events. */
export function withSubscribedFeeds(source: CalendarSource, reader: FeedReader): CalendarSource {
  if (!source.feeds) return source
  const queue = new FeedQueue(reader.clock)
  const feeds = new SubscribedFeeds(source, source.feeds, queue, reader)
  return {
    ...source,
    feeds: withFeedQueue(source.feeds, queue),
    async calendars(accountId, signal) {
      const [own, added] = await Promise.all([source.calendars(accountId, signal), feeds.calendars(accountId, signal)])
      return [...own, ...added]
    },
    async tasks(accountId, wanted, signal) {
      return isFeedCalendarId(wanted.calendarId) ? emptyPage() : source.tasks(accountId, wanted, signal)
    },
    async list(accountId, wanted, signal) {
      const { calendarId, position } = wanted
      const isFeed = isFeedCalendarId(calendarId)
      const own = isFeed ? emptyPage() : source.list(accountId, wanted, signal)
      if (position || (calendarId && !isFeed)) return own
      const [page, added] = await Promise.all([own, feeds.events(accountId, wanted, signal)])
      return { ...page, items: [...page.items, ...added] }
    },
  }
}

class SubscribedFeeds {
  readonly #source: CalendarSource
  readonly #feeds: Feeds
  readonly #queue: FeedQueue
  readonly #reader: FeedReader
  readonly #lists = new Map<string, { round: number; list: Promise<Subscriptions> }>()
  readonly #readings = new Map<string, Reading>()
  /** They had their time already: nobody waits for them again before they have answered well. */
  readonly #late = new Set<string>()
  /** The last reading of each: the server refuses to read one feed twice at once. */
  readonly #last = new Map<string, Promise<void>>()
  #cancelNews = () => {}

  constructor(source: CalendarSource, feeds: Feeds, queue: FeedQueue, reader: FeedReader) {
    this.#source = source
    this.#feeds = feeds
    this.#queue = queue
    this.#reader = reader
  }

  async calendars(accountId: string, signal?: AbortSignal): Promise<CalendarItem[]> {
    const { items, failure } = await this.#subscriptions(accountId)
    signal?.throwIfAborted()
    if (failure)
      this.#reader.tell(accountId, [subscriptionsNotice(`${NOT_LISTED} Your other calendars are still available.`)])
    return items.map(feedCalendarRecord)
  }

  async events(
    accountId: string,
    { after, before, timeZone = 'UTC', calendarId, query = '' }: EventRange,
    signal = new AbortController().signal,
  ): Promise<SubscribedEvent[]> {
    const range = { from: epochMsOfBoundary(after, timeZone), to: epochMsOfBoundary(before, timeZone), timeZone }
    const { items, failure } = await this.#subscriptions(accountId)
    signal.throwIfAborted()
    const feeds = items.filter(({ id, visible }) => (calendarId ? FEED_CALENDAR_PREFIX + id === calendarId : visible))
    const readings = feeds.map((feed) => this.#read(feed, { accountId, range, signal }))
    await this.#waitFor(readings, signal)
    const trouble = failure ?? (calendarId && !feeds.length && 'This subscription was removed.')
    const notices = trouble ? [subscriptionsNotice(trouble)] : []
    this.#reader.tell(accountId, [...notices, ...readings.flatMap(noticesOf)])
    return readings.flatMap((reading) => eventsOf(accountId, reading, query))
  }

  #subscriptions(accountId: string): Promise<Subscriptions> {
    const round = this.#reader.round()
    const known = this.#lists.get(accountId)
    if (known?.round === round) return known.list
    const list = this.#list(accountId, known?.list)
    this.#lists.set(accountId, { round, list })
    for (const [key, reading] of this.#readings) if (reading.round < round - 1) this.#readings.delete(key)
    return list
  }

  async #list(accountId: string, before?: Promise<Subscriptions>): Promise<Subscriptions> {
    if (!this.#source.accounts.some(({ id }) => id === accountId))
      return { items: [], failure: 'This calendar account is unavailable.' }
    try {
      return { items: (await this.#feeds.list(accountId)).items }
    } catch (error) {
      return { items: (await before)?.items ?? [], failure: errorMessage(error, NOT_LISTED) }
    }
  }

  #read(feed: FeedSubscription, wanted: Wanted): Reading {
    const { accountId, range, signal } = wanted
    const { id, revision, visible } = feed
    const key = JSON.stringify([accountId, id, revision, range])
    const round = this.#reader.round()
    const known = this.#readings.get(key)
    if (known?.round === round && !known.isGivenUp) {
      known.signals.push(signal)
      return known
    }
    const { outcome = {} } = known ?? {}
    const state = { isOver: false, isMissed: false, isGivenUp: false }
    const nothing = Promise.resolve()
    const reading: Reading = { feed, round, outcome, signals: [signal], known: nothing, ended: nothing, ...state }
    this.#readings.set(key, reading)
    const ask = async (kept: boolean) => {
      reading.isGivenUp = reading.signals.every(({ aborted }) => aborted)
      // The server reads a hidden calendar only when it must.
      const force = !visible
      return reading.isGivenUp ? undefined : this.#feeds.events(accountId, { id, revision, force, cachedOnly: kept, range })
    }
    if (!outcome.answer) reading.known = this.#askKept(reading, ask)
    reading.ended = this.#ask(reading, ask)
    this.#last.set(id, reading.ended)
    return reading
  }

  /** Nobody has to wait for a host to see what it said before. */
  async #askKept(reading: Reading, ask: Ask): Promise<void> {
    try {
      const kept = await this.#queue.run(() => ask(true))
      if (kept && !isOld(kept)) this.#came(reading, { answer: kept })
      else if (kept && 'lastSuccessAt' in kept && kept.lastSuccessAt) this.#show(reading, { answer: kept })
    } catch {
      // It may be readable again once its host has been asked, which else says the same.
    }
  }

  async #ask(reading: Reading, ask: Ask): Promise<void> {
    const { id } = reading.feed
    const before = this.#last.get(id)
    await reading.known
    if (reading.isOver) return
    try {
      await before
      const answer = await this.#queue.run(() => ask(false), { isSlow: () => this.#late.has(id) })
      if (answer) this.#came(reading, { answer })
    } catch (error) {
      this.#came(reading, {
        answer: reading.outcome.answer,
        failure: errorMessage(error, 'This subscription could not load.'),
      })
    }
  }

  #came(reading: Reading, outcome: Outcome): void {
    reading.isOver = true
    if (!outcome.failure && !isStale(outcome.answer)) this.#late.delete(reading.feed.id)
    this.#show(reading, outcome)
  }

  #show(reading: Reading, outcome: Outcome): void {
    const isNews = contentOf(outcome) !== contentOf(reading.outcome)
    reading.outcome = outcome
    if (!reading.isMissed || !isNews) return
    this.#cancelNews()
    this.#cancelNews = this.#reader.clock.after(GATHERING, this.#reader.arrived)
  }

  async #waitFor(readings: Reading[], signal: AbortSignal): Promise<void> {
    const awaited = readings.filter(({ isOver }) => !isOver)
    if (awaited.length) {
      const patience = pause(this.#reader.clock, PATIENCE, signal)
      const come = awaited.map(({ feed, known, ended }) => (this.#late.has(feed.id) ? known : ended))
      await Promise.race([patience, Promise.all(come)])
    }
    for (const reading of readings) {
      reading.isMissed ||= !reading.isOver
      if (!reading.isOver) this.#late.add(reading.feed.id)
    }
  }
}

/** What the server had kept until its host is asked again. */
const isOld = (answer?: FeedEvents) => answer !== undefined && 'isDue' in answer && answer.isDue
const isStale = (answer?: FeedEvents) => answer !== undefined && 'stale' in answer && answer.stale

/** Nothing is wrong with the address then, and trying again does not help. */
const UNREADABLE =
  'Its file came, but could not be read. Some programs leave out the series of a changed date, without which none of it can be shown.'

function noticesOf({ feed: { id, name }, outcome: { answer, failure } }: Reading): FeedNotice[] {
  const notice = (message: string, about = id) => ({ id: about, name, message })
  if (failure) return [notice(failure)]
  if (!answer) return [notice('Still loading. Its events will appear as soon as they arrive.')]
  const notices: FeedNotice[] = []
  if (isOld(answer)) notices.push(notice('Being refreshed. Showing the last saved events.'))
  else if ('stale' in answer && answer.stale) {
    notices.push(
      notice(
        answer.lastSuccessAt
          ? 'Refresh failed. Showing the last saved events.'
          : 'This calendar could not load. Open Subscriptions to check its address or try again.',
      ),
    )
    if (answer.errorCode === 'FEED_PARSE') notices.push(notice(UNREADABLE, `${id}:unreadable`))
  }
  const { skippedTasks, skippedOthers } = answer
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

function eventsOf(accountId: string, { feed, outcome: { answer } }: Reading, query: string): SubscribedEvent[] {
  if (!answer) return []
  const { lastSuccessAt, stale } = 'stale' in answer ? answer : { lastSuccessAt: 0, stale: false }
  const words = query.trim().toLowerCase()
  return answer.events
    .filter(({ title, description, location }) => `${title} ${description} ${location}`.toLowerCase().includes(words))
    .map((event) => subscribedEvent(accountId, feed, event, { lastSuccessAt, stale }))
}

/** What of an outcome is shown. */
function contentOf({ answer, failure }: Outcome): string {
  const { events, skippedTasks, skippedOthers } = answer ?? {}
  return JSON.stringify([failure, events, skippedTasks, skippedOthers, isStale(answer), isOld(answer)])
}

function subscriptionsNotice(message: string): FeedNotice {
  return { id: 'subscriptions', name: 'Subscriptions', message }
}

/** A time on the clock of the zone, or an instant where it names its offset. */
function epochMsOfBoundary(time: string, timeZone: string): number {
  if (/(Z|[+-]\d\d:\d\d)$/.test(time)) return Date.parse(time)
  return Temporal.PlainDateTime.from(time).toZonedDateTime(timeZone).epochMilliseconds
}
