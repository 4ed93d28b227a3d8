import { whole } from '../../shared/lib/json.ts'
import type { JmapConnection } from './connection.ts'

const MOST_OBJECTS = 500

/** How many objects may be read or written by one call. */
export function mostObjects({ session }: JmapConnection): number {
  const { maxObjectsInGet, maxObjectsInSet } = session.coreLimits
  return Math.min(...[maxObjectsInGet, maxObjectsInSet].filter((limit) => whole(limit, 1)), MOST_OBJECTS)
}
