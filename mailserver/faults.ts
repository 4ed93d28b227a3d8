import { setTimeout as sleep } from 'node:timers/promises'
import { Dropped, RequestError } from '../server/jmap-host/errors.ts'
import { isObject } from '../shared/lib/json.ts'
import { tooManyRequests, unauthorized } from './authenticate.ts'
import type { Reply } from './http.ts'

/** Where a fault occurs: in a JMAP method such as "Email/set", or at an endpoint of the server. */
export type Endpoint = 'session' | 'api' | 'download' | 'upload' | 'events' | 'dav' | 'token' | `${string}/${string}`

export type Fault = {
  at: Endpoint
  /** The number of requests that succeed first. */
  skip?: number
  /** How often the fault occurs. Defaults to once. */
  times?: number
} & (
  | { effect: 'drop' | 'apply-then-drop' }
  | { effect: 'status'; status: number }
  | { effect: 'delay'; milliseconds: number }
  /** Adds bytes to a complete response, or removes some if the number is negative. */
  | { effect: 'resize'; by: number }
  /** Closes the connection after this many bytes of the response. */
  | { effect: 'break'; after: number }
)

/** Behavior that lasts until a test switches it back. */
export interface Switches {
  /** The number of requests of one user that may run at the same time. */
  mostRequests: number
  /** Returns the members of each object in a different order every time. */
  shuffleMembers: boolean
  accessTokenSeconds: number
  /** What happens to a refresh token that is used. Stalwart nearly always keeps it. */
  refreshTokens: 'kept' | 'rotated' | 'refused'
  /** Stores a different title than the one in the request. */
  altersTitles: boolean
  /** Returns `useDefaultAlerts` only if it is requested by name. */
  hidesDefaultAlertFlag: boolean
  /** Drops exceptions of a series that change nothing but the alerts. */
  dropsAlertOnlyExceptions: boolean
  /** What happens to the `created` time of an exception. */
  exceptionCreated: 'kept' | 'dropped' | 'refused'
  /** Returns the recurrence rule of a task without a start only in its `iCalendar`. */
  hidesTaskRules: boolean
  /** Rejects filters with operators in queries that expand recurrences. */
  plainFilters: boolean
  /**
   * How many milliseconds it takes until sorted lists and searches include a new message. No state changes when they
   * do.
   */
  indexLag: number
  /** Supports managed attachments of events (RFC 8607). */
  keepsEventFiles: boolean
  /** Implements the newer draft of JMAP for files, in which sharing a folder shares everything in it. */
  newerFiles: boolean
  /** Finds files over WebDAV by their decoded names, as a later version of Stalwart may. */
  readsAddresses: boolean
}

export const DEFAULT_SWITCHES: Switches = {
  mostRequests: 4,
  shuffleMembers: false,
  accessTokenSeconds: 3600,
  refreshTokens: 'kept',
  altersTitles: false,
  hidesDefaultAlertFlag: false,
  dropsAlertOnlyExceptions: false,
  exceptionCreated: 'kept',
  hidesTaskRules: false,
  plainFilters: false,
  indexLag: 40,
  keepsEventFiles: false,
  newerFiles: false,
  readsAddresses: false,
}

/** The faults and switches that a test has set. */
export class Faults {
  readonly switches: Switches = { ...DEFAULT_SWITCHES }
  /** Called before each method call, to simulate another client that makes changes in between. */
  meanwhile: ((method: string) => unknown) | undefined
  #pending: Fault[] = []
  #rotation = 0

  add(...faults: Fault[]): void {
    this.#pending.push(...faults.map((fault) => ({ ...fault })))
  }

  clear(): void {
    this.#pending = []
    this.meanwhile = undefined
    Object.assign(this.switches, DEFAULT_SWITCHES)
  }

  /** Handles a request, with the faults that are pending for its endpoints. */
  async around(endpoints: readonly Endpoint[], work: () => Reply | Promise<Reply>): Promise<Reply> {
    const matching = this.#takeMatching(endpoints)
    for (const fault of matching) {
      if (fault.effect === 'delay') await sleep(fault.milliseconds)
      if (fault.effect === 'drop') throw new Dropped()
      if (fault.effect === 'status') throw statusError(fault.status)
    }
    const reply = await work()
    return matching.reduce(damageReply, reply)
  }

  /** Returns a value whose objects have their members in a different order than last time, if that is switched on. */
  reorderMembers(value: unknown): unknown {
    return this.switches.shuffleMembers ? rotateMembers(value, ++this.#rotation) : value
  }

  #takeMatching(endpoints: readonly Endpoint[]): Fault[] {
    const matching = this.#pending.filter((fault) => endpoints.includes(fault.at) && !consumeSkip(fault))
    for (const fault of matching) fault.times = (fault.times ?? 1) - 1
    this.#pending = this.#pending.filter((fault) => fault.times !== 0)
    return matching
  }
}

function consumeSkip(fault: Fault): boolean {
  if (!fault.skip) return false
  fault.skip--
  return true
}

function statusError(status: number): RequestError {
  if (status === 401) return unauthorized()
  if (status === 429) return tooManyRequests()
  return new RequestError(status, { type: 'about:blank', status, title: 'Rejected by a test' })
}

function damageReply(reply: Reply, fault: Fault): Reply {
  if (fault.effect === 'apply-then-drop') throw new Dropped()
  if (fault.effect === 'break') return { ...reply, breakAfter: fault.after }
  if (fault.effect !== 'resize') return reply
  const { body } = reply
  return { ...reply, body: fault.by < 0 ? body.subarray(0, fault.by) : Buffer.concat([body, Buffer.alloc(fault.by)]) }
}

function rotateMembers(value: unknown, steps: number): unknown {
  if (Array.isArray(value)) return value.map((member) => rotateMembers(member, steps))
  if (!isObject(value)) return value
  const members = Object.entries(value).map(([name, member]) => [name, rotateMembers(member, steps)])
  const start = members.length > 0 ? steps % members.length : 0
  return Object.fromEntries([...members.slice(start), ...members.slice(0, start)])
}
