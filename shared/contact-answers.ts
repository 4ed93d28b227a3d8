import type { BirthdayPage } from './birthdays.ts'
import type {
  AddressBookItem,
  ContactCardDetail,
  ContactCategoryPage,
  ContactPage,
  ContactSummary,
  GroupMembersPage,
  GroupRecipients,
} from './contacts.ts'

export interface ContactAnswers {
  contacts: ContactPage
  contact: ContactSummary
  'contact-detail': ContactCardDetail
  'contact-categories': ContactCategoryPage
  'contact-birthdays': BirthdayPage
  'address-books': { items: AddressBookItem[] }
  'group-members': GroupMembersPage
  'group-recipients': GroupRecipients
}
