import { randomBytes } from 'node:crypto'
import { perSignIn, perUser } from '../jmap/per-sign-in.ts'
import { ExpiringCache } from '../lib/expiring-cache.ts'
import { Failure } from '../lib/failure.ts'
import type { SignInSession } from '../session-types.ts'

const LIFETIME_MS = 10 * 60_000
const MAX_PER_SIGN_IN = 2
const MAX_PER_USER = 4

/** The contents of a prepared archive. Each type of export adds what it needs to write the files. */
export interface Manifest {
  accountId: string
  /** The file name of the archive. */
  name: string
  files: unknown[]
  bytes: number
}

/** Keeps prepared exports for ten minutes. Only the sign-in that has prepared an export can download it. */
export class ExportTickets<Kind extends Manifest> {
  readonly #now: () => number
  readonly #tickets = perSignIn(() => new ExpiringCache<true>({ lifetimeMs: LIFETIME_MS, maxSize: MAX_PER_SIGN_IN }))
  readonly #manifests = perUser(() => new ExpiringCache<Kind>({ lifetimeMs: LIFETIME_MS, maxSize: MAX_PER_USER }))

  constructor(now: () => number) {
    this.#now = now
  }

  issue(session: SignInSession, manifest: Kind): { ticket: string; name: string; count: number; bytes: number } {
    const ticket = randomBytes(32).toString('base64url')
    this.#tickets(session.jmap).set(ticket, true, this.#now())
    this.#manifests(session.jmap).set(ticket, manifest, this.#now())
    const { name, files, bytes } = manifest
    return { ticket, name, count: files.length, bytes }
  }

  /** A ticket can be used several times, in case a download fails. */
  get(session: SignInSession, accountId: string | null, ticket: string | null): Kind {
    const isOwn = this.#tickets(session.jmap).get(ticket ?? '', this.#now())
    const manifest = this.#manifests(session.jmap).get(ticket ?? '', this.#now())
    if (isOwn && manifest?.accountId === accountId) return manifest
    throw new Failure(404, 'EXPORT_EXPIRED', 'Prepare this export again.')
  }
}
