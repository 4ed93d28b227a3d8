import type { MailMessage } from '../../api/message.ts'

/** A conversation's row is the same row when another of its messages stands for it. */
export function rowKey(row: MailMessage): string {
  return row.threadSize || row.threadAwaited ? `thread:${row.threadId}` : row.id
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
