/*
 * Shows the avatar of the sender and, if the source has contact accounts, makes it a button that
 * opens a small contact card. The avatar owns the open state and the button element, which serves
 * as the anchor of the card and as the place where the focus returns. The card offers writing,
 * adding to contacts and copying the address, and leaves out what the workspace has no command
 * for.
 */
import { useRef, useState } from 'react'
import type { MailMessage } from '../../api/message.ts'
import { copyText } from '../../lib/copy-text.ts'
import { useStore } from '../../lib/use-store.ts'
import { Avatar } from '../../ui/Avatar.tsx'
import { Icon } from '../../ui/Icon.tsx'
import { PopoverMenu } from '../../ui/PopoverMenu.tsx'
import { usePerson } from '../../workspace/use-person.ts'
import { useSource, useWorkspace } from '../../workspace/use-workspace.ts'
import './sender-card.css'

/** The avatar of the sender, which opens their contact card. */
export function SenderAvatar({ message }: { message: MailMessage }) {
  const button = useRef<HTMLButtonElement>(null)
  const [open, setOpen] = useState(false)
  // A source without contacts counts as having 0 accounts, and the avatar is then a plain picture
  // that cannot be clicked.
  const hasContacts = (useSource().contacts?.accounts.length ?? 0) > 0
  if (!hasContacts) return <Avatar name={message.from} />
  // The focus goes back only on request, so that closing the card does not take it from the place
  // the user has just moved to.
  const close = (returnFocus = false) => {
    setOpen(false)
    if (returnFocus) button.current?.focus({ preventScroll: true })
  }
  return (
    <>
      <button
        ref={button}
        type="button"
        className="sender-avatar"
        aria-label={`Contact card of ${message.from}`}
        title="Contact card"
        aria-expanded={open}
        onClick={() => setOpen(!open)}
      >
        <Avatar name={message.from} />
      </button>
      {open && <SenderCard message={message} anchor={button.current!} onClose={close} />}
    </>
  )
}

interface SenderCardProps {
  message: MailMessage
  anchor: HTMLElement
  /**
   * Pass true to put the focus back on the avatar button.
   */
  onClose(returnFocus?: boolean): void
}

function SenderCard({ message: { id, from, email }, anchor, onClose }: SenderCardProps) {
  const { commands, notices } = useWorkspace()
  // Each of these commands may be undefined. For writing, composeFrom is preferred because it also
  // receives the id of this message, and compose is used otherwise.
  const { compose, composeFrom, addContact } = useStore(commands, (state) => state)
  // The contact decides the shown name and whether the button says "Open contact" or "Add to
  // contacts".
  const { contact, photo } = usePerson(email)
  const { notify } = notices
  const copy = async () => {
    // The helper gets the error text and reports a failure through notify, so only success is
    // announced here.
    if (await copyText(email, notify, 'Could not copy this address.')) notify('Copied.')
  }
  // Closes the card first and runs the command afterwards. In the reverse order, returning the
  // focus to the avatar would take it away from whatever the command has opened.
  const act = (run: () => void) => () => {
    onClose(true)
    run()
  }
  // The name in the user's contacts wins over the one in the message. Adding a contact still
  // passes the name from the message.
  const name = contact?.name ?? from
  return (
    <PopoverMenu
      anchor={anchor}
      id="sender-card"
      label={`Contact card of ${name}`}
      className="sender-card"
      onClose={onClose}
    >
      <header>
        <Avatar name={name}>{photo && <img src={photo} alt="" />}</Avatar>
        <strong dir="auto">{name}</strong>
        <small>{email}</small>
      </header>
      {compose && (
        <button
          type="button"
          onClick={act(() => (composeFrom ? composeFrom(id, { to: email }) : compose({ to: email })))}
        >
          <Icon name="mail" />
          Write email
        </button>
      )}
      {addContact && (
        <button type="button" onClick={act(() => addContact({ name: from, email }))}>
          <Icon name="contact-round" />
          {contact ? 'Open contact' : 'Add to contacts'}
        </button>
      )}
      <button type="button" onClick={act(copy)}>
        <Icon name="copy" />
        Copy address
      </button>
    </PopoverMenu>
  )
}
