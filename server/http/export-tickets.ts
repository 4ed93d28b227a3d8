import { randomBytes } from 'node:crypto'
import { Failure } from '../jmap/failure.ts'
import type { SignInSession } from '../session-types.ts'

const LIFETIME = 10 * 60_000
const MOST_FOR_SESSION = 2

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
  readonly #held = new WeakMap<SignInSession, Map<string, { manifest: Kind; expires: number }>>()

  constructor(now: () => number) {
    this.#now = now
  }

  issue(session: SignInSession, manifest: Kind): { ticket: string; name: string; count: number; bytes: number } {
    const held = this.#held.get(session) ?? new Map()
    this.#held.set(session, held)
    const now = this.#now()
    for (const [old, { expires }] of held) if (expires <= now || held.size >= MOST_FOR_SESSION) held.delete(old)
    const ticket = randomBytes(32).toString('base64url')
    held.set(ticket, { manifest, expires: now + LIFETIME })
    const { name, files, bytes } = manifest
    return { ticket, name, count: files.length, bytes }
  }

  /** A download that broke off can be started again with the same ticket. */
  get(session: SignInSession, accountId: string | null, ticket: string | null): Kind {
    const found = this.#held.get(session)?.get(ticket ?? '')
    if (found && found.expires > this.#now() && found.manifest.accountId === accountId) return found.manifest
    throw new Failure(404, 'EXPORT_EXPIRED', 'Prepare this export again.')
  }
}
