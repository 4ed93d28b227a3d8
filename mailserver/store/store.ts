import type { Switches } from '../faults.ts'
import type { SeedAccount } from '../seed.ts'
import { Account } from './account.ts'
import { Blobs } from './blobs.ts'
import type { Clock } from './clock.ts'
import { decodeId, encodeId } from './ids.ts'
import { type Deliver, Outbox } from './outbox.ts'
import { UploadLimits } from './uploads.ts'

/** All data of the server: the accounts of its users and the blobs. */
export class Store {
  readonly clock: Clock
  readonly switches: Switches
  readonly blobs = new Blobs()
  readonly uploads: UploadLimits
  readonly outbox: Outbox
  readonly #accounts = new Map<string, Account>()
  readonly #byLogin = new Map<string, Account>()

  /** `hasLimits` is false for tests that exceed Stalwart's hourly limits for uploads and mail. */
  constructor(clock: Clock, switches: Switches, seeds: readonly SeedAccount[], deliver: Deliver, hasLimits = true) {
    this.clock = clock
    this.switches = switches
    this.uploads = new UploadLimits(clock, hasLimits)
    this.outbox = new Outbox(this, deliver, hasLimits)
    for (const seed of seeds) this.addAccount(seed)
    for (const { login, calendars = [], files = [] } of seeds) {
      const account = this.user(login)
      for (const { path, shareWith = {} } of files) {
        const shares = Object.entries(shareWith).map(([sharee, rights]) => [this.user(sharee).id, rights] as const)
        if (shares.length > 0) account.files.find(path)!.shareWith = new Map(shares)
      }
      for (const [index, calendar] of account.calendars.calendars.all().entries()) {
        const shares = Object.entries(calendars[index]?.shareWith ?? {})
        calendar.shareWith = new Map(shares.map(([sharee, rights]) => [this.user(sharee).id, rights]))
      }
    }
  }

  addAccount(seed: SeedAccount): Account {
    const account = new Account(encodeId(this.#accounts.size + 1), seed, this.blobs)
    this.#accounts.set(account.id, account)
    this.#byLogin.set(account.login, account)
    return account
  }

  account(id: string): Account | undefined {
    return this.#accounts.get(id)
  }

  accounts(): Account[] {
    return [...this.#accounts.values()]
  }

  findByLogin(login: string): Account | undefined {
    return this.#byLogin.get(login.trim().toLowerCase())
  }

  /** Returns the account of a user. Throws if there is none. */
  user(login: string): Account {
    const account = this.findByLogin(login)
    if (!account) throw new Error(`No account ${login}`)
    return account
  }

  /** Whether a text has the format of an account id. */
  static isId(text: string): boolean {
    return decodeId(text) !== undefined
  }
}
