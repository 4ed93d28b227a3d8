import type { MailCalendarSelection } from '../../shared/calendar/calendar-mail.ts'
import type { DraftScope } from './draft-scope.ts'
import type { MeetingMembers } from './meetings.ts'
import type { LiveSource, Peer } from './source.ts'
import { NO_WRITING_OPTIONS, UnifiedAccounts, unifiedId } from './unified-accounts.ts'
import { createFolderManager, createFolderSharing, createMessageChanger } from './unified-changes.ts'
import { NO_MAILBOX, UNAVAILABLE_STATE, UnifiedPages } from './unified-pages.ts'

const NO_ACTIONS = 'This mailbox does not allow mail actions.'
const NO_TAGS = 'This mailbox does not allow tag changes.'
const NO_ATTACHMENTS = 'Attachment downloads are unavailable.'

/**
 * The mail of all signed-in accounts as one: every inbox merged by date, every folder beside the others. Ids name the
 * account that they belong to, and what is done to a message is done there.
 */
export function createUnifiedSource(entries: Peer[], defaultKey: DraftScope, pageSize = 50): LiveSource {
  const keys = entries.map(({ key }) => key)
  const sizeFits = Number.isInteger(pageSize) && pageSize >= 1 && pageSize <= 100
  if (!keys.length || new Set(keys).size < keys.length || !sizeFits)
    throw new Error('Choose valid mailbox connections.')
  const defaultSource = entries.find(({ key }) => key === defaultKey)?.source
  if (!defaultSource) throw new Error('The default mailbox is unavailable.')

  const accounts = new UnifiedAccounts(entries)
  const pages = new UnifiedPages(accounts, pageSize)
  const { accountId, accountName, username, contacts, calendar, files } = defaultSource
  const routed = router(accounts)
  const message = routed(({ message }) => message, '')
  const conversation = routed(({ conversation }) => conversation, 'Conversation history is unavailable.')
  const load = async (signal?: AbortSignal) => {
    await accounts.reload(signal)
    if (accounts.all.every(({ error }) => error !== undefined)) throw new Error(NO_MAILBOX)
  }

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
        const { account, id: own } = accounts.owner(id)
        return { source: account.source, id: own }
      },
      inMailbox: (wanted, folderId) => accounts.inMailbox(wanted, folderId),
      folderAccounts: () => accounts.describe(defaultKey),
      defaultMessageId: (id) => unifiedId(defaultKey, id),
    },

    async mailState(signal) {
      const { failed } = accounts
      const states = await Promise.allSettled(entries.map(({ source }) => source.mailState?.(signal) ?? ''))
      // An account that answers again is loaded again, so that the next look finds it changed.
      if (states.some(({ status }, index) => failed[index] && status === 'fulfilled')) accounts.reload()
      return pages.stateWith(states.map((state) => (state.status === 'fulfilled' ? state.value : UNAVAILABLE_STATE)))
    },
    async mailboxes(signal) {
      await load(signal)
      return accounts.folders()
    },
    async writingOptions(signal) {
      // Shares the load of the folders that are asked for at the same time.
      await load(signal)
      const mailActionsEnabled = accounts.all.some(({ options }) => options.mailActionsEnabled)
      const { options = NO_WRITING_OPTIONS } = accounts.byKey(defaultKey) ?? {}
      return { ...options, identityEditingEnabled: false, identityCreationEnabled: false, mailActionsEnabled }
    },
    page: (query, signal) => pages.page(query, signal),
    async message(id, signal, preview) {
      return accounts.message(accounts.owner(id).account, await message(id, signal, preview))
    },
    async conversation(id, position, state, signal) {
      const page = await conversation(id, position, state, signal)
      const { account } = accounts.owner(id)
      return { ...page, items: page.items.map((item) => accounts.message(account, item)) }
    },
    inlineImage: routed(({ inlineImage }) => inlineImage, 'Inline images are unavailable.'),
    attachment: routed(({ attachment }) => attachment, NO_ATTACHMENTS),
    attachmentDownload: routed(({ attachmentDownload }) => attachmentDownload, NO_ATTACHMENTS),
    tnefFiles: routed(({ tnefFiles }) => tnefFiles, NO_ATTACHMENTS),
    tnefFile: routed(({ tnefFile }) => tnefFile, NO_ATTACHMENTS),
    originalMessage: routed(({ originalMessage }) => originalMessage, 'Original message downloads are unavailable.'),
    unsubscribe: routed(({ unsubscribe }) => unsubscribe, 'Unsubscribe is unavailable.'),

    meetings: meetingMembers(accounts),

    flag: createMessageChanger(accounts, ({ flag }) => flag, NO_ACTIONS),
    tag: createMessageChanger(accounts, ({ tag }) => tag, NO_TAGS),
    membership: createMessageChanger(accounts, ({ membership }) => membership, NO_ACTIONS),
    manageMailbox: createFolderManager(accounts, pages),
    ...(entries.some(({ source }) => source.mailboxSharing) && { mailboxSharing: createFolderSharing(accounts) }),
  }
}

/** Calls a member of the account that holds the message, under the message's id there. */
function router(accounts: UnifiedAccounts) {
  return <Rest extends unknown[], Result>(
    member: (source: LiveSource) => ((id: string, ...rest: Rest) => Promise<Result>) | undefined,
    refusal: string,
  ) => {
    return async (id: string, ...rest: Rest): Promise<Result> => {
      const { account, id: own } = accounts.owner(id)
      const call = member(account.source)
      if (!call) throw new Error(refusal)
      return call(own, ...rest)
    }
  }
}

/** Sends what is done with a meeting to the account that holds its message. */
function meetingMembers(accounts: UnifiedAccounts): MeetingMembers {
  const owner = (messageId: string) => {
    const { account, id } = accounts.owner(messageId)
    const { meetings } = account.source
    if (!meetings) throw new Error('Calendar mail is unavailable.')
    return { meetings, id }
  }
  const routed = <Selection extends MailCalendarSelection, Rest extends unknown[], Result>(
    member: (meetings: MeetingMembers) => (calendar: string, selection: Selection, ...rest: Rest) => Promise<Result>,
  ) => {
    return async (calendarAccountId: string, selection: Selection, ...rest: Rest) => {
      const { meetings, id: messageId } = owner(selection.messageId)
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
