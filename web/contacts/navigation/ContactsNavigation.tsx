/*
 * Builds the navigation column from the contacts store: accounts, contact kinds, address books and
 * the permitted tools. Opening an entry changes the `view` of the store or runs a tool, and also
 * closes the navigation if shell slots are available. The marked entries follow from `view`,
 * whereas each section remembers by itself whether it is open.
 */
import { type ReactNode, useState } from 'react'
import type { AddressBookItem } from '../../../shared/contacts/contacts.ts'
import { useStore } from '../../lib/use-store.ts'
import { AccountSelect } from '../../ui/AccountSelect.tsx'
import { NavigationEntry } from '../../ui/NavigationEntry.tsx'
import { NavigationHeading } from '../../ui/NavigationHeading.tsx'
import { useShellSlots } from '../../ui/ShellSlot.tsx'
import { contactTools } from '../contact-actions.ts'
import type { ContactsView } from '../contacts-view.ts'
import { useContactAccount, useContacts } from '../use-contacts.ts'
import '../../ui/navigation.css'

/** Accounts, groups, address books and tools in the navigation column. */
export function ContactsNavigation() {
  const contacts = useContacts()
  const slots = useShellSlots()
  const { source, accountId } = useContactAccount()
  const { kind, bookId } = useStore(contacts, ({ view }) => view)
  const books = useStore(contacts, (state) => state.books).filter(({ myRights }) => myRights.mayRead)
  // These books get a section of their own, which starts collapsed only if a subscribed book
  // exists and none of these is the current one. With 3 readable books, 2 of them unsubscribed,
  // and the subscribed one open, 2 < 3 holds and the section is collapsed. With 3 unsubscribed
  // books it starts open. Its `key` is the account id, so this is decided anew for each account.
  const unsubscribedBooks = books.filter(({ isSubscribed }) => !isSubscribed)
  const tools = contactTools(contacts).filter(({ allowed }) => allowed)
  // Passes only the changed part of the view, for example a `bookId` without a `kind`.
  const show = (changes: Partial<ContactsView>) => {
    contacts.show(changes)
    slots?.closeNavigation()
  }
  const runTool = (run: () => void) => {
    slots?.closeNavigation()
    run()
  }
  // Shared by the subscribed and the other books, so both lists mark the current book in the same
  // way.
  const bookEntry = ({ id, name }: AddressBookItem) => (
    <NavigationEntry key={id} icon="folder" name={name} selected={id === bookId} onOpen={() => show({ bookId: id })} />
  )
  return (
    <div className="contacts-navigation">
      <AccountSelect
        label="Contact account"
        accounts={source.accounts}
        value={accountId}
        onChange={(id) => contacts.showAccount(id)}
      />
      <NavigationSection name="your people">
        <NavigationEntry icon="users" name="All contacts" selected={!kind} onOpen={() => show({ kind: '' })} />
        <NavigationEntry
          icon="messages-square"
          name="Groups"
          selected={kind === 'group'}
          onOpen={() => show({ kind: 'group' })}
        />
      </NavigationSection>
      <NavigationSection name="address books">
        <NavigationEntry icon="book-open" name="Subscribed" selected={!bookId} onOpen={() => show({ bookId: '' })} />
        {books.filter(({ isSubscribed }) => isSubscribed).map(bookEntry)}
      </NavigationSection>
      {unsubscribedBooks.length > 0 && (
        <NavigationSection
          key={accountId}
          name="other address books"
          collapsed={unsubscribedBooks.length < books.length && !unsubscribedBooks.some(({ id }) => id === bookId)}
        >
          {unsubscribedBooks.map(bookEntry)}
        </NavigationSection>
      )}
      {tools.length > 0 && (
        <NavigationSection name="contact tools">
          {tools.map(({ id, icon, label, run }) => (
            <NavigationEntry key={id} icon={icon} name={label} onOpen={() => runTool(run)} />
          ))}
        </NavigationSection>
      )}
    </div>
  )
}

interface NavigationSectionProps {
  name: string
  collapsed?: boolean
  children: ReactNode
}

function NavigationSection({ name, collapsed = false, children }: NavigationSectionProps) {
  // `collapsed` only sets the initial state. If it changes later, the section stays as the user
  // left it until it is mounted again with another `key`.
  const [open, setOpen] = useState(!collapsed)
  return (
    <>
      <NavigationHeading name={name} open={open} onToggle={() => setOpen(!open)} />
      {open && children}
    </>
  )
}
