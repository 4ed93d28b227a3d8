/*
 * Shows the details of one contact birthday that was clicked in the calendar. The text comes from
 * the event's `birthday` alone, so nothing is loaded here. The way to the contact itself depends
 * on whether the workspace currently offers an `openContact` command.
 */
import { formatLongDate } from '../../lib/calendar-dates.ts'
import { useStore } from '../../lib/use-store.ts'
import { Dialog } from '../../ui/Dialog.tsx'
import { useWorkspace } from '../../workspace/use-workspace.ts'
import type { BirthdayEvent } from '../virtual-calendars.ts'
import { ageText } from './birthday-texts.ts'

interface BirthdayEventDialogProps extends Pick<BirthdayEvent, 'birthday'> {
  onClose(): void
}

export function BirthdayEventDialog({ birthday, onClose }: BirthdayEventDialogProps) {
  // Undefined while no part of the workspace offers to open contacts. The footer then has only the
  // "Done" button.
  const openContact = useStore(useWorkspace().commands, (offered) => offered.openContact)
  const { name, date, dateType, accountId, contactId, uid } = birthday
  return (
    <Dialog
      area="CONTACT BIRTHDAY"
      title={name}
      closeLabel="Close birthday"
      onClose={onClose}
      footer={
        <>
          <button type="button" onClick={onClose}>
            Done
          </button>
          {openContact && (
            <button
              type="button"
              className="primary"
              onClick={() => {
                // Closing first ensures that this `onClose` can't dismiss anything that
                // `openContact` shows.
                onClose()
                openContact(accountId, contactId, uid)
              }}
            >
              Open contact
            </button>
          )}
        </>
      }
    >
      <p>{[formatLongDate(date, { dateStyle: 'long' }), ageText(birthday)].filter(Boolean).join(' · ')}</p>
      <p className="note">
        This birthday comes from a contact. Edit their contact details to change the date.
        {dateType === 'timestamp' && ' Uses the UTC date saved in the contact.'}
      </p>
    </Dialog>
  )
}
