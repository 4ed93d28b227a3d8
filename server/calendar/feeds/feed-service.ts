import type { FeedEvents, FeedExpansion, FeedRange, FeedSubscription } from '../../../shared/calendar/calendar-feeds.ts'
import { runLimitedPerUser } from '../../lib/concurrency.ts'
import { Failure } from '../../lib/failure.ts'
import type { Scope } from '../../vault/scope-files.ts'
import { expandCalendarFeed, feedCanceled } from './expand-feed.ts'
import { feedWindow } from './feed-events.ts'
import { type FeedCache, type FeedContent, type FeedStore, isFeedFailure } from './feed-store.ts'
import { type FeedFetchOptions, fetchCalendarFeed } from './fetch-feed.ts'

const MINUTE_MS = 60_000
/** How soon after an attempt the user can refresh a feed again. */
const MIN_REFRESH_INTERVAL_MS = 15_000
/** Per user, since all of their hosts may be unresponsive. */
const MAX_DOWNLOADS = 2
/** How many of these may be feeds that failed before, so that unavailable hosts do not block the others. */
const MAX_FAILING_DOWNLOADS = 1
/** Errors that have nothing to do with the feed, so they are not stored. */
const UNRELATED_ERRORS = ['FEED_CHANGED', 'FEED_STORAGE', 'FEED_CANCELLED', 'FEED_BUSY']

interface FeedRequest {
  id: unknown
  revision: unknown
  range: unknown
  /** The user has requested a refresh. */
  force: boolean
  /** Only returns cached events, however old. */
  cachedOnly: boolean
  signal: AbortSignal
}

/** A subscription that is being read. */
interface FeedContext {
  scope: Scope
  feed: FeedSubscription
  range: FeedRange
  signal: AbortSignal
}

/** Returns the events of subscribed calendars, and downloads the calendars again when they are due. */
export class FeedService {
  readonly store: FeedStore
  readonly #now: () => number
  readonly #transport: FeedFetchOptions
  /** The running downloads, each with its user. */
  readonly #downloads = new Map<string, string>()

  constructor(store: FeedStore, now: () => number, transport: FeedFetchOptions = {}) {
    this.store = store
    this.#now = now
    this.#transport = transport
  }

  async events(scope: Scope, { id, revision, range, force, cachedOnly, signal }: FeedRequest): Promise<FeedEvents> {
    const validRange = feedWindow(range)
    const feed = this.store.config(scope, id, revision)
    if (!feed.visible && !force) return { events: [], skippedTasks: 0, skippedOthers: 0, hidden: true }
    const context = { scope, feed, range: validRange, signal }
    const result = await runLimitedPerUser('cached calendars', 1, async () => {
      const cached = this.store.cache(scope, feed.id, feed.revision)
      const isDue = this.#isDue(feed, cached, force)
      return cachedOnly || !isDue ? this.#toEvents(context, cached ?? NEVER_READ, { isDue }) : undefined
    })
    return result ?? this.#refresh(context, force)
  }

  async #refresh(context: FeedContext, force: boolean): Promise<FeedEvents> {
    const { scope, feed } = context
    const cached = this.store.cache(scope, feed.id, feed.revision)
    const key = JSON.stringify([scope, feed.id])
    const user = JSON.stringify(scope.slice(0, 2))
    const downloadsOfUser = Array.from(this.#downloads.values()).filter((other) => other === user).length
    if (
      this.#downloads.has(key) ||
      downloadsOfUser >= (cached?.error && !force ? MAX_FAILING_DOWNLOADS : MAX_DOWNLOADS)
    )
      throw new Failure(429, 'FEED_BUSY', 'Other calendars are being refreshed. Try again shortly.')
    this.#downloads.set(key, user)
    try {
      const { cache, expansion } = await this.#download(context, cached)
      return await this.#toEvents(context, cache, { expansion })
    } finally {
      this.#downloads.delete(key)
    }
  }

  async #toEvents(
    { scope, feed, range, signal }: FeedContext,
    cache: FeedContent,
    { expansion, isDue = false }: { expansion?: FeedExpansion; isDue?: boolean },
  ): Promise<FeedEvents> {
    const content = expansion ?? (cache.text === null ? undefined : await expandCalendarFeed(cache.text, range, signal))
    if (signal.aborted) throw feedCanceled()
    // Throws if the subscription was removed or changed in the meantime.
    this.store.config(scope, feed.id, feed.revision)
    return {
      events: content?.events ?? [],
      skippedTasks: content?.skippedTasks ?? 0,
      skippedOthers: content?.skippedOthers ?? 0,
      stale: cache.error !== null,
      errorCode: cache.error,
      lastCheckedAt: cache.attemptedAt,
      lastSuccessAt: cache.succeededAt,
      nextRefreshAt: cache.attemptedAt + refreshIntervalOf(feed, cache),
      isDue,
    }
  }

  #isDue(feed: FeedSubscription, cache: FeedCache | undefined, force: boolean): boolean {
    if (!cache) return true
    const age = this.#now() - cache.attemptedAt
    // The system clock may have been set back.
    return age < 0 || age >= refreshIntervalOf(feed, cache) || (force && age >= MIN_REFRESH_INTERVAL_MS)
  }

  /** Downloads a feed, and stores the result even if that fails. Unreadable text never replaces readable text. */
  async #download(context: FeedContext, cached?: FeedCache): Promise<{ cache: FeedCache; expansion?: FeedExpansion }> {
    const { scope, feed, signal } = context
    const save = (content: FeedContent) => this.store.saveCache(scope, feed, cached, content)
    try {
      const { content, expansion } = await this.#fetch(context, cached)
      return { cache: save(content), expansion }
    } catch (error) {
      const code = error instanceof Failure ? error.code : undefined
      if (signal.aborted || UNRELATED_ERRORS.includes(code ?? '')) throw error
      const { url, text, etag, modified, succeededAt } = cached ?? { ...NEVER_READ, url: feed.url }
      const now = this.#now()
      const failure = {
        attemptedAt: now,
        // The system clock may have been set back.
        succeededAt: Math.min(succeededAt, now),
        error: isFeedFailure(code) ? code : 'FEED_UNAVAILABLE',
      }
      return { cache: save({ url, text, etag, modified, ...failure }) }
    }
  }

  async #fetch({ feed, range, signal }: FeedContext, cached?: FeedCache) {
    const previous = cached?.text ? cached : undefined
    const download = await fetchCalendarFeed(feed.url, { ...this.#transport, previous, signal })
    if (signal.aborted) throw feedCanceled()
    const feedText = 'notModified' in download ? { ...previous!, url: download.url } : download
    const expansion = await expandCalendarFeed(feedText.text!, range, signal)
    if (signal.aborted) throw feedCanceled()
    const { url, text, etag, modified } = feedText
    const now = this.#now()
    const content: FeedContent = { url, text, etag, modified, attemptedAt: now, succeededAt: now, error: null }
    return { content, expansion }
  }
}

const NEVER_READ: FeedContent = {
  ...{ url: '', text: null, etag: null, modified: null },
  ...{ attemptedAt: 0, succeededAt: 0, error: null },
}

function refreshIntervalOf({ refreshMinutes }: FeedSubscription, { error }: FeedContent): number {
  return (error === null ? refreshMinutes : 1) * MINUTE_MS
}
