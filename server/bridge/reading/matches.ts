import { batches } from '../../jmap/ids.ts'
import type { FetchedMessage, FetchRequest, MailboxConnection } from '../imap/mailbox-connection.ts'
import type { SearchNode } from '../imap/search-node.ts'
import type { Match, Matches } from './message-list.ts'
import { WaitingUids } from './waiting-uids.ts'

const HOUR = 3_600_000
const DAY = 24 * HOUR
/** Messages that are read at once: more would hold up everybody else for too long. */
const PORTION = 250
/** The same where nothing was found for a while. */
const LARGEST_PORTION = 4000
/** So few that reading all their dates is quicker than to look for the right days. */
const FEW = 1000
/** So many that fewer days are looked through at once. */
const CROWDED = 10_000
/** Longer ago than there is mail. */
const MOST_DAYS = 20_000

export type Choice = (mailbox: MailboxConnection, uids: number[]) => Promise<ReadonlySet<number>>

/** A folder and what is looked for in it. */
export interface Field {
  path: string
  uidValidity: number
  term: SearchNode
  /** Messages that the server finds and that do not belong in the list. */
  except: ReadonlySet<number>
  /** What chooses among the others, where only the messages themselves tell. */
  choices: Choice[]
  isAscending: boolean
  /** Whether to read which conversation a message belongs to. */
  hasThreads: boolean
  /** Whether to read how long messages are. */
  hasSizes?: boolean
}

/** The matches of a server that sorts. `isAlone` when no other folder is in the list: then nobody asks for dates. */
export async function sortedMatches(mailbox: MailboxConnection, field: Field, isAlone: boolean): Promise<Matches> {
  const { path, term, except, isAscending, hasThreads } = field
  const sorted = await mailbox.sort(path, term)
  const newestFirst = except.size > 0 ? sorted.filter((uid) => !except.has(uid)) : sorted
  const uids = isAscending ? newestFirst.reverse() : newestFirst
  let start = 0
  return {
    found: uids.length,
    isChosen: field.choices.length > 0,
    async next(mailbox) {
      for (let size = PORTION; start < uids.length; size = Math.min(2 * size, LARGEST_PORTION)) {
        const portion = uids.slice(start, start + size)
        const chosen = await choose(mailbox, field, portion)
        const messages =
          isAlone && !hasThreads ? chosen.map((uid) => ({ uid })) : await readMessages(mailbox, field, chosen)
        start += size
        const byUid = new Map(messages.map((message) => [message.uid, message]))
        const found = chosen.flatMap((uid) => byUid.get(uid) ?? [])
        if (found.length > 0) return found.map((message) => matchOf(message, field))
      }
      return []
    },
  }
}

async function choose(mailbox: MailboxConnection, field: Field, uids: number[]): Promise<number[]> {
  let left = uids
  for (const choice of field.choices) {
    const chosen = await choice(mailbox, left)
    left = left.filter((uid) => chosen.has(uid))
  }
  return left
}

/**
 * The matches of a server that does not sort: it tells which messages came in since a day, so only the dates of those are
 * read that come first.
 */
export async function datedMatches(mailbox: MailboxConnection, field: Field): Promise<Matches> {
  const { path, term, except, isAscending } = field
  const left = new WaitingUids(await mailbox.search(path, term), except)
  /** Messages whose dates were read, and that are not in the list yet. */
  const known = new Map<number, FetchedMessage>()
  let origin: number | undefined
  /** How many days from the origin on are in the list, and up to where the next ones go. */
  let [listed, days] = [0, 7]
  return {
    found: left.size,
    isChosen: field.choices.length > 0,
    async next(mailbox) {
      while (left.size > 0) {
        const day = left.size > FEW && days < MOST_DAYS ? await dayAt(mailbox) : undefined
        const near = day
          ? left.among(await mailbox.search(path, isAscending ? { before: day } : { since: day }))
          : left.all()
        const isCrowded = near.length > CROWDED
        if (isCrowded && days > listed + 1) {
          days = Math.min(Math.ceil((listed + days) / 2), MOST_DAYS - 1)
          continue
        }
        // What is there on one day in such numbers was copied there: the order in which that was done has to do.
        const uids = !isCrowded ? near : isAscending ? near.slice(0, PORTION) : near.slice(-PORTION)
        const messages = await readNew(mailbox, uids)
        const isOpen = ({ internalDate }: FetchedMessage) =>
          day && !isCrowded && !isSure(Number(internalDate), day.getTime())
        const open = new Set(messages.filter(isOpen).map(({ uid }) => uid))
        const sure = uids.filter((uid) => !open.has(uid))
        const chosen = new Set(await choose(mailbox, field, sure))
        // Only now: whoever asks again after a failure has to find them still here.
        for (const uid of sure) {
          left.delete(uid)
          known.delete(uid)
        }
        if (!isCrowded) [listed, days] = [days, 4 * days]
        const found = messages.filter(({ uid }) => chosen.has(uid)).map((message) => matchOf(message, field))
        if (found.length > 0) return found.sort((a, b) => (isAscending ? compare(a, b) : compare(b, a)))
      }
      return []
    },
  }

  async function readNew(mailbox: MailboxConnection, uids: number[]): Promise<FetchedMessage[]> {
    const unknown = uids.filter((uid) => !known.has(uid))
    for (const portion of batches(unknown, PORTION))
      for (const message of await readMessages(mailbox, field, portion)) known.set(message.uid, message)
    return uids.flatMap((uid) => known.get(uid) ?? [])
  }

  /** The server counts days in a time zone of its own, so the last of them may not be there whole. */
  function isSure(time: number, day: number): boolean {
    return isAscending ? time < day - 14 * HOUR : time >= day + 12 * HOUR
  }

  /** Counted from the message at that end, which is mostly the first one. */
  async function dayAt(mailbox: MailboxConnection): Promise<Date> {
    if (origin === undefined) {
      const uids = left.all()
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

function matchOf({ uid, internalDate, size, threadId }: FetchedMessage, { path, uidValidity }: Field): Match {
  return { place: { path, uidValidity, uid }, time: internalDate?.getTime() ?? 0, size, thread: threadId }
}

/** Reads when messages came in. */
export async function readMessages(
  mailbox: MailboxConnection,
  { path, hasThreads, hasSizes }: Pick<Field, 'path' | 'hasThreads' | 'hasSizes'>,
  uids: number[],
): Promise<FetchedMessage[]> {
  const messages: FetchedMessage[][] = []
  const request: FetchRequest = {
    internalDate: true,
    ...(hasThreads && { threadId: true }),
    ...(hasSizes && { size: true }),
  }
  for (const portion of batches(uids, PORTION)) messages.push(await mailbox.fetch(path, portion, request))
  return messages.flat()
}
