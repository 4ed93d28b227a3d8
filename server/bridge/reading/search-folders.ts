import { perSignIn } from '../../jmap/per-sign-in.ts'
import type { Account } from '../account.ts'
import { BridgeError } from '../bridge-error.ts'
import { COLLECTION_ROLES, type Role } from '../folders/folder-roles.ts'
import type { ListedFolder, Listing } from '../folders/folders.ts'
import type { MailboxConnection } from '../imap/mailbox-connection.ts'
import type { SearchNode } from '../imap/search-node.ts'
import { type TextTerm, textFilter, toAsciiSearch } from './ascii-search.ts'
import { attachmentFilter } from './attachment-filter.ts'
import { datedMatches } from './dated-matches.ts'
import { forEachFolder } from './for-each-folder.ts'
import type { MailFilter } from './mail-filter.ts'
import { type FolderSearch, readMessages, sortedMatches } from './matches.ts'
import { type Match, type Matches, MessageList } from './message-list.ts'
import { isRejected, unlessLocked } from './unless-locked.ts'

/** No mailbox has more messages, but anybody's server could report any number of them. */
const MAX_MATCHES = 2_000_000
/** A folder can't have received more messages since it was listed. */
const MAX_NEW_MESSAGES = 200_000
/** A server can search the text of so few messages in a moment. */
const SMALL_COUNT = 5000
const DAY = 86_400_000
const NO_MATCHES: Matches = { count: 0, isFiltered: false, next: async () => [] }
/** See `isDeleted`. */
const NOT_DELETED: SearchNode = { flag: '\\Deleted', set: false }
const DELETED_UNREAD: SearchNode = {
  and: [
    { flag: '\\Deleted', set: true },
    { flag: '\\Seen', set: false },
  ],
}

/** Returns the folders to search. Those that may repeat messages of others come last. */
export function chooseFolders(filter: MailFilter, { folders }: Listing, account: Account): ListedFolder[] {
  const selectable = [...folders.values()].filter(
    ({ path, status }) => status && !filter.excludedFolders.has(path) && (filter.onlyFolders?.has(path) ?? true),
  )
  const ofRole = (...roles: unknown[]) => selectable.filter(({ role }) => roles.includes(role))
  const drafts = filter.findsDrafts ? ofRole('drafts') : []
  // At Gmail, All Mail contains the messages of all folders except Trash and Spam.
  const usesAllMail = account.isGmail && !filter.onlyFolders && ofRole('all').length > 0
  const all = usesAllMail ? ofRole('inbox', 'drafts', 'all', 'trash', 'junk') : []
  const ordered = selectable.toSorted(
    (a, b) => Number(mayRepeatMessages(a, account)) - Number(mayRepeatMessages(b, account)),
  )
  const selected = [drafts, all].find((candidates) => candidates.length > 0) ?? ordered
  const findsUnread = filter.terms.some((term) => 'flag' in term && term.flag === '\\Seen' && !term.set)
  return selected.filter(({ status }) => (findsUnread ? status!.unseen : status!.messages) > 0)
}

/**
 * Whether a folder may contain messages that are in other folders, too. Some servers let users fill such a folder
 * themselves, so it can't be left out. At Gmail, the search itself excludes the duplicates.
 */
function mayRepeatMessages({ role }: ListedFolder, { isGmail }: Account): boolean {
  return COLLECTION_ROLES.includes(role) && !(isGmail && role === 'all')
}

export interface Search {
  filter: MailFilter
  folders: ListedFolder[]
  isAscending: boolean
  collapses: boolean
}

export function countMessages(folders: readonly ListedFolder[]): number {
  return folders.reduce((sum, { status }) => sum + status!.messages, 0)
}

/** Searches folders. If the server rejects non-ASCII characters, only the ASCII parts of the texts are searched for. */
export async function searchFolders(
  account: Account,
  mailbox: MailboxConnection,
  search: Search,
): Promise<MessageList> {
  try {
    return await searchOnce([], account, mailbox, search)
  } catch (error) {
    const ascii = isRejected(error) ? toAsciiSearch(search.filter.terms) : undefined
    if (!ascii) throw error
    const filter = { ...search.filter, terms: ascii.terms }
    return searchOnce(ascii.shortWords, account, mailbox, { ...search, filter })
  }
}

/** `remainingWords` are searched for here, as the server can't. */
async function searchOnce(
  remainingWords: TextTerm[],
  account: Account,
  mailbox: MailboxConnection,
  { filter, folders, isAscending, collapses }: Search,
): Promise<MessageList> {
  const matchLists = folders.map(() => NO_MATCHES)
  const isOnlyFolder = folders.length === 1
  const hasSizes = !isOnlyFolder && folders.some((folder) => mayRepeatMessages(folder, account))
  const searchIn = async (mailbox: MailboxConnection, folder: ListedFolder, index: number) => {
    const { path, status, role } = folder
    const uidValidity = status!.uidValidity ?? (await mailbox.select(path)).uidValidity
    const folderSearch: FolderSearch = {
      path,
      uidValidity,
      term: { and: [NOT_DELETED, ...filter.terms, ...dayTerms(filter), ...gmailTerms(account, role, filter)] },
      excluded: await findOutside(mailbox, path, filter),
      filters: [
        attachmentFilter(account, { path, uidValidity }, filter.hasAttachment),
        textFilter(path, remainingWords),
      ].filter((filter) => filter !== undefined),
      isAscending,
      hasThreads: collapses,
      hasSizes,
    }
    const matches = await matchesIn(account, mailbox, folderSearch, isOnlyFolder)
    if (matches.count > status!.messages + MAX_NEW_MESSAGES) throw new BridgeError('limit')
    if (isOnlyFolder && filter.terms.length === 0) {
      const hasDeleted = matches.count < status!.messages
      account.folders.noteDeletedUnread(folder, new Set(hasDeleted ? await mailbox.search(path, DELETED_UNREAD) : []))
    }
    // The first messages of all folders have to be compared anyway, and the folder is selected now.
    matchLists[index] = isOnlyFolder
      ? matches
      : await withFirstBatch({ ...matches, skipsDuplicates: mayRepeatMessages(folder, account) }, mailbox)
    if (matchLists.reduce((sum, { count }) => sum + count, 0) > MAX_MATCHES) throw new BridgeError('limit')
  }
  const readsTexts = !filter.terms.every((term) => 'flag' in term)
  await forEachFolder(
    mailbox,
    folders,
    (mailbox, folder, index) => {
      const search = () => searchIn(mailbox, folder, index)
      return filter.onlyFolders ? search() : unlessLocked(mailbox, folder.path, search)
    },
    readsTexts && folders.length > 1 && countMessages(folders) > SMALL_COUNT,
  )
  return new MessageList(matchLists, isAscending)
}

/** Some servers announce SORT but refuse it. */
const sorting = perSignIn<{ isRefused: boolean }, Account>(() => ({ isRefused: false }))

async function matchesIn(
  account: Account,
  mailbox: MailboxConnection,
  search: FolderSearch,
  isOnlyFolder: boolean,
): Promise<Matches> {
  if (!account.mailbox.capabilities.has('SORT') || sorting(account).isRefused) return datedMatches(mailbox, search)
  try {
    return await sortedMatches(mailbox, search, isOnlyFolder)
  } catch (error) {
    if (!isRejected(error)) throw error
    const matches = await datedMatches(mailbox, search)
    // Set only now, as the server may have rejected the search itself.
    sorting(account).isRefused = true
    return matches
  }
}

async function withFirstBatch(matches: Matches, mailbox: MailboxConnection): Promise<Matches> {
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
 * Search terms for Gmail. Messages in the Inbox and drafts are found there, and not again in All Mail. Otherwise, users
 * could not archive or edit them from the search result.
 */
function gmailTerms({ isGmail }: Account, role: Role | null, { hasAttachment, onlyFolders }: MailFilter): SearchNode[] {
  if (!isGmail) return []
  const isAllMail = role === 'all' && !onlyFolders
  const words = [
    ...(hasAttachment === undefined ? [] : [`${hasAttachment ? '' : '-'}has:attachment`]),
    ...(isAllMail ? ['-in:inbox'] : []),
  ]
  return [
    ...(isAllMail ? [{ flag: '\\Draft', set: false }] : []),
    ...(words.length > 0 ? [{ gmraw: words.join(' ') }] : []),
  ]
}

/**
 * IMAP can only search for whole days, and in the server's time zone. So the range is extended, and the rest is
 * filtered here.
 */
function dayTerms({ after, before }: Pick<MailFilter, 'after' | 'before'>): SearchNode[] {
  return [
    ...(Number.isFinite(after) ? [{ since: new Date(after - DAY) }] : []),
    ...(Number.isFinite(before) ? [{ before: new Date(before + 2 * DAY) }] : []),
  ]
}

/** Returns the messages that match the days but not the time. */
async function findOutside(mailbox: MailboxConnection, path: string, filter: MailFilter): Promise<Set<number>> {
  const { after, before, terms } = filter
  const uidsOutside = new Set<number>()
  for (const bound of [after, before].filter(Number.isFinite)) {
    const uids = await mailbox.search(path, { and: [...terms, ...dayTerms({ after: bound, before: bound })] })
    for (const { uid, internalDate } of await readMessages(mailbox, { path, hasThreads: false }, uids))
      if (!(Number(internalDate) >= after && Number(internalDate) < before)) uidsOutside.add(uid)
  }
  return uidsOutside
}
