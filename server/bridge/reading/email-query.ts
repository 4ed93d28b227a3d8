import { isObject, isWholeNumber, type JsonObject } from '../../../shared/lib/json.ts'
import { perSignIn } from '../../jmap/per-sign-in.ts'
import { MethodError } from '../../jmap-host/errors.ts'
import { runLimited } from '../../lib/concurrency.ts'
import { ExpiringCache } from '../../lib/expiring-cache.ts'
import { isOutsider } from '../../lib/outsiders.ts'
import type { Account } from '../account.ts'
import { BridgeError } from '../bridge-error.ts'
import type { Call } from '../call.ts'
import { COLLECTION_ROLES, type Role } from '../folders/folder-roles.ts'
import { digest, type ListedFolder, type Listing } from '../folders/folders.ts'
import { emailId } from '../ids.ts'
import type { MailboxConnection } from '../imap/mailbox-connection.ts'
import type { SearchNode } from '../imap/search-node.ts'
import { waitForStoring } from '../message-memory.ts'
import { type TextTerm, textFilter, toAsciiSearch } from './ascii-search.ts'
import { attachmentFilter } from './attachment-filter.ts'
import { forEachFolder } from './for-each-folder.ts'
import { type MailFilter, parseMailFilter } from './mail-filter.ts'
import { datedMatches, type FolderSearch, readMessages, sortedMatches } from './matches.ts'
import { type Match, type Matches, MessageList } from './message-list.ts'

const MAX_RESULTS = 1000
/** Messages in all the lists that are kept. */
const MAX_KEPT_MESSAGES = 1_000_000
/** More than any mailbox has, but anybody's server could name as many. */
const MAX_MATCHES = 2_000_000
/** So many that one search after the other is enough for all who have named their own mail server. */
const HUGE_COUNT = 200_000
/** So few messages that a server reads all their texts in a moment. */
const SMALL_COUNT = 5000
const DAY = 86_400_000

/** Milliseconds after which somebody who begins anew gets a new list: servers may sort wrongly what has just come in. */
const LIST_LIFETIME_MS = 60_000

interface CachedList {
  list: MessageList
  /** When the server was asked for it. */
  readAt: number
}

const listCaches = perSignIn<ExpiringCache<CachedList>, Account>(
  () => new ExpiringCache({ maxSize: MAX_KEPT_MESSAGES, sizeOf: ({ list }) => list.found + 1000 }),
)

export async function queryEmails(args: JsonObject, call: Call): Promise<JsonObject> {
  const { account, mailbox } = call
  const isAscending = isOldestFirst(args.sort)
  if ((args.anchor ?? null) !== null) throw new MethodError('anchorNotFound', 'Lists have positions only.')
  const listing = await account.folders.recent()
  const filter = parseMailFilter(args.filter, account, listing)
  // Whoever saves a draft again, having got no answer, looks first whether it is there.
  if (filter.findsDrafts && (await waitForStoring(account))) return queryEmails(args, call)
  const folders = foldersFor(filter, listing, account)
  const collapses = args.collapseThreads === true && account.isGmail
  const coordinates = folders.map(({ path, status }) => {
    const { uidValidity, uidNext, messages, unseen, highestModseq } = status!
    return [
      path,
      uidValidity,
      uidNext,
      messages,
      filter.dependsOnFlags && [unseen, highestModseq, listing.localChanges],
    ]
  })
  const queryState = digest(['query', args.filter ?? null, isAscending, collapses, coordinates])

  // What is marked elsewhere changes no state where the server does not count it.
  const lifetime = filter.dependsOnFlags && !account.folders.hasModseq ? 0 : LIST_LIFETIME_MS
  const before = listCaches(account).get(queryState)
  const isGoingOn = Boolean(args.position) || (before && account.now() < before.readAt + lifetime)
  const read = async () => {
    const kept = (isGoingOn && before) || {
      list: await search(account, mailbox, { filter, folders, isAscending, collapses }),
      readAt: account.now(),
    }
    listCaches(account).set(queryState, kept)
    const { list } = kept
    const limit = isWholeNumber(args.limit) ? Math.min(args.limit, MAX_RESULTS) : MAX_RESULTS
    const position = await positionIn(list, args.position, mailbox)
    const places = await list.slice(mailbox, position, position + limit)
    // Whoever does not want conversations goes through all messages, as an export does, and has to know when that is done.
    const isCounted = args.calculateTotal === true && args.collapseThreads !== true
    if (isCounted && list.total === undefined && list.isQuicklyCounted)
      await list.slice(mailbox, 0, Number.POSITIVE_INFINITY)
    const { total } = list
    return {
      queryState,
      canCalculateChanges: false,
      position,
      ids: places.map(emailId),
      ...(args.calculateTotal === true && total !== undefined && { total }),
      ...(isWholeNumber(args.limit, MAX_RESULTS + 1) && { limit }),
    }
  }
  const messages = folders.reduce((sum, { status }) => sum + status!.messages, 0)
  return isOutsider(account) && messages > HUGE_COUNT ? runLimited('great folders of outsiders', 1, read) : read()
}

function isOldestFirst(sort: unknown): boolean {
  if ((sort ?? null) === null) return false
  const [order, ...more] = Array.isArray(sort) ? sort : []
  if (!isObject(order) || order.property !== 'receivedAt' || more.length > 0)
    throw new MethodError('unsupportedSort', 'Messages are sorted by their arrival.')
  return order.isAscending !== false
}

/** A negative position counts from the end. */
async function positionIn(list: MessageList, position: unknown, mailbox: MailboxConnection): Promise<number> {
  if (!Number.isSafeInteger(position)) return 0
  if ((position as number) >= 0) return position as number
  if (list.total === undefined) await list.slice(mailbox, 0, Number.POSITIVE_INFINITY)
  return Math.max(list.total! + (position as number), 0)
}

function foldersFor(filter: MailFilter, { folders }: Listing, account: Account): ListedFolder[] {
  const open = [...folders.values()].filter(
    ({ path, status }) => status && !filter.excludedFolders.has(path) && (filter.onlyFolders?.has(path) ?? true),
  )
  const ofRole = (...roles: unknown[]) => open.filter(({ role }) => roles.includes(role))
  const drafts = filter.findsDrafts ? ofRole('drafts') : []
  // There one folder shows the mail of all the others, but for the last two.
  const isInOne = account.isGmail && !filter.onlyFolders && ofRole('all').length > 0
  const all = isInOne ? ofRole('inbox', 'drafts', 'all', 'trash', 'junk') : []
  const ordered = open.toSorted((a, b) => Number(mayRepeat(a, account)) - Number(mayRepeat(b, account)))
  const chosen = [drafts, all].find((found) => found.length > 0) ?? ordered
  const isUnread = filter.terms.some((term) => 'flag' in term && term.flag === '\\Seen' && !term.set)
  return chosen.filter(({ status }) => (isUnread ? status!.unseen : status!.messages) > 0)
}

/**
 * Whether a folder may show again what lies in others. Some servers let people fill such a folder themselves, so it is not
 * left out. Gmail is asked for the rest alone.
 */
function mayRepeat({ role }: ListedFolder, { isGmail }: Account): boolean {
  return COLLECTION_ROLES.includes(role) && !(isGmail && role === 'all')
}

interface Search {
  filter: MailFilter
  folders: ListedFolder[]
  isAscending: boolean
  collapses: boolean
}

async function search(account: Account, mailbox: MailboxConnection, search: Search): Promise<MessageList> {
  try {
    return await searchFor([], account, mailbox, search)
  } catch (error) {
    const isRefused = error instanceof BridgeError && error.kind === 'rejected'
    const ascii = isRefused ? toAsciiSearch(search.filter.terms) : undefined
    if (!ascii) throw error
    const filter = { ...search.filter, terms: ascii.terms }
    return searchFor(ascii.words, account, mailbox, { ...search, filter })
  }
}

/** The words are those that no server is asked for. */
async function searchFor(
  words: TextTerm[],
  account: Account,
  mailbox: MailboxConnection,
  { filter, folders, isAscending, collapses }: Search,
): Promise<MessageList> {
  const count: Matches[] = []
  const isAlone = folders.length === 1
  const hasSizes = !isAlone && folders.some((folder) => mayRepeat(folder, account))
  const searchIn = async (mailbox: MailboxConnection, folder: ListedFolder, index: number) => {
    const { path, status, role } = folder
    const uidValidity = status!.uidValidity ?? (await mailbox.select(path)).uidValidity
    const field: FolderSearch = {
      path,
      uidValidity,
      term: { and: [...filter.terms, ...days(filter), ...gmailTerms(account, role, filter)] },
      excluded: await outside(mailbox, path, filter),
      filters: [attachmentFilter(account, { path, uidValidity }, filter.hasAttachment), textFilter(path, words)].filter(
        (choice) => choice !== undefined,
      ),
      isAscending,
      hasThreads: collapses,
      hasSizes,
    }
    const matches = await matchesIn(account, mailbox, field, isAlone)
    if (matches.count > status!.messages + HUGE_COUNT) throw new BridgeError('limit')
    // The first of each folder have to be compared anyway, and now it is open.
    count[index] = isAlone ? matches : await begun({ ...matches, skipsDuplicates: mayRepeat(folder, account) }, mailbox)
    if (count.reduce((sum, { count }) => sum + count, 0) > MAX_MATCHES) throw new BridgeError('limit')
  }
  const messages = folders.reduce((sum, { status }) => sum + status!.messages, 0)
  const readsTexts = !filter.terms.every((term) => 'flag' in term)
  await forEachFolder(mailbox, folders, searchIn, readsTexts && folders.length > 1 && messages > SMALL_COUNT)
  return new MessageList(count, isAscending)
}

/** Some servers say that they sort, and refuse it. */
const sorting = perSignIn<{ isRefused: boolean }, Account>(() => ({ isRefused: false }))

async function matchesIn(
  account: Account,
  mailbox: MailboxConnection,
  field: FolderSearch,
  isAlone: boolean,
): Promise<Matches> {
  if (!account.mailbox.capabilities.has('SORT') || sorting(account).isRefused) return datedMatches(mailbox, field)
  try {
    return await sortedMatches(mailbox, field, isAlone)
  } catch (error) {
    if (!(error instanceof BridgeError && error.kind === 'rejected')) throw error
    const matches = await datedMatches(mailbox, field)
    // Only now: it may have refused what was looked for.
    sorting(account).isRefused = true
    return matches
  }
}

async function begun(matches: Matches, mailbox: MailboxConnection): Promise<Matches> {
  let first: Match[] | undefined = await matches.next(mailbox)
  return {
    ...matches,
    async next(mailbox) {
      const next = first ?? (await matches.next(mailbox))
      first = undefined
      return next
    },
  }
}

/**
 * What only Gmail is asked. New mail and drafts are found where they lie and not a second time among all mail, or nobody
 * could archive the ones or go on writing the others from a search.
 */
function gmailTerms({ isGmail }: Account, role: Role | null, { hasAttachment, onlyFolders }: MailFilter): SearchNode[] {
  if (!isGmail) return []
  const isRest = role === 'all' && !onlyFolders
  const words = [
    ...(hasAttachment === undefined ? [] : [`${hasAttachment ? '' : '-'}has:attachment`]),
    ...(isRest ? ['-in:inbox'] : []),
  ]
  return [
    ...(isRest ? [{ flag: '\\Draft', set: false }] : []),
    ...(words.length > 0 ? [{ gmraw: words.join(' ') }] : []),
  ]
}

/** IMAP counts whole days, and in a time zone of its own: so the server is asked for some more. */
function days({ after, before }: Pick<MailFilter, 'after' | 'before'>): SearchNode[] {
  return [
    ...(Number.isFinite(after) ? [{ since: new Date(after - DAY) }] : []),
    ...(Number.isFinite(before) ? [{ before: new Date(before + 2 * DAY) }] : []),
  ]
}

/** Those that came in on these days, but not in time. */
async function outside(mailbox: MailboxConnection, path: string, filter: MailFilter): Promise<Set<number>> {
  const { after, before, terms } = filter
  const found = new Set<number>()
  for (const bound of [after, before].filter(Number.isFinite)) {
    const uids = await mailbox.search(path, { and: [...terms, ...days({ after: bound, before: bound })] })
    for (const { uid, internalDate } of await readMessages(mailbox, { path, hasThreads: false }, uids))
      if (!(Number(internalDate) >= after && Number(internalDate) < before)) found.add(uid)
  }
  return found
}
