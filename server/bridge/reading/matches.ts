import { batches } from '../../jmap/ids.ts'
import type { FetchedMessage, FetchRequest, MailboxConnection } from '../imap/mailbox-connection.ts'
import type { SearchNode } from '../imap/search-node.ts'
import type { Match, Matches } from './message-list.ts'

/** Reading more messages in one command would block other requests for too long. */
export const BATCH_SIZE = 250
/** Used when nothing was found for a while. */
const MAX_BATCH_SIZE = 4000

export type MessageFilter = (mailbox: MailboxConnection, uids: number[]) => Promise<ReadonlySet<number>>

/** A search in one folder. */
export interface FolderSearch {
  path: string
  uidValidity: number
  term: SearchNode
  /** Messages that the server finds although they don't match. */
  excluded: ReadonlySet<number>
  /** Filters for conditions that the server can't check. */
  filters: MessageFilter[]
  isAscending: boolean
  /** Whether to read the conversation ids. */
  hasThreads: boolean
  /** Whether to read the sizes of the messages. */
  hasSizes?: boolean
}

/** Finds messages on a server that can sort. Their dates are needed only if the list has other folders. */
export async function sortedMatches(
  mailbox: MailboxConnection,
  search: FolderSearch,
  isOnlyFolder: boolean,
): Promise<Matches> {
  const { path, term, excluded, isAscending, hasThreads } = search
  const sorted = await mailbox.sort(path, term)
  const newestFirst = excluded.size > 0 ? sorted.filter((uid) => !excluded.has(uid)) : sorted
  const uids = isAscending ? newestFirst.reverse() : newestFirst
  let start = 0
  return {
    count: uids.length,
    isFiltered: search.filters.length > 0,
    async next(mailbox) {
      for (let size = BATCH_SIZE; start < uids.length; size = Math.min(2 * size, MAX_BATCH_SIZE)) {
        const batch = uids.slice(start, start + size)
        const matching = await applyFilters(mailbox, search, batch)
        const messages =
          isOnlyFolder && !hasThreads ? matching.map((uid) => ({ uid })) : await readMessages(mailbox, search, matching)
        start += size
        const byUid = new Map(messages.map((message) => [message.uid, message]))
        const page = matching.flatMap((uid) => byUid.get(uid) ?? [])
        if (page.length > 0) return page.map((message) => toMatch(message, search))
      }
      return []
    },
  }
}

/** Returns those of the messages that match the conditions that the server can't check. */
export async function applyFilters(
  mailbox: MailboxConnection,
  search: FolderSearch,
  uids: number[],
): Promise<number[]> {
  let remaining = uids
  for (const filter of search.filters) {
    const matching = await filter(mailbox, remaining)
    remaining = remaining.filter((uid) => matching.has(uid))
  }
  return remaining
}

export function toMatch(
  { uid, internalDate, size, threadId }: FetchedMessage,
  { path, uidValidity }: FolderSearch,
): Match {
  return { place: { path, uidValidity, uid }, time: internalDate?.getTime() ?? 0, size, thread: threadId }
}

/** Reads the dates of messages, and the other data that the search needs. */
export async function readMessages(
  mailbox: MailboxConnection,
  { path, hasThreads, hasSizes }: Pick<FolderSearch, 'path' | 'hasThreads' | 'hasSizes'>,
  uids: number[],
): Promise<FetchedMessage[]> {
  const messages: FetchedMessage[][] = []
  const request: FetchRequest = {
    internalDate: true,
    ...(hasThreads && { threadId: true }),
    ...(hasSizes && { size: true }),
  }
  for (const batch of batches(uids, BATCH_SIZE)) messages.push(await mailbox.fetch(path, batch, request))
  return messages.flat()
}
