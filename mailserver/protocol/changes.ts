import type { JsonObject } from '../../shared/json.ts'
import type { Account } from '../store/account.ts'
import type { Changes } from '../store/journal.ts'
import { MethodError } from './errors.ts'

const mostChanges = 5000

export function changesSince(account: Account, type: string, args: JsonObject, name = 'sinceState'): Changes {
  const state = args[name]
  if (typeof state !== 'string') throw new MethodError('invalidArguments', `Missing ${name}.`)
  const most = Math.min((args.maxChanges as number | null | undefined) || mostChanges, mostChanges)
  const changes = account.journal.since(type, state, most)
  if (!changes) throw new MethodError('cannotCalculateChanges', `Unknown state ${state}.`)
  return changes
}

/** The answer of a plain changes method. */
export function changesAnswer({ countsOnly: _, ...changes }: Changes): JsonObject {
  return { ...changes }
}
