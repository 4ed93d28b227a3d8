import type { JsonObject } from '../../shared/json.ts'
import { MethodError } from './errors.ts'

const mostResults = 5000

interface PageArguments {
  anchor?: string | null
  anchorOffset?: number
  position?: number
  limit?: number | null
  calculateTotal?: boolean
}

/** The part of a sorted result that a query call asks for. */
export function page(args: JsonObject, ids: readonly string[]) {
  const { limit, calculateTotal } = args as PageArguments
  const start = startOf(args, ids)
  const most = Math.min(limit ?? mostResults, mostResults)
  return {
    position: start < ids.length ? start : 0,
    ids: ids.slice(start, start + most),
    ...(calculateTotal ? { total: ids.length } : {}),
    ...(start + most < ids.length ? { limit: most } : {}),
  }
}

function startOf({ anchor, anchorOffset = 0, position = 0 }: PageArguments, ids: readonly string[]): number {
  if (typeof anchor !== 'string') return position < 0 ? Math.max(0, ids.length + position) : position
  const at = ids.indexOf(anchor)
  if (at < 0) throw new MethodError('anchorNotFound', `${anchor} is not in the result.`)
  return Math.max(0, at + anchorOffset)
}
