/*
 * Describes the contact requests by name: `ContactResponses` gives the type of each answer, and
 * `ContactRequests` the type of the body for those that have one listed. Import, export and merge
 * are spread over several requests, where values from one answer are passed to the next request.
 * These are types only, so they check the callers but validate nothing at run time.
 */
import type { ShareAction, ShareDetail, SharePeople, ShareResult } from '../accounts/sharing.ts'
import type { BirthdayPage } from './birthdays.ts'
import type {
  ContactExportOptions,
  ContactExportPage,
  ContactFileFormat,
  ContactImportAction,
  ContactImportRecord,
  ContactImportResult,
  ContactPreviewItem,
} from './contact-files.ts'
import type { MergeBackup, MergeReview, MergeSelection, MergeView, RemovalReview } from './contact-merges.ts'
import type {
  AddressBookAction,
  AddressBookItem,
  AddressBookManagerView,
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
  RelatedEventsPage,
  RelatedMailPage,
} from './contacts.ts'

/**
 * Every key of `ContactRequests` is also a key here, so a name that has a body also has an answer.
 * Most merge requests answer with a `MergeView`, while `contact-merge-forget` only confirms the
 * removal.
 */
export interface ContactResponses {
  contacts: ContactPage
  contact: ContactSummary
  'contact-by-address': { contact: ContactSummary | null }
  'contact-detail': ContactCardDetail
  'contact-photo': ContactPhotoView
  'contact-categories': ContactCategoryPage
  'contact-birthdays': BirthdayPage
  'contact-related-events': RelatedEventsPage
  'contact-related-mail': RelatedMailPage
  'address-books': { items: AddressBookItem[] }
  'contact-editor': ContactEditorView
  'contact-action': ContactActionResult
  'address-book-manager': AddressBookManagerView
  'address-book-action': ContactActionResult
  'address-book-sharing': ShareDetail
  'address-book-people': SharePeople
  'address-book-share': ShareResult
  'contact-import-file': { records: ContactImportRecord[] }
  'contact-import-preview': { items: ContactPreviewItem[] }
  'contact-import-entry': ContactImportResult
  'contact-export': ContactExportPage
  'contact-merge-review': MergeReview
  'contact-merge-prepare': MergeView
  'contact-merge-step': MergeView
  'contact-merge-check': MergeView
  'contact-merge-removal-review': RemovalReview
  'contact-merge-removal-approve': MergeView
  'contact-merge-abandon': MergeView
  'contact-merge-forget': { removed: true }
  'contact-merge-history': { items: MergeView[] }
  'contact-merge-backup': MergeBackup
  'group-members': GroupMembersPage
  'group-recipients': GroupRecipients
}

/**
 * An import goes through three of these: the file's text becomes records, the records and an
 * address book become preview items, and `contact-import-entry` then takes the action for a single
 * contact. A merge repeats its `MergeSelection` from review to prepare and adds a `reviewHash`.
 * The later requests refer to the stored merge by id instead.
 */
export interface ContactRequests {
  'contact-action': { accountId: string; action: ContactAction }
  'address-book-action': { accountId: string; action: AddressBookAction }
  'address-book-share': { accountId: string; action: ShareAction }
  'contact-import-file': { accountId: string; format: ContactFileFormat; text: string }
  'contact-import-preview': { accountId: string; bookId: string; records: ContactImportRecord[] }
  'contact-import-entry': { accountId: string; action: ContactImportAction }
  'contact-export': { accountId: string; options: ContactExportOptions }
  'contact-merge-review': { accountId: string } & MergeSelection
  'contact-merge-prepare': { accountId: string; reviewHash: string } & MergeSelection
  'contact-merge-step': MergeReference
  'contact-merge-check': { accountId: string; id: string }
  'contact-merge-removal-review': { accountId: string; id: string }
  'contact-merge-removal-approve': MergeReference & { reviewHash: string }
  'contact-merge-abandon': MergeReference
  'contact-merge-forget': MergeReference
}

/** A stored merge and the revision that the user has seen. */
interface MergeReference {
  accountId: string
  id: string
  /**
   * Needed by the requests that step, approve a removal, abandon or forget. `contact-merge-check`
   * and `contact-merge-removal-review` take just the account and the id.
   */
  revision: string
}
