import type { FeedEvents, FeedExpansion, FeedRange, FeedSubscription } from '../../../shared/calendar/calendar-feeds.ts'
import { Failure } from '../../lib/failure.ts'
import { inOwnTurn } from '../../lib/turns.ts'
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
/** Of these, they that failed before: so calendars whose hosts are off leave a place to the others. */
const MOST_FAILING = 1
/** They say nothing of the feed. */
const PASSING = ['FEED_CHANGED', 'FEED_STORAGE', 'FEED_CANCELLED', 'FEED_BUSY']

interface FeedRequest {
  id: unknown
  revision: unknown
  range: unknown
  /** The user asks for a refresh. */
  force: boolean
  /** What was read before is enough, however old it is. */
  kept: boolean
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

  async events(scope: Scope, { id, revision, range, force, kept, signal }: FeedRequest): Promise<FeedEvents> {
    const window = feedWindow(range)
    const feed = this.store.config(scope, id, revision)
    if (!feed.visible && !force) return { events: [], skippedTasks: 0, skippedOthers: 0, hidden: true }
    const work = { scope, feed, range: window, signal }
    const shown = await inOwnTurn('calendars read before', 1, async () => {
      const known = this.store.cache(scope, feed.id, feed.revision)
      const isDue = this.#isDue(feed, known, force)
      return kept || !isDue ? this.#shown(work, known ?? NEVER_READ, { isDue }) : undefined
    })
    return shown ?? this.#inPlace(work, force)
  }

  async #inPlace(work: Work, force: boolean): Promise<FeedEvents> {
    const { scope, feed } = work
    const known = this.store.cache(scope, feed.id, feed.revision)
    const key = JSON.stringify([scope, feed.id])
    const person = JSON.stringify(scope.slice(0, 2))
    const ofPerson = Array.from(this.#running.values()).filter((other) => other === person).length
    if (this.#running.has(key) || ofPerson >= (known?.error && !force ? MOST_FAILING : MOST_AT_ONCE))
      throw new Failure(429, 'FEED_BUSY', 'Other calendars are being refreshed. Try again shortly.')
    this.#running.set(key, person)
    try {
      const { cache, expansion } = await this.#refreshed(work, known)
      return await this.#shown(work, cache, { expansion })
    } finally {
      this.#running.delete(key)
    }
  }

  async #shown(
    { scope, feed, range, signal }: Work,
    cache: FeedContent,
    { expansion, isDue = false }: { expansion?: FeedExpansion; isDue?: boolean },
  ): Promise<FeedEvents> {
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
      isDue,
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
      const { url, text, etag, modified, succeededAt } = known ?? { ...NEVER_READ, url: feed.url }
      const now = this.#now()
      const failed = {
        attemptedAt: now,
        // The clock may have been put back since.
        succeededAt: Math.min(succeededAt, now),
        error: isFeedFailure(code) ? code : 'FEED_UNAVAILABLE',
      }
      return { cache: save({ url, text, etag, modified, ...failed }) }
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

const NEVER_READ: FeedContent = {
  ...{ url: '', text: null, etag: null, modified: null },
  ...{ attemptedAt: 0, succeededAt: 0, error: null },
}

function interval({ refreshMinutes }: FeedSubscription, { error }: FeedContent): number {
  return (error === null ? refreshMinutes : 1) * MINUTE
}
