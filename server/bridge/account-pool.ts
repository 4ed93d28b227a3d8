import { hash } from 'node:crypto'
import type { ServerEntry } from '../config-types.ts'
import { asker, inTurn } from '../lib/turns.ts'
import { Account, type Connection, type Surroundings } from './account.ts'
import { BridgeError } from './bridge-error.ts'
import { forgetWhenFull } from './imap/outsiders.ts'
import type { Credentials } from './imap/sign-in.ts'
import { makeMissingFolders } from './writing/missing-folders.ts'

const IDLE = 1_800_000
const SWEEP = 60_000
/** Beyond this many, those who are away make room. */
const MANY = 200
/** Milliseconds without a request, which an open page sends every minute at least. */
const AWAY = 300_000

/** Milliseconds in which work that is under way asks for more, as sending does once a draft is reserved. */
const PAUSE = 1000

/** Sign-ins that a provider gets at once, as after a restart when everybody comes back: it refuses what is too much. */
const MOST_SIGN_INS = 50

export type Connect = (server: ServerEntry, credentials: Credentials) => Connection

interface Entry {
  account: Account
  /** When it was last asked for something. */
  used: number
  /** Requests under way. */
  busy: number
  /** Nobody else gets it, and it is closed after them. */
  isLeft: boolean
}

/** The accounts of all who are signed in to IMAP providers. Only sign-ins that the provider has accepted get in. */
export class AccountPool {
  readonly #connect: Connect
  readonly #around: Surroundings
  readonly #opened: (account: Account) => void
  readonly #entries = new Map<string, Entry>()
  readonly #proofs = new Map<string, Promise<Entry>>()
  readonly #endForgetting: () => void
  #sweep?: NodeJS.Timeout
  #closed = false

  /** `opened` goes on with what was left undone in a mailbox. */
  constructor(connect: Connect, around: Surroundings, opened: (account: Account) => void) {
    this.#connect = connect
    this.#around = around
    this.#opened = opened
    this.#endForgetting = forgetWhenFull(() => this.#leave(0, ({ server }) => server.custom === true))
  }

  get size(): number {
    return this.#entries.size
  }

  /** Works with the account of a sign-in. Those who come first with the same one wait for one proof. */
  async use<T>(server: ServerEntry, credentials: Credentials, work: (account: Account) => Promise<T>): Promise<T> {
    const key = keyOf(server, credentials)
    // Those who are signed in do not stand behind those who guess passwords: servers take their time over wrong ones.
    const line = `${asker() ? 'returns' : 'sign-ins'} at ${server.id}`
    const prove = () =>
      inTurn(line, MOST_SIGN_INS, () => this.#prove(key, server, credentials)).finally(() => this.#proofs.delete(key))
    const entry = this.#entries.get(key) ?? (await this.#proofs.getOrInsertComputed(key, prove))
    entry.busy++
    try {
      return await work(entry.account)
    } catch (error) {
      if (error instanceof BridgeError && error.kind === 'auth') this.#drop(key)
      throw error
    } finally {
      entry.busy--
      entry.used = this.#around.now()
      if (entry.isLeft) closeUnused(entry)
      else if (this.#closed) this.#dropUnused(key, entry)
    }
  }

  release(server: ServerEntry, credentials: Credentials): void {
    const key = keyOf(server, credentials)
    this.#drop(key)
    // Who signs out in the middle of the proof is not kept after it.
    this.#proofs.get(key)?.then(
      () => this.#drop(key),
      () => {},
    )
  }

  /** Lets nobody else in. Who is at work comes to an end first: a letter that has left is still to be filed. */
  close(): void {
    this.#closed = true
    this.#endForgetting()
    clearInterval(this.#sweep)
    for (const [key, entry] of this.#entries) this.#dropUnused(key, entry)
  }

  #dropUnused(key: string, { used }: Entry): void {
    setTimeout(() => {
      const entry = this.#entries.get(key)
      if (entry?.busy === 0 && entry.used === used) this.#drop(key)
    }, PAUSE).unref()
  }

  async #prove(key: string, server: ServerEntry, credentials: Credentials): Promise<Entry> {
    const connection = this.#connect(server, credentials)
    const { mailbox } = connection
    const account = new Account(server, credentials.user, connection, this.#around)
    try {
      await mailbox.verify()
      await makeMissingFolders(account)
      if (this.#closed) throw new BridgeError('unavailable')
    } catch (error) {
      account.close()
      throw error
    }
    this.#sweep ??= setInterval(() => this.#leave(IDLE), SWEEP).unref()
    if (this.#entries.size >= MANY) this.#leave(AWAY)
    const entry = { account, used: this.#around.now(), busy: 0, isLeft: false }
    this.#entries.set(key, entry)
    this.#opened(account)
    return entry
  }

  /** Lets go of everybody, or of some, who has been away for so long. */
  #leave(away: number, isMeant = (_: Account) => true): void {
    for (const [key, { account, busy, used }] of this.#entries)
      if (busy === 0 && used + away <= this.#around.now() && isMeant(account)) this.#drop(key)
  }

  #drop(key: string): void {
    const entry = this.#entries.get(key)
    this.#entries.delete(key)
    if (!entry) return
    entry.isLeft = true
    closeUnused(entry)
  }
}

function closeUnused({ account, busy }: Entry): void {
  if (busy === 0) account.close()
}

/** Holds the password as no one can read it. */
function keyOf({ id }: ServerEntry, { user, pass }: Credentials): string {
  return hash('sha256', JSON.stringify([id, user, pass]))
}
