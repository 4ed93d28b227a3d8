import { createContext, useContext } from 'react'

/** The way to what others tell the user beside mail. */
interface NotificationsEntry {
  open(): void
  /** Somebody shared something, or changed or ended that, and the user has not dismissed the news. */
  sharingPending: boolean
  /** Whether the reminders of a calendar account come as notifications. */
  showsReminders(connectionId: string, accountId: string): boolean
}

export const NotificationsContext = createContext<NotificationsEntry | null>(null)

/** Nothing while there is nobody to notify. */
export function useNotificationsEntry(): NotificationsEntry | null {
  return useContext(NotificationsContext)
}
