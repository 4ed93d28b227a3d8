/*
 * Looks up the contact behind an address and reports it in stages: first the contact, then its
 * photo. Each run of the effect has its own abort signal, so a slow answer for an earlier address
 * can't replace a newer one. Without contacts or an address nothing is searched, and `isLoaded`
 * stays false.
 */
import { useEffect, useState } from 'react'
import type { ContactSummary } from '../../shared/contacts/contacts.ts'
import { findContactByAddress } from '../api/contact-pages.ts'
import { isPhotoDataUrl } from '../api/contact-photo.ts'
import { useSource } from './use-workspace.ts'

interface Person {
  address: string
  contact?: ContactSummary
  photo?: string
  /** Whether the search in the contacts has finished. */
  isLoaded: boolean
}

/** Finds the contact with an address, and its photo. */
export function usePerson(address: string): Person {
  const { contacts } = useSource()
  const [person, setPerson] = useState<Person>({ address: '', isLoaded: false })
  useEffect(() => {
    if (!contacts || !address) return
    const controller = new AbortController()
    const { signal } = controller
    const update = (result: Omit<Person, 'address'>) => signal.aborted || setPerson({ address, ...result })
    const load = async () => {
      const contact = await findContactByAddress(contacts, address, signal)
      update({ isLoaded: true, contact: contact?.contact })
      if (!contact) return
      const { uri } = await contacts.photo(contact.accountId, contact.contact.id, signal)
      if (isPhotoDataUrl(uri)) update({ isLoaded: true, contact: contact.contact, photo: uri })
    }
    // If this fails, the name and initials are enough.
    load().catch(() => {})
    return () => controller.abort()
  }, [contacts, address])
  // The effect runs only after rendering, so the state may still belong to the previous address;
  // this keeps that person from appearing under the new one.
  return person.address === address ? person : { address, isLoaded: false }
}
