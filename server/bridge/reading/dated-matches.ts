import { batches } from '../../jmap/ids.ts'
import type { FetchedMessage, MailboxConnection } from '../imap/mailbox-connection.ts'
import { applyFilters, BATCH_SIZE, type FolderSearch, readMessages, toMatch } from './matches.ts'
import type { Match, Matches } from './message-list.ts'
import { RemainingUids } from './remaining-uids.ts'

const HOUR = 3_600_000
const DAY = 24 * HOUR
/** For so few messages, it is quicker to read all their dates than to search for the right days. */
const SMALL_COUNT = 1000
/** If there are more messages, fewer days are searched at a time. */
const CROWDED_COUNT = 10_000
/** Longer ago than e-mail exists. */
const MAX_DAYS = 20_000

/**
 * Finds messages on a server that can't sort. It can search for messages since a certain day, so only the dates of the
 * first messages in the list have to be read.
 */
export async function datedMatches(mailbox: MailboxConnection, search: FolderSearch): Promise<Matches> {
  const remaining = new RemainingUids(await mailbox.search(search.path, search.term), search.excluded)
  const list = new DatedList(search, remaining)
  return { count: remaining.size, isFiltered: search.filters.length > 0, next: (mailbox) => list.next(mailbox) }
}

/** Sorts the messages of a folder by date, a few days at a time. */
class DatedList {
  readonly #search: FolderSearch
  readonly #remaining: RemainingUids
  /** Messages whose dates are known, but that are not in the list yet. */
  readonly #dated = new Map<number, FetchedMessage>()
  /** The date of the message at the end of the folder where the list starts. */
  #origin: number | undefined
  /** The number of days since `#origin` that are in the list. */
  #listedDays = 0
  /** The number of days to which the list extends next. */
  #nextDays = 7

  constructor(search: FolderSearch, remaining: RemainingUids) {
    this.#search = search
    this.#remaining = remaining
  }

  /** Returns the next messages in order, or none at the end. */
  async next(mailbox: MailboxConnection): Promise<Match[]> {
    while (this.#remaining.size > 0) {
      const boundary = await this.#readBoundary(mailbox)
      const candidates = await this.#findCandidates(mailbox, boundary)
      const isCrowded = candidates.length > CROWDED_COUNT
      if (isCrowded && this.#nextDays > this.#listedDays + 1) {
        this.#nextDays = Math.min(Math.ceil((this.#listedDays + this.#nextDays) / 2), MAX_DAYS - 1)
        continue
      }
      // So many messages on one day were probably copied there. They are listed in the order in which that happened,
      // since reading all their dates would take too long.
      const page = isCrowded
        ? await this.#list(mailbox, this.#firstOf(candidates))
        : await this.#list(mailbox, candidates, boundary)
      if (!isCrowded) [this.#listedDays, this.#nextDays] = [this.#nextDays, 4 * this.#nextDays]
      if (page.length > 0) return page
    }
    return []
  }

  /** Returns the day to which the list extends next, or undefined if all remaining messages can be read. */
  async #readBoundary(mailbox: MailboxConnection): Promise<Date | undefined> {
    if (this.#remaining.size <= SMALL_COUNT || this.#nextDays >= MAX_DAYS) return undefined
    const { path, isAscending } = this.#search
    if (this.#origin === undefined) {
      const uids = this.#remaining.all()
      const [first] = await mailbox.fetch(path, [isAscending ? uids[0]! : uids.at(-1)!], { internalDate: true })
      this.#origin = first?.internalDate?.getTime() ?? Date.now()
    }
    const time = this.#origin + this.#nextDays * (isAscending ? DAY : -DAY)
    return new Date(time - (time % DAY))
  }

  async #findCandidates(mailbox: MailboxConnection, boundary: Date | undefined): Promise<number[]> {
    if (!boundary) return this.#remaining.all()
    const { path, isAscending } = this.#search
    const days = isAscending ? { before: boundary } : { since: boundary }
    return this.#remaining.intersection(await mailbox.search(path, days))
  }

  #firstOf(uids: number[]): number[] {
    return this.#search.isAscending ? uids.slice(0, BATCH_SIZE) : uids.slice(-BATCH_SIZE)
  }

  /** Moves messages to the list, except those that may come after others beyond the boundary. */
  async #list(mailbox: MailboxConnection, uids: number[], boundary?: Date): Promise<Match[]> {
    const messages = await this.#readDates(mailbox, uids)
    const isUncertain = ({ internalDate }: FetchedMessage) =>
      boundary && !this.#isWithin(Number(internalDate), boundary.getTime())
    const uncertain = new Set(messages.filter(isUncertain).map(({ uid }) => uid))
    const certain = uids.filter((uid) => !uncertain.has(uid))
    const matching = new Set(await applyFilters(mailbox, this.#search, certain))
    // Remove them only now. After a failure, the next call has to find them again.
    for (const uid of certain) {
      this.#remaining.delete(uid)
      this.#dated.delete(uid)
    }
    const page = messages.filter(({ uid }) => matching.has(uid)).map((message) => toMatch(message, this.#search))
    return page.sort((a, b) => (this.#search.isAscending ? compare(a, b) : compare(b, a)))
  }

  async #readDates(mailbox: MailboxConnection, uids: number[]): Promise<FetchedMessage[]> {
    const unknown = uids.filter((uid) => !this.#dated.has(uid))
    for (const batch of batches(unknown, BATCH_SIZE))
      for (const message of await readMessages(mailbox, this.#search, batch)) this.#dated.set(message.uid, message)
    return uids.flatMap((uid) => this.#dated.get(uid) ?? [])
  }

  /** The server counts days in its own time zone, so the last day may be incomplete. */
  #isWithin(time: number, day: number): boolean {
    return this.#search.isAscending ? time < day - 14 * HOUR : time >= day + 12 * HOUR
  }
}

function compare(a: Match, b: Match): number {
  return a.time - b.time || a.place.uid - b.place.uid
}
