/*
 * Builds the object through which the page works with one mail account, and adds optional members
 * according to what the session and the account support. The folders from the last `mailboxes`
 * call are shared state: messages are normalized with them, and the trash is looked up in them.
 * Until they are loaded, pages and conversations don't exclude the trash. Opening a full message
 * is guarded by a crash marker, which is checked before loading, set before reading and removed
 * afterwards.
 */
import type { PublicSession } from '../../shared/accounts/session.ts'
import type { ExportScope } from '../../shared/mail/mail-transfer.ts'
import { hasCrashed, watchForCrash } from '../lib/crash-detection.ts'
import { accountApi } from './account-api.ts'
import { calendarSource } from './calendar-source.ts'
import { contactsSource } from './contacts-source.ts'
import { draftScope } from './draft-scope.ts'
import { drafts } from './drafts.ts'
import { filesSource } from './files-source.ts'
import { hasSearchCriteria, isSearch } from './is-search.ts'
import { loadMessageNormalizer } from './load-message-normalizer.ts'
import { mailImport } from './mail-import.ts'
import { automaticReplies, mailRules } from './mail-rules.ts'
import { meetings } from './meetings.ts'
import type { MailMessage, RowConversation } from './message.ts'
import { MessageDisplayError, messageCrashId } from './message-display-error.ts'
import { messageFiles } from './message-files.ts'
import { normalizeMessage, normalizeMessageWithThread, rowConversation } from './normalize-message.ts'
import type { Parameters } from './request.ts'
import type { LiveSource, MailFolder, MailQuery, PreparedExport } from './source.ts'

/** The page size after the first page. */
const LATER_PAGE_SIZE = 100
const UNSUBSCRIBE_TIMEOUT_MS = 20_000

/** The mail of one account of a signed-in connection. Each member calls one route of the local API. */
export function createLiveSource(session: PublicSession, accountId: string): LiveSource {
  const account = session.accounts.find(({ id }) => id === accountId)
  const scope = draftScope(session.serverId, session.username, accountId)
  // Takes the short name: `quota` looks for `urn:ietf:params:jmap:quota`. An account that the
  // session doesn't list has no capabilities, so the members that depend on one are left out.
  const hasCapability = (capability: string) =>
    account?.capabilities.includes(`urn:ietf:params:jmap:${capability}`) ?? false
  // Passed on with the tag catalog and the image trust, which can be read even when this is false.
  const writable = session.mailActionsAvailable && account?.readOnly !== true
  const { connection, path, get, post, action, read } = accountApi(session, accountId)
  let folders: MailFolder[] = []
  // The state that `folders` was loaded with. The next variable holds the state that `mailState`
  // reported last, and neither call touches the other's variable.
  let loadedFoldersState: string | undefined
  let currentFoldersState: string | undefined

  const prepareExport = async (
    selection: { ids: string[] } | { scope: ExportScope },
    signal?: AbortSignal,
  ): Promise<PreparedExport> => {
    const request = { accountId, ...selection }
    // The 0 turns the timeout off. The response has a ticket instead of the messages, and the
    // ticket becomes part of a link that can be loaded separately.
    const prepared = await post('mail-export-prepare', request, signal, 0)
    const { ticket, name, bytes: size, count } = prepared
    return { name, size, count, url: connection.url(path('mail-export', { ticket })) }
  }

  return {
    mode: 'live',
    draftScope: scope,
    accountId,
    accountName: account?.name ?? accountId,
    username: session.username,
    contacts: contactsSource(session, accountId),
    calendar: calendarSource(session),
    files: filesSource(session),

    async mailState(signal) {
      const response = await get('mail-state', {}, signal)
      // Kept for `foldersChanged`. The caller gets just the state of the mail.
      currentFoldersState = response.folders
      return response.state
    },
    async mailboxes(signal) {
      const response = await get('mailboxes', {}, signal)
      folders = response.items
      loadedFoldersState = response.state
      return folders
    },
    // True before the first load, and also after it until `mailState` has reported the same state.
    // If the folders were loaded at state 5 and `mailState` then reports 6, this stays true until
    // `mailboxes` returns 6 as well.
    foldersChanged: () => loadedFoldersState === undefined || loadedFoldersState !== currentFoldersState,
    async page(query, signal) {
      // Later pages can be larger: the user doesn't watch them load, and wants to get far when scrolling.
      const limit = query.position ? LATER_PAGE_SIZE : undefined
      const page = await get('messages', { ...pageParameters(query, folders), limit }, signal)
      const items = page.items.map((item): MailMessage => {
        const row = normalizeMessageWithThread(item, folders)
        // With `rowsFirst`, a grouped page may arrive without thread sizes. The mark tells such a
        // row from one whose size is known, so a missing size isn't mistaken for a final answer.
        return query.rowsFirst && page.grouped && !row.threadSize ? { ...row, threadPending: true } : row
      })
      return { ...page, items }
    },
    async conversations(rows, mailboxId, signal) {
      const parameters = { accountId, mailboxId, excludeMailboxId: trashToExclude(mailboxId, folders) }
      const messages = rows.map(({ id, threadId }) => ({ id, threadId }))
      // Filled batch by batch in the order of the rows: 250 rows are sent as 100, 100 and 50, one
      // request after the other. If one request fails, the whole call fails and the earlier
      // results are dropped. Without rows, nothing is requested.
      const results: RowConversation[] = []
      // The server limits the number of messages that it returns per request.
      for (let first = 0; first < messages.length; first += LATER_PAGE_SIZE) {
        const request = { ...parameters, rows: messages.slice(first, first + LATER_PAGE_SIZE) }
        const { items } = await post('conversations', request, signal)
        results.push(...items.map((item) => rowConversation(item, folders)))
      }
      return results
    },
    async tagPage(position, signal) {
      const page = await get('messages', { position }, signal)
      return { ...page, items: page.items.map((item) => normalizeMessage(item, folders)) }
    },
    async message(id, signal, preview): Promise<MailMessage> {
      // Made from the account's scope and the message id, so it is the same after a new sign-in.
      // The check comes before the requests, so a message that crashed the page is refused without
      // being loaded again.
      const crashId = messageCrashId(scope, id)
      if (await hasCrashed(crashId))
        throw new MessageDisplayError('Tavro stopped working when this message was last opened.')
      // Loaded side by side, because neither needs the other. Reading starts when both are there,
      // so the time spent on the network isn't covered by the crash marker.
      const [record, normalizeFullMessage] = await Promise.all([
        get('message', { id, preview }, signal),
        loadMessageNormalizer(),
      ])
      const message = await readWithCrashDetection(crashId, () => normalizeFullMessage(record, folders))
      return { ...message, expandedPreview: preview === 'expanded' }
    },
    async conversation(id, position = 0, state, signal) {
      const page = await get('conversation', { id, position, state }, signal)
      return { ...page, items: page.items.map((item) => normalizeMessage(item, folders)) }
    },
    ...messageFiles(session, accountId),
    unsubscribe: (id) => post('unsubscribe', { accountId, id }, undefined, UNSUBSCRIBE_TIMEOUT_MS),
    ...(hasCapability('quota') && { quota: read('quota') }),
    ...drafts(session, accountId),

    exportMessages: (ids, signal) => prepareExport({ ids }, signal),
    exportScope: (scope, signal) => prepareExport({ scope }, signal),
    ...(session.mailImportAvailable && { mailImport: mailImport(session, accountId) }),

    meetings: meetings(session, accountId),

    flag: async (actions) => (await post('mail-flags', { accountId, actions })).items,
    ...(session.tagsAvailable && {
      tag: async (actions) => (await post('mail-tags', { accountId, actions })).items,
    }),
    membership: async (actions) => (await post('mail-memberships', { accountId, actions })).items,
    manageMailbox: action('mailbox-action'),
    ...(hasCapability('mail:share') && {
      mailboxSharing: {
        load: (id, signal) => get('mailbox-sharing', { id }, signal),
        people: (id, query, signal) => get('mailbox-people', { id, query }, signal),
        save: action('mailbox-share'),
      },
    }),
    ...(session.tagCatalogAccounts.includes(accountId) && {
      tagCatalogSync: { writable, read: read('tag-catalog'), save: action('tag-catalog-save') },
    }),
    ...(session.imageTrustAccounts.includes(accountId) && {
      imageTrust: { writable, read: read('image-trust'), save: action('image-trust-save') },
    }),
    ...(hasCapability('sieve') && {
      rules: mailRules(session, accountId),
      ...(hasCapability('vacationresponse') && {
        automaticReplies: automaticReplies(session, accountId),
      }),
    }),
  }
}

/** Messages from others can crash the browser. */
async function readWithCrashDetection(crashId: string, read: () => MailMessage): Promise<MailMessage> {
  // Has to be set before reading starts: a crash leaves no chance to run any code, so a marker
  // that is still there is the only trace of it.
  const done = watchForCrash(crashId)
  try {
    // Firefox writes to the local storage only after the current task.
    await nextTask()
    const message = read()
    // Reading and rendering a large message in the same task would block the page for too long.
    await nextTask()
    return message
  } catch (error) {
    // An exception isn't a crash, since the page goes on running. The marker is therefore removed
    // in this case too, and the message can be tried again. The original error is kept as the
    // cause.
    throw new MessageDisplayError('Part of this message could not be read.', { cause: error })
  } finally {
    // Removed later, because rendering the message right after this sets the same marker.
    setTimeout(done)
  }
}

function nextTask(): Promise<void> {
  // Uses a timer, because a promise that is already resolved would continue within the same task
  // and let neither the storage nor the page get a turn.
  return new Promise((resolve) => setTimeout(resolve))
}

/** Folders exclude messages that are also in the trash. The trash itself and searches include them. */
function pageParameters({ search, ...rest }: MailQuery, folders: MailFolder[]): Parameters {
  // Text or a single criterion makes it a search. With an empty text and `{ unread: true }`, the
  // criteria are sent as JSON and the trash isn't excluded. Criteria without any set value are
  // left out of the query, and the folder is listed.
  const isSearching = isSearch(rest.query, search)
  return {
    excludeMailboxId: isSearching ? undefined : trashToExclude(rest.mailboxId, folders),
    search: hasSearchCriteria(search) ? JSON.stringify(search) : undefined,
    ...rest,
  }
}

function trashToExclude(mailboxId: string, folders: MailFolder[]): string | undefined {
  // If the trash is `t`, folder `i` gives `t` and folder `t` gives undefined. Without a trash
  // folder, or before the folders are loaded, the result is undefined too, and nothing is
  // excluded.
  const trash = folders.find(({ role }) => role === 'trash')
  return trash?.id === mailboxId ? undefined : trash?.id
}
