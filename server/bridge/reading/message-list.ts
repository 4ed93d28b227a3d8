import type { Place } from '../ids.ts'
import type { MailboxConnection } from '../imap/mailbox-connection.ts'
import { forEachFolder } from './for-each-folder.ts'

export interface Match {
  place: Place
  /** When the message arrived, in milliseconds. Not set if all messages are from one folder. */
  time: number
  /** In bytes. Read only if a folder may repeat messages of others. */
  size?: number
  /** The conversation, of which the list has only one message. */
  thread?: string
}

/** The messages of one folder that match a search. */
export interface Matches {
  /** How many messages the server has found. */
  count: number
  /** Whether some of them are filtered out. */
  isFiltered: boolean
  /** Whether to skip messages that a previous folder has, too. */
  skipsDuplicates?: boolean
  /** Returns the next matches in order, or none at the end. */
  next: (mailbox: MailboxConnection) => Promise<Match[]>
}

/** The result of a search in any number of folders, sorted by date. It is read only as far as somebody has scrolled. */
export class MessageList {
  readonly #sources: { matches: Matches; ready: Match[]; isDone: boolean }[]
  readonly #isAscending: boolean
  readonly #places: Place[] = []
  readonly #threads = new Set<string>()
  /** Messages by date and size. Only a few servers have an id that a message keeps in other folders. */
  readonly #seenMessages = new Set<string>()
  #hasThreads = false
  #isComplete = false
  #lastRead: Promise<unknown> = Promise.resolve()

  constructor(sources: Matches[], isAscending: boolean) {
    this.#sources = sources.map((matches) => ({ matches, ready: [], isDone: false }))
    this.#isAscending = isAscending
  }

  /** How many messages the server has found in all folders. */
  get matchCount(): number {
    return this.#sources.reduce((sum, { matches }) => sum + matches.count, 0)
  }

  /** Undefined until the end was reached, if some of the messages that were found may not be in the list. */
  get total(): number | undefined {
    if (this.#isComplete) return this.#places.length
    const isExact =
      !this.#hasThreads && this.#sources.every(({ matches }) => !matches.isFiltered && !matches.skipsDuplicates)
    return isExact ? this.matchCount : undefined
  }

  /** Whether the total can be determined quickly, without reading each message. */
  get isQuicklyCounted(): boolean {
    return !this.#hasThreads && this.#sources.every(({ matches }) => !matches.isFiltered)
  }

  /** Simultaneous calls wait for each other and continue where the previous one has stopped. */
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

  /** Stops when more matches of a folder have to be read, since they may come first. */
  #take(end: number): void {
    const unfinished = this.#sources.filter(({ isDone }) => !isDone)
    this.#isComplete = unfinished.length === 0
    while (unfinished.length > 0 && unfinished.every(({ ready }) => ready.length > 0) && this.#places.length < end) {
      const first = unfinished.reduce((best, source) => (this.#isBefore(source.ready, best.ready) ? source : best))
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
