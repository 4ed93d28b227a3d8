import { hash } from 'node:crypto'
import type { ServerEntry } from '../config-types.ts'
import { currentUser, runLimited } from '../lib/concurrency.ts'
import { isOutsider } from '../lib/outsiders.ts'
import { Account, type AccountServices, type ProviderClients } from './account.ts'
import { BridgeError } from './bridge-error.ts'
import { onLowMemory } from './imap/outsider-memory.ts'
import type { Credentials } from './imap/sign-in.ts'
import { createMissingFolders } from './writing/create-missing-folders.ts'

const MAX_IDLE_MS = 1_800_000
const SWEEP_INTERVAL_MS = 60_000
/** With more accounts than this, those of users who are away are closed earlier. */
const CROWDED_SIZE = 200
/** An open page sends a request every minute. */
const AWAY_AFTER_MS = 300_000

/**
 * How long accounts stay open after their last request when the server shuts down. An operation may consist of several
 * requests, such as reserving a draft and sending it.
 */
const CLOSE_DELAY_MS = 1000

/** After a restart, all users return at the same time, and providers refuse too many simultaneous sign-ins. */
const MAX_SIGN_INS = 50

export type CreateClients = (server: ServerEntry, credentials: Credentials) => ProviderClients

interface Entry {
  account: Account
  used: number
  activeRequests: number
  /** It is no longer in the pool, and closed after the last request. */
  isRemoved: boolean
}

/**
 * The accounts of all users who are signed in to IMAP providers. An account is added only when the provider has
 * accepted the sign-in.
 */
export class AccountPool {
  readonly #createClients: CreateClients
  readonly #services: AccountServices
  readonly #onOpen: (account: Account) => void
  readonly #entries = new Map<string, Entry>()
  readonly #signIns = new Map<string, Promise<Entry>>()
  readonly #stopMemoryWatch: () => void
  #sweepTimer?: NodeJS.Timeout
  #closed = false

  /** `onOpen` resumes unfinished work in a mailbox. */
  constructor(createClients: CreateClients, services: AccountServices, onOpen: (account: Account) => void) {
    this.#createClients = createClients
    this.#services = services
    this.#onOpen = onOpen
    this.#stopMemoryWatch = onLowMemory(() => this.#removeIdle(0, isOutsider))
  }

  get size(): number {
    return this.#entries.size
  }

  /** Runs `work` with the account of a user. Several first requests with the same credentials share one sign-in. */
  async use<T>(server: ServerEntry, credentials: Credentials, work: (account: Account) => Promise<T>): Promise<T> {
    const key = keyOf(server, credentials)
    // Users who are already signed in have a queue of their own. Otherwise they would have to wait for people who guess
    // passwords, as servers delay their response to wrong ones.
    const queue = `${currentUser() ? 'returns' : 'sign-ins'} at ${server.id}`
    const signIn = () =>
      runLimited(queue, MAX_SIGN_INS, () => this.#signIn(key, server, credentials)).finally(() =>
        this.#signIns.delete(key),
      )
    const entry = this.#entries.get(key) ?? (await this.#signIns.getOrInsertComputed(key, signIn))
    entry.activeRequests++
    try {
      return await work(entry.account)
    } catch (error) {
      if (error instanceof BridgeError && error.kind === 'auth') this.#drop(key)
      throw error
    } finally {
      entry.activeRequests--
      entry.used = this.#services.now()
      if (entry.isRemoved) closeIfUnused(entry)
      else if (this.#closed) this.#removeWhenIdle(key, entry)
    }
  }

  release(server: ServerEntry, credentials: Credentials): void {
    const key = keyOf(server, credentials)
    this.#drop(key)
    // If the user signs out during the sign-in, the account is removed afterwards.
    this.#signIns.get(key)?.then(
      () => this.#drop(key),
      () => {},
    )
  }

  /**
   * Accepts no new accounts. Running requests are completed first, since a message that has been sent still has to be
   * filed.
   */
  close(): void {
    this.#closed = true
    this.#stopMemoryWatch()
    clearInterval(this.#sweepTimer)
    for (const [key, entry] of this.#entries) this.#removeWhenIdle(key, entry)
  }

  #removeWhenIdle(key: string, { used }: Entry): void {
    setTimeout(() => {
      const entry = this.#entries.get(key)
      if (entry?.activeRequests === 0 && entry.used === used) this.#drop(key)
    }, CLOSE_DELAY_MS).unref()
  }

  async #signIn(key: string, server: ServerEntry, credentials: Credentials): Promise<Entry> {
    const clients = this.#createClients(server, credentials)
    const { mailbox } = clients
    const account = new Account(server, credentials.user, clients, this.#services)
    try {
      await mailbox.verify()
      await createMissingFolders(account)
      if (this.#closed) throw new BridgeError('unavailable')
    } catch (error) {
      account.close()
      throw error
    }
    this.#sweepTimer ??= setInterval(() => this.#removeIdle(MAX_IDLE_MS), SWEEP_INTERVAL_MS).unref()
    if (this.#entries.size >= CROWDED_SIZE) this.#removeIdle(AWAY_AFTER_MS)
    const entry = { account, used: this.#services.now(), activeRequests: 0, isRemoved: false }
    this.#entries.set(key, entry)
    this.#onOpen(account)
    return entry
  }

  /** Removes the accounts that were idle for this long, or only some of them. */
  #removeIdle(idleTime: number, matches = (_: Account) => true): void {
    for (const [key, { account, activeRequests, used }] of this.#entries)
      if (activeRequests === 0 && used + idleTime <= this.#services.now() && matches(account)) this.#drop(key)
  }

  #drop(key: string): void {
    const entry = this.#entries.get(key)
    this.#entries.delete(key)
    if (!entry) return
    entry.isRemoved = true
    closeIfUnused(entry)
  }
}

function closeIfUnused({ account, activeRequests }: Entry): void {
  if (activeRequests === 0) account.close()
}

/** Hashed, so that the key doesn't reveal the password. */
function keyOf({ id }: ServerEntry, { user, pass }: Credentials): string {
  return hash('sha256', JSON.stringify([id, user, pass]))
}
