import type { ImapResponse } from 'imapflow'
import { codeValues } from './wire.ts'

/** Searches of one folder: so many come to the end of a hundred thousand messages and more. */
const MOST_SEARCHES = 200
const MOST_TOGETHER = 50

/** What a search has found, and the oldest message that it has come to, where there may be more below. */
export interface Found {
  uids: number[]
  stop?: number
}

/** Messages from one UID to another. */
export interface Range {
  first: number
  last: number
}

/**
 * Some servers look through so many messages only, from the newest on (RFC 9738). Not all of them say where they have
 * stopped.
 */
export function foundBy(
  { capabilities }: { capabilities: ReadonlyMap<string, unknown> },
  uids: number[],
  response: ImapResponse,
): Found {
  const limit = capabilities.keys().find((name) => name.startsWith('MESSAGELIMIT='))
  if (!limit) return { uids }
  const told = Number(codeValues(response, 'MESSAGELIMIT')?.[1])
  const isFull = uids.length > 0 && uids.length >= Number(limit.split('=')[1])
  return { uids, stop: told || (isFull ? oldest(uids) : undefined) }
}

/** Adds what lies below: asked for in ranges that hold as many messages as the first one, of which many go out together. */
export async function withOlder(start: Found, ask: (ranges: Range[]) => Promise<Found[]>): Promise<number[]> {
  const uids = [start.uids]
  let open = rangesBelow(start, 1)
  for (let left = MOST_SEARCHES; open.length > 0 && left > 0; left -= open.length) {
    const ranges = open.slice(0, left)
    const answers = await ask(ranges)
    uids.push(...answers.map((answer) => answer.uids))
    open = answers.flatMap((answer, index) => rangesBelow(answer, ranges[index]!.first))
  }
  return uids.length === 1 ? start.uids : uids.flat()
}

function rangesBelow({ uids, stop }: Found, first: number): Range[] {
  if (!stop || stop <= first) return []
  const newest = uids.reduce((a, b) => Math.max(a, b), stop)
  const width = Math.max(newest - stop + 1, Math.ceil((stop - first) / MOST_TOGETHER))
  const count = Math.ceil((stop - first) / width)
  return Array.from({ length: count }, (_, index) => {
    const last = stop - 1 - index * width
    return { first: Math.max(last - width + 1, first), last }
  })
}

function oldest(uids: number[]): number {
  return uids.reduce((a, b) => Math.min(a, b))
}
