/*
 * Keeps calendar subscriptions and the last content of each feed in files, separately for each
 * scope. The list of a scope is one file, and each subscription has a cache file with its id in
 * the label. A change names the revision it is based on, and fails with FEED_CHANGED if that is
 * outdated. Nothing is awaited between comparing a revision and writing, so no other request of
 * this process comes in between. The same checks apply to content read from files and to a cache
 * about to be written.
 */
import type {
  FeedAction,
  FeedFields,
  FeedSubscription,
  FeedSubscriptionList,
} from '../../../shared/calendar/calendar-feeds.ts'
import { isNonEmptyLine, isObject, isWholeNumber, objectOf } from '../../../shared/lib/json.ts'
import {
  type Check,
  exactRecord,
  isAnything,
  isBoolean,
  listOf,
  nullable,
  variants,
} from '../../../shared/lib/record.ts'
import { isUuid } from '../../../shared/lib/uuid.ts'
import { Failure } from '../../lib/failure.ts'
import { type Scope, ScopeFiles, type ScopeStore } from '../../vault/scope-files.ts'
import { calendarFeedUrl, FEED_BYTES } from './feed-address.ts'

/**
 * The message in `#save` spells out this number.
 */
const MAX_FEEDS = 10
const MAX_NAME_BYTES = 255
const MAX_VALIDATOR_LENGTH = 1024
/**
 * Bytes that a file needs in addition to its text; `#files` subtracts them from the largest file
 * size.
 */
const ENCRYPTION_OVERHEAD = 28
const MAX_LIST_BYTES = 131_072
const MAX_CACHE_BYTES = 33_554_432

/** The errors that are stored. Texts from hosts never are. */
const FEED_FAILURES = [
  'FEED_UNAVAILABLE',
  'FEED_HTTP',
  'FEED_ADDRESS_BLOCKED',
  'FEED_SIZE',
  'FEED_ENCODING',
  'FEED_FORMAT',
  'FEED_REDIRECT',
  'FEED_URL',
  'FEED_PARSE',
  'FEED_COMPLEXITY',
]

/**
 * `FeedService` stores FEED_UNAVAILABLE in place of a code that is not in the list.
 */
export function isFeedFailure(code: unknown): code is string {
  return FEED_FAILURES.includes(String(code))
}

/** The result of the last attempts to read a feed, with the last readable text. */
export interface FeedContent {
  /** The URL after redirects. */
  url: string
  /**
   * Null until a feed was read successfully. Later failures keep the last text.
   */
  text: string | null
  /**
   * Sent back to the host, which can then answer that the feed is unchanged.
   */
  etag: string | null
  modified: string | null
  /** `attemptedAt` and `succeededAt` are in milliseconds since 1970; 0 if never. */
  attemptedAt: number
  succeededAt: number
  /**
   * Null after a success. Otherwise the feed counts as stale, and is due again after a minute
   * instead of `refreshMinutes`.
   */
  error: string | null
}

export interface FeedCache extends FeedContent {
  version: 1
  /**
   * New with each write, so that `saveCache` notices a refresh that finished in the meantime.
   */
  revision: string
  /**
   * The revision of the subscription. `cache` replaces it with the current one, since a new name
   * or color does not outdate the content.
   */
  configRevision: string
  /** The URL of the subscription at that time. */
  sourceUrl: string
}

/**
 * The URL is left open because the two callers treat it differently: `normalizeFields` converts
 * it, whereas `isSubscription` requires it to be converted already.
 */
const isFeed: Check<FeedFields> = exactRecord<FeedFields>({
  // Measures the trimmed name, which is what is stored. The limit is in bytes: 255 letters of
  // ASCII fit, but only 127 letters like "ä".
  name: (value): value is string =>
    isNonEmptyLine(value) && value.trim() !== '' && Buffer.byteLength(value.trim()) <= MAX_NAME_BYTES,
  url: isAnything as Check<string>,
  color: (value): value is string => /^#[0-9a-f]{6}$/i.test(String(value)),
  visible: isBoolean,
  refreshMinutes: (value): value is number => isWholeNumber(value, 15, 10_080),
})

/**
 * `expectedRevision` is null for a subscription that does not exist yet. The fields are checked in
 * `normalizeFields`, which has a more helpful message.
 */
const isAction = variants<FeedAction>({
  save: { id: isUuid, expectedRevision: nullable(isUuid), feed: isAnything as Check<FeedFields> },
  delete: { id: isUuid, expectedRevision: nullable(isUuid) },
})

const isNormalizedUrl = (value: unknown): value is string => {
  try {
    return calendarFeedUrl(value) === value
  } catch {
    return false
  }
}
const isValidator = nullable((value): value is string => isNonEmptyLine(value, MAX_VALIDATOR_LENGTH))
const hasCacheMembers = exactRecord<FeedCache>({
  version: (value): value is 1 => value === 1,
  revision: isUuid,
  configRevision: isUuid,
  sourceUrl: isNormalizedUrl,
  url: isNormalizedUrl,
  text: nullable((value): value is string => typeof value === 'string' && isFeedText(value)),
  etag: isValidator,
  modified: isValidator,
  attemptedAt: isWholeNumber,
  succeededAt: isWholeNumber,
  error: nullable(isFeedFailure),
})

const isFeedText = (value: string) => value !== '' && Buffer.byteLength(value) <= FEED_BYTES

function isCache(value: unknown): value is FeedCache {
  if (!hasCacheMembers(value) || value.succeededAt > value.attemptedAt) return false
  // Without a text there must be no validators: a host could answer that the feed is unchanged,
  // and there would be nothing to show.
  return value.text !== null || (value.succeededAt === 0 && value.etag === null && value.modified === null)
}

function isList(value: unknown): value is FeedSubscriptionList {
  if (!isObject(value) || value.version !== 1 || !listOf(isSubscription, MAX_FEEDS)(value.items)) return false
  // Two subscriptions with the same id would share a cache file.
  return new Set(value.items.map(({ id }) => id)).size === value.items.length
}

function isSubscription(value: unknown): value is FeedSubscription {
  // Separates what the store adds from what the user enters, so that `isFeed` sees only its own
  // fields.
  const { id, revision, ...fields } = objectOf(value)
  return isUuid(id) && isUuid(revision) && isFeed(fields) && isNormalizedUrl(fields.url)
}

/**
 * Stores the subscriptions of each account, and the last content of each subscribed calendar. Subscriptions and
 * contents have separate revisions, so that neither two browser tabs nor two refreshes overwrite each other.
 */
export class FeedStore implements ScopeStore {
  readonly #directory: string
  readonly #key: Buffer
  readonly #lists: ScopeFiles<FeedSubscriptionList>

  constructor(directory: string, key: Buffer) {
    this.#directory = directory
    this.#key = key
    this.#lists = this.#files('calendar-feeds-v1:subscriptions', MAX_LIST_BYTES, isList)
  }

  list(scope: Scope): FeedSubscriptionList {
    return this.#lists.read(scope) ?? { version: 1, items: [] }
  }

  move(from: Scope, to: Scope): void {
    // The list has to be moved first, since the next line reads the ids of the caches from its new
    // place.
    this.#lists.move(from, to)
    for (const { id } of this.list(to).items) this.#cacheFiles(id).move(from, to)
  }

  /** Returns a subscription. Throws if its revision has changed. */
  config(scope: Scope, id: unknown, revision: unknown): FeedSubscription {
    const item = this.list(scope).items.find((each) => each.id === id)
    // `!item` matters if the revision is undefined too: an unknown id would otherwise pass the
    // comparison.
    if (item?.revision !== revision || !item) throw changed()
    return item
  }

  /** Returns the cached content, if it is from the current URL of the subscription. */
  cache(scope: Scope, id: string, revision: string): FeedCache | undefined {
    const { url } = this.config(scope, id, revision)
    const cache = this.#cacheFiles(id).read(scope)
    // After a change of the URL, the old content is ignored, and the feed is due at once. The file
    // remains until the next write.
    return cache?.sourceUrl === url ? { ...cache, configRevision: revision } : undefined
  }

  act(scope: Scope, action: unknown): FeedSubscriptionList {
    if (!isAction(action)) throw invalid('Reload subscriptions before making this change.')
    const list = this.list(scope)
    const existing = list.items.find(({ id }) => id === action.id)
    return action.kind === 'delete'
      ? this.#delete(scope, list, action, existing)
      : this.#save(scope, list, action, existing)
  }

  saveCache(
    scope: Scope,
    { id, revision, url: sourceUrl }: FeedSubscription,
    expected: FeedCache | undefined,
    content: FeedContent,
  ): FeedCache {
    // Both are undefined for the first content. Of two refreshes that started from the same
    // content, the second one fails here.
    if (this.cache(scope, id, revision)?.revision !== expected?.revision) throw changed()
    const header = { version: 1, revision: crypto.randomUUID(), configRevision: revision, sourceUrl } as const
    const cache: FeedCache = { ...header, ...content }
    // Content that fails the check could not be read again. The error has the code FEED_STORAGE,
    // which `FeedService` passes on instead of storing it as a failure of the feed.
    if (!isCache(cache)) throw unreadable()
    this.#cacheFiles(id).write(scope, cache)
    return cache
  }

  #delete(
    scope: Scope,
    { items }: FeedSubscriptionList,
    { id, expectedRevision }: FeedAction,
    existing?: FeedSubscription,
  ): FeedSubscriptionList {
    // A subscription that is already gone is no error, so a repeated deletion succeeds.
    if (!expectedRevision || (existing && existing.revision !== expectedRevision)) throw changed()
    const list: FeedSubscriptionList = { version: 1, items: items.filter((item) => item !== existing) }
    // The list is written first. If deleting the cache then fails, a repeated request still
    // reaches the next line.
    if (existing) this.#lists.write(scope, list)
    this.#cacheFiles(id).delete(scope)
    return list
  }

  #save(
    scope: Scope,
    list: FeedSubscriptionList,
    { id, expectedRevision, feed }: FeedAction & { kind: 'save' },
    existing?: FeedSubscription,
  ): FeedSubscriptionList {
    const fields = normalizeFields(feed)
    const isSame = (item: FeedSubscription) =>
      Object.entries(fields).every(([name, value]) => item[name as keyof FeedFields] === value)
    // Checked before the revision, since a repeated request finds its own change.
    if (existing && isSame(existing)) return list
    // For a new subscription both sides are null. A revision for a subscription that was deleted
    // elsewhere fails.
    if ((existing?.revision ?? null) !== expectedRevision) throw changed()
    if (!existing && list.items.length >= MAX_FEEDS)
      throw new Failure(400, 'FEED_LIMIT', 'Keep at most ten calendar subscriptions per account.')
    if (list.items.some((item) => item !== existing && item.url === fields.url))
      throw new Failure(409, 'FEED_EXISTS', 'You already subscribe to this calendar address.')
    const item: FeedSubscription = { id, revision: crypto.randomUUID(), ...fields }
    const items = existing ? list.items.map((each) => (each === existing ? item : each)) : [...list.items, item]
    this.#lists.write(scope, { version: 1, items })
    return { version: 1, items }
  }

  /**
   * The id is part of the label. It has passed `isUuid`, either in an action or in the stored
   * list.
   */
  #cacheFiles(id: string): ScopeFiles<FeedCache> {
    return this.#files(`calendar-feeds-v1:cache:${id}`, MAX_CACHE_BYTES, isCache)
  }

  #files<Content>(label: string, largestFile: number, check: Check<Content>): ScopeFiles<Content> {
    return new ScopeFiles(this.#directory, this.#key, {
      label,
      maxFileBytes: largestFile,
      maxTextBytes: largestFile - ENCRYPTION_OVERHEAD,
      parse: (content) => (check(content) ? content : undefined),
      invalidScope: () => new Failure(400, 'INVALID_ACCOUNT', 'Choose a signed-in calendar account.'),
      unreadable,
    })
  }
}

function normalizeFields(feed: unknown): FeedFields {
  if (!isFeed(feed)) throw invalid('Choose a name, color and refresh interval between 15 minutes and seven days.')
  const { name, url, color, visible, refreshMinutes } = feed
  // " Team " becomes "Team", and "#AABBCC" becomes "#aabbcc". `#save` relies on this when it looks
  // for differences.
  return { name: name.trim(), url: calendarFeedUrl(url.trim()), color: color.toLowerCase(), visible, refreshMinutes }
}

const invalid = (message: string) => new Failure(400, 'INVALID_FEED', message)
const changed = () => new Failure(409, 'FEED_CHANGED', 'This subscription changed elsewhere. Reload before continuing.')
const unreadable = () =>
  new Failure(
    503,
    'FEED_STORAGE',
    'Saved calendars could not be read or written. Existing subscriptions have been kept.',
  )
