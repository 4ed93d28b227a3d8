import { isObject, isWholeNumber, type JsonObject } from '../../../shared/lib/json.ts'
import { perSignIn } from '../../jmap/per-sign-in.ts'
import { MethodError } from '../../jmap-host/errors.ts'
import { runLimited } from '../../lib/concurrency.ts'
import { ExpiringCache } from '../../lib/expiring-cache.ts'
import { isOutsider } from '../../lib/outsiders.ts'
import type { Account } from '../account.ts'
import type { Call } from '../call.ts'
import { digest, type Listing } from '../folders/folders.ts'
import type { MailboxConnection } from '../imap/mailbox-connection.ts'
import { permanentId, waitForStoring } from '../message-memory.ts'
import { type MailFilter, parseMailFilter } from './mail-filter.ts'
import type { MessageList } from './message-list.ts'
import { chooseFolders, countMessages, type Search, searchFolders } from './search-folders.ts'

const MAX_RESULTS = 1000
/** In all cached lists together. */
const MAX_CACHED_MESSAGES = 1_000_000
/** Outsiders may search folders with more messages than this only one after the other. */
const HUGE_COUNT = 200_000
/**
 * After this time, a client that starts from the beginning gets a new list, as some servers sort new messages wrongly.
 */
const LIST_LIFETIME_MS = 60_000

interface CachedList {
  list: MessageList
  /** When the server was searched. */
  readAt: number
}

const listCaches = perSignIn<ExpiringCache<CachedList>, Account>(
  () => new ExpiringCache({ maxSize: MAX_CACHED_MESSAGES, sizeOf: ({ list }) => list.matchCount + 1000 }),
)

export async function queryEmails(args: JsonObject, call: Call): Promise<JsonObject> {
  const { account } = call
  const { listing, ...search } = await parseQuery(args, call)
  const getQueryState = () => queryStateOf(args.filter, search, listing, account)
  const cached = findCachedList(account, getQueryState(), search.filter, args.position)
  const respond = async () => {
    const opened = cached ?? { list: await searchFolders(account, call.mailbox, search), readAt: account.now() }
    // The search may have found deleted messages, which change the state.
    const queryState = getQueryState()
    listCaches(account).set(queryState, opened)
    return { queryState, canCalculateChanges: false, ...(await readPage(opened.list, args, call)) }
  }
  const isLimited = isOutsider(account) && countMessages(search.folders) > HUGE_COUNT
  return isLimited ? runLimited('large folders of outsiders', 1, respond) : respond()
}

/** Checks the arguments and chooses the folders to search. */
async function parseQuery(args: JsonObject, call: Call): Promise<Search & { listing: Listing }> {
  const { account } = call
  const isAscending = isOldestFirst(args.sort)
  if ((args.anchor ?? null) !== null) throw new MethodError('anchorNotFound', 'Anchors are not supported.')
  const listing = await account.folders.recent()
  const filter = parseMailFilter(args.filter, account, listing)
  // A client that got no response when it saved a draft first checks whether the draft exists.
  if (filter.findsDrafts && (await waitForStoring(account))) return parseQuery(args, call)
  const folders = chooseFolders(filter, listing, account)
  return { filter, folders, isAscending, collapses: args.collapseThreads === true && account.isGmail, listing }
}

function isOldestFirst(sort: unknown): boolean {
  if ((sort ?? null) === null) return false
  const [order, ...more] = Array.isArray(sort) ? sort : []
  if (!isObject(order) || order.property !== 'receivedAt' || more.length > 0)
    throw new MethodError('unsupportedSort', 'Messages can only be sorted by the date of arrival.')
  return order.isAscending !== false
}

/** Returns a state that changes whenever the result of the query may have changed. */
function queryStateOf(filter: unknown, search: Search, { localChanges }: Listing, account: Account): string {
  const { folders, isAscending, collapses } = search
  const statuses = folders.map(({ path, status }) => {
    const { uidValidity, uidNext, messages, unseen, highestModseq } = status!
    const flagState = search.filter.dependsOnFlags && [unseen, highestModseq, localChanges]
    return [path, uidValidity, uidNext, messages, account.folders.deletedUnread(path).size, flagState]
  })
  return digest(['query', filter ?? null, isAscending, collapses, statuses])
}

/** Returns the list from which the client has read before, unless it starts again and the list may be outdated. */
function findCachedList(
  account: Account,
  queryState: string,
  { dependsOnFlags }: MailFilter,
  position: unknown,
): CachedList | undefined {
  // Without modseqs, the state doesn't change when another program changes flags.
  const lifetime = dependsOnFlags && !account.folders.hasModseq ? 0 : LIST_LIFETIME_MS
  const cached = listCaches(account).get(queryState)
  const isUsable = Boolean(position) || (cached && account.now() < cached.readAt + lifetime)
  return isUsable ? cached : undefined
}

async function readPage(list: MessageList, args: JsonObject, { account, mailbox }: Call): Promise<JsonObject> {
  const limit = isWholeNumber(args.limit) ? Math.min(args.limit, MAX_RESULTS) : MAX_RESULTS
  const position = await positionIn(list, args.position, mailbox)
  const places = await list.slice(mailbox, position, position + limit)
  // A client that doesn't collapse threads goes through all messages, as an export does, and needs to know their
  // number.
  const needsTotal = args.calculateTotal === true && args.collapseThreads !== true
  if (needsTotal && list.total === undefined && list.isQuicklyCounted)
    await list.slice(mailbox, 0, Number.POSITIVE_INFINITY)
  const { total } = list
  return {
    position,
    ids: places.map((place) => permanentId(account, place)),
    ...(args.calculateTotal === true && total !== undefined && { total }),
    ...(isWholeNumber(args.limit, MAX_RESULTS + 1) && { limit }),
  }
}

/** A negative position counts from the end. */
async function positionIn(list: MessageList, position: unknown, mailbox: MailboxConnection): Promise<number> {
  if (!Number.isSafeInteger(position)) return 0
  if ((position as number) >= 0) return position as number
  if (list.total === undefined) await list.slice(mailbox, 0, Number.POSITIVE_INFINITY)
  return Math.max(list.total! + (position as number), 0)
}
