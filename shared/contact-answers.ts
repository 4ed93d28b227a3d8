import type { BirthdayPage } from './birthdays.ts'
import type {
  AddressBookItem,
  ContactCardDetail,
  ContactCategoryPage,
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
  'group-members': GroupMembersPage
  'group-recipients': GroupRecipients
}
