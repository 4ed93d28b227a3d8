import { setTimeout as sleep } from 'node:timers/promises'
import { ATTACHMENT_LIMIT } from '../../shared/lib/attachment-limit.ts'
import { Failure } from '../lib/failure.ts'
import { isSameUser, type OfUser } from './same-user.ts'

/** Milliseconds that a transfer waits for its place. */
const PATIENCE = 10_000
/** The same of one whose file is here already. */
const PATIENCE_WITH_FILE = 120_000
const BUSY = 'Another file is transferring. Try again shortly.'
/** Files up to this size find room in memory besides. */
const SMALL = 1_048_576

interface Room {
  /** One that passes through takes next to nothing, however slow its line is. */
  transfers: number
  /** Of all files that are held whole while they are on their way. */
  bytes: number
}

const OF_ALL: Room = { transfers: 400, bytes: 419_430_400 }
/** Who has named the own mail server can be as many people as they like: half of all is for those who have not. */
const OF_OUTSIDERS: Room = { transfers: OF_ALL.transfers / 2, bytes: OF_ALL.bytes / 2 }
/** Long ones at several computers keep nobody from the next photo, and one person leaves places for others. */
const OF_USER: Room = { transfers: 10, bytes: 3 * ATTACHMENT_LIMIT }

export interface TransferOptions {
  /** What a user reads who found no place. */
  message?: string
  /** Most bytes that it keeps in memory; none where the file passes through. */
  held?: number
}

interface Running {
  session: OfUser
  held: number
}

/** The place of a file that is on its way. */
export interface Transfer {
  /** Tells how many bytes of it are in memory from now on. For more than before it waits until there is room. */
  hold(bytes: number): Promise<void>
  end(): void
}

/** Admits file transfers: only so many of a user, and of all people. */
export class Transfers {
  readonly #running = { upload: new Set<Running>(), download: new Set<Running>() }
  #changed = Promise.withResolvers<void>()

  /** Counts a transfer, as soon as there is room for it. The caller ends it. */
  async begin(
    kind: 'upload' | 'download',
    session: OfUser,
    code: string,
    { message = BUSY, held = 0 }: TransferOptions = {},
  ): Promise<Transfer> {
    const running = this.#running[kind]
    const own: Running = { session, held }
    const enter = async (bytes: number, patience: number) => {
      const isIn = () => {
        if (!hasRoom(running, own, bytes)) return false
        own.held = bytes
        running.add(own)
        return true
      }
      if (!(await this.#succeeds(isIn, patience))) throw new Failure(429, code, message)
    }
    await enter(held, PATIENCE)
    return {
      hold: async (bytes) => {
        if (bytes > own.held) return enter(bytes, PATIENCE_WITH_FILE)
        own.held = bytes
        this.#tell()
      },
      end: () => {
        if (running.delete(own)) this.#tell()
      },
    }
  }

  /** Tries whenever a transfer has left room; false when that takes too long. */
  async #succeeds(tries: () => boolean, patience: number): Promise<boolean> {
    if (tries()) return true
    const waiting = new AbortController()
    const late = sleep(patience, true, { signal: waiting.signal, ref: false }).catch(() => true)
    while (!tries()) if (await Promise.race([this.#changed.promise, late])) return false
    waiting.abort()
    return true
  }

  /** Lets those who wait look again. */
  #tell(): void {
    const changed = this.#changed
    this.#changed = Promise.withResolvers()
    changed.resolve()
  }
}

/** Whether what runs besides leaves room for a transfer that holds so many bytes. */
function hasRoom(running: Iterable<Running>, own: Running, bytes: number): boolean {
  const others = Array.from(running).filter((other) => other !== own)
  const ofUser = others.filter(({ session }) => isSameUser(session, own.session))
  const ofOutsiders = own.session.server.custom ? others.filter(({ session }) => session.server.custom) : []
  const fits = (beside: Running[], room: Room) =>
    beside.length < room.transfers &&
    (bytes <= SMALL || beside.reduce((sum, { held }) => sum + held, bytes) <= room.bytes)
  return fits(others, OF_ALL) && fits(ofOutsiders, OF_OUTSIDERS) && fits(ofUser, OF_USER)
}
