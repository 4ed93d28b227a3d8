import { CheckField } from '../../ui/Field.tsx'
import type { GuestNotification } from './use-guest-notification.ts'
import './guest-notification-field.css'

/** Decides whether guests are notified. Shown next to the buttons that save and delete a meeting. */
export function GuestNotificationField({
  notification: { isAvailable, isEnabled, setEnabled },
}: {
  notification: GuestNotification
}) {
  return (
    <div className="guest-notification">
      <CheckField
        label="Send invitations or updates to guests"
        disabled={!isAvailable}
        checked={isEnabled}
        onChange={({ target }) => setEnabled(target.checked)}
      />
      <small>
        {isAvailable
          ? 'Leave unchecked to change only your calendar copy.'
          : 'Participant notifications are unavailable for this connection.'}
      </small>
    </div>
  )
}
