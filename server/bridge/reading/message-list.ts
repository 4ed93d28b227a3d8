import type { Place } from '../ids.ts'
import type { MailboxConnection } from '../imap/mailbox-connection.ts'
import { forEachFolder } from './for-each-folder.ts'

export interface Match {
  place: Place
  /** When it came in, in milliseconds; of no meaning where all are from one folder. */
  time: number
  /** Bytes; read only where some folder may show again what lies in others. */
  size?: number
  /** The conversation that stands for all its messages. */
  thread?: string
}

/** The messages of one folder that are in a list. */
export interface Matches {
  /** How many the server has found. */
  count: number
  /** Whether only some of them are in the list. */
  isFiltered: boolean
  /** Whether only those are in the list that no folder before this one has, too. */
  skipsDuplicates?: boolean
  /** The next ones in order; none at the end. */
  next: (mailbox: MailboxConnection) => Promise<Match[]>
}

/** A list over any number of folders, in the order of arrival. It is read only as far as somebody has looked. */
export class MessageList {
  readonly #sources: { matches: Matches; ready: Match[]; isDone: boolean }[]
  readonly #isAscending: boolean
  readonly #places: Place[] = []
  readonly #threads = new Set<string>()
  /** By when they came in and how long they are: few servers give a letter a name that it keeps in other folders. */
  readonly #seenMessages = new Set<string>()
  #hasThreads = false
  #isComplete = false
  #lastRead: Promise<unknown> = Promise.resolve()

  constructor(sources: Matches[], isAscending: boolean) {
    this.#sources = sources.map((matches) => ({ matches, ready: [], isDone: false }))
    this.#isAscending = isAscending
  }

  /** How many messages the servers have found for it. */
  get found(): number {
    return this.#sources.reduce((sum, { matches }) => sum + matches.count, 0)
  }

  /** Unknown until the end was seen, where not every message that was found has a row of its own. */
  get total(): number | undefined {
    if (this.#isComplete) return this.#places.length
    const isExact =
      !this.#hasThreads && this.#sources.every(({ matches }) => !matches.isFiltered && !matches.skipsDuplicates)
    return isExact ? this.found : undefined
  }

  /** Whether the end is soon seen: no message of a list that was not chosen has to be looked into. */
  get isQuicklyCounted(): boolean {
    return !this.#hasThreads && this.#sources.every(({ matches }) => !matches.isFiltered)
  }

  /** Those who ask at once go on from where the one before has stopped. */
  async slice(mailbox: MailboxConnection, start: number, end: number): Promise<Place[]> {
    const turn = this.#lastRead.then(() => this.#readTo(mailbox, end))
    this.#lastRead = turn.catch(() => {})
    await turn
    return this.#places.slice(start, end)
  }

  async #readTo(mailbox: MailboxConnection, end: number): Promise<void> {
    while (this.#places.length < end && !this.#isComplete) {
      const empty = this.#sources.filter(({ ready, isDone }) => ready.length === 0 && !isDone)
      await forEachFolder(mailbox, empty, async (mailbox, source) => {
        source.ready = (await source.matches.next(mailbox)).reverse()
        source.isDone = source.ready.length === 0
      })
      this.#take(end)
    }
  }

  /** Until some folder has to be asked again: what it has next may come first. */
  #take(end: number): void {
    const open = this.#sources.filter(({ isDone }) => !isDone)
    this.#isComplete = open.length === 0
    while (open.length > 0 && open.every(({ ready }) => ready.length > 0) && this.#places.length < end) {
      const first = open.reduce((best, source) => (this.#isBefore(source.ready, best.ready) ? source : best))
      const { place, thread, time, size } = first.ready.pop()!
      if (size !== undefined && this.#isDuplicate(`${time} ${size}`, first.matches)) continue
      if (thread !== undefined) {
        this.#hasThreads = true
        if (this.#threads.has(thread)) continue
        this.#threads.add(thread)
      }
      this.#places.push(place)
    }
  }

  #isDuplicate(fingerprint: string, { skipsDuplicates }: Matches): boolean {
    if (skipsDuplicates) return this.#seenMessages.has(fingerprint)
    this.#seenMessages.add(fingerprint)
    return false
  }

  #isBefore(ready: Match[], otherReady: Match[]): boolean {
    const [a, b] = [ready.at(-1)!.time, otherReady.at(-1)!.time]
    return this.#isAscending ? a < b : a > b
  }
}
