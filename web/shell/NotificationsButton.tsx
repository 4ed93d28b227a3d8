import { IconButton } from '../ui/IconButton.tsx'
import { useNotificationsEntry } from '../ui/notifications-entry.ts'

/** Opens the notifications. Shows a dot while sharing updates are waiting for review. */
export function NotificationsButton() {
  const entry = useNotificationsEntry()
  if (!entry) return null
  return (
    <IconButton
      name="bell"
      label="Notifications"
      description={entry.sharingPending ? 'Sharing updates are waiting for review.' : undefined}
      className={entry.sharingPending ? 'has-sharing-updates' : ''}
      onClick={entry.open}
    />
  )
}
