/*
 * Renders whatever dialogs the contacts store asks for, each loaded as a separate module through a
 * dynamic import. Any code that sets `dialog` or `transfer` in the store opens one, and closing
 * sets that field back to null, which unmounts it. The two fields are independent, so a transfer
 * can stay open beside another dialog.
 */
import { useStore } from '../lib/use-store.ts'
import { lazyComponent } from '../ui/LazyComponent.tsx'
import type { ContactDialog } from './contacts-store.ts'
import { useContacts } from './use-contacts.ts'

/**
 * The module has a named export, so `then` picks the component out of it. The editor and the list
 * options leave preloading at its default, while the dialogs below opt out of it with `noPreload`.
 */
const ContactEditorDialog = lazyComponent(
  () => import('./editor/ContactEditorDialog.tsx').then((module) => module.ContactEditorDialog),
  'Opening...',
)

const ListOptionsDialog = lazyComponent(
  () => import('./list/ListOptionsDialog.tsx').then((module) => module.ListOptionsDialog),
  'Opening...',
)

const AddressBooksDialog = lazyComponent(
  () => import('./books/AddressBooksDialog.tsx').then((module) => module.AddressBooksDialog),
  'Opening...',
  { noPreload: true },
)
const TransferDialog = lazyComponent(
  () => import('./transfer/TransferDialog.tsx').then((module) => module.TransferDialog),
  'Opening...',
  { noPreload: true },
)
const ShareContactDialog = lazyComponent(
  () => import('./transfer/ShareContactDialog.tsx').then((module) => module.ShareContactDialog),
  'Opening...',
  { noPreload: true },
)

const BulkDialog = lazyComponent(
  () => import('./bulk/BulkDialog.tsx').then((module) => module.BulkDialog),
  'Opening...',
  {
    noPreload: true,
  },
)
const DuplicatesDialog = lazyComponent(
  () => import('./duplicates/DuplicatesDialog.tsx').then((module) => module.DuplicatesDialog),
  'Opening...',
  { noPreload: true },
)
const RelatedMailDialog = lazyComponent(
  () => import('./related/RelatedMailDialog.tsx').then((module) => module.RelatedMailDialog),
  'Opening...',
  { noPreload: true },
)
const RelatedEventsDialog = lazyComponent(
  () => import('./related/RelatedEventsDialog.tsx').then((module) => module.RelatedEventsDialog),
  'Opening...',
  { noPreload: true },
)

const MergeDialog = lazyComponent(
  () => import('./merge/MergeDialog.tsx').then((module) => module.MergeDialog),
  'Opening...',
  {
    noPreload: true,
  },
)

/** The open contact dialogs. They are also visible in other sections. */
export function ContactDialogs() {
  const contacts = useContacts()
  // Closing one dialog resets only its own field, so the other one keeps its state.
  const { dialog, transfer } = useStore(contacts, (state) => state)
  return (
    <>
      {transfer && <TransferDialog selection={transfer.selection} onClose={() => contacts.set({ transfer: null })} />}
      {dialog && <OpenedDialog dialog={dialog} onClose={() => contacts.set({ dialog: null })} />}
    </>
  )
}

/**
 * The name of the dialog decides which further fields exist, such as `selection` for "bulk" or
 * `contact` for "share". There is no default case, so a new name shows nothing until it gets a
 * case here.
 */
function OpenedDialog({ dialog, onClose: close }: { dialog: ContactDialog; onClose(): void }) {
  switch (dialog.name) {
    case 'options':
      return <ListOptionsDialog onClose={close} />
    case 'editor':
      // The remaining fields of the dialog become props: `{ name: 'editor', kind: 'individual' }`
      // opens the editor with `kind="individual"`. `onClose` comes after the spread, so no field
      // can replace it.
      return <ContactEditorDialog {...dialog} onClose={close} />
    case 'books':
      return <AddressBooksDialog onClose={close} />
    case 'bulk':
      return <BulkDialog selection={dialog.selection} onClose={close} />
    case 'duplicates':
      return <DuplicatesDialog onClose={close} />
    case 'related-mail':
      return <RelatedMailDialog contact={dialog.contact} onClose={close} />
    case 'related-events':
      return <RelatedEventsDialog contact={dialog.contact} onClose={close} />
    case 'merge':
      return <MergeDialog selection={dialog.selection} onClose={close} />
    // Uses the same component as the `transfer` field, but is opened through `dialog`. It can
    // therefore appear while a transfer is open, and closing it leaves that transfer alone.
    case 'export':
      return <TransferDialog selection={dialog.selection} isImportRunning onClose={close} />
    case 'share':
      return <ShareContactDialog contact={dialog.contact} onClose={close} />
  }
}
