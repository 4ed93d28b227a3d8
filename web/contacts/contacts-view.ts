import type { ContactSort, ContactSummary } from '../../shared/contacts/contacts.ts'

/** The filters and the order of the contact list. */
export interface ContactsView {
  accountId: string
  /** Empty for all subscribed address books. */
  bookId: string
  query: string
  kind: '' | 'group'
  sort: ContactSort
  category: string
  uncategorized: boolean
}

export const NO_FILTERS = { bookId: '', query: '', kind: '', category: '', uncategorized: false } as const

export const CONTACT_SORT_LABELS: Record<ContactSort, string> = {
  updated: 'Recently updated',
  name: 'Display name A to Z',
  'name-desc': 'Display name Z to A',
  given: 'First name A to Z',
  'given-desc': 'First name Z to A',
  surname: 'Last name A to Z',
  'surname-desc': 'Last name Z to A',
}

/** The letters under which others are sorted. */
const HEADING_LETTERS: Record<string, string> = { Æ: 'A', Œ: 'O', Ø: 'O', Ł: 'L', Đ: 'D', Ð: 'D', Ħ: 'H' }

/** The alphabetical heading of a contact in a sorted list. */
export function headingOf({ name, givenName, familyName }: ContactSummary, sort: ContactSort): string {
  const isGiven = sort.startsWith('given')
  const text = ((isGiven && givenName) || (sort.startsWith('surname') && familyName) || name).trim()
  if (!text) return isGiven ? 'No first name' : 'No last name'
  const [firstLetter = ''] = text
    .normalize('NFD')
    .replace(/\p{Mark}/gu, '')
    .toUpperCase()
  return HEADING_LETTERS[firstLetter] ?? firstLetter
}

/** The line below the name of a contact. */
export function contactSubtitle({ kind, emails, organizations, phones }: ContactSummary): string {
  if (kind === 'group') return 'Contact group'
  const number = phones[0]?.number
  // With Arabic digits, browsers would begin with the last part of the number.
  return emails[0]?.address || organizations[0] || (number ? `\u202d${number}\u202c` : '')
}
