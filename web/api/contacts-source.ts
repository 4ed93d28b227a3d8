/*
 * Turns a session into an object whose functions call the contact, address book, group, import and
 * merge routes. They add the account they are given to their parameters and leave the request to
 * the helpers of `sessionApi`. `relatedEvents`, `merge` and `relatedMail` are present only if the
 * session offers them, since spreading false adds nothing, so callers have to test for them. A
 * merge goes from `review` through `prepare` to `step`, with a hash and then a revision passed
 * along.
 */
import type { PublicSession } from '../../shared/accounts/session.ts'
import type { ApiRequests } from '../../shared/api.ts'
import type {
  ContactExportOptions,
  ContactFileFormat,
  ContactImportRecord,
} from '../../shared/contacts/contact-files.ts'
import type { MergeSelection, MergeView, RemovalReview } from '../../shared/contacts/contact-merges.ts'
import type { ContactOrder } from '../../shared/contacts/contacts.ts'
import { sessionApi } from './session-api.ts'

/** The contacts of a sign-in. It can have several accounts, so each call names one. */
export type ContactsSource = ReturnType<typeof contactsSource>

/** The filters and the order of a contact list, and the position of its next page. */
export interface ContactQuery extends PagePosition {
  query?: string
  bookId?: string
  kind?: string
  sort?: ContactOrder
  category?: string
  uncategorized?: boolean
  /** From the previous page, if the list is sorted or searched. */
  viewId?: string
}

/**
 * Where the next page begins. `queryState` and `state` are taken from the page before and sent
 * back with `position`, so that a list that has changed meanwhile can be refused instead of being
 * continued. All can be left out for the first page.
 */
interface PagePosition {
  position?: number
  queryState?: string
  state?: string
}

/** Merging reads entire address books including photos. */
const MERGE_TIMEOUT_MS = 300_000
const STEP_TIMEOUT_MS = 60_000

/**
 * `mailAccountId` matters only for `relatedMail`; contact accounts are named call by call.
 */
export function contactsSource(session: PublicSession, mailAccountId: string) {
  const { get, post, action } = sessionApi(session)

  return {
    accounts: session.contactAccounts,
    primaryAccountId: session.primaryContactAccountId,
    writable: session.mailActionsAvailable,

    // `ContactQuery` has no `subscribedOnly` field, so by its type a query can't turn the
    // restriction off.
    list: (accountId: string, query: ContactQuery, signal?: AbortSignal) =>
      get('contacts', { accountId, subscribedOnly: true, ...query }, signal),
    books: async (accountId: string, signal?: AbortSignal) => (await get('address-books', { accountId }, signal)).items,
    categories: (accountId: string, query: PagePosition & { bookId?: string }, signal?: AbortSignal) =>
      get('contact-categories', { accountId, ...query }, signal),
    birthdays: (accountId: string, position: PagePosition, signal?: AbortSignal) =>
      get('contact-birthdays', { accountId, ...position }, signal),
    card: (accountId: string, id: string, uid?: string, signal?: AbortSignal) =>
      get('contact', { accountId, id, uid }, signal),
    byAddress: async (accountId: string, address: string, signal?: AbortSignal) =>
      (await get('contact-by-address', { accountId, address }, signal)).contact,
    detail: (accountId: string, id: string, signal?: AbortSignal) => get('contact-detail', { accountId, id }, signal),
    photo: (
      accountId: string,
      id: string,
      signal?: AbortSignal,
      options: { photoId?: string; metadataOnly?: true } = {},
    ) => get('contact-photo', { accountId, id, ...options }, signal),
    editor: (accountId: string, id: string, signal?: AbortSignal) => get('contact-editor', { accountId, id }, signal),
    save: action('contact-action'),

    group: (accountId: string, id: string, position: PagePosition, signal?: AbortSignal) =>
      get('group-members', { accountId, id, ...position }, signal),
    groupRecipients: (accountId: string, id: string, signal?: AbortSignal) =>
      get('group-recipients', { accountId, id }, signal),

    bookManager: (accountId: string, signal?: AbortSignal) => get('address-book-manager', { accountId }, signal),
    manageBook: action('address-book-action'),
    // Binds the account once, so the returned functions take only the id of a book or the change
    // to make.
    bookSharing: (accountId: string) => ({
      load: (id: string, signal?: AbortSignal) => get('address-book-sharing', { accountId, id }, signal),
      people: (id: string, query: string, signal?: AbortSignal) =>
        get('address-book-people', { accountId, id, query }, signal),
      // The parameter hides the outer `action` helper, so the payload is wrapped by hand and sent
      // with `post`.
      save: (action: ApiRequests['address-book-share']['action']) => post('address-book-share', { accountId, action }),
    }),

    transfer: {
      prepare: (accountId: string, format: ContactFileFormat, text: string, signal?: AbortSignal) =>
        post('contact-import-file', { accountId, format, text }, signal),
      preview: (accountId: string, bookId: string, records: ContactImportRecord[], signal?: AbortSignal) =>
        post('contact-import-preview', { accountId, bookId, records }, signal),
      import: action('contact-import-entry'),
      export: (accountId: string, options: ContactExportOptions, signal?: AbortSignal) =>
        post('contact-export', { accountId, options }, signal),
    },

    ...(session.contactEventsAvailable &&
      session.calendarAccounts.length > 0 && {
        relatedEvents: {
          accounts: session.calendarAccounts,
          // Two accounts are involved: `accountId` is that of the contact, `calendarAccountId`
          // that of the calendars to search. A session without calendar accounts therefore doesn't
          // get this group at all.
          page: (
            accountId: string,
            id: string,
            calendarAccountId: string,
            query: PagePosition & { after: string; before: string; timeZone: string; contactState?: string },
            signal?: AbortSignal,
          ) => get('contact-related-events', { accountId, id, calendarAccountId, ...query }, signal),
        },
      }),
    ...(session.contactMergesAvailable && {
      merge: {
        review: (accountId: string, selection: MergeSelection, signal?: AbortSignal) =>
          post('contact-merge-review', { accountId, ...selection }, signal, MERGE_TIMEOUT_MS),
        // Takes a selection as `review` does, plus the `reviewHash` that ties the merge to what
        // was reviewed. The signal is passed as undefined, so callers can't cancel this once it is
        // sent.
        prepare: (accountId: string, selection: MergeSelection, reviewHash: string) =>
          post('contact-merge-prepare', { accountId, ...selection, reviewHash }, undefined, MERGE_TIMEOUT_MS),
        // Only `id` and `revision` are taken from the view, so its other contents aren't sent
        // back. The revision names the state of the merge that the caller knows, so pass the
        // latest view.
        step: (accountId: string, { id, revision }: MergeView) =>
          post('contact-merge-step', { accountId, id, revision }, undefined, STEP_TIMEOUT_MS),
        // Needs no revision, unlike `step`, so the id of a merge is enough to call it.
        check: (accountId: string, id: string) =>
          post('contact-merge-check', { accountId, id }, undefined, STEP_TIMEOUT_MS),
        removalReview: (accountId: string, id: string, signal?: AbortSignal) =>
          post('contact-merge-removal-review', { accountId, id }, signal, MERGE_TIMEOUT_MS),
        // All three values come from one `RemovalReview`, so the approval refers to that review
        // and not just to the merge.
        approveRemoval: (accountId: string, { id, revision, reviewHash }: RemovalReview) =>
          post('contact-merge-removal-approve', { accountId, id, revision, reviewHash }, undefined, MERGE_TIMEOUT_MS),
        history: async (accountId: string, signal?: AbortSignal) =>
          (await get('contact-merge-history', { accountId }, signal)).items,
        backup: (accountId: string, id: string) => get('contact-merge-backup', { accountId, id }),
        abandon: (accountId: string, { id, revision }: MergeView) =>
          post('contact-merge-abandon', { accountId, id, revision }),
        forget: (accountId: string, { id, revision }: MergeView) =>
          post('contact-merge-forget', { accountId, id, revision }),
      },
    }),
    ...(session.contactMailAvailable && {
      relatedMail: {
        mailboxName: session.accounts.find(({ id }) => id === mailAccountId)?.name ?? session.username,
        // The mailbox is fixed when the source is made, while `accountId` names the account of the
        // contact. `mailboxName` describes the same mailbox and falls back to the username if the
        // session lists no account with that id.
        page: (
          accountId: string,
          id: string,
          position: PagePosition & { contactState?: string },
          signal?: AbortSignal,
        ) => get('contact-related-mail', { accountId, id, mailAccountId, ...position }, signal),
      },
    }),
  }
}
