/*
 * Renders the pane for one contact from the contacts store, which decides between an opening
 * error, the open contact, a waiting message and an empty state, in that order. The open contact
 * works out its actions once and hands them to the toolbar, the context menu and the body. The
 * body shows the summary at once and requests the remaining details by itself, so a failed request
 * leaves name, numbers and buttons in place. Two keys control what is rebuilt: the contact id
 * renews everything, the store's revision only the body.
 */
import { type RefObject, useEffect, useLayoutEffect, useRef } from 'react'
import type { ContactCardDetail, ContactSummary } from '../../../shared/contacts/contacts.ts'
import { copyText } from '../../lib/copy-text.ts'
import { useStore } from '../../lib/use-store.ts'
import { Alert } from '../../ui/Alert.tsx'
import type { Action } from '../../ui/action.ts'
import { menuItems } from '../../ui/action.ts'
import { addToContextMenu } from '../../ui/context-menu.ts'
import { EmptyState } from '../../ui/EmptyState.tsx'
import { Icon } from '../../ui/Icon.tsx'
import { IconButton } from '../../ui/IconButton.tsx'
import { StatusLine } from '../../ui/StatusLine.tsx'
import { useCaretRemoval } from '../../ui/use-caret-removal.ts'
import { useLatestRequest } from '../../ui/use-latest-request.ts'
import { useScrollMemory } from '../../ui/use-scroll-memory.ts'
import { workspaceScope } from '../../workspace/account.ts'
import { useSection, useSource, useWorkspace } from '../../workspace/use-workspace.ts'
import { contactActions } from '../contact-actions.ts'
import { GroupMembersPanel } from '../groups/GroupMembersPanel.tsx'
import { ContactPhoto } from '../photos/ContactPhoto.tsx'
import { useContactAccount, useContacts } from '../use-contacts.ts'
import { ContactProfile } from './ContactProfile.tsx'
import { DetailRow } from './DetailRow.tsx'
import { phoneLink } from './phone-link.ts'
import './contact-pane.css'

/** Shows the open contact. */
export function ContactPane() {
  const contacts = useContacts()
  const { open, opening, openingError } = useStore(contacts, (state) => state)
  return (
    <section className="panel contact-pane contact-detail" aria-label="Contact details">
      {openingError ? (
        <OpeningContact error={openingError} />
      ) : open ? (
        <OpenContact key={open.id} contact={open} />
      ) : opening ? (
        <OpeningContact />
      ) : (
        <EmptyState icon="contact-round" title="Your people, together.">
          <p>Choose a contact to see their details.</p>
        </EmptyState>
      )}
    </section>
  )
}

/**
 * Serves both waiting and failure: with an error, the text is announced as an alert and a retry
 * button appears. Cancel is offered in both cases.
 */
function OpeningContact({ error }: { error?: string }) {
  const contacts = useContacts()
  const retry = () => {
    // Read at the time of the click, not during rendering, so the retry uses the request that is
    // current then. Without one, the click does nothing.
    const { opening } = contacts.state
    if (opening) contacts.openById({ ...opening })
  }
  return (
    <EmptyState icon="contact-round" role={error ? 'alert' : 'status'} title={error ?? 'Opening contact...'}>
      {error && (
        <button type="button" onClick={retry}>
          Retry contact
        </button>
      )}
      <button type="button" onClick={contacts.close}>
        Cancel
      </button>
    </EmptyState>
  )
}

function OpenContact({ contact }: { contact: ContactSummary }) {
  const contacts = useContacts()
  // Used as the key of `ContactBody`. A new revision mounts the body again, which drops its loaded
  // details and requests them anew.
  const revision = useStore(contacts, (state) => state.revision)
  // The allowed actions depend on these values.
  useStore(contacts, (state) => state.books)
  // The result is dropped here and above. The calls only subscribe, so that a change renders this
  // component again and `contactActions` below is evaluated with the new state.
  useStore(contacts.workspace.commands, ({ compose }) => compose)
  const actions = contactActions(contacts, contact)
  const heading = useRef<HTMLHeadingElement>(null)
  // Move the focus to the opened contact. Otherwise, keyboard users would have to pass the rest of the list first, or the
  // navigation if they come from another section. On phones, the focus may be lost already, because the contact covers
  // everything else.
  // biome-ignore lint/correctness/useExhaustiveDependencies: runs only when the contact opens
  useEffect(() => {
    // The heading is rendered by `ContactBody`, but its ref is already set here, because React
    // attaches refs before it runs effects.
    const { activeElement } = document
    const isFromSection = contacts.requestedId === contact.id && activeElement?.matches('nav *')
    // `body` is the active element when nothing has the focus. If the focus is anywhere else, such
    // as in a field outside the list, it stays there.
    if (isFromSection || activeElement?.matches('body, .contact-list *'))
      heading.current?.focus({ preventScroll: true })
  }, [])
  const article = useRef<HTMLElement>(null)
  useCaretRemoval(article)
  // Has no dependency list on purpose: it runs after every render, so the menu offers the actions
  // of the latest one. What `addToContextMenu` returns serves as the cleanup before the next run.
  // The ref can't be null, because the article is always rendered.
  useLayoutEffect(() => addToContextMenu(article.current!, () => menuItems(actions)))
  return (
    <article ref={article}>
      {/* Outside of `ContactBody`, so that the focus stays here when the contact is loaded again after an edit. */}
      <header className="contact-toolbar">
        <IconButton name="arrow-left" label="Back to contacts" onClick={contacts.close} />
        {actions.edit.allowed && (
          <button type="button" className="contact-edit-button" onClick={actions.edit.run}>
            <Icon name={actions.edit.icon} />
            {actions.edit.label}
          </button>
        )}
      </header>
      <ContactBody key={revision} heading={heading} contact={contact} actions={actions} />
    </article>
  )
}

interface ContactBodyProps {
  /**
   * Created by `OpenContact`, which moves the focus to it, and attached to the `h2` here.
   */
  heading: RefObject<HTMLHeadingElement | null>
  contact: ContactSummary
  actions: ReturnType<typeof contactActions>
}

/**
 * Combines the summary, which is available immediately, with details that arrive later. The busy
 * line is only shown while there are neither details nor an error.
 */
function ContactBody({ heading, contact, actions }: ContactBodyProps) {
  const contacts = useContacts()
  const { source, accountId } = useContactAccount()
  const { id, name, kind, organizations } = contact
  const books = useStore(contacts, (state) => state.books)
  const detail = useLatestRequest<ContactCardDetail>('Contact details could not load.')
  const { run } = detail
  // Depends on `contact`, so that changed details are loaded together with it.
  useEffect(() => {
    // `run` is a dependency too, so it has to stay the same function between renders. Otherwise,
    // each render would start another request.
    run((signal) => source.detail(accountId, contact.id, signal))
  }, [source, accountId, contact, run])
  const scroller = useRef<HTMLDivElement>(null)
  // The key holds account and contact as a JSON array, so that the same id in two accounts doesn't
  // share a position and two different pairs never give the same text.
  useScrollMemory(scroller, workspaceScope(useSource()), 'contact-detail-scroll', JSON.stringify([accountId, id]), {
    ready: useSection() === 'contacts',
  })
  // Undefined until the details are loaded. The line below the name then lists only the
  // organizations, since empty parts are filtered out before joining.
  const jobTitle = detail.data?.titles[0]?.name

  return (
    <div ref={scroller} className="contact-scroller scroller">
      <div className="contact-hero">
        <ContactPhoto id={id} name={name} />
        <div>
          {kind === 'group' && <p>Contact group</p>}
          <h2 ref={heading} tabIndex={-1} dir="auto">
            {name}
          </h2>
          <p>{[jobTitle, ...organizations].filter(Boolean).join(' · ')}</p>
        </div>
        <div className="contact-profile-actions">
          {(actions.write.allowed || actions.write.blocked) && <ActionButton action={actions.write} />}
          <CallLink contact={contact} />
          {[actions.share, actions.export].map(({ id: action, icon, label, run: act }) => (
            <IconButton key={action} name={icon} label={label} onClick={act} />
          ))}
        </div>
      </div>
      <ContactInformation contact={contact} />
      {detail.error && (
        <Alert retryLabel="Retry contact details" onRetry={detail.retry}>
          {detail.error}
        </Alert>
      )}
      {detail.data && <ContactProfile detail={detail.data} />}
      {!detail.data && !detail.error && <StatusLine busy>Loading more contact details…</StatusLine>}
      {kind === 'group' && <GroupMembersPanel group={contact} />}
      <footer className="contact-books">
        <Icon name="book-open" />
        {contact.addressBookIds
          .map((bookId) => books.find((book) => book.id === bookId)?.name ?? 'Address book')
          .join(', ')}
      </footer>
    </div>
  )
}

/**
 * A blocked action stays visible but disabled, with the reason as its tooltip. `ContactBody`
 * leaves the button out if the action is neither allowed nor blocked with a reason.
 */
function ActionButton({ action: { icon, label, allowed, blocked, run } }: { action: Action }) {
  return (
    <button type="button" className="primary" disabled={!allowed} title={blocked} onClick={run}>
      <Icon name={icon} />
      {label}
    </button>
  )
}

/**
 * Takes the first number that contains a digit of any script, so an entry with only words is
 * skipped: of "ask reception" and "٠١٠٠", the second is called. Without such a number, there is no
 * link.
 */
function CallLink({ contact }: { contact: ContactSummary }) {
  const number = contact.phones.find((phone) => /\p{Nd}/u.test(phone.number))?.number
  if (!number) return null
  return (
    // Otherwise, the link is dragged instead of clicked if the mouse moves a little during the click.
    <a className="button" href={phoneLink(number)} draggable={false}>
      <Icon name="phone" />
      Call
    </a>
  )
}

/** Email addresses and phone numbers with buttons to copy them. */
function ContactInformation({ contact: { emails, phones } }: { contact: ContactSummary }) {
  const { notify } = useWorkspace().notices
  if (emails.length + phones.length === 0) return null
  const copy = async (value: string) => {
    // `copyText` also gets `notify` and the text for a failure, so only success is reported here.
    if (await copyText(value, notify, 'Could not copy this information.')) notify('Copied.')
  }
  // The index starts again for the phones, so each list can have its own primary entry. Two emails
  // without labels become "Primary email" and "Email". If only the first has a label, the second
  // is still just "Email".
  const rows = [
    ...emails.map(({ address, label }, index) => ({
      icon: 'mail' as const,
      label: label || (index === 0 ? 'Primary email' : 'Email'),
      value: address,
    })),
    ...phones.map(({ number, label }, index) => ({
      icon: 'phone' as const,
      label: label || (index === 0 ? 'Primary phone' : 'Phone'),
      value: number,
    })),
  ]
  // Phone numbers are forced to run from left to right, because their groups could otherwise
  // change places next to right-to-left text.
  return (
    <section className="card" aria-label="Contact information">
      {rows.map(({ icon, label, value }, index) => (
        // biome-ignore lint/suspicious/noArrayIndexKey: a contact may contain the same number twice
        <DetailRow key={index} icon={icon} label={label}>
          {icon === 'phone' ? <bdo dir="ltr">{value}</bdo> : value}
          <IconButton name="copy" label={`Copy ${value}`} onClick={() => copy(value)} />
        </DetailRow>
      ))}
    </section>
  )
}
