import { MethodError } from '../../server/jmap-host/errors.ts'
import type { JsonObject } from '../../shared/lib/json.ts'
import type { Switches } from '../faults.ts'
import type { Account } from '../store/account.ts'
import { Store } from '../store/store.ts'

export const METADATA_EXTENSION = 'urn:ietf:params:jmap:metadata'

/** What a method call needs in addition to its arguments. */
export interface Context {
  store: Store
  /** The signed-in user. */
  user: Account
  /** The capabilities in the request's `using`. */
  using: ReadonlySet<string>
  /** Behavior that a test has switched on. */
  switches: Readonly<Switches>
  /** Whether the server stores calendars as the standards define them, without Stalwart's losses. */
  isStandard: boolean
  /** The ids of the objects that this request has created, by creation id. */
  createdIds: Map<string, string>
  /** Runs another method after this one. Its response follows with the same call id. */
  addCall: (method: string, args: JsonObject) => void
}

export type Method = (args: JsonObject, context: Context) => JsonObject

/** A data type with its methods: "get" handles Email/get. */
export interface DataType {
  name: string
  methods: Record<string, Method>
}

/** Whether an account belongs to a user or shares anything with them. */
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

/** Like `requireAccount`, for data that only the owner can use, even if the account is shared. */
export function requireOwnAccount(args: JsonObject, context: Context): Account {
  const account = requireAccount(args, context)
  if (account !== context.user) throw new MethodError('forbidden', 'Only the owner may use this.')
  return account
}
