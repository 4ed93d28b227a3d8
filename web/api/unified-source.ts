/*
 * Presents several account sources as a single `LiveSource`. A combined id goes to
 * `accounts.owner`, which yields the account and the id used there; the call is then forwarded,
 * and messages that come back pass through `accounts.message`. `UnifiedAccounts` holds the loaded
 * accounts with their folders, options and errors, and the page merging, the routing and the
 * changes all share that one object. Name, contacts, calendar and files are those of the default
 * account.
 */
import type { MailCalendarSelection } from '../../shared/calendar/calendar-mail.ts'
import type { DraftScope } from './draft-scope.ts'
import type { MeetingMembers } from './meetings.ts'
import type { LiveSource, Peer } from './source.ts'
import { NO_WRITING_OPTIONS, type UnifiedAccount, UnifiedAccounts, unifiedId } from './unified-accounts.ts'
import { createFolderManager, createFolderSharing, createMessageChanger } from './unified-changes.ts'
import { NO_MAILBOX_LOADED, UNAVAILABLE_STATE, UnifiedPages } from './unified-pages.ts'

const NO_ACTIONS = 'This mailbox does not allow mail actions.'
const NO_TAGS = 'This mailbox does not allow tag changes.'
const NO_ATTACHMENTS = 'Attachment downloads are unavailable.'

/**
 * Combines the mail of all signed-in accounts: the inboxes merged by date, and the folders of all accounts. Ids include
 * the account, and changes are sent to it.
 */
export function createUnifiedSource(entries: Peer[], defaultKey: DraftScope, pageSize = 50): LiveSource {
  // `draftScope` below uses a sorted copy, so the order of the entries doesn't affect it, but
  // another default account does.
  const keys = entries.map(({ key }) => key)
  const sizeFits = Number.isInteger(pageSize) && pageSize >= 1 && pageSize <= 100
  // Keys must be unique because they tell accounts apart in combined ids. For two entries with the
  // key `a`, the set has size 1, less than 2, and creation fails.
  if (!keys.length || new Set(keys).size < keys.length || !sizeFits)
    throw new Error('Choose valid mailbox connections.')
  const defaultSource = entries.find(({ key }) => key === defaultKey)?.source
  if (!defaultSource) throw new Error('The default mailbox is unavailable.')

  const accounts = new UnifiedAccounts(entries)
  const pages = new UnifiedPages(accounts, pageSize)
  const { accountId, accountName, username, contacts, calendar, files } = defaultSource
  const forAccount = createRouter(accounts)
  const message = forAccount(({ message }) => message, '')
  const conversation = forAccount(({ conversation }) => conversation, 'Conversation history is unavailable.')
  // One account that loads is enough. This throws only if every account has an error, which is
  // also the case for an empty list, as `every` is then true.
  const load = async (signal?: AbortSignal) => {
    await accounts.reload(signal)
    if (accounts.all.every(({ error }) => error !== undefined)) throw new Error(NO_MAILBOX_LOADED)
  }
  /** The accounts whose folders `mailboxes` has returned. */
  let returnedAccounts: UnifiedAccount[] | undefined

  return {
    mode: 'live',
    draftScope: JSON.stringify(['unified', defaultKey, ...keys.toSorted()]),
    accountId,
    accountName,
    username,
    contacts,
    calendar,
    files,
    peers: entries,
    unified: {
      defaultSource,
      sources: entries.map(({ source }) => source),
      owner(id) {
        const { account, id: innerId } = accounts.owner(id)
        return { source: account.source, id: innerId }
      },
      ownMessage: (message) => accounts.ownMessage(message),
      inMailbox: (message, folderId) => accounts.inMailbox(message, folderId),
      folderAccounts: () => accounts.describe(defaultKey),
      // Prefers the account that is open, then the default one, then the first that allows drafts.
      // If `Work` is open but can't save drafts, the default account is used. The result is
      // undefined if no account can.
      newMessageAccount(openAccount) {
        const writable = accounts.all.filter(({ options }) => options.draftsEnabled)
        const byKey = (account?: DraftScope) => writable.find(({ key }) => key === account)
        return byKey(openAccount) ?? byKey(defaultKey) ?? writable[0]
      },
      defaultMessageId: (id) => unifiedId(defaultKey, id),
    },

    async mailState(signal) {
      const { failed } = accounts
      // All requests start here and are awaited twice below, without being sent again. A source
      // without `mailState` contributes a plain value, which counts as a response.
      const requests = entries.map(({ source }) => source.mailState?.(signal) ?? '')
      // Fails if no account responds, so that the page says that there is no connection.
      await Promise.any(requests)
      // Waits for the slower accounts too and keeps the order of `entries`, so that an index means
      // the same account in `states` and in `failed`.
      const states = await Promise.allSettled(requests)
      // Reload accounts that respond again, so that the next check detects a change.
      if (states.some(({ status }, index) => failed[index] && status === 'fulfilled')) accounts.reload()
      // An account that did not respond keeps its place in the list with a fixed value, so the
      // other states don't move up.
      return pages.stateWith(states.map((state) => (state.status === 'fulfilled' ? state.value : UNAVAILABLE_STATE)))
    },
    async mailboxes(signal) {
      await load(signal)
      // Set only after a successful load. If loading throws, `foldersChanged` still compares with
      // the list that the caller last received.
      returnedAccounts = accounts.all
      return accounts.folders()
    },
    // Compares the arrays by identity, so this is true before `mailboxes` has first returned and
    // whenever `accounts.all` has been replaced since. Accounts without folders are not asked.
    foldersChanged: () =>
      returnedAccounts !== accounts.all ||
      accounts.all.some(({ boxes, source }) => boxes.length > 0 && source.foldersChanged?.()),
    async writingOptions(signal) {
      // Shares the request with `mailboxes` if both are called at the same time.
      await load(signal)
      // True if at least one account allows mail actions, even if the default one doesn't. The
      // other options are those of the default account.
      const mailActionsEnabled = accounts.all.some(({ options }) => options.mailActionsEnabled)
      // The default account can be absent from the loaded ones, in which case nothing may be
      // written.
      const { options = NO_WRITING_OPTIONS } = accounts.byKey(defaultKey) ?? {}
      return { ...options, identityEditingEnabled: false, identityCreationEnabled: false, mailActionsEnabled }
    },
    page: (query, signal) => pages.page(query, signal),
    async message(id, signal, preview) {
      // The message contains the senders of its account. Only the first time, it waits for all accounts to load.
      const isLoaded = accounts.owner(id).account.options !== NO_WRITING_OPTIONS
      // Both requests run side by side. For a loaded account, the second entry is just `true`, so
      // a slow account elsewhere doesn't delay the message.
      const [record] = await Promise.all([message(id, signal, preview), isLoaded || accounts.load(signal)])
      // Looks up the account again, because loading may have replaced the one found before the
      // wait.
      return accounts.message(accounts.owner(id).account, record)
    },
    // `position` and `state` go to the account unchanged, as a conversation is read from the
    // account of its message alone.
    async conversation(id, position, state, signal) {
      const page = await conversation(id, position, state, signal)
      const { account } = accounts.owner(id)
      return { ...page, items: page.items.map((item) => accounts.message(account, item)) }
    },
    inlineImage: forAccount(({ inlineImage }) => inlineImage, 'Inline images are unavailable.'),
    attachment: forAccount(({ attachment }) => attachment, NO_ATTACHMENTS),
    attachmentDownload: forAccount(({ attachmentDownload }) => attachmentDownload, NO_ATTACHMENTS),
    tnefFiles: forAccount(({ tnefFiles }) => tnefFiles, NO_ATTACHMENTS),
    tnefFile: forAccount(({ tnefFile }) => tnefFile, NO_ATTACHMENTS),
    originalMessage: forAccount(
      ({ originalMessage }) => originalMessage,
      'Original message downloads are unavailable.',
    ),
    unsubscribe: forAccount(({ unsubscribe }) => unsubscribe, 'Unsubscribe is unavailable.'),

    meetings: meetingMembers(accounts),

    flag: createMessageChanger(accounts, ({ flag }) => flag, NO_ACTIONS),
    tag: createMessageChanger(accounts, ({ tag }) => tag, NO_TAGS),
    membership: createMessageChanger(accounts, ({ membership }) => membership, NO_ACTIONS),
    manageMailbox: createFolderManager(accounts, pages),
    ...(entries.some(({ source }) => source.mailboxSharing) && { mailboxSharing: createFolderSharing(accounts) }),
  }
}

/** Returns a function that calls a member of the message's account, with the id that the message has there. */
function createRouter(accounts: UnifiedAccounts) {
  return <Rest extends unknown[], Result>(
    member: (source: LiveSource) => ((id: string, ...rest: Rest) => Promise<Result>) | undefined,
    errorText: string,
  ) => {
    // Being async, this turns an unknown id or an unsupported member into a rejected promise
    // instead of an exception at the call.
    return async (id: string, ...rest: Rest): Promise<Result> => {
      const { account, id: accountItemId } = accounts.owner(id)
      // Read at each call, so a member that is added to the source later is found. It is called
      // without its object and therefore must not rely on `this`.
      const call = member(account.source)
      if (!call) throw new Error(errorText)
      return call(accountItemId, ...rest)
    }
  }
}

/** Forwards everything about a meeting to the account of its message. */
function meetingMembers(accounts: UnifiedAccounts): MeetingMembers {
  // Throws if the account has no `meetings`. The callers are async, so that reaches the page as a
  // rejection.
  const owner = (messageId: string) => {
    const { account, id } = accounts.owner(messageId)
    const { meetings } = account.source
    if (!meetings) throw new Error('Calendar mail is unavailable.')
    return { meetings, id }
  }
  // For the members that carry the message id inside the selection. `calendarMail` takes it as its
  // first argument and is therefore written out below.
  const routed = <Selection extends MailCalendarSelection, Rest extends unknown[], Result>(
    member: (meetings: MeetingMembers) => (calendar: string, selection: Selection, ...rest: Rest) => Promise<Result>,
  ) => {
    return async (calendarAccountId: string, selection: Selection, ...rest: Rest) => {
      const { meetings, id: messageId } = owner(selection.messageId)
      // Copies the selection with the account's own message id, so the caller's object keeps the
      // combined one.
      return member(meetings)(calendarAccountId, { ...selection, messageId }, ...rest)
    }
  }
  return {
    async calendarMail(messageId, ...rest) {
      const { meetings, id } = owner(messageId)
      return meetings.calendarMail(id, ...rest)
    },
    addCalendarMail: routed(({ addCalendarMail }) => addCalendarMail),
    calendarMailCancellation: routed(({ calendarMailCancellation }) => calendarMailCancellation),
    cancelCalendarMail: routed(({ cancelCalendarMail }) => cancelCalendarMail),
    calendarMailUpdatePreview: routed(({ calendarMailUpdatePreview }) => calendarMailUpdatePreview),
    updateCalendarMail: routed(({ updateCalendarMail }) => updateCalendarMail),
  }
}
