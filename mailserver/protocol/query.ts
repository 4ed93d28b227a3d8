/*
 * Turns a function that finds sorted ids into a query method and a queryChanges method. A query
 * runs the finder in full on each call and then cuts one page out of the ids. A queryChanges runs
 * the finder too, and combines the current ids with the changes since the client's old state to
 * tell which ids to remove and which to insert.
 */
import { MethodError } from '../../server/jmap-host/errors.ts'
import type { JsonObject } from '../../shared/lib/json.ts'
import type { Account } from '../store/account.ts'
import { changesSince } from './changes.ts'
import { type Context, type Method, requireAccount } from './context.ts'

/**
 * The page size when a call gives no limit, and the cap when it asks for more.
 */
const MAX_RESULTS = 5000

interface PageArguments {
  anchor?: string | null
  anchorOffset?: number
  position?: number
  limit?: number | null
  calculateTotal?: boolean
}

/** Finds the objects that match the arguments of a call, in order. */
type FindIds = (account: Account, args: JsonObject, context: Context) => readonly string[]

export function queryMethod(type: string, findIds: FindIds, findAccount = requireAccount): Method {
  return (args, context) => {
    const account = findAccount(args, context)
    const queryState = account.journal.state(type)
    const page = getPage(args, findIds(account, args, context))
    return { accountId: account.id, queryState, canCalculateChanges: true, ...page }
  }
}

export function queryChangesMethod(type: string, findIds: FindIds, findAccount = requireAccount): Method {
  return (args, context) => {
    const account = findAccount(args, context)
    return queryChanges(account, type, args, findIds(account, args, context))
  }
}

/** Returns the part of a sorted result that a query call requests. */
export function getPage(args: JsonObject, ids: readonly string[]) {
  const { limit, calculateTotal } = args as PageArguments
  const start = findStart(args, ids)
  const count = Math.min(limit || MAX_RESULTS, MAX_RESULTS)
  // With 10 ids, position 8 and limit 5, the page has position 8 and the last two ids, and limit 5
  // is reported because it is below 10. A start past the end gives no ids and position 0.
  return {
    position: start < ids.length ? start : 0,
    ids: ids.slice(start, start + count),
    ...(calculateTotal ? { total: ids.length } : {}),
    ...((limit ?? MAX_RESULTS) < ids.length ? { limit: limit ?? MAX_RESULTS } : {}),
  }
}

function findStart({ anchor, anchorOffset = 0, position = 0 }: PageArguments, ids: readonly string[]): number {
  // A negative position counts from the end: in 10 ids, -3 starts at 7 and -20 is clamped to 0.
  if (typeof anchor !== 'string') return position < 0 ? Math.max(0, ids.length + position) : position
  const index = ids.indexOf(anchor)
  if (index < 0) throw new MethodError('anchorNotFound', `${anchor} is not in the result.`)
  // An anchor at index 4 with offset -2 starts the page at 2. The position argument has no effect
  // once there is an anchor.
  return Math.max(0, index + anchorOffset)
}

/** Returns which ids to remove from an old result and which ones to insert, to get the new result. */
function queryChanges(account: Account, type: string, args: JsonObject, ids: readonly string[]): JsonObject {
  // maxChanges is cleared for this lookup because it limits removals plus insertions, which can
  // only be counted further down.
  const changes = changesSince(account, type, { ...args, maxChanges: null }, 'sinceQueryState')
  if (changes.hasMoreChanges) throw new MethodError('cannotCalculateChanges', 'Too much has changed.')
  // An updated object may have moved or stopped matching, so it is removed and, if it is still in
  // the result, inserted again at its new index. Ids that were never in the old result can be
  // listed here too.
  const removed = new Set([...changes.created, ...changes.updated, ...changes.destroyed])
  // -1 means that upToId is missing or isn't in the new result. In both cases no insertion is left
  // out.
  const lastIndex = args.upToId === undefined || args.upToId === null ? -1 : ids.indexOf(String(args.upToId))
  const added = [...ids.entries()]
    .filter(([index, id]) => removed.has(id) && (lastIndex < 0 || index <= lastIndex))
    .map(([index, id]) => ({ id, index }))
  // An updated object that still matches counts twice, once as removed and once as added.
  if (typeof args.maxChanges === 'number' && removed.size + added.length > args.maxChanges) {
    throw new MethodError('tooManyChanges', 'There are more changes than requested.')
  }
  return {
    accountId: account.id,
    oldQueryState: changes.oldState,
    newQueryState: changes.newState,
    ...(args.calculateTotal ? { total: ids.length } : {}),
    removed: [...removed],
    added,
  }
}
