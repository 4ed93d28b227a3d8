import { useEffect, useState } from 'react'
import { lazyComponent } from '../ui/LazyComponent.tsx'
import { useSection, useWorkspace } from '../workspace/use-workspace.ts'
import { ContactDialogs } from './ContactDialogs.tsx'
import { Contacts } from './contacts-store.ts'
import { ContactsContext } from './use-contacts.ts'

const ContactsWorkspace = lazyComponent(
  () => import('./ContactsWorkspace.tsx').then((module) => module.ContactsWorkspace),
  'Opening contacts...',
)

/**
 * The contacts section. Its content is mounted when the user first opens it. Other sections can open contacts and
 * dialogs before that.
 */
export function ContactsSection() {
  const workspace = useWorkspace()
  const [contacts] = useState(() => new Contacts(workspace))
  useEffect(() => contacts.start(), [contacts])
  const isVisible = useSection() === 'contacts'
  const [visited, setVisited] = useState(isVisible)
  if (isVisible && !visited) setVisited(true)
  return (
    <ContactsContext value={contacts}>
      {visited && (
        <div className="contacts-host" hidden={!isVisible}>
          <ContactsWorkspace />
        </div>
      )}
      <ContactDialogs />
    </ContactsContext>
  )
}
