import { isObject, isWholeNumber } from '../../shared/lib/json.ts'
import type { JmapConnection } from './connection.ts'
import type { JmapDiscovery } from './discovery.ts'

const MAX_OBJECTS = 500

/** How many objects one method call may read or write. */
export function maxObjectsPerCall({ session }: JmapConnection): number {
  const { maxObjectsInGet, maxObjectsInSet } = session.coreLimits
  return Math.min(...[maxObjectsInGet, maxObjectsInSet].filter((limit) => isWholeNumber(limit, 1)), MAX_OBJECTS)
}

/** Returns a limit of the account, or infinity if it has none. */
export function accountLimit(session: JmapDiscovery, accountId: string, capability: string, name: string): number {
  const properties = session.accountCapabilities[accountId]?.[capability]
  const value = isObject(properties) ? properties[name] : undefined
  return isWholeNumber(value, 1) ? value : Number.POSITIVE_INFINITY
}
