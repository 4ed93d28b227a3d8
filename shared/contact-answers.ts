/*
 * Pairs the names of contact requests with the types of their answers, and with the type of the
 * body for the one request listed in `ContactRequests`. It holds types only, so nothing of it
 * remains at run time.
 */
import type { BirthdayPage } from './birthdays.ts'
import type {
  AddressBookItem,
  ContactAction,
  ContactActionResult,
  ContactCardDetail,
  ContactCategoryPage,
  ContactEditorView,
  ContactPage,
  ContactPhotoView,
  ContactSummary,
  GroupMembersPage,
  GroupRecipients,
  RelatedMailPage,
} from './contacts.ts'

export interface ContactAnswers {
  contacts: ContactPage
  contact: ContactSummary
  'contact-detail': ContactCardDetail
  'contact-photo': ContactPhotoView
  'contact-categories': ContactCategoryPage
  'contact-birthdays': BirthdayPage
  'contact-related-mail': RelatedMailPage
  'address-books': { items: AddressBookItem[] }
  'contact-editor': ContactEditorView
  'contact-action': ContactActionResult
  'group-members': GroupMembersPage
  'group-recipients': GroupRecipients
}

/**
 * `contact-action` has the same key in `ContactAnswers`, so one name selects both types.
 */
export interface ContactRequests {
  'contact-action': { accountId: string; action: ContactAction }
}
