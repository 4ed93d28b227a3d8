import { createContext, useContext } from 'react'
import type { ContactsSource } from '../api/contacts-source.ts'
import { useStore } from '../lib/use-store.ts'
import type { Contacts } from './contacts-store.ts'

export const ContactsContext = createContext<Contacts | null>(null)

export function useContacts(): Contacts {
  const contacts = useContext(ContactsContext)
  if (!contacts) throw new Error('Contacts missing')
  return contacts
}

/** The source and the current account. Only for components that are mounted if there are contacts. */
export function useContactAccount(): { source: ContactsSource; accountId: string } {
  const contacts = useContacts()
  const accountId = useStore(contacts, ({ view }) => view.accountId)
  const source = useStore(contacts, () => contacts.source)
  if (!source) throw new Error('Contacts unavailable')
  return { source, accountId }
}
