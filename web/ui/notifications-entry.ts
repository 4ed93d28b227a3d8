import { createContext, useContext } from 'react'

/** Access to notifications about sharing and reminders. */
interface NotificationsEntry {
  open(): void
  /** Whether there is news about shared items that the user hasn't dismissed. */
  sharingPending: boolean
  /** Whether reminders of a calendar account are shown as notifications. */
  showsReminders(connectionId: string, accountId: string): boolean
}

export const NotificationsContext = createContext<NotificationsEntry | null>(null)

/** Returns null while nobody is signed in. */
export function useNotificationsEntry(): NotificationsEntry | null {
  return useContext(NotificationsContext)
}
