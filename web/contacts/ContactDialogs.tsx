import { useStore } from '../lib/use-store.ts'
import { lazyPart } from '../ui/LazyPart.tsx'
import { useContacts } from './use-contacts.ts'

const ContactEditorDialog = lazyPart(
  () => import('./editor/ContactEditorDialog.tsx').then((part) => part.ContactEditorDialog),
  'Opening...',
)

const ListOptionsDialog = lazyPart(
  () => import('./list/ListOptionsDialog.tsx').then((part) => part.ListOptionsDialog),
  'Opening...',
)

/** What was opened about contacts, in whatever section. */
export function ContactDialogs() {
  const contacts = useContacts()
  const dialog = useStore(contacts, (state) => state.dialog)
  const close = () => contacts.set({ dialog: null })
  if (dialog?.name === 'options') return <ListOptionsDialog onClose={close} />
  if (dialog?.name === 'editor') return <ContactEditorDialog {...dialog} onClose={close} />
  return null
}
