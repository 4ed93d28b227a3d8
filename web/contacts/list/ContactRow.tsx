import { memo } from 'react'
import type { ContactSummary } from '../../../shared/contacts/contacts.ts'
import { toMenu } from '../../ui/action.ts'
import { openContextMenu } from '../../ui/context-menu.ts'
import { contactActions } from '../contact-actions.ts'
import { ContactThumbnail } from '../photos/ContactThumbnail.tsx'
import { useContacts } from '../use-contacts.ts'
import { secondLine } from '../view.ts'

interface ContactRowProps {
  contact: ContactSummary
  open: boolean
  /** Whether it is picked, while contacts are being picked. */
  picked?: boolean
  /** No more can be picked. */
  full: boolean
}

export const ContactRow = memo(function ContactRow({ contact, open, picked, full }: ContactRowProps) {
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
          onChange={({ nativeEvent: press }) => contacts.pick(contact, press instanceof MouseEvent && press.shiftKey)}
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
        <small>{secondLine(contact)}</small>
      </button>
    </>
  )
})
