/*
 * Reads what changed in an account's data type since a given state, and wraps this as a method for
 * a type. A state that the journal cannot answer for becomes a method error.
 */
import { MethodError } from '../../server/jmap-host/errors.ts'
import type { JsonObject } from '../../shared/lib/json.ts'
import type { Account } from '../store/account.ts'
import type { Changes } from '../store/journal.ts'
import { type Method, requireAccount } from './context.ts'

const MAX_CHANGES = 5000

export function changesSince(account: Account, type: string, args: JsonObject, name = 'sinceState'): Changes {
  const state = typeof args[name] === 'string' ? args[name] : 'n'
  // `||` treats 0 like null, so both give 5000. A `maxChanges` of 9000 is lowered to 5000, and 20
  // stays 20.
  const limit = Math.min((args.maxChanges as number | null | undefined) || MAX_CHANGES, MAX_CHANGES)
  const changes = account.journal.changesSince(type, state, limit)
  if (!changes) throw new MethodError('cannotCalculateChanges', `Unknown state ${state}.`)
  return changes
}

export function changesMethod(type: string, findAccount = requireAccount): Method {
  return (args, context) => {
    const account = findAccount(args, context)
    const { countsOnly: _, ...changes } = changesSince(account, type, args)
    return { accountId: account.id, ...changes }
  }
}
