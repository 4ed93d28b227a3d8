import type { ImapResponse } from 'imapflow'
import { responseCodeValues } from './imapflow-internals.ts'

/** In one folder. Enough for more than a hundred thousand messages. */
const MAX_SEARCHES = 200
const BATCH_SIZE = 50

/** The result of a search. If it was incomplete, `stoppedAt` is the oldest message that the server has searched. */
export interface SearchResult {
  uids: number[]
  stoppedAt?: number
}

/** Both UIDs are included. */
export interface UidRange {
  first: number
  last: number
}

/**
 * Some servers search only a limited number of messages, starting with the newest (RFC 9738). Not all of them say where
 * they have stopped.
 */
export function toSearchResult(
  { capabilities }: { capabilities: ReadonlyMap<string, unknown> },
  uids: number[],
  response: ImapResponse,
): SearchResult {
  const limit = capabilities.keys().find((name) => name.startsWith('MESSAGELIMIT='))
  if (!limit) return { uids }
  const reported = Number(responseCodeValues(response, 'MESSAGELIMIT')?.[1])
  const isFull = uids.length > 0 && uids.length >= Number(limit.split('=')[1])
  return { uids, stoppedAt: reported || (isFull ? oldest(uids) : undefined) }
}

/**
 * Continues a limited search with the older messages. Several searches are sent together, each for a range that has
 * about as many messages as the first result.
 */
export async function searchOlder(
  start: SearchResult,
  search: (ranges: UidRange[]) => Promise<SearchResult[]>,
): Promise<number[]> {
  const uids = [start.uids]
  let pending = rangesBelow(start, 1)
  for (let remaining = MAX_SEARCHES; pending.length > 0 && remaining > 0; remaining -= pending.length) {
    const ranges = pending.slice(0, remaining)
    const results = await search(ranges)
    uids.push(...results.map((result) => result.uids))
    pending = results.flatMap((result, index) => rangesBelow(result, ranges[index]!.first))
  }
  return uids.length === 1 ? start.uids : uids.flat()
}

function rangesBelow({ uids, stoppedAt }: SearchResult, first: number): UidRange[] {
  if (!stoppedAt || stoppedAt <= first) return []
  const newest = uids.reduce((a, b) => Math.max(a, b), stoppedAt)
  const width = Math.max(newest - stoppedAt + 1, Math.ceil((stoppedAt - first) / BATCH_SIZE))
  const count = Math.ceil((stoppedAt - first) / width)
  return Array.from({ length: count }, (_, index) => {
    const last = stoppedAt - 1 - index * width
    return { first: Math.max(last - width + 1, first), last }
  })
}

function oldest(uids: number[]): number {
  return uids.reduce((a, b) => Math.min(a, b))
}
