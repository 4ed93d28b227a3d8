import { batches } from '../../jmap/ids.ts'
import type { FetchedMessage, FetchRequest, MailboxConnection } from '../imap/mailbox-connection.ts'
import type { SearchNode } from '../imap/search-node.ts'
import type { Match, Matches } from './message-list.ts'
import { RemainingUids } from './remaining-uids.ts'

const HOUR = 3_600_000
const DAY = 24 * HOUR
/** Messages that are read at once: more would hold up everybody else for too long. */
const BATCH_SIZE = 250
/** The same where nothing was found for a while. */
const MAX_BATCH_SIZE = 4000
/** So few that reading all their dates is quicker than to look for the right days. */
const SMALL_COUNT = 1000
/** So many that fewer days are looked through at once. */
const MAX_PER_DAYS = 10_000
/** Longer ago than there is mail. */
const MAX_DAYS = 20_000

export type MessageFilter = (mailbox: MailboxConnection, uids: number[]) => Promise<ReadonlySet<number>>

/** A folder and what is looked for in it. */
export interface FolderSearch {
  path: string
  uidValidity: number
  term: SearchNode
  /** Messages that the server finds and that do not belong in the list. */
  excluded: ReadonlySet<number>
  /** What chooses among the others, where only the messages themselves tell. */
  filters: MessageFilter[]
  isAscending: boolean
  /** Whether to read which conversation a message belongs to. */
  hasThreads: boolean
  /** Whether to read how long messages are. */
  hasSizes?: boolean
}

/** The matches of a server that sorts. `isOnlyFolder` when no other folder is in the list: then nobody asks for dates. */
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
        const found = matching.flatMap((uid) => byUid.get(uid) ?? [])
        if (found.length > 0) return found.map((message) => toMatch(message, search))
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
 * The matches of a server that does not sort: it tells which messages came in since a day, so only the dates of those are
 * read that come first.
 */
export async function datedMatches(mailbox: MailboxConnection, search: FolderSearch): Promise<Matches> {
  const { path, term, excluded, isAscending } = search
  const remaining = new RemainingUids(await mailbox.search(path, term), excluded)
  /** Messages whose dates were read, and that are not in the list yet. */
  const dated = new Map<number, FetchedMessage>()
  let origin: number | undefined
  /** How many days from the origin on are in the list, and up to where the next ones go. */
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
        const isCrowded = candidates.length > MAX_PER_DAYS
        if (isCrowded && days > listed + 1) {
          days = Math.min(Math.ceil((listed + days) / 2), MAX_DAYS - 1)
          continue
        }
        // What is there on one day in such numbers was copied there: the order in which that was done has to do.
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
        // Only now: whoever asks again after a failure has to find them still here.
        for (const uid of certain) {
          remaining.delete(uid)
          dated.delete(uid)
        }
        if (!isCrowded) [listed, days] = [days, 4 * days]
        const found = messages.filter(({ uid }) => matching.has(uid)).map((message) => toMatch(message, search))
        if (found.length > 0) return found.sort((a, b) => (isAscending ? compare(a, b) : compare(b, a)))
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

  /** The server counts days in a time zone of its own, so the last of them may not be there whole. */
  function isCertain(time: number, day: number): boolean {
    return isAscending ? time < day - 14 * HOUR : time >= day + 12 * HOUR
  }

  /** Counted from the message at that end, which is mostly the first one. */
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

/** Reads when messages came in. */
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
