import { MethodError } from '../../server/jmap-host/errors.ts'
import type { JsonObject } from '../../shared/lib/json.ts'
import type { Account } from '../store/account.ts'
import type { Changes } from '../store/journal.ts'
import { accountOf, type Method } from './context.ts'

const MOST_CHANGES = 5000

export function changesSince(account: Account, type: string, args: JsonObject, name = 'sinceState'): Changes {
  const state = typeof args[name] === 'string' ? args[name] : 'n'
  const most = Math.min((args.maxChanges as number | null | undefined) || MOST_CHANGES, MOST_CHANGES)
  const changes = account.journal.since(type, state, most)
  if (!changes) throw new MethodError('cannotCalculateChanges', `Unknown state ${state}.`)
  return changes
}

export function changesOf(type: string, find = accountOf): Method {
  return (args, context) => {
    const account = find(args, context)
    const { countsOnly: _, ...changes } = changesSince(account, type, args)
    return { accountId: account.id, ...changes }
  }
}
