import type { FetchedMessage, FetchRequest, Uids } from './mailbox-connection.ts'

/** Each try takes a round trip, and a server that refuses everything should be left alone soon. */
const MAX_TRIES = 20

/** Messages, and which data to read of them. */
export interface Group {
  uids: Uids
  request: FetchRequest
}

interface UidGroup extends Group {
  uids: readonly number[]
}

type Fetch = (group: Group) => Promise<FetchedMessage[]>

/** The messages that a server returned before it refused the rest, by the error. */
const partialRows = new WeakMap<object, readonly FetchedMessage[]>()

/** Remembers the partial result of a refused FETCH, unless the server only limits the number of requests. */
export function recordRefusal(error: unknown, rows: Iterable<FetchedMessage>): void {
  const { responseStatus, code } = error as { responseStatus?: string; code?: string }
  if (responseStatus === 'NO' && code !== 'ETHROTTLE') partialRows.set(error as object, [...rows])
}

/**
 * Repeats a FETCH that was refused. Some servers return nothing if they can't parse one of the messages. So they are
 * asked for smaller and smaller groups until that message is alone, and then for less of its data. Messages that still
 * can't be read are left out.
 */
export async function retryInSmallerGroups(
  { uids, request }: Group,
  refusal: unknown,
  fetch: Fetch,
): Promise<FetchedMessage[]> {
  if (!partialRows.has(refusal as object)) throw refusal
  // A caller that wants a single message has to learn that it can't be read. Some servers refuse only now and then.
  if (typeof uids === 'string' || uids.length === 1) return fetch({ uids, request: withoutStructure(request) })
  const rows: FetchedMessage[] = []
  const groups: UidGroup[] = []
  const splitGroup = ({ uids, request }: UidGroup, refusal: unknown) => {
    const partial = partialRows.get(refusal as object)
    if (!partial) throw refusal
    const complete = partial.filter((row) => isComplete(row, request))
    const completeUids = new Set(complete.map(({ uid }) => uid))
    rows.push(...complete)
    groups.push(...split({ uids: uids.filter((uid) => !completeUids.has(uid)), request }))
  }
  splitGroup({ uids, request }, refusal)
  for (let tries = 0; groups.length > 0 && tries < MAX_TRIES; tries++) {
    const group = groups.shift()!
    try {
      rows.push(...(await fetch(group)))
    } catch (error) {
      splitGroup(group, error)
    }
  }
  const remaining = groups.flatMap(({ uids }) => uids)
  if (remaining.length > 0) rows.push(...(await fetch({ uids: remaining, request: withoutStructure(request) })))
  if (rows.length === 0) throw refusal
  return rows
}

function isComplete(row: FetchedMessage, request: FetchRequest): boolean {
  return Object.entries(request).every(
    ([item, isWanted]) => !isWanted || row[item as keyof FetchedMessage] !== undefined,
  )
}

function split({ uids, request }: UidGroup): UidGroup[] {
  if (uids.length > 1) {
    const middle = Math.ceil(uids.length / 2)
    return [uids.slice(0, middle), uids.slice(middle)].map((half) => ({ uids: half, request }))
  }
  if (uids.length === 0) return []
  if (request.bodyStructure) return [{ uids, request: withoutStructure(request) }]
  return Object.keys(request).join() === 'flags' ? [] : [{ uids, request: { flags: true } }]
}

function withoutStructure({ bodyStructure: _, ...request }: FetchRequest): FetchRequest {
  return request
}
