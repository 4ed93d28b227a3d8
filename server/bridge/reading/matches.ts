import { batches } from '../../jmap/ids.ts'
import type { FetchedMessage, FetchRequest, MailboxConnection } from '../imap/mailbox-connection.ts'
import type { SearchNode } from '../imap/search-node.ts'
import type { Match, Matches } from './message-list.ts'
import { RemainingUids } from './remaining-uids.ts'

const HOUR = 3_600_000
const DAY = 24 * HOUR
/** Reading more messages in one command would block other requests for too long. */
const BATCH_SIZE = 250
/** Used when nothing was found for a while. */
const MAX_BATCH_SIZE = 4000
/** For so few messages, it is quicker to read all their dates than to search for the right days. */
const SMALL_COUNT = 1000
/** If there are more messages, fewer days are searched at a time. */
const CROWDED_COUNT = 10_000
/** Longer ago than e-mail exists. */
const MAX_DAYS = 20_000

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

async function applyFilters(mailbox: MailboxConnection, search: FolderSearch, uids: number[]): Promise<number[]> {
  let remaining = uids
  for (const filter of search.filters) {
    const matching = await filter(mailbox, remaining)
    remaining = remaining.filter((uid) => matching.has(uid))
  }
  return remaining
}

/**
 * Finds messages on a server that can't sort. It can search for messages since a certain day, so only the dates of the
 * first messages in the list have to be read.
 */
export async function datedMatches(mailbox: MailboxConnection, search: FolderSearch): Promise<Matches> {
  const { path, term, excluded, isAscending } = search
  const remaining = new RemainingUids(await mailbox.search(path, term), excluded)
  /** Messages whose dates are known, but that are not in the list yet. */
  const dated = new Map<number, FetchedMessage>()
  let origin: number | undefined
  /** The number of days since `origin` that are in the list, and the number to which it extends next. */
  let [listed, days] = [0, 7]
  return {
    count: remaining.size,
    isFiltered: search.filters.length > 0,
    async next(mailbox) {
      while (remaining.size > 0) {
        const boundary = remaining.size > SMALL_COUNT && days < MAX_DAYS ? await readBoundary(mailbox) : undefined
        const candidates = boundary
          ? remaining.intersection(await mailbox.search(path, isAscending ? { before: boundary } : { since: boundary }))
          : remaining.all()
        const isCrowded = candidates.length > CROWDED_COUNT
        if (isCrowded && days > listed + 1) {
          days = Math.min(Math.ceil((listed + days) / 2), MAX_DAYS - 1)
          continue
        }
        // So many messages on one day were probably copied there. They are listed in the order in which that happened,
        // since reading all their dates would take too long.
        const uids = !isCrowded
          ? candidates
          : isAscending
            ? candidates.slice(0, BATCH_SIZE)
            : candidates.slice(-BATCH_SIZE)
        const messages = await readDates(mailbox, uids)
        const isUncertain = ({ internalDate }: FetchedMessage) =>
          boundary && !isCrowded && !isCertain(Number(internalDate), boundary.getTime())
        const uncertain = new Set(messages.filter(isUncertain).map(({ uid }) => uid))
        const certain = uids.filter((uid) => !uncertain.has(uid))
        const matching = new Set(await applyFilters(mailbox, search, certain))
        // Remove them only now. After a failure, the next call has to find them again.
        for (const uid of certain) {
          remaining.delete(uid)
          dated.delete(uid)
        }
        if (!isCrowded) [listed, days] = [days, 4 * days]
        const page = messages.filter(({ uid }) => matching.has(uid)).map((message) => toMatch(message, search))
        if (page.length > 0) return page.sort((a, b) => (isAscending ? compare(a, b) : compare(b, a)))
      }
      return []
    },
  }

  async function readDates(mailbox: MailboxConnection, uids: number[]): Promise<FetchedMessage[]> {
    const unknown = uids.filter((uid) => !dated.has(uid))
    for (const batch of batches(unknown, BATCH_SIZE))
      for (const message of await readMessages(mailbox, search, batch)) dated.set(message.uid, message)
    return uids.flatMap((uid) => dated.get(uid) ?? [])
  }

  /** The server counts days in its own time zone, so the last day may be incomplete. */
  function isCertain(time: number, day: number): boolean {
    return isAscending ? time < day - 14 * HOUR : time >= day + 12 * HOUR
  }

  /**
   * Returns the day to which the list extends next. It is `days` away from `origin`: the date of the message at that
   * end of the folder, which is usually the first in the list.
   */
  async function readBoundary(mailbox: MailboxConnection): Promise<Date> {
    if (origin === undefined) {
      const uids = remaining.all()
      const [first] = await mailbox.fetch(path, [isAscending ? uids[0]! : uids.at(-1)!], { internalDate: true })
      origin = first?.internalDate?.getTime() ?? Date.now()
    }
    const time = origin + days * (isAscending ? DAY : -DAY)
    return new Date(time - (time % DAY))
  }
}

function compare(a: Match, b: Match): number {
  return a.time - b.time || a.place.uid - b.place.uid
}

function toMatch({ uid, internalDate, size, threadId }: FetchedMessage, { path, uidValidity }: FolderSearch): Match {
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
