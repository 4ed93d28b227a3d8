/*
 * Shows one contact as a button that opens it, with a context menu of its actions and, in
 * selection mode, a checkbox in front. Opening and selecting go to the contacts store, and the
 * results come back as props from the list.
 */
import { memo } from 'react'
import type { ContactSummary } from '../../../shared/contacts/contacts.ts'
import { menuItems } from '../../ui/action.ts'
import { openContextMenu } from '../../ui/context-menu.ts'
import { contactActions } from '../contact-actions.ts'
import { contactSubtitle } from '../contacts-view.ts'
import { ContactThumbnail } from '../photos/ContactThumbnail.tsx'
import { useContacts } from '../use-contacts.ts'

interface ContactRowProps {
  contact: ContactSummary
  open: boolean
  /** Undefined if the checkboxes are hidden. */
  selected?: boolean
  /** Whether the maximum number of contacts is selected. */
  isSelectionFull: boolean
}

/**
 * Apart from the contact, the props are booleans, so unchanged rows can skip rendering when the
 * list renders again. Passing a new object or callback on each render would defeat this.
 */
export const ContactRow = memo(function ContactRow({ contact, open, selected, isSelectionFull }: ContactRowProps) {
  const contacts = useContacts()
  const { id, name } = contact
  const show = () => {
    contacts.open(contact)
    // If the contact is already open, the details are not mounted again, so the focus has to be moved here.
    if (open) document.querySelector<HTMLElement>('.contact-detail h2')?.focus({ preventScroll: true })
  }
  // The checkbox depends on `selected` being defined, not on its being true. At the maximum, only
  // unchecked boxes are disabled, so contacts can still be removed from the selection. React
  // reports a checkbox change with the native click event, which is how the Shift key can be read.
  return (
    <>
      {selected !== undefined && (
        <input
          type="checkbox"
          className="contact-check"
          aria-label={`Select ${name}`}
          checked={selected}
          disabled={isSelectionFull && !selected}
          onChange={({ nativeEvent: event }) =>
            contacts.toggleSelected(contact, event instanceof MouseEvent && event.shiftKey)
          }
        />
      )}
      <button
        type="button"
        className="contact-row"
        data-scroll-id={id}
        aria-current={open || undefined}
        onClick={show}
        onContextMenu={(event) => openContextMenu(event, menuItems(contactActions(contacts, contact)))}
      >
        <ContactThumbnail key={id} id={id} name={name} />
        <strong dir="auto">{name}</strong>
        <small>{contactSubtitle(contact)}</small>
      </button>
    </>
  )
})
