import type { MailMessage } from '../../api/message.ts'
import type { MailPage } from '../../api/source.ts'
import type { ListPosition } from './core.ts'

interface HeldList {
  rows: MailMessage[]
  total: number | null
  list: ListPosition
}

/** A conversation's row is the same row when another of its messages stands for it. */
function rowKey(row: MailMessage): string {
  return row.threadSize ? `thread:${row.threadId}` : row.id
}

export function withoutRepeats(rows: MailMessage[], more: MailMessage[]): MailMessage[] {
  const known = new Set(rows.map(rowKey))
  return [...rows, ...more.filter((row) => !known.has(rowKey(row)))]
}

/**
 * The loaded rows with a fresh first page on top. The rows below it were loaded earlier and are kept. They are right as
 * long as what came and went at the top explains the new total; otherwise something changed among them.
 */
export function mergeFirstPage(held: HeldList, fresh: MailPage): HeldList {
  const { items, queryState, nextPosition, total } = fresh
  const last = items.at(-1)
  const end = last ? held.rows.findIndex((row) => rowKey(row) === rowKey(last)) : -1
  if (end < 0 || nextPosition === null) return { rows: items, total, list: { queryState, nextPosition } }

  const came = missing(items, held.rows)
  const went = missing(held.rows.slice(0, end), items)
  const rows = withoutRepeats(items, held.rows.slice(end + 1))
  if (held.list.stale || total === null || held.total === null || total - held.total !== came - went)
    return { rows, total, list: { queryState, nextPosition: rows.length, stale: true } }
  const complete = held.list.nextPosition === null
  return { rows, total, list: { queryState, nextPosition: complete ? null : rows.length } }
}

/** How many of the rows the others do not have. */
function missing(rows: MailMessage[], others: MailMessage[]): number {
  const known = new Set(others.map(rowKey))
  return rows.filter((row) => !known.has(rowKey(row))).length
}

/** Puts a row back where its date belongs; among others of the same moment, as near to its old place as can be. */
export function withRow(
  rows: MailMessage[],
  row: MailMessage,
  oldestFirst: boolean,
  place = rows.length,
): MailMessage[] {
  if (rows.some((other) => rowKey(other) === rowKey(row))) return rows
  const [above, below] = oldestFirst ? [isOlder, isNewer] : [isNewer, isOlder]
  const highest = rows.findLastIndex((other) => above(other, row)) + 1
  const next = rows.findIndex((other) => below(other, row))
  const lowest = next < 0 ? rows.length : next
  return rows.toSpliced(Math.max(highest, Math.min(place, lowest)), 0, row)
}

function isNewer(one: MailMessage, other: MailMessage): boolean {
  return one.receivedAt > other.receivedAt
}

function isOlder(one: MailMessage, other: MailMessage): boolean {
  return isNewer(other, one)
}
