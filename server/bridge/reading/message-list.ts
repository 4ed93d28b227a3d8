import type { Place } from '../ids.ts'
import type { MailboxConnection } from '../imap/mailbox-connection.ts'
import { inFolders } from './in-folders.ts'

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
  found: number
  /** Whether only some of them are in the list. */
  isChosen: boolean
  /** Whether only those are in the list that no folder before this one has, too. */
  isRest?: boolean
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
  readonly #letters = new Set<string>()
  #hasThreads = false
  #isWhole = false
  #last: Promise<unknown> = Promise.resolve()

  constructor(sources: Matches[], isAscending: boolean) {
    this.#sources = sources.map((matches) => ({ matches, ready: [], isDone: false }))
    this.#isAscending = isAscending
  }

  /** How many messages the servers have found for it. */
  get found(): number {
    return this.#sources.reduce((sum, { matches }) => sum + matches.found, 0)
  }

  /** Unknown until the end was seen, where not every message that was found has a row of its own. */
  get total(): number | undefined {
    if (this.#isWhole) return this.#places.length
    const isCertain = !this.#hasThreads && this.#sources.every(({ matches }) => !matches.isChosen && !matches.isRest)
    return isCertain ? this.found : undefined
  }

  /** Whether the end is soon seen: no message of a list that was not chosen has to be looked into. */
  get isSoonCounted(): boolean {
    return !this.#hasThreads && this.#sources.every(({ matches }) => !matches.isChosen)
  }

  /** Those who ask at once go on from where the one before has stopped. */
  async slice(mailbox: MailboxConnection, start: number, end: number): Promise<Place[]> {
    const turn = this.#last.then(() => this.#readTo(mailbox, end))
    this.#last = turn.catch(() => {})
    await turn
    return this.#places.slice(start, end)
  }

  async #readTo(mailbox: MailboxConnection, end: number): Promise<void> {
    while (this.#places.length < end && !this.#isWhole) {
      const empty = this.#sources.filter(({ ready, isDone }) => ready.length === 0 && !isDone)
      await inFolders(mailbox, empty, async (mailbox, source) => {
        source.ready = (await source.matches.next(mailbox)).reverse()
        source.isDone = source.ready.length === 0
      })
      this.#take(end)
    }
  }

  /** Until some folder has to be asked again: what it has next may come first. */
  #take(end: number): void {
    const open = this.#sources.filter(({ isDone }) => !isDone)
    this.#isWhole = open.length === 0
    while (open.length > 0 && open.every(({ ready }) => ready.length > 0) && this.#places.length < end) {
      const first = open.reduce((best, source) => (this.#isBefore(source.ready, best.ready) ? source : best))
      const { place, thread, time, size } = first.ready.pop()!
      if (size !== undefined && this.#isRepeated(`${time} ${size}`, first.matches)) continue
      if (thread !== undefined) {
        this.#hasThreads = true
        if (this.#threads.has(thread)) continue
        this.#threads.add(thread)
      }
      this.#places.push(place)
    }
  }

  #isRepeated(letter: string, { isRest }: Matches): boolean {
    if (isRest) return this.#letters.has(letter)
    this.#letters.add(letter)
    return false
  }

  #isBefore(some: Match[], others: Match[]): boolean {
    const [a, b] = [some.at(-1)!.time, others.at(-1)!.time]
    return this.#isAscending ? a < b : a > b
  }
}
