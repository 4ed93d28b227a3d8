import type { FeedEvents, FeedExpansion, FeedRange, FeedSubscription } from '../../../shared/calendar/calendar-feeds.ts'
import { Failure } from '../../lib/failure.ts'
import type { Scope } from '../../vault/scope-files.ts'
import { expandCalendarFeed, feedCancelled } from './expand-feed.ts'
import { feedWindow } from './feed-events.ts'
import { type FeedCache, type FeedContent, type FeedStore, isFeedFailure } from './feed-store.ts'
import { type FeedFetchOptions, fetchCalendarFeed } from './fetch-feed.ts'

const MINUTE = 60_000
/** How soon after an attempt the user may ask for another. */
const FORCED_AFTER = 15_000
/** Of one person, whose hosts may all be silent. */
const MOST_AT_ONCE = 2
/** They say nothing of the feed. */
const PASSING = ['FEED_CHANGED', 'FEED_STORAGE', 'FEED_CANCELLED', 'FEED_BUSY']

interface FeedRequest {
  id: unknown
  revision: unknown
  range: unknown
  /** The user asks for a refresh. */
  force: boolean
  signal: AbortSignal
}

/** One subscription while it is worked on. */
interface Work {
  scope: Scope
  feed: FeedSubscription
  range: FeedRange
  signal: AbortSignal
}

/** Reads subscribed calendars again when it is time, and shows what they hold. */
export class FeedService {
  readonly store: FeedStore
  readonly #now: () => number
  readonly #transport: FeedFetchOptions
  /** By the feed that is read, whose it is. */
  readonly #running = new Map<string, string>()

  constructor(store: FeedStore, now: () => number, transport: FeedFetchOptions = {}) {
    this.store = store
    this.#now = now
    this.#transport = transport
  }

  async events(scope: Scope, { id, revision, range, force, signal }: FeedRequest): Promise<FeedEvents> {
    const window = feedWindow(range)
    const feed = this.store.config(scope, id, revision)
    if (!feed.visible && !force) return { events: [], skippedTasks: 0, skippedOthers: 0, hidden: true }
    const key = JSON.stringify([scope, feed.id])
    const person = JSON.stringify(scope.slice(0, 2))
    const ofPerson = Array.from(this.#running.values()).filter((other) => other === person).length
    if (this.#running.has(key) || ofPerson >= MOST_AT_ONCE)
      throw new Failure(429, 'FEED_BUSY', 'Other calendars are being refreshed. Try again shortly.')
    this.#running.set(key, person)
    try {
      return await this.#events({ scope, feed, range: window, signal }, force)
    } finally {
      this.#running.delete(key)
    }
  }

  async #events(work: Work, force: boolean): Promise<FeedEvents> {
    const { scope, feed, range, signal } = work
    const known = this.store.cache(scope, feed.id, feed.revision)
    const { cache, expansion } = this.#isDue(feed, known, force)
      ? await this.#refreshed(work, known)
      : { cache: known!, expansion: undefined }
    const shown = expansion ?? (cache.text === null ? undefined : await expandCalendarFeed(cache.text, range, signal))
    if (signal.aborted) throw feedCancelled()
    // It may have been removed or changed meanwhile.
    this.store.config(scope, feed.id, feed.revision)
    return {
      events: shown?.events ?? [],
      skippedTasks: shown?.skippedTasks ?? 0,
      skippedOthers: shown?.skippedOthers ?? 0,
      stale: cache.error !== null,
      errorCode: cache.error,
      lastCheckedAt: cache.attemptedAt,
      lastSuccessAt: cache.succeededAt,
      nextRefreshAt: cache.attemptedAt + interval(feed, cache),
    }
  }

  #isDue(feed: FeedSubscription, cache: FeedCache | undefined, force: boolean): boolean {
    if (!cache) return true
    const age = this.#now() - cache.attemptedAt
    // The clock may have been put back.
    return age < 0 || age >= interval(feed, cache) || (force && age >= FORCED_AFTER)
  }

  /** One attempt, noted whatever comes of it. Text that cannot be read never replaces text that can. */
  async #refreshed(work: Work, known?: FeedCache): Promise<{ cache: FeedCache; expansion?: FeedExpansion }> {
    const { scope, feed, signal } = work
    const save = (content: FeedContent) => this.store.saveCache(scope, feed, known, content)
    try {
      const { content, expansion } = await this.#read(work, known)
      return { cache: save(content), expansion }
    } catch (error) {
      const code = error instanceof Failure ? error.code : undefined
      if (signal.aborted || PASSING.includes(code ?? '')) throw error
      const { url, text, etag, modified, succeededAt } = known ?? NOTHING_READ
      const now = this.#now()
      const failed = {
        attemptedAt: now,
        // The clock may have been put back since.
        succeededAt: Math.min(succeededAt, now),
        error: isFeedFailure(code) ? code : 'FEED_UNAVAILABLE',
      }
      return { cache: save({ url: url ?? feed.url, text, etag, modified, ...failed }) }
    }
  }

  async #read({ feed, range, signal }: Work, known?: FeedCache) {
    const previous = known?.text ? known : undefined
    const download = await fetchCalendarFeed(feed.url, { ...this.#transport, previous, signal })
    if (signal.aborted) throw feedCancelled()
    const read = 'notModified' in download ? { ...previous!, url: download.url } : download
    const expansion = await expandCalendarFeed(read.text!, range, signal)
    if (signal.aborted) throw feedCancelled()
    const { url, text, etag, modified } = read
    const now = this.#now()
    const content: FeedContent = { url, text, etag, modified, attemptedAt: now, succeededAt: now, error: null }
    return { content, expansion }
  }
}

const NOTHING_READ = { url: undefined, text: null, etag: null, modified: null, succeededAt: 0 }

function interval({ refreshMinutes }: FeedSubscription, { error }: FeedCache): number {
  return (error === null ? refreshMinutes : 1) * MINUTE
}
