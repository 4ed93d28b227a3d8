/*
 * Runs the contacts store in a browser page with a fake source and checks how it reacts to
 * commands, navigation, failed requests and changes made elsewhere. `testContacts` starts the
 * store and shows the section, which triggers the first load. Tests then replace `list` or let
 * `card` fail, and wait for the resulting state, because loading is asynchronous. The "online"
 * event makes the store synchronize without waiting for its interval.
 */
import { expect, test, vi } from 'vitest'
import type { ContactSummary } from '../../shared/contacts/contacts.ts'
import type { ContactsSource } from '../api/contacts-source.ts'
import { ApiError } from '../api/request.ts'
import { pageEnvironment } from '../lib/environment.ts'
import { testWorkspace } from '../workspace/test-workspace.ts'
import { Contacts } from './contacts-store.ts'
import { newContact } from './editor/contact-form.ts'

const ann: ContactSummary = {
  id: 'b',
  uid: 'ann',
  kind: 'individual',
  name: 'Ann',
  givenName: '',
  familyName: '',
  emails: [],
  phones: [],
  organizations: [],
  categories: [],
  addressBookIds: [],
}

/**
 * The store compares `state` before and after it synchronizes. Tests return "t" instead of "s" to
 * signal that contacts have changed.
 */
const PAGE = { items: [ann], total: 1, nextPosition: null, state: 's', queryState: 'q' }

function testContacts(card: ContactsSource['card'], books: ContactsSource['books'] = async () => []) {
  const members: Partial<ContactsSource> = {
    accounts: ['own', 'shared'].map((id) => ({ id, name: id, readOnly: false, mayCreateAddressBook: true })),
    primaryAccountId: 'own',
    card,
    books,
    list: async () => PAGE,
    // Finds no contact for any address, so adding a person leads to the editor and not to an
    // existing contact.
    byAddress: async () => null,
  }
  const workspace = testWorkspace({ contacts: members as ContactsSource }, undefined, pageEnvironment)
  const contacts = new Contacts(workspace)
  contacts.start()
  // The list and address books are loaded only once the section has been visited.
  workspace.navigation.show('contacts')
  return contacts
}

test('opening a contact in another account clears the selection', async () => {
  const contacts = testContacts(async () => ann)
  contacts.set({ selection: [ann] })
  const { openContact } = contacts.workspace.commands.state
  openContact?.('gone', 'b')
  // An unknown account doesn't change the view, so the selection survives and only the error
  // appears.
  expect(contacts.state).toMatchObject({
    view: { accountId: 'own' },
    selection: [ann],
    openingError: 'This contact account is no longer available.',
  })
  openContact?.('shared', 'b')
  expect(contacts.state).toMatchObject({ view: { accountId: 'shared' }, selection: null })
  // The account changes at once, but the contact is open only after `card` has responded.
  await vi.waitFor(() => expect(contacts.state.open).toBe(ann))
})

test('the sender of a message is added to the own contacts, also after those of somebody else were shown', async () => {
  const contacts = testContacts(async () => ann)
  // Without this step the test would prove nothing, because the own account is shown by default.
  contacts.showAccount('shared')
  await contacts.workspace.commands.state.addContact?.({ name: 'Cy', email: 'cy@shop.example' })
  expect(contacts.state).toMatchObject({ view: { accountId: 'own' }, dialog: { name: 'editor' } })
})

test('an open contact that was deleted is closed without an error', async () => {
  const contacts = testContacts(async () => {
    throw new ApiError(404, 'CONTACT_GONE', 'This contact is no longer available.')
  })
  contacts.open(ann)
  // Requests the open contact again. The code CONTACT_GONE for the contact that is still open
  // closes it, where another error would leave a message.
  contacts.refresh()
  await vi.waitFor(() => expect(contacts.state).toMatchObject({ open: null, opening: null, openingError: '' }))
})

test('an open contact that was changed elsewhere stays open until it can be loaded again', async () => {
  const changed = { ...ann, name: 'Ann Berg' }
  // Only the first request fails. Later ones return the changed contact.
  const card = vi.fn(async () => changed).mockRejectedValueOnce(new ApiError(429, 'RATE_LIMITED', 'Busy.'))
  const contacts = testContacts(card)
  // The first page has to be there, so that the next one has a state to be compared with.
  await vi.waitFor(() => expect(contacts.list.state.rows).toEqual([ann]))
  contacts.open(ann)
  contacts.source!.list = async () => ({ ...PAGE, state: 't' })
  window.dispatchEvent(new Event('online'))
  await vi.waitFor(() => expect(card).toHaveBeenCalledOnce())
  // The failed request was a reload, so the old version stays open and no error is shown.
  await vi.waitFor(() => expect(contacts.state).toMatchObject({ open: ann, opening: null, openingError: '' }))
  // The state of the list is "t" both before and after this second synchronization. The contact is
  // loaded again only because the store remembers that the open one is outdated.
  window.dispatchEvent(new Event('online'))
  await vi.waitFor(() => expect(contacts.state.open).toBe(changed))
})

test('opening the contacts again shows what was changed elsewhere', async () => {
  const contacts = testContacts(async () => ann)
  const { navigation } = contacts.workspace
  await vi.waitFor(() => expect(contacts.list.state.rows).toEqual([ann]))
  navigation.show('mail')
  const changed = { ...ann, phones: [{ number: '600 11 22 33', label: '' }] }
  contacts.source!.list = async () => ({ ...PAGE, items: [changed], state: 't' })
  // Returning to the section is enough to synchronize. The test needs no "online" event here.
  navigation.show('contacts')
  await vi.waitFor(() => expect(contacts.list.state.rows).toEqual([changed]))
})

test('a contact that was saved, but without a response, is listed when people close the editor', async () => {
  const contacts = testContacts(async () => ann)
  await vi.waitFor(() => expect(contacts.list.state.rows).toEqual([ann]))
  contacts.set({ dialog: { name: 'editor', kind: 'individual' } })
  const items = [ann, { ...ann, id: 'c', name: 'Cy' }]
  contacts.source!.list = async () => ({ ...PAGE, items, total: 2, state: 't' })
  // Closing the dialog synchronizes the list, although `handleSaved` was never called.
  contacts.set({ dialog: null })
  await vi.waitFor(() => expect(contacts.list.state.rows).toEqual(items))
})

test('address books that failed to load are loaded again automatically', async () => {
  const books = vi.fn(async () => []).mockRejectedValueOnce(new ApiError(429, 'RATE_LIMITED', 'Busy.'))
  const contacts = testContacts(async () => ann, books)
  await vi.waitFor(() => expect(contacts.state.booksError).toBe('Busy.'))
  // Synchronizing clears the error and counts a retry, which makes the store request the books
  // again. The revision stays 0, as it would only increase with a full refresh.
  window.dispatchEvent(new Event('online'))
  // Photos and details are not loaded again.
  await vi.waitFor(() => expect(contacts.state).toMatchObject({ booksError: '', booksLoaded: true, revision: 0 }))
})

test('the selected address book stays selected for the next new contact', () => {
  const contacts = testContacts(async () => ann)
  const newForm = newContact([], '', 'individual')
  // Everything below runs synchronously. The empty list of address books, which would reset
  // "team", can't arrive in between.
  contacts.show({ bookId: 'team', query: 'ann' })
  contacts.handleSaved('b', { ...newForm, addressBookIds: ['team'] })
  expect(contacts.state.view).toMatchObject({ bookId: 'team', query: '' })
  // The new contact is not in "team", where it would be invisible, so the filter is removed.
  contacts.handleSaved('b', { ...newForm, addressBookIds: ['own'] })
  expect(contacts.state.view.bookId).toBe('')
})

test('shift selects a range of contacts in both directions', () => {
  const contacts = testContacts(async () => ann)
  const rows = ['a', 'b', 'c', 'd', 'e'].map((id) => ({ ...ann, id }))
  contacts.list.set({ rows })
  // An empty selection shows the checkboxes. With null, `toggleSelected` does nothing.
  contacts.set({ selection: [] })
  const selectedIds = () => contacts.state.selection?.map(({ id }) => id).join('')
  contacts.toggleSelected(rows[3]!)
  // The range from "d" up to "b" covers b, c and d. The contact that was clicked moves to the end,
  // which gives "cdb", so that the next range starts at "b".
  contacts.toggleSelected(rows[1]!, true)
  expect(selectedIds()).toBe('cdb')
  contacts.toggleSelected(rows[4]!, true)
  expect(selectedIds()).toBe('bcde')
  // Without shift, a contact that is already selected is removed and the others keep their order.
  contacts.toggleSelected(rows[2]!)
  expect(selectedIds()).toBe('bde')
})
