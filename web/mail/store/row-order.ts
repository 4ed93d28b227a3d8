import type { MailMessage } from '../../api/message.ts'

/** Identifies a row. A conversation keeps its row when another message represents it. */
export function rowKey(row: MailMessage): string {
  return row.threadSize || row.threadPending ? `thread:${row.threadId}` : row.id
}

/** Inserts a row by its date. Among rows of the same time, it is placed as close to its old index as possible. */
export function withRow(
  rows: MailMessage[],
  row: MailMessage,
  oldestFirst: boolean,
  index = rows.length,
): MailMessage[] {
  if (rows.some((other) => rowKey(other) === rowKey(row))) return rows
  const [above, below] = oldestFirst ? [isOlder, isNewer] : [isNewer, isOlder]
  const firstIndex = rows.findLastIndex((other) => above(other, row)) + 1
  const next = rows.findIndex((other) => below(other, row))
  const lastIndex = next < 0 ? rows.length : next
  return rows.toSpliced(Math.max(firstIndex, Math.min(index, lastIndex)), 0, row)
}

function isNewer(one: MailMessage, other: MailMessage): boolean {
  return one.receivedAt > other.receivedAt
}

function isOlder(one: MailMessage, other: MailMessage): boolean {
  return isNewer(other, one)
}
