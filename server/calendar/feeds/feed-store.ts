import type {
  FeedAction,
  FeedFields,
  FeedSubscription,
  FeedSubscriptionList,
} from '../../../shared/calendar/calendar-feeds.ts'
import { line, object, whole } from '../../../shared/lib/json.ts'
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
import { type Scope, ScopeFiles } from '../../vault/scope-files.ts'
import { calendarFeedUrl, FEED_BYTES } from './feed-address.ts'

const MOST_FEEDS = 10
const LONGEST_NAME = 255
const LONGEST_VALIDATOR = 1024
const SEAL = 28
const LARGEST_LIST = 131_072
const LARGEST_CACHE = 33_554_432

/** The failures that are remembered; nothing that a host has said ever is. */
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

export function isFeedFailure(code: unknown): code is string {
  return FEED_FAILURES.includes(String(code))
}

/** What is known of the last attempts to read a feed, and the last text that could be read. */
export interface FeedContent {
  /** The address that answered, after redirects. */
  url: string
  text: string | null
  etag: string | null
  modified: string | null
  /** Both in milliseconds; 0 for never. */
  attemptedAt: number
  succeededAt: number
  error: string | null
}

export interface FeedCache extends FeedContent {
  version: 1
  revision: string
  configRevision: string
  /** The subscription's address at that time. */
  sourceUrl: string
}

const isFeed: Check<FeedFields> = exactRecord<FeedFields>({
  name: (value): value is string =>
    line(value) && value.trim() !== '' && Buffer.byteLength(value.trim()) <= LONGEST_NAME,
  url: isAnything as Check<string>,
  color: (value): value is string => /^#[0-9a-f]{6}$/i.test(String(value)),
  visible: isBoolean,
  refreshMinutes: (value): value is number => whole(value, 15, 10_080),
})

const isAction = variants<FeedAction>({
  save: { id: isUuid, expectedRevision: nullable(isUuid), feed: isAnything as Check<FeedFields> },
  delete: { id: isUuid, expectedRevision: nullable(isUuid) },
})

const isNormal = (value: unknown): value is string => {
  try {
    return calendarFeedUrl(value) === value
  } catch {
    return false
  }
}
const isValidator = nullable((value): value is string => line(value, LONGEST_VALIDATOR))
const isCacheForm = exactRecord<FeedCache>({
  version: (value): value is 1 => value === 1,
  revision: isUuid,
  configRevision: isUuid,
  sourceUrl: isNormal,
  url: isNormal,
  text: nullable((value): value is string => typeof value === 'string' && isFeedText(value)),
  etag: isValidator,
  modified: isValidator,
  attemptedAt: whole,
  succeededAt: whole,
  error: nullable(isFeedFailure),
})

const isFeedText = (value: string) => value !== '' && Buffer.byteLength(value) <= FEED_BYTES

function isCache(value: unknown): value is FeedCache {
  if (!isCacheForm(value) || value.succeededAt > value.attemptedAt) return false
  return value.text !== null || (value.succeededAt === 0 && value.etag === null && value.modified === null)
}

function isList(value: unknown): value is FeedSubscriptionList {
  if (!object(value) || value.version !== 1 || !listOf(isSubscription, MOST_FEEDS)(value.items)) return false
  return new Set(value.items.map(({ id }) => id)).size === value.items.length
}

function isSubscription(value: unknown): value is FeedSubscription {
  const { id, revision, ...fields } = object(value) ? value : {}
  return isUuid(id) && isUuid(revision) && isFeed(fields) && isNormal(fields.url)
}

/**
 * The calendars that each account subscribes to, and what was last read of them. A subscription and its content have
 * revisions of their own, so that neither two tabs nor two refreshes overwrite each other.
 */
export class FeedStore {
  readonly #directory: string
  readonly #key: Buffer
  readonly #lists: ScopeFiles<FeedSubscriptionList>

  constructor(directory: string, key: Buffer) {
    this.#directory = directory
    this.#key = key
    this.#lists = this.#files('calendar-feeds-v1:subscriptions', LARGEST_LIST, isList)
  }

  list(scope: Scope): FeedSubscriptionList {
    return this.#lists.read(scope) ?? { version: 1, items: [] }
  }

  /** The subscription as somebody was shown it. */
  config(scope: Scope, id: unknown, revision: unknown): FeedSubscription {
    const item = this.list(scope).items.find((each) => each.id === id)
    if (item?.revision !== revision || !item) throw changed()
    return item
  }

  /** What was read from the subscription's present address. */
  cache(scope: Scope, id: string, revision: string): FeedCache | undefined {
    const { url } = this.config(scope, id, revision)
    const cache = this.#cacheFiles(id).read(scope)
    return cache?.sourceUrl === url ? { ...cache, configRevision: revision } : undefined
  }

  act(scope: Scope, action: unknown): FeedSubscriptionList {
    if (!isAction(action)) throw invalid('Reload subscriptions before making this change.')
    const list = this.list(scope)
    const known = list.items.find(({ id }) => id === action.id)
    return action.kind === 'delete' ? this.#delete(scope, list, action, known) : this.#save(scope, list, action, known)
  }

  saveCache(
    scope: Scope,
    { id, revision, url: sourceUrl }: FeedSubscription,
    expected: FeedCache | undefined,
    content: FeedContent,
  ): FeedCache {
    if (this.cache(scope, id, revision)?.revision !== expected?.revision) throw changed()
    const about = { version: 1, revision: crypto.randomUUID(), configRevision: revision, sourceUrl } as const
    const cache: FeedCache = { ...about, ...content }
    if (!isCache(cache)) throw unreadable()
    this.#cacheFiles(id).write(scope, cache)
    return cache
  }

  #delete(
    scope: Scope,
    { items }: FeedSubscriptionList,
    { id, expectedRevision }: FeedAction,
    known?: FeedSubscription,
  ): FeedSubscriptionList {
    if (!expectedRevision || (known && known.revision !== expectedRevision)) throw changed()
    const list: FeedSubscriptionList = { version: 1, items: items.filter((item) => item !== known) }
    if (known) this.#lists.write(scope, list)
    this.#cacheFiles(id).delete(scope)
    return list
  }

  #save(
    scope: Scope,
    list: FeedSubscriptionList,
    { id, expectedRevision, feed }: FeedAction & { kind: 'save' },
    known?: FeedSubscription,
  ): FeedSubscriptionList {
    const fields = checkedFields(feed)
    const isSame = (item: FeedSubscription) =>
      Object.entries(fields).every(([name, value]) => item[name as keyof FeedFields] === value)
    // Before the revision: a repeated request finds what it has saved.
    if (known && isSame(known)) return list
    if ((known?.revision ?? null) !== expectedRevision) throw changed()
    if (!known && list.items.length >= MOST_FEEDS)
      throw new Failure(400, 'FEED_LIMIT', 'Keep at most ten calendar subscriptions per account.')
    if (list.items.some((item) => item !== known && item.url === fields.url))
      throw new Failure(409, 'FEED_EXISTS', 'You already subscribe to this calendar address.')
    const item: FeedSubscription = { id, revision: crypto.randomUUID(), ...fields }
    const items = known ? list.items.map((each) => (each === known ? item : each)) : [...list.items, item]
    this.#lists.write(scope, { version: 1, items })
    return { version: 1, items }
  }

  #cacheFiles(id: string): ScopeFiles<FeedCache> {
    return this.#files(`calendar-feeds-v1:cache:${id}`, LARGEST_CACHE, isCache)
  }

  #files<Content>(label: string, largestFile: number, check: Check<Content>): ScopeFiles<Content> {
    return new ScopeFiles(this.#directory, this.#key, {
      label,
      largestFile,
      largestText: largestFile - SEAL,
      accept: (content) => (check(content) ? content : undefined),
      badScope: () => new Failure(400, 'INVALID_ACCOUNT', 'Choose a signed-in calendar account.'),
      unreadable,
    })
  }
}

function checkedFields(feed: unknown): FeedFields {
  if (!isFeed(feed)) throw invalid('Choose a name, color and refresh interval between 15 minutes and seven days.')
  const { name, url, color, visible, refreshMinutes } = feed
  return { name: name.trim(), url: calendarFeedUrl(url), color: color.toLowerCase(), visible, refreshMinutes }
}

const invalid = (message: string) => new Failure(400, 'INVALID_FEED', message)
const changed = () => new Failure(409, 'FEED_CHANGED', 'This subscription changed elsewhere. Reload before continuing.')
const unreadable = () =>
  new Failure(
    503,
    'FEED_STORAGE',
    'Saved calendars could not be read or written. Existing subscriptions have been kept.',
  )
