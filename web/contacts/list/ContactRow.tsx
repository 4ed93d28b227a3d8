import { memo } from 'react'
import type { ContactSummary } from '../../../shared/contacts/contacts.ts'
import { toMenu } from '../../ui/action.ts'
import { openContextMenu } from '../../ui/context-menu.ts'
import { contactActions } from '../contact-actions.ts'
import { ContactThumbnail } from '../photos/ContactThumbnail.tsx'
import { useContacts } from '../use-contacts.ts'
import { contactSubtitle } from '../contacts-view.ts'

interface ContactRowProps {
  contact: ContactSummary
  open: boolean
  /** Whether it is picked, while contacts are being picked. */
  selected?: boolean
  /** No more can be picked. */
  isSelectionFull: boolean
}

export const ContactRow = memo(function ContactRow({ contact, open, selected: picked, isSelectionFull: full }: ContactRowProps) {
  const contacts = useContacts()
  const { id, name } = contact
  const show = () => {
    contacts.open(contact)
    // Where it is shown already nothing new takes the focus.
    if (open) document.querySelector<HTMLElement>('.contact-detail h2')?.focus({ preventScroll: true })
  }
  return (
    <>
      {picked !== undefined && (
        <input
          type="checkbox"
          className="contact-check"
          aria-label={`Select ${name}`}
          checked={picked}
          disabled={full && !picked}
          onChange={({ nativeEvent: event }) => contacts.toggleSelected(contact, event instanceof MouseEvent && event.shiftKey)}
        />
      )}
      <button
        type="button"
        className="contact-row"
        data-scroll-id={id}
        aria-current={open || undefined}
        onClick={show}
        onContextMenu={(event) => openContextMenu(event, toMenu(contactActions(contacts, contact)))}
      >
        <ContactThumbnail key={id} id={id} name={name} />
        <strong dir="auto">{name}</strong>
        <small>{contactSubtitle(contact)}</small>
      </button>
    </>
  )
})
