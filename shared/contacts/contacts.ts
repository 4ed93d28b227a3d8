import type { EventPage } from '../calendar/calendar.ts'
import type { MailAddress } from '../mail/mail.ts'
import type { ContactAnniversary } from './contact-dates.ts'
import type { ContactPostalAddress, ContactStructure } from './contact-structures.ts'

/** What a request for the next page of a list needs. */
interface ListContinuation {
  /** Null if this is the last page. */
  nextPosition: number | null
  queryState: string
  state: string
  /** Null if unknown. */
  total: number | null
}

/** The fields of a contact that lists, groups and suggestions show. */
export interface ContactSummary {
  id: string
  /** Empty if the card has none. */
  uid: string
  name: string
  /** For example "individual", "group" or "org". */
  kind: string
  givenName: string
  familyName: string
  categories: string[]
  addressBookIds: string[]
  /** In order of preference. The lower `pref` is, the more an address is preferred. */
  emails: { address: string; label: string; pref: number }[]
  phones: { number: string; label: string }[]
  organizations: string[]
}

export const contactSorts = ['updated', 'name', 'name-desc', 'given', 'given-desc', 'surname', 'surname-desc'] as const
export type ContactSort = (typeof contactSorts)[number]
/** "closest" is for suggestions: the best matches come first. */
export type ContactOrder = ContactSort | 'closest'

export interface ContactPage extends ListContinuation {
  items: ContactSummary[]
  /** Identifies a sorted list or a search in requests for its later pages. */
  viewId?: string
  /**
   * Whether contacts are still being loaded for this list. `items` then contains at most what the mail server finds by
   * whole words, and the request has to be repeated with `viewId`, `state` and `queryState`.
   */
  building?: boolean
  /** The number of contacts that have been loaded for this list. `sourceTotal` is the number of all. */
  scanned?: number
  sourceTotal?: number | null
}

export interface ContactCategoryPage extends ListContinuation {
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
  /** Empty if the title belongs to no organization. */
  organizationId: string
}

/** The fields of a card that both the contact's details and the editor show. */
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

/** A photo in the editor. */
export interface ContactPhotoRow {
  id: string
  fingerprint: string
  /** Whether the photo is on another website. Such photos are never loaded. */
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
  /** Sent with a change, which fails if the card has changed since. */
  revision: string
  /** The uses of email addresses and phone numbers without a label, by id: "Work", "Home Fax". */
  uses: Record<'emails' | 'phones', Record<string, string>>
}

/** The fields that a save can change. Those that are undefined are kept. */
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
  /** A photo to add or replace. A `uri` of null removes it. */
  photoChange?: { id: string; uri: string | null }
}

interface CardReference {
  id: string
  revision: string
}

export type ContactAction =
  /** Creates a contact with a uid from the page, so that a repeated request doesn't create a second one. */
  | ({ kind: 'save'; uid: string; id?: undefined } & ContactFields)
  | ({ kind: 'save'; uid?: string } & CardReference & ContactFields)
  | ({ kind: 'delete' } & CardReference)
  | ({ kind: 'categories'; categories: string[] } & CardReference)
  | ({ kind: 'members'; members: string[] } & CardReference)

export interface ContactActionResult {
  id: string
  unchanged?: true
}

export interface ContactPhotoView {
  count: number
  /** Whether a photo is on another website. Such photos are never loaded. */
  externalBlocked: boolean
  photos: { id: string; label: string; embedded: boolean; remote: boolean }[]
  selectedId?: string
  selectedExternal?: boolean
  /** The selected photo as a data URI. */
  uri?: string
}

export interface GroupMember {
  uid: string
  /** All contacts with this uid. There can be copies in several address books and accounts, or none. */
  contacts: (ContactSummary & { accountId: string })[]
}

export interface GroupMembersPage {
  items: GroupMember[]
  total: number
  /** Changes whenever the members change. */
  state: string
  nextPosition: number | null
  unavailableAccounts: string[]
}

export interface GroupRecipients {
  recipients: { name: string; email: string }[]
  /** The number of members without a contact in any account. */
  unresolved: number
  withoutEmail: number
  /** Whether a group in this group contains this group. */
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
  /** Identifies the contact and its addresses in requests for later pages. */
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

interface AddressBookReference {
  state: string
  id: string
  /** The name that the user saw. */
  expectedName: string
}

export type AddressBookAction =
  | { kind: 'create'; state: string; name: string }
  | ({ kind: 'rename'; name: string } & AddressBookReference)
  | ({ kind: 'default' } & AddressBookReference)
  | ({ kind: 'delete' } & AddressBookReference)
