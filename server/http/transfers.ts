import { setTimeout as sleep } from 'node:timers/promises'
import { Failure } from '../lib/failure.ts'
import { isSameUser, type OfUser } from './same-user.ts'

/** Milliseconds that a transfer waits for its place. */
const PATIENCE = 10_000
/** The same of one whose file is here already. */
const PATIENCE_WITH_FILE = 120_000
const BUSY = 'Another file is transferring. Try again shortly.'
/** One that passes through takes next to nothing, however slow its line is. */
const MOST = 200
/** Bytes of all files that are held whole while they are on their way. Small ones find room besides. */
const MOST_HELD = 419_430_400
const SMALL = 1_048_576
/** Whoever has many sign-ins leaves places for others. */
const MOST_OF_USER = 3

interface TransferOptions {
  /** What a user reads who found no place. */
  message?: string
  /** Most bytes that it keeps in memory; none where the file passes through. */
  held?: number
}

/** Admits file transfers: one upload and one download of each sign-in, and only so many of a user and of all people. */
export class Transfers {
  /** With the bytes that each holds. */
  readonly #running = { upload: new Map<OfUser, number>(), download: new Map<OfUser, number>() }
  #ended = Promise.withResolvers<void>()

  /** Counts a transfer, as soon as there is room for it. The caller runs the given function when it ends. */
  async begin(
    kind: 'upload' | 'download',
    session: OfUser,
    code: string,
    { message = BUSY, held = 0 }: TransferOptions = {},
  ): Promise<() => void> {
    const running = this.#running[kind]
    const isFull = () =>
      running.has(session) ||
      Array.from(running.keys()).filter((other) => isSameUser(other, session)).length >= MOST_OF_USER ||
      this.#isFull(kind, session, held)
    if (!(await this.#enter(isFull, () => running.set(session, held), PATIENCE))) throw new Failure(429, code, message)
    let released = false
    return () => {
      if (released) return
      released = true
      running.delete(session)
      this.#tell()
    }
  }

  /** The file of this upload has come as a whole, and will be in memory from now on. */
  async hold(kind: 'upload', session: OfUser, bytes: number): Promise<void> {
    const running = this.#running[kind]
    const grow = () => running.has(session) && running.set(session, bytes)
    if (!(await this.#enter(() => this.#isFull(kind, session, bytes), grow, PATIENCE_WITH_FILE)))
      throw new Failure(429, 'UPLOAD_BUSY', BUSY)
  }

  /** The file of this download is there now: it may take less than it was given room for. */
  holds(session: OfUser, bytes: number): void {
    if (!this.#running.download.has(session)) return
    this.#running.download.set(session, bytes)
    this.#tell()
  }

  /** Whether those of others leave no room. */
  #isFull(kind: 'upload' | 'download', session: OfUser, held: number): boolean {
    const others = Array.from(this.#running[kind]).filter(([other]) => other !== session)
    // Who has named the own mail server can be as many people as they like: half of all is for those who have not.
    const outsiders = session.server.custom ? others.filter(([{ server }]) => server.custom) : []
    return !hasRoom(others, held) || !hasRoom(outsiders, held, 0.5)
  }

  /** Goes in as soon as it is not full; false when that takes too long. */
  async #enter(isFull: () => boolean, goIn: () => void, patience: number): Promise<boolean> {
    if (isFull()) {
      const waiting = new AbortController()
      const late = sleep(patience, true, { signal: waiting.signal, ref: false }).catch(() => true)
      while (isFull()) if (await Promise.race([this.#ended.promise, late])) return false
      waiting.abort()
    }
    goIn()
    return true
  }

  /** Lets those who wait look again. */
  #tell(): void {
    const ended = this.#ended
    this.#ended = Promise.withResolvers()
    ended.resolve()
  }
}

function hasRoom(running: [OfUser, number][], held: number, share = 1): boolean {
  const bytes = running.reduce((sum, [, each]) => sum + each, held)
  return running.length < share * MOST && (held <= SMALL || bytes <= share * MOST_HELD)
}
