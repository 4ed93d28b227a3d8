import { MethodError } from '../../server/jmap-host/errors.ts'
import type { JsonObject } from '../../shared/lib/json.ts'
import type { Switches } from '../faults.ts'
import type { Account } from '../store/account.ts'
import { Store } from '../store/store.ts'

export const METADATA_EXTENSION = 'urn:ietf:params:jmap:metadata'

/** What a method call knows beside its arguments. */
export interface Context {
  store: Store
  /** Who signed in. */
  user: Account
  /** The capabilities that the request names. */
  using: ReadonlySet<string>
  /** Behaviour that a test has switched on. */
  switches: Readonly<Switches>
  /** The server keeps calendars as the standards say, without Stalwart's losses. */
  isStandard: boolean
  /** Server ids of what this request created, by the client's keys. */
  createdIds: Map<string, string>
  /** Calls that a method makes by itself; their answers follow its own under the same call id. */
  addCall: (method: string, args: JsonObject) => void
}

export type Method = (args: JsonObject, context: Context) => JsonObject

/** A type of object with its methods: "get" answers Email/get. */
export interface DataType {
  name: string
  methods: Record<string, Method>
}

/** Whether a user may see anything of an account. */
export function isAccessibleTo(account: Account, user: Account): boolean {
  return account === user || account.isSharedWith(user)
}

export function requireAccount(args: JsonObject, { store, user }: Context, name = 'accountId'): Account {
  const id = args[name]
  if (typeof id !== 'string') throw new MethodError('invalidArguments', `Missing ${name}.`)
  const account = store.account(id)
  if (!account) throw new MethodError(Store.isId(id) ? 'forbidden' : 'accountNotFound', `No access to account ${id}.`)
  if (!isAccessibleTo(account, user)) throw new MethodError('forbidden', `No access to account ${id}.`)
  return account
}

/** For what only the owner uses, however much of the account is shared. */
export function requireOwnAccount(args: JsonObject, context: Context): Account {
  const account = requireAccount(args, context)
  if (account !== context.user) throw new MethodError('forbidden', 'Only the owner may use this.')
  return account
}
