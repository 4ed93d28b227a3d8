import type { KeyboardEvent } from 'react'
import type { GuestEntry } from '../../../shared/calendar/calendar.ts'
import { typedAddresses } from '../../../shared/mail/mail-address.ts'
import { isComposing } from '../../lib/is-composing.ts'
import { randomUuid } from '../../lib/random-id.ts'
import { pasteAddresses } from '../../ui/address-input.ts'
import { EditableRows } from '../../ui/EditableRows.tsx'
import { CheckField, Field } from '../../ui/Field.tsx'

interface GuestsProps {
  guests: GuestEntry[]
  /** Whether a single occurrence is edited. Its guests can only be changed for the whole series. */
  isOccurrence: boolean
  /** The owner of a shared calendar, from whom the invitations come. */
  owner?: string
  onChange(guests: GuestEntry[]): void
}

const MAX_GUESTS = 200

/**
 * Enter would save the event and send the invitations, usually before the next guest is entered. So it moves to "Add
 * person" instead.
 */
function handleEnter(event: KeyboardEvent<HTMLInputElement>): void {
  if (event.key !== 'Enter' || isComposing(event.nativeEvent)) return
  event.preventDefault()
  const field = event.currentTarget
  if (field.reportValidity()) field.closest('section')?.querySelector<HTMLElement>(':scope > .link')?.focus()
}

function createGuest(email = ''): GuestEntry {
  return { id: randomUuid(), name: '', email, optional: false, organizer: false }
}

export function Guests({ guests, isOccurrence, owner, onChange }: GuestsProps) {
  /** Several addresses in one field become several guests. Those who are already guests are left out. */
  const separateAddresses = (guest: GuestEntry) => {
    const [email = '', ...others] = typedAddresses(guest.email)
    if (email === guest.email) return
    const listed = new Set(guests.map((one) => (one === guest ? '' : one.email.toLowerCase())))
    const separated = [{ ...guest, email }, ...others.map(createGuest)]
    const added = separated.filter((one) => others.length === 0 || !listed.has(one.email.toLowerCase()))
    onChange(guests.flatMap((one) => (one === guest ? added : [one])))
  }
  const hints = [
    isOccurrence && 'Edit the whole series to change its guests.',
    guests.length > MAX_GUESTS && `An event can have up to ${MAX_GUESTS} guests.`,
    owner && `Invitations come from ${owner}.`,
  ]
  return (
    <EditableRows<GuestEntry>
      title="People"
      icon="users"
      rows={guests}
      maxRows={MAX_GUESTS}
      addLabel="Add person"
      hint={hints.find(Boolean)}
      createRow={createGuest}
      rowName="guest"
      isFixed={({ organizer }) => organizer}
      disabled={isOccurrence}
      onChange={onChange}
    >
      {(guest, { text, checkbox }, number) => (
        <>
          <Field label={guest.organizer ? 'Organizer' : `Guest ${number}`}>
            {/* With the type "email", browsers turn "anna@example.com、" into "anna@example.xn--com-6y3b". */}
            <input
              type="text"
              inputMode="email"
              autoCapitalize="none"
              autoCorrect="off"
              spellCheck={false}
              pattern=".*\S@\S.*"
              title="Enter a valid email address"
              aria-label={`Guest email ${number}`}
              placeholder="Email address"
              required
              disabled={isOccurrence}
              readOnly={guest.organizer}
              onKeyDown={handleEnter}
              onPaste={pasteAddresses}
              {...text('email')}
              onBlur={() => separateAddresses(guest)}
            />
          </Field>
          <Field label="Name (optional)">
            <input
              type="text"
              aria-label={`Guest name ${number}`}
              maxLength={1000}
              disabled={isOccurrence}
              readOnly={guest.organizer}
              onKeyDown={handleEnter}
              {...text('name')}
            />
          </Field>
          {!guest.organizer && <CheckField label="Optional" disabled={isOccurrence} {...checkbox('optional')} />}
        </>
      )}
    </EditableRows>
  )
}
