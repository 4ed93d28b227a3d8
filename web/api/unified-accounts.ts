import { unlessAborted } from '../../shared/lib/unless-aborted.ts'
import type { WritingOptions } from '../../shared/mail/mail.ts'
import { errorMessage } from '../lib/error-message.ts'
import type { DraftScope } from './draft-scope.ts'
import type { MailMessage } from './message.ts'
import { ApiError } from './request.ts'
import { runWithConcurrency } from './run-with-concurrency.ts'
import type { FolderAccount, MailFolder, Peer } from './source.ts'

/** The id of "All inboxes", which doesn't exist on any server. */
export const UNIFIED_INBOX_ID = 'tavro:unified-inbox'

/** Used for accounts whose writing options are unknown. */
export const NO_WRITING_OPTIONS: WritingOptions = {
  uploadsEnabled: false,
  deliveryCapabilities: { dsn: false, requireTls: false },
  maxDelayedSend: 0,
  sendingEnabled: false,
  sentMailbox: null,
  maxRecipients: 0,
  submissionAvailable: false,
  accountReadOnly: false,
  mailActionsEnabled: false,
  topFoldersEnabled: false,
  labelsEnabled: false,
  identityEditingEnabled: false,
  identityCreationEnabled: false,
  draftsEnabled: false,
  identities: [],
  draftMailboxes: [],
  limits: { uploadBytes: 0, attachmentsBytes: 0, objectsPerSet: null },
}

/** One of several accounts, as it was last loaded. */
export interface UnifiedAccount extends Peer {
  boxes: MailFolder[]
  options: WritingOptions
  /** The error if its folders could not be loaded. */
  error?: string
  /** The error if its folders were loaded, but not its writing options. */
  warning?: string
}

/** Returns the id that a message, conversation or folder has in combined lists. */
export function unifiedId(key: DraftScope, id: string): string {
  return JSON.stringify([key, id])
}

/** The accounts that are shown together. Converts between their ids and the combined ones. */
export class UnifiedAccounts {
  all: UnifiedAccount[]
  #load?: Promise<void>
  #nextLoad?: Promise<void>

  constructor(peers: Peer[]) {
    this.all = peers.map((peer) => ({ ...peer, boxes: [], options: NO_WRITING_OPTIONS }))
  }

  /** Loads the folders and writing options. Several callers share one request. */
  async load(signal?: AbortSignal): Promise<void> {
    await waitFor(this.#load ?? this.#nextLoad ?? this.#startLoading(), signal)
  }

  /** Loads them again, after the current load. That one may be older than the change that the caller knows about. */
  async reload(signal?: AbortSignal): Promise<void> {
    this.#nextLoad ??= Promise.resolve(this.#load).then(() => {
      this.#nextLoad = undefined
      return this.#startLoading()
    })
    await waitFor(this.#nextLoad, signal)
  }

  /** Makes the next `load` load the folders again. */
  forget(): void {
    this.#load = undefined
  }

  byKey(key: DraftScope | undefined): UnifiedAccount | undefined {
    return this.all.find((account) => account.key === key)
  }

  /** Returns the account of a combined id, and the id within that account. */
  owner(id: string): { account: UnifiedAccount; id: string } {
    const [key, innerId] = parseUnifiedId(id)
    const account = this.byKey(key)
    if (!account || !innerId) throw new Error('This message belongs to an unavailable mailbox.')
    return { account, id: innerId }
  }

  message(account: UnifiedAccount, message: MailMessage): MailMessage {
    const { key, name, username, options } = account
    const { id, threadId, threadMembers, mailboxIds } = message
    return {
      ...message,
      id: unifiedId(key, id),
      threadId: threadId && unifiedId(key, threadId),
      mailboxIds: unifiedMailboxIds(key, mailboxIds),
      ...(threadMembers && { threadMembers: threadMembers.map((member) => this.message(account, member)) }),
      origin: {
        key,
        name,
        username,
        draftsEnabled: options.draftsEnabled,
        senders: options.identities,
      },
    }
  }

  /** Reverses `message`. */
  ownMessage({ origin: _, threadMembers: __, ...message }: MailMessage): MailMessage {
    const ownId = (id: string) => this.owner(id).id
    const { id, threadId, mailboxIds } = message
    const ownMailboxIds = Object.entries(mailboxIds).map(([mailboxId, isMember]) => [ownId(mailboxId), isMember])
    return {
      ...message,
      id: ownId(id),
      threadId: threadId && ownId(threadId),
      mailboxIds: Object.fromEntries(ownMailboxIds),
    }
  }

  /** Returns "All inboxes", followed by the folders of all accounts. */
  folders(): MailFolder[] {
    const inboxes = this.all.flatMap(({ boxes }) => boxes.filter(({ role }) => role === 'inbox'))
    const unreadEmails = inboxes.reduce((sum, inbox) => sum + inbox.unreadEmails, 0)
    return [{ ...ALL_INBOXES, unreadEmails }, ...this.all.flatMap(unifiedFolders)]
  }

  inMailbox({ mailboxIds, origin }: MailMessage, folderId: string): boolean {
    if (folderId !== UNIFIED_INBOX_ID) return mailboxIds[folderId] === true
    const account = this.byKey(origin?.key)
    if (!account) return false
    const isInRole = (requiredRole: string) =>
      account.boxes.some(({ id, role }) => role === requiredRole && mailboxIds[unifiedId(account.key, id)])
    return isInRole('inbox') && !isInRole('trash')
  }

  /** For each account, whether its folders could not be loaded the last time. */
  get failed(): boolean[] {
    return this.all.map(({ error }) => error !== undefined)
  }

  describe(defaultKey: DraftScope): FolderAccount[] {
    return this.all.map(({ key, name, username, source, options, error, warning }) => ({
      key,
      name: source.accountName || name,
      username,
      isDefault: key === defaultKey,
      canManage: !error && options.mailActionsEnabled && source.manageMailbox !== undefined,
      canAddTopFolder: options.topFoldersEnabled,
      canLabel: options.labelsEnabled,
      error: error ?? warning,
    }))
  }

  #startLoading(): Promise<void> {
    const loaded = new Map<DraftScope, UnifiedAccount>()
    const load = runWithConcurrency(this.all, async (account) => {
      loaded.set(account.key, await loadAccount(account))
    }).then(() => {
      if (this.#load === load) this.all = this.all.map((account) => loaded.get(account.key) ?? account)
    })
    this.#load = load
    return load
  }
}

export function unifiedMailboxIds(key: DraftScope, mailboxIds: Record<string, boolean> = {}): Record<string, boolean> {
  return Object.fromEntries(Object.entries(mailboxIds).map(([id, isMember]) => [unifiedId(key, id), isMember]))
}

/** If loading fails later, the known folders are kept: the user may be reading in one of them. */
async function loadAccount(account: UnifiedAccount): Promise<UnifiedAccount> {
  const { source, error: _, warning: __, ...previous } = account
  const [folders, options] = await Promise.allSettled([
    source.mailboxes(),
    source.writingOptions?.() ?? NO_WRITING_OPTIONS,
  ])
  if (folders.status === 'rejected' && isInaccessible(folders.reason)) return { ...previous, source, boxes: [] }
  if (folders.status === 'rejected')
    return { ...previous, source, error: errorMessage(folders.reason, 'This mailbox could not load.') }
  const loaded = { ...previous, source, boxes: folders.value }
  if (options.status === 'fulfilled') return { ...loaded, options: options.value }
  if (previous.options !== NO_WRITING_OPTIONS) return loaded
  return { ...loaded, warning: 'Mail loaded, but writing and mail actions are unavailable. Refresh to retry.' }
}

/**
 * Whether the user has no access to the mail of this account, or no longer. Stalwart also lists a mail account for people
 * who only share a calendar.
 */
function isInaccessible(error: unknown): boolean {
  return error instanceof ApiError && ['PERMISSION_DENIED', 'INVALID_ACCOUNT'].includes(error.code)
}

const READ_ONLY_RIGHTS = {
  mayReadItems: true,
  mayAddItems: false,
  mayRemoveItems: false,
  maySetSeen: false,
  maySetKeywords: false,
  mayCreateChild: false,
  mayRename: false,
  mayDelete: false,
  maySubmit: false,
}

const ALL_INBOXES: MailFolder = {
  id: UNIFIED_INBOX_ID,
  name: 'All inboxes',
  role: 'inbox',
  parentId: null,
  sortOrder: 0,
  totalEmails: 0,
  unreadEmails: 0,
  virtual: true,
  myRights: READ_ONLY_RIGHTS,
}

function unifiedFolders({ key, name, boxes, options }: UnifiedAccount): MailFolder[] {
  const { mayAddItems, mayRemoveItems, maySetSeen, maySetKeywords } = READ_ONLY_RIGHTS
  const withheld = options.mailActionsEnabled ? {} : { mayAddItems, mayRemoveItems, maySetSeen, maySetKeywords }
  return boxes.map((box) => ({
    ...box,
    id: unifiedId(key, box.id),
    parentId: box.parentId && unifiedId(key, box.parentId),
    originKey: key,
    originName: name,
    myRights: { ...box.myRights, ...withheld },
  }))
}

/** Splits a combined id into the account's key and the id within that account. */
export function parseUnifiedId(id: string): [key?: string, id?: string] {
  try {
    const parts: unknown = JSON.parse(id)
    if (!Array.isArray(parts) || parts.length !== 2) return []
    const [key, innerId] = parts
    return typeof key === 'string' && typeof innerId === 'string' ? [key, innerId] : []
  } catch {
    return []
  }
}

function waitFor(load: Promise<void>, signal: AbortSignal | undefined): Promise<void> {
  return signal ? unlessAborted(signal, load) : load
}
