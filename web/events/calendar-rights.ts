import type { CalendarItem } from '../../shared/calendar.ts'
import type { CalendarSource } from '../api/calendar-source.ts'

/** Somebody may put new events and tasks into this calendar. */
export function isWritable({ myRights: { mayReadItems, mayWriteAll, mayWriteOwn } }: CalendarItem): boolean {
  return mayReadItems && (mayWriteAll || mayWriteOwn)
}

export function canWriteAccount(source: CalendarSource | undefined, accountId: string): boolean {
  if (!source?.writable) return false
  return source.accounts.some(({ id, readOnly }) => id === accountId && !readOnly)
}
