import { isWholeNumber } from '../../shared/lib/json.ts'
import type { JmapConnection } from './connection.ts'

const MAX_OBJECTS = 500

/** How many objects one method call may read or write. */
export function maxObjectsPerCall({ session }: JmapConnection): number {
  const { maxObjectsInGet, maxObjectsInSet } = session.coreLimits
  return Math.min(...[maxObjectsInGet, maxObjectsInSet].filter((limit) => isWholeNumber(limit, 1)), MAX_OBJECTS)
}
