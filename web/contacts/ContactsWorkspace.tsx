/*
 * Lays out the contacts section, or explains why there is nothing to show. The panes are mounted
 * only when the contacts store has a source. They read the query, the selection and the open
 * contact from that store, and controls such as search and navigation write back to it. The
 * section stays mounted while another one is shown, so everything that reaches outside it, such as
 * the shell slots and the back button, depends on its visibility.
 */
import { useStore } from '../lib/use-store.ts'
import { CLASS } from '../ui/class-names.ts'
import { closeOnEscape } from '../ui/close-on-escape.ts'
import { EmptyState } from '../ui/EmptyState.tsx'
import { Icon } from '../ui/Icon.tsx'
import { SearchField } from '../ui/SearchField.tsx'
import { ShellSlot, useShellSlots } from '../ui/ShellSlot.tsx'
import { useCloseOnBack } from '../ui/use-close-on-back.ts'
import { OtherMailboxNote } from '../workspace/OtherAccountNote.tsx'
import { useSection, useSource } from '../workspace/use-workspace.ts'
import { ContactPane } from './detail/ContactPane.tsx'
import { ContactList } from './list/ContactList.tsx'
import { CompactNavigation } from './navigation/CompactNavigation.tsx'
import { ContactsNavigation } from './navigation/ContactsNavigation.tsx'
import { useContacts } from './use-contacts.ts'
import '../ui/panel.css'
import '../ui/workspace-controls.css'
import './contacts-workspace.css'

export function ContactsWorkspace() {
  const contacts = useContacts()
  const isLive = useSource().mode === 'live'
  // The source isn't part of the selected state but is read from the store itself. Comparing it
  // with undefined gives a plain boolean.
  const hasContacts = useStore(contacts, () => contacts.source !== undefined)
  // The panes are a component of their own, so their hooks run only when there is a source and
  // never after a conditional return.
  if (hasContacts) return <ContactsPanes />
  return (
    <section className={`${CLASS.contactsWorkspace} contacts-unavailable panel`}>
      <EmptyState icon="contact-round" title={isLive ? 'Contacts unavailable' : 'Contacts'}>
        {isLive ? (
          <>
            <p>This connection does not advertise an accessible contacts account.</p>
            <p>Mail is still available.</p>
            <OtherMailboxNote section="contacts" />
          </>
        ) : (
          <p>Connect an account to browse its address books.</p>
        )}
      </EmptyState>
    </section>
  )
}

function ContactsPanes() {
  const contacts = useContacts()
  const isVisible = useSection() === 'contacts'
  // Without shell slots there is no column for the full navigation, and the compact one is shown
  // instead.
  const hasColumn = useShellSlots() !== null
  const query = useStore(contacts, ({ view }) => view.query)
  const isSelecting = useStore(contacts, ({ selection }) => selection !== null)
  // A contact that is still loading counts as open, so the layout changes at once and the user can
  // already go back or press Escape.
  const isOpen = useStore(contacts, ({ open, opening }) => open !== null || opening !== null)
  // Going back undoes one thing at a time: the search, the selection or the open contact. Each is
  // registered only while it applies and the section is visible. Otherwise, going back in the
  // mailbox could clear a search that is hidden here.
  useCloseOnBack(query !== '' && isVisible, () => contacts.show({ query: '' }))
  useCloseOnBack(isSelecting && isVisible, () => contacts.set({ selection: null }))
  useCloseOnBack(isOpen && isVisible, contacts.close, 'part', 'narrow')
  return (
    <section
      className={isOpen ? `${CLASS.contactsWorkspace} contact-open` : CLASS.contactsWorkspace}
      aria-label="Contacts"
      onKeyDown={(event) => isOpen && closeOnEscape(event, contacts.close)}
    >
      <div className="workspace-controls contacts-controls">
        <ShellSlot area="action" active={isVisible}>
          <NewContactButton />
        </ShellSlot>
        <ShellSlot area="tools" active={isVisible}>
          <SearchField
            label="Search contacts"
            value={query}
            onChange={(newQuery) => contacts.show({ query: newQuery })}
            onEnter={() => contacts.list.openNow()}
          />
        </ShellSlot>
        <ShellSlot area="navigation" active={isVisible}>
          {hasColumn ? <ContactsNavigation /> : <CompactNavigation />}
        </ShellSlot>
      </div>
      <ContactList />
      <ContactPane />
    </section>
  )
}

function NewContactButton() {
  const contacts = useContacts()
  // `mayAdd` is read through the store, so the button can appear or disappear when the store
  // changes, for example after the address books were loaded.
  const isAllowed = useStore(contacts, () => contacts.mayAdd)
  if (!isAllowed) return null
  // Only sets the dialog in the store. `ContactDialogs` renders the editor, outside this section.
  return (
    <button
      type="button"
      className={`${CLASS.compose} ${CLASS.workbenchPrimary}`}
      onClick={() => contacts.set({ dialog: { name: 'editor', kind: 'individual' } })}
    >
      <Icon name="plus" />
      New Contact
    </button>
  )
}
