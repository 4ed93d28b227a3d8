import { isObject } from '../../../shared/lib/json.ts'
import type { ReadCall } from '../../jmap/read-call.ts'
import { formatLocalTime, isRepeatedOrSkipped, localTime } from '../local-time.ts'

/**
 * Searches an hour earlier and later if a range starts or ends at a time that clocks repeat or skip, as they do with
 * midnight in the Azores, Cuba and Egypt. Stalwart ignores such a limit, and then rejects the query.
 */
export function withUniqueLimits(call: ReadCall): ReadCall {
  return (method, args = {}) => {
    if (method !== 'CalendarEvent/query' || !args.filter) return call(method, args)
    return call(method, { ...args, filter: widenFilter(args.filter, args.timeZone) })
  }
}

function widenFilter(filter: unknown, timeZone: unknown): unknown {
  if (!isObject(filter)) return filter
  const { conditions, after, before } = filter
  if (Array.isArray(conditions))
    return { ...filter, conditions: conditions.map((condition) => widenFilter(condition, timeZone)) }
  return {
    ...filter,
    ...(after !== undefined && { after: moveToUniqueTime(after, timeZone, -1) }),
    ...(before !== undefined && { before: moveToUniqueTime(before, timeZone, 1) }),
  }
}

function moveToUniqueTime(time: unknown, timeZone: unknown, hours: number): unknown {
  if (!isRepeatedOrSkipped(time, timeZone)) return time
  return moveToUniqueTime(formatLocalTime(localTime(time).add({ hours })), timeZone, hours)
}
