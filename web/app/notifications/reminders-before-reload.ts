import { type CalendarReminderNotice, calendarNoticeOf } from '../../api/reminder-notices.ts'

const KEY = 'tavro-shown-reminders'

/** The reminders that this tab was showing when it was reloaded. The server doesn't send them again. */
let pending = readPending()

function readPending(): unknown[] {
  try {
    const stored: unknown = JSON.parse(sessionStorage.getItem(KEY) ?? '[]')
    return Array.isArray(stored) ? stored : []
  } catch {
    return []
  }
}

/** Remembers the visible reminders in case the tab is reloaded. What they are about is not stored. */
export function storeShownReminders(notices: CalendarReminderNotice[]): void {
  try {
    sessionStorage.setItem(KEY, JSON.stringify([...notices, ...pending]))
  } catch {
    // The browser doesn't allow storage.
  }
}

/** Calls `show` once for each reminder of this mailbox that the tab was showing before it was reloaded. */
export async function restoreShownReminders(
  { scope, accounts }: { scope: string; accounts: string[] },
  show: (notice: CalendarReminderNotice) => Promise<void>,
): Promise<void> {
  for (const data of pending.toReversed()) {
    const notice = calendarNoticeOf(data, scope, accounts)
    if (!notice) continue
    await show(notice)
    pending = pending.filter((other) => other !== data)
  }
}
