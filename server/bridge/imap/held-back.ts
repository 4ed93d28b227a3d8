import type { FetchedMessage, FetchRequest, Uids } from './mailbox-connection.ts'

/** Each time is a way there and back, and a server that refuses everything is soon left alone. */
const MOST_TRIES = 20

/** Messages, and what to read of them. */
export interface Group {
  uids: Uids
  request: FetchRequest
}

interface Several extends Group {
  uids: readonly number[]
}

type Ask = (group: Group) => Promise<FetchedMessage[]>

/** What some servers had already told before they refused to give messages, by the refusal. */
const toldBefore = new WeakMap<object, readonly FetchedMessage[]>()

/** Notes that a server has refused to give messages, unless it was only asked too often. */
export function noteRefusal(error: unknown, told: Iterable<FetchedMessage>): void {
  const { responseStatus, code } = error as { responseStatus?: string; code?: string }
  if (responseStatus === 'NO' && code !== 'ETHROTTLE') toldBefore.set(error as object, [...told])
}

/**
 * Some servers give no message of many where they cannot make out a single one. So they are asked for smaller and smaller
 * groups until that one is alone, and then for less of it. What they give in no way is left out.
 */
export async function readHeldBack({ uids, request }: Group, refusal: unknown, ask: Ask): Promise<FetchedMessage[]> {
  if (!toldBefore.has(refusal as object)) throw refusal
  // Who asks for one message has to know that there is nothing to be had of it. Some servers refuse only now and then.
  if (typeof uids === 'string' || uids.length === 1) return ask({ uids, request: withoutStructure(request) })
  const found: FetchedMessage[] = []
  const groups: Several[] = []
  const goOn = ({ uids, request }: Several, refusal: unknown) => {
    const told = toldBefore.get(refusal as object)
    if (!told) throw refusal
    const whole = told.filter((row) => holds(row, request))
    const known = new Set(whole.map(({ uid }) => uid))
    found.push(...whole)
    groups.push(...smaller({ uids: uids.filter((uid) => !known.has(uid)), request }))
  }
  goOn({ uids, request }, refusal)
  for (let tries = 0; groups.length > 0 && tries < MOST_TRIES; tries++) {
    const group = groups.shift()!
    try {
      found.push(...(await ask(group)))
    } catch (error) {
      goOn(group, error)
    }
  }
  const left = groups.flatMap(({ uids }) => uids)
  if (left.length > 0) found.push(...(await ask({ uids: left, request: withoutStructure(request) })))
  if (found.length === 0) throw refusal
  return found
}

function holds(row: FetchedMessage, request: FetchRequest): boolean {
  return Object.entries(request).every(
    ([item, isWanted]) => !isWanted || row[item as keyof FetchedMessage] !== undefined,
  )
}

function smaller({ uids, request }: Several): Several[] {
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
