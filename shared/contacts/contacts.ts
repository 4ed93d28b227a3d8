import type { EventPage } from '../calendar/calendar.ts'
import type { MailAddress } from '../mail/mail.ts'
import type { ContactAnniversary } from './contact-dates.ts'
import type { ContactPostalAddress, ContactStructure } from './contact-structures.ts'

/** Tells a later page of a list which list it goes on with. */
interface ListPlace {
  /** Where the next page begins, or null at the end. */
  nextPosition: number | null
  queryState: string
  state: string
  /** Null when it is not known. */
  total: number | null
}

/** A contact as lists, groups and suggestions show it. */
export interface ContactSummary {
  id: string
  /** Empty when the card has none. */
  uid: string
  name: string
  /** "individual", "group", "org" … */
  kind: string
  givenName: string
  familyName: string
  categories: string[]
  addressBookIds: string[]
  /** The preferred ones first; the lowest `pref` is preferred most. */
  emails: { address: string; label: string; pref: number }[]
  phones: { number: string; label: string }[]
  organizations: string[]
}

export const contactSorts = ['updated', 'name', 'name-desc', 'given', 'given-desc', 'surname', 'surname-desc'] as const
export type ContactSort = (typeof contactSorts)[number]
/** Suggestions begin with whom somebody most likely means by what was typed. */
export type ContactOrder = ContactSort | 'closest'

export interface ContactPage extends ListPlace {
  items: ContactSummary[]
  /** Names a sorted or searched list, whose later pages quote it. */
  viewId?: string
  /**
   * While true the items, if any, are only what the mail server finds by whole words: ask again with `viewId`, `state`
   * and `queryState`.
   */
  building?: boolean
  /** How many contacts the server has read for it, of how many. */
  scanned?: number
  sourceTotal?: number | null
}

export interface ContactCategoryPage extends ListPlace {
  items: string[]
}

export interface AddressBookItem {
  id: string
  name: string
  isDefault: boolean
  isSubscribed: boolean
  myRights: { mayRead: boolean; mayWrite: boolean; mayDelete: boolean }
}

interface ContactTitle {
  id: string
  name: string
  /** "title" or "role". */
  kind: string
  /** Empty when it belongs to none. */
  organizationId: string
}

/** What the details and the editor both show of a card. */
export interface ContactDetails {
  structuredName: ContactStructure
  addresses: ContactPostalAddress[]
  anniversaries: ContactAnniversary[]
  titles: ContactTitle[]
  notes: { id: string; note: string }[]
  categories: string[]
}

export interface ContactCardDetail extends ContactDetails {
  organizations: { id: string; name: string }[]
}

/** A picture of a card in the editor. */
export interface ContactPhotoRow {
  id: string
  fingerprint: string
  /** It lies elsewhere on the web, and is never fetched. */
  remote: boolean
  embedded: boolean
}

export interface ContactEditorFields extends ContactDetails {
  photos: ContactPhotoRow[]
  contactKind: ContactKind
  /** The uids of a group's members. */
  members?: string[]
  name: string
  emails: ContactEmailRow[]
  phones: ContactPhoneRow[]
  organizations: { id: string; name: string }[]
  addressBookIds: string[]
}

export const contactKinds = ['individual', 'org', 'group'] as const
export type ContactKind = (typeof contactKinds)[number]

interface ContactEmailRow {
  id: string
  address: string
  label: string
}

interface ContactPhoneRow {
  id: string
  number: string
  label: string
}

export interface ContactEditorView extends ContactEditorFields {
  id: string
  uid?: string
  /** A change quotes it, and is refused when the card is another by then. */
  revision: string
  /** What an address or a number without a label is for, by its id: "Work", "Home Fax". */
  uses: Record<'emails' | 'phones', Record<string, string>>
}

/** What the editor sends of a card; a field that is left out stays as it is. */
export interface ContactFields {
  name: string
  addressBookIds: string[]
  contactKind?: ContactKind
  members?: string[]
  emails?: ContactEmailRow[]
  phones?: ContactPhoneRow[]
  organizations?: { id: string; name: string }[]
  structuredName?: ContactStructure
  addresses?: ContactPostalAddress[]
  anniversaries?: ContactAnniversary[]
  titles?: ContactTitle[]
  notes?: { id: string; note: string }[]
  categories?: string[]
  /** One picture to add or replace, or with null to remove. */
  photoChange?: { id: string; uri: string | null }
}

interface OnCard {
  id: string
  revision: string
}

export type ContactAction =
  /** A new contact, under a uid of the page's own: whoever repeats it makes no second one. */
  | ({ kind: 'save'; uid: string; id?: undefined } & ContactFields)
  | ({ kind: 'save'; uid?: string } & OnCard & ContactFields)
  | ({ kind: 'delete' } & OnCard)
  | ({ kind: 'categories'; categories: string[] } & OnCard)
  | ({ kind: 'members'; members: string[] } & OnCard)

export interface ContactActionResult {
  id: string
  unchanged?: true
}

export interface ContactPhotoView {
  count: number
  /** Some picture lies elsewhere on the web, where nobody asks for it. */
  externalBlocked: boolean
  photos: { id: string; label: string; embedded: boolean; remote: boolean }[]
  selectedId?: string
  selectedExternal?: boolean
  /** The selected picture as a data URI. */
  uri?: string
}

export interface GroupMember {
  uid: string
  /** A uid can be found in several address books and accounts, or nowhere. */
  contacts: (ContactSummary & { accountId: string })[]
}

export interface GroupMembersPage {
  items: GroupMember[]
  total: number
  /** Changes with the members. */
  state: string
  nextPosition: number | null
  unavailableAccounts: string[]
}

export interface GroupRecipients {
  recipients: { name: string; email: string }[]
  /** How many members no account knows. */
  unresolved: number
  withoutEmail: number
  /** A group inside lists this one. */
  circular: boolean
  unavailableAccounts: string[]
}

export interface RelatedMailPage {
  items: {
    id: string
    subject: string
    receivedAt: string | null
    from: MailAddress[]
    hasAttachment: boolean
  }[]
  nextPosition: number | null
  queryState: string | null
  /** Binds later pages to the contact and its addresses. */
  contactState: string
}

export interface RelatedEventsPage extends Omit<EventPage, 'tasks'> {
  contactState: string
}

export interface AddressBookManagerView {
  state: string
  mayCreate: boolean
  items: {
    id: string
    name: string
    isDefault: boolean
    myRights: { mayShare: boolean; mayRead: boolean; mayWrite: boolean; mayDelete: boolean }
  }[]
}

interface OnBook {
  state: string
  id: string
  /** As the user saw it. */
  expectedName: string
}

export type AddressBookAction =
  | { kind: 'create'; state: string; name: string }
  | ({ kind: 'rename'; name: string } & OnBook)
  | ({ kind: 'default' } & OnBook)
  | ({ kind: 'delete' } & OnBook)
