import { randomBytes } from 'node:crypto'
import { perPerson, perSignIn, ShortMemory } from '../jmap/sign-in-memory.ts'
import { Failure } from '../lib/failure.ts'
import type { SignInSession } from '../session-types.ts'

const LIFETIME = 10 * 60_000
const MOST_FOR_SESSION = 2
const MOST_OF_PERSON = 4

/** What a prepared archive holds; each kind of export adds what it needs to write it. */
export interface Manifest {
  accountId: string
  /** The archive's own name. */
  name: string
  files: unknown[]
  bytes: number
}

/** Prepared exports, each for the sign-in that asked for it, until it has had time to fetch them. */
export class ExportTickets<Kind extends Manifest> {
  readonly #now: () => number
  readonly #tickets = perSignIn(() => new ShortMemory<true>({ lifetime: LIFETIME, most: MOST_FOR_SESSION }))
  readonly #held = perPerson(() => new ShortMemory<Kind>({ lifetime: LIFETIME, most: MOST_OF_PERSON }))

  constructor(now: () => number) {
    this.#now = now
  }

  issue(session: SignInSession, manifest: Kind): { ticket: string; name: string; count: number; bytes: number } {
    const ticket = randomBytes(32).toString('base64url')
    this.#tickets(session.jmap).set(ticket, true, this.#now())
    this.#held(session.jmap).set(ticket, manifest, this.#now())
    const { name, files, bytes } = manifest
    return { ticket, name, count: files.length, bytes }
  }

  /** A download that broke off can be started again with the same ticket. */
  get(session: SignInSession, accountId: string | null, ticket: string | null): Kind {
    const isOwn = this.#tickets(session.jmap).get(ticket ?? '', this.#now())
    const manifest = this.#held(session.jmap).get(ticket ?? '', this.#now())
    if (isOwn && manifest?.accountId === accountId) return manifest
    throw new Failure(404, 'EXPORT_EXPIRED', 'Prepare this export again.')
  }
}
