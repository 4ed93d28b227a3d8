import type { KeyboardEvent } from 'react'
import type { GuestEntry } from '../../../shared/calendar/calendar.ts'
import { isComposing } from '../../lib/is-composing.ts'
import { randomUuid } from '../../lib/random-id.ts'
import { EditableRows } from '../../ui/EditableRows.tsx'
import { CheckField, Field } from '../../ui/Field.tsx'

interface GuestsProps {
  guests: GuestEntry[]
  /** One date of a series has the guests of the series. */
  ofSeries: boolean
  /** Who shares the calendar, and is the one who invites. */
  owner?: string
  onChange(guests: GuestEntry[]): void
}

const MOST_GUESTS = 200

/** Enter would send the invitations, as a rule before the next guest is typed: it leads to "Add person" instead. */
function goOn(event: KeyboardEvent<HTMLInputElement>): void {
  if (event.key !== 'Enter' || isComposing(event.nativeEvent)) return
  event.preventDefault()
  const field = event.currentTarget
  if (field.reportValidity()) field.closest('section')?.querySelector<HTMLElement>(':scope > .link')?.focus()
}

export function Guests({ guests, ofSeries, owner, onChange }: GuestsProps) {
  return (
    <EditableRows<GuestEntry>
      title="People"
      icon="users"
      rows={guests}
      maxRows={MOST_GUESTS}
      addLabel="Add person"
      hint={ofSeries ? 'Edit the whole series to change its guests.' : owner && `Invitations come from ${owner}.`}
      createRow={() => ({ id: randomUuid(), name: '', email: '', optional: false, organizer: false })}
      rowName="guest"
      isFixed={({ organizer }) => organizer}
      disabled={ofSeries}
      onChange={onChange}
    >
      {(guest, { text, checkbox }, number) => (
        <>
          <Field label={guest.organizer ? 'Organizer' : `Guest ${number}`}>
            <input
              type="email"
              aria-label={`Guest email ${number}`}
              placeholder="Email address"
              required
              disabled={ofSeries}
              readOnly={guest.organizer}
              onKeyDown={goOn}
              {...text('email')}
            />
          </Field>
          <Field label="Name (optional)">
            <input
              type="text"
              aria-label={`Guest name ${number}`}
              maxLength={1000}
              disabled={ofSeries}
              readOnly={guest.organizer}
              onKeyDown={goOn}
              {...text('name')}
            />
          </Field>
          {!guest.organizer && <CheckField label="Optional" disabled={ofSeries} {...checkbox('optional')} />}
        </>
      )}
    </EditableRows>
  )
}
