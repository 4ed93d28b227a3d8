/*
 * Describes what the user can do with one contact, with a selection and in the section as a whole,
 * as data for menus and buttons. Each function derives `allowed` from the contacts, the
 * permissions and the features of the source at the time of the call. The `run` callbacks mostly
 * just set `dialog` or `transfer` in the store. The result is a snapshot, so it has to be created
 * again when that state changes.
 */
import type { ContactSummary } from '../../shared/contacts/contacts.ts'
import { isUsableAddress } from '../../shared/mail/mail-address.ts'
import type { Action } from '../ui/action.ts'
import type { Contacts } from './contacts-store.ts'

type ContactActionId = 'write' | 'edit' | 'share' | 'export' | 'mail' | 'events'

/**
 * `mayMerge` includes this limit: 10 contacts can be merged, 11 can't.
 */
const MAX_MERGED = 10

/** The actions for a contact, in its row and in its details. */
export function contactActions(
  contacts: Contacts,
  contact: ContactSummary,
): Record<ContactActionId, Action<ContactActionId>> {
  const { id, kind } = contact
  // Each command is undefined while it is unavailable, which is why the actions below test for its
  // presence.
  const { compose, openMessage, openEvent } = contacts.workspace.commands.state
  // Takes the first usable address, which need not be the first one listed. A contact with only
  // unusable addresses can't be written to, but may still have related mail and events, which just
  // require any address.
  const address = contact.emails.find((email) => isUsableAddress(email.address))?.address
  return {
    write: {
      id: 'write',
      label: 'Write email',
      icon: 'mail',
      group: 'communicate',
      allowed: address !== undefined && compose !== undefined,
      blocked: address && !compose ? 'Draft writing is not enabled for this connection' : undefined,
      run: () => compose?.({ to: address }),
    },
    events: {
      id: 'events',
      label: 'Related events',
      icon: 'calendar-days',
      group: 'view',
      allowed: contact.emails.length > 0 && contacts.source?.relatedEvents !== undefined && openEvent !== undefined,
      run: () => contacts.set({ dialog: { name: 'related-events', contact } }),
    },
    mail: {
      id: 'mail',
      label: 'Related mail',
      icon: 'mail',
      group: 'view',
      allowed: contact.emails.length > 0 && contacts.source?.relatedMail !== undefined && openMessage !== undefined,
      run: () => contacts.set({ dialog: { name: 'related-mail', contact } }),
    },
    edit: {
      id: 'edit',
      label: kind === 'group' ? 'Edit group' : 'Edit contact',
      icon: 'pen-line',
      group: 'edit',
      allowed: contacts.mayEdit(contact) && ['individual', 'org', 'group'].includes(kind),
      // Organizations are edited with the form for individuals, since the editor knows only two
      // kinds. A contact of any other kind is not editable, whatever the permissions are.
      run: () => contacts.set({ dialog: { name: 'editor', id, kind: kind === 'group' ? 'group' : 'individual' } }),
    },
    share: {
      id: 'share',
      label: 'Share contact',
      icon: 'share-2',
      group: 'share',
      allowed: true,
      run: () => contacts.set({ dialog: { name: 'share', contact } }),
    },
    export: {
      id: 'export',
      label: 'Export contact',
      icon: 'download',
      group: 'share',
      allowed: true,
      // Uses the same path as exporting a selection, with a list of one. The store chooses the
      // dialog, depending on whether a transfer is already open.
      run: () => contacts.export([contact]),
    },
  }
}

/** The actions for several selected contacts. */
export function selectionActions(contacts: Contacts, selection: ContactSummary[]): Action[] {
  const hasSelection = selection.length > 0
  return [
    {
      id: 'change',
      label: 'Change selected',
      icon: 'pen-line',
      group: 'edit',
      allowed: hasSelection && contacts.writable,
      // Keeps the selection that was passed in, so contacts selected later are not part of the
      // dialog.
      run: () => contacts.set({ dialog: { name: 'bulk', selection } }),
    },
    {
      id: 'export',
      label: 'Export selected',
      icon: 'download',
      group: 'share',
      allowed: hasSelection,
      run: () => contacts.export(selection),
    },
    {
      id: 'merge',
      label: 'Merge selected',
      icon: 'merge',
      group: 'edit',
      allowed: mayMerge(contacts, selection),
      // The same dialog without a selection shows the merge history, see `contactTools`.
      run: () => contacts.set({ dialog: { name: 'merge', selection } }),
    },
  ]
}

/** Whether the selected contacts can be merged: two to ten people or organizations. */
export function mayMerge(contacts: Contacts, selection: ContactSummary[]): boolean {
  // Groups and other kinds can't be merged, and a single one in the selection rules out the merge.
  const isMergeable = ({ kind }: ContactSummary) => kind === 'individual' || kind === 'org'
  const isValidSelection = selection.length >= 2 && selection.length <= MAX_MERGED && selection.every(isMergeable)
  return isValidSelection && contacts.writable && contacts.source?.merge !== undefined
}

/** Actions that are not about individual contacts. */
export function contactTools(contacts: Contacts): Action[] {
  return [
    {
      id: 'new-group',
      label: 'New group',
      icon: 'users',
      group: 'other',
      allowed: contacts.mayAdd,
      // Needs a loaded address book that can be written to, so this is not allowed until the books
      // have arrived. Managing address books only needs a writable account and is therefore
      // possible without any book.
      run: () => contacts.set({ dialog: { name: 'editor', kind: 'group' } }),
    },
    {
      id: 'books',
      label: 'Manage address books',
      icon: 'book-open',
      group: 'other',
      allowed: contacts.writable,
      run: () => contacts.set({ dialog: { name: 'books' } }),
    },
    {
      id: 'transfer',
      label: 'Import / export',
      icon: 'download',
      group: 'other',
      allowed: true,
      // An empty object opens the transfer without a selection. Null would mean that no transfer
      // is open.
      run: () => contacts.set({ transfer: {} }),
    },
    {
      id: 'duplicates',
      label: 'Find duplicates',
      icon: 'files',
      group: 'other',
      allowed: true,
      run: () => contacts.set({ dialog: { name: 'duplicates' } }),
    },
    {
      id: 'merges',
      label: 'Merge history',
      icon: 'clock-3',
      group: 'other',
      allowed: contacts.source?.merge !== undefined,
      // Only depends on the source supporting merges. Unlike a new merge, it doesn't require a
      // writable account.
      run: () => contacts.set({ dialog: { name: 'merge' } }),
    },
  ]
}
