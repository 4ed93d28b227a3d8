/*
 * Connects the shared manager dialog to the address books of the current contact account.
 * `useManager` reads the books, holds the form and passes each change to `actionOf`, which turns
 * it into a request for the source. After a change or a refresh, the contacts store is told, so
 * that the rest of the section follows. Sharing has its own dialog and bypasses the form, so the
 * manager has to be refreshed after it.
 */
import { useState } from 'react'
import type { AddressBookAction, AddressBookManagerView } from '../../../shared/contacts/contacts.ts'
import { Field } from '../../ui/Field.tsx'
import { ManagerDialog } from '../../ui/manager/ManagerDialog.tsx'
import { type ManagedChange, type ManagerTexts, useManager } from '../../ui/manager/use-manager.ts'
import { SharingDialog } from '../../ui/sharing/SharingDialog.tsx'
import { useContactAccount, useContacts } from '../use-contacts.ts'
import { BOOK_SHARING } from './book-sharing.ts'

/**
 * The wording must match the rules of the dialog: edits concern only the name, and a book has to
 * be empty before it can be deleted.
 */
const TEXTS: ManagerTexts = {
  label: 'Address book',
  short: 'book',
  create: 'Create a new address book',
  choose: 'Choose an address book',
  save: 'Save name',
  saving: 'Saving...',
  discard: 'Discard name edits',
  discardQuestion: 'Discard unsaved name edits?',
  reload: 'Discard edits & reload books',
  reloadsImmediately: true,
  notSaved: 'The address book could not be changed.',
  default: {
    defaultNote: 'Default for new contacts.',
    hint: 'Use this book as the default for new contacts.',
    buttonLabel: 'Make default',
  },
  onlyEmpty: 'Only empty books can be deleted. Move contacts to another book first.',
  delete: { question: (name) => `Delete the empty address book "${name}"?`, confirm: 'Confirm delete book' },
}

/** Creates, renames, shares and deletes address books. */
export function AddressBooksDialog({ onClose }: { onClose(): void }) {
  const contacts = useContacts()
  const { source, accountId } = useContactAccount()
  // The sharing dialog also needs a selected book, so this flag alone doesn't show it. It can be
  // opened only while the form is unchanged, because saving there refreshes the manager.
  const [sharing, setSharing] = useState(false)
  const manager = useManager<AddressBookManagerView['items'][number], { name: string }>({
    texts: TEXTS,
    // Without a book, as when a new one is created, the form starts with an empty name.
    toForm: (book) => ({ name: book?.name ?? '' }),
    read: (signal) => source.bookManager(accountId, signal),
    // The manager describes a change in general terms, which `actionOf` translates for address
    // books.
    write: (change) => source.manageBook(accountId, actionOf(change)),
    onChanged: contacts.handleBooksChange,
    onRefresh: contacts.handleBooksChange,
  })
  // `book` is missing while none is selected. The optional checks below then hide the sharing
  // setting and rule out making it the default.
  const { item: book, form } = manager
  return (
    <>
      <ManagerDialog
        manager={manager}
        title="Address books"
        closeLabel="Close address books"
        intro={<p>Organize contacts into books. Your default book is selected when you create a contact.</p>}
        mayBeDefault={book?.myRights.mayWrite === true}
        settings={
          book?.myRights.mayRead &&
          book.myRights.mayShare && (
            <div className="manager-setting">
              <p>Choose who can read or edit this address book.</p>
              <button type="button" disabled={form.changed} onClick={() => setSharing(true)}>
                Manage address-book sharing
              </button>
            </div>
          )
        }
        onClose={onClose}
      >
        <Field label="Name">
          <input type="text" required aria-label="Address book name" maxLength={255} {...form.text('name')} />
        </Field>
      </ManagerDialog>
      {sharing && book && (
        <SharingDialog
          kind={BOOK_SHARING}
          source={source.bookSharing(accountId)}
          id={book.id}
          onClose={() => setSharing(false)}
          onSaved={() => {
            // Sharing changes the state, which the next action has to specify.
            manager.refresh()
            contacts.workspace.notices.notify('Access updated.', 'nav')
          }}
        />
      )}
    </>
  )
}

/**
 * Turns a change of the manager into an action of the address book API. A name entered for book
 * "b1" becomes `{ id: 'b1', name: 'Family', kind: 'rename' }`. Without an id, the same name
 * becomes a "create" action.
 */
function actionOf(change: ManagedChange<{ name: string }>): AddressBookAction {
  // Changes without form fields already have the shape of an action and are passed on as they are.
  if (!('fields' in change)) return change
  // The manager's own `kind` is taken out here, since the presence of an id decides the new one.
  // What remains in `target` is sent along.
  const { kind, fields, ...target } = change
  return 'id' in target ? { ...target, ...fields, kind: 'rename' } : { ...target, ...fields, kind: 'create' }
}
