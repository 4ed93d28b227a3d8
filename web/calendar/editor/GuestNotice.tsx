/*
 * Renders the checkbox that decides whether guests hear of a change. It keeps no state: the
 * parent's notice supplies the value, and clicks go back through its choose function. If
 * notifications are unavailable, the text explains the disabled box.
 */
import { CheckField } from '../../ui/Field.tsx'
import type { GuestNoticeChoice } from './use-guest-notice.ts'
import './guest-notice.css'

/** Stands beside the buttons that save or delete a meeting. */
export function GuestNotice({ notice: { available, tells, choose } }: { notice: GuestNoticeChoice }) {
  return (
    <div className="guest-notice">
      <CheckField
        label="Send invitations or updates to guests"
        disabled={!available}
        checked={tells}
        onChange={({ target }) => choose(target.checked)}
      />
      <small>
        {available
          ? 'Leave unchecked to change only your calendar copy.'
          : 'Participant notifications are unavailable for this connection.'}
      </small>
    </div>
  )
}
