import { setTimeout as sleep } from 'node:timers/promises'
import { ConnectionDropped, RequestError } from '../server/jmap-host/errors.ts'
import { isObject } from '../shared/lib/json.ts'
import type { Reply } from './http.ts'
import { tooManyRequests, unauthorized } from './sign-in.ts'

/** Where a fault waits: a JMAP method such as "Email/set", or a road of the server. */
export type Endpoint = 'session' | 'api' | 'download' | 'upload' | 'events' | 'dav' | 'token' | `${string}/${string}`

export type Fault = {
  at: Endpoint
  /** Requests that it lets pass first. */
  skip?: number
  /** How often it strikes; once unless given. */
  times?: number
} & (
  | { effect: 'drop' | 'apply-then-drop' }
  | { effect: 'status'; status: number }
  | { effect: 'delay'; milliseconds: number }
  /** So many bytes more or (below zero) fewer than there are, in an answer that looks whole. */
  | { effect: 'resize'; by: number }
  /** The connection ends after so many bytes of an answer that announced more. */
  | { effect: 'break'; after: number }
)

/** Behaviour that stays until it is switched back. */
export interface Switches {
  /** Requests of one user that are answered at once. */
  mostRequests: number
  /** Gives the members of every answered object in another order each time. */
  shuffleMembers: boolean
  accessTokenSeconds: number
  /** What a refresh does to the refresh token: Stalwart keeps it nearly always. */
  refreshTokens: 'kept' | 'rotated' | 'refused'
  /** Keeps another title than the one that an event was written with. */
  altersTitles: boolean
  /** Tells `useDefaultAlerts` only when it is asked for by name. */
  hidesDefaultAlertFlag: boolean
  /** Drops an exception of a series that changes its alerts alone. */
  dropsAlertOnlyExceptions: boolean
  /** What becomes of the time at which an exception of a series says that it was made. */
  exceptionCreated: 'kept' | 'dropped' | 'refused'
  /** Tells the rule of a task that is only due in its `iCalendar` alone. */
  hidesTaskRules: boolean
  /** A list of dates takes no filter but a plain one. */
  plainFilters: boolean
  /** Milliseconds until sorted lists and searches know a new message. No state tells when they do. */
  indexLag: number
  /** Keeps files of events (RFC 8607). */
  keepsEventFiles: boolean
  /** Speaks the newer form of the file standard, where a share of a folder holds for all below it. */
  newerFiles: boolean
  /** Finds files over WebDAV under the names that addresses mean, as a later version of Stalwart may. */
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

/** What goes wrong, as a test wants it. */
export class Faults {
  readonly switches: Switches = { ...DEFAULT_SWITCHES }
  /** Somebody else, who does this in between whenever the server turns to the next method call. */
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

  /** Does the work of one request, with the faults that wait at its places. */
  async around(endpoints: readonly Endpoint[], work: () => Reply | Promise<Reply>): Promise<Reply> {
    const matching = this.#takeMatching(endpoints)
    for (const fault of matching) {
      if (fault.effect === 'delay') await sleep(fault.milliseconds)
      if (fault.effect === 'drop') throw new ConnectionDropped()
      if (fault.effect === 'status') throw statusError(fault.status)
    }
    const reply = await work()
    return matching.reduce(damageReply, reply)
  }

  /** An answer's objects, with their members in another order than the last time when that is wanted. */
  reorderMembers(value: unknown): unknown {
    return this.switches.shuffleMembers ? rotateMembers(value, ++this.#rotation) : value
  }

  #takeMatching(endpoints: readonly Endpoint[]): Fault[] {
    const matching = this.#pending.filter((fault) => endpoints.includes(fault.at) && !useSkip(fault))
    for (const fault of matching) fault.times = (fault.times ?? 1) - 1
    this.#pending = this.#pending.filter((fault) => fault.times !== 0)
    return matching
  }
}

function useSkip(fault: Fault): boolean {
  if (!fault.skip) return false
  fault.skip--
  return true
}

function statusError(status: number): RequestError {
  if (status === 401) return unauthorized()
  if (status === 429) return tooManyRequests()
  return new RequestError(status, { type: 'about:blank', status, title: 'Refused for a test' })
}

function damageReply(reply: Reply, fault: Fault): Reply {
  if (fault.effect === 'apply-then-drop') throw new ConnectionDropped()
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
