import { unlessAborted } from '../../shared/lib/unless-aborted.ts'
import type { WritingOptions } from '../../shared/mail/mail.ts'
import { errorMessage } from '../lib/error-message.ts'
import type { DraftScope } from './draft-scope.ts'
import type { MailMessage } from './message.ts'
import { ApiError } from './request.ts'
import { runWithConcurrency } from './run-with-concurrency.ts'
import type { FolderAccount, MailFolder, Peer } from './source.ts'

/** "All inboxes", which no server knows. */
export const UNIFIED_INBOX_ID = 'tavro:unified-inbox'

/** Of an account that says nothing about writing. */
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

/** One account among several, as it was last loaded. */
export interface UnifiedAccount extends Peer {
  boxes: MailFolder[]
  options: WritingOptions
  /** Why its folders could not load. */
  error?: string
  /** Its folders loaded, but not what can be written there. */
  warning?: string
}

/** The id under which a message, conversation or folder is listed beside those of other accounts. */
export function unifiedId(key: DraftScope, id: string): string {
  return JSON.stringify([key, id])
}

/** The accounts whose mail is shown together, and whose is what. */
export class UnifiedAccounts {
  all: UnifiedAccount[]
  #load?: Promise<void>
  #nextLoad?: Promise<void>

  constructor(peers: Peer[]) {
    this.all = peers.map((peer) => ({ ...peer, boxes: [], options: NO_WRITING_OPTIONS }))
  }

  /** Waits for folders and writing options; they are asked for once, whoever waits. */
  async load(signal?: AbortSignal): Promise<void> {
    await waiting(this.#load ?? this.#nextLoad ?? this.#begin(), signal)
  }

  /** Asks again, after the load that is running: its answer may be older than what the caller knows. */
  async reload(signal?: AbortSignal): Promise<void> {
    this.#nextLoad ??= Promise.resolve(this.#load).then(() => {
      this.#nextLoad = undefined
      return this.#begin()
    })
    await waiting(this.#nextLoad, signal)
  }

  /** The next who needs the folders has them loaded again. */
  forget(): void {
    this.#load = undefined
  }

  byKey(key: DraftScope | undefined): UnifiedAccount | undefined {
    return this.all.find((one) => one.key === key)
  }

  /** Whose message, conversation or folder it is, and its id there. */
  owner(id: string): { account: UnifiedAccount; id: string } {
    const [key, own] = parseUnifiedId(id)
    const account = this.byKey(key)
    if (!account || !own) throw new Error('This message belongs to an unavailable mailbox.')
    return { account, id: own }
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
      origin: { key, name, username, draftsEnabled: options.draftsEnabled },
    }
  }

  /** All folders side by side, after the one that holds every inbox. */
  folders(): MailFolder[] {
    const inboxes = this.all.flatMap(({ boxes }) => boxes.filter(({ role }) => role === 'inbox'))
    const unreadEmails = inboxes.reduce((sum, inbox) => sum + inbox.unreadEmails, 0)
    return [{ ...ALL_INBOXES, unreadEmails }, ...this.all.flatMap(listedFolders)]
  }

  inMailbox({ mailboxIds, origin }: MailMessage, folderId: string): boolean {
    if (folderId !== UNIFIED_INBOX_ID) return mailboxIds[folderId] === true
    const account = this.byKey(origin?.key)
    if (!account) return false
    const liesIn = (wanted: string) =>
      account.boxes.some(({ id, role }) => role === wanted && mailboxIds[unifiedId(account.key, id)])
    return liesIn('inbox') && !liesIn('trash')
  }

  /** Whose folders could not load when they were asked for last. */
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

  #begin(): Promise<void> {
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
  return Object.fromEntries(Object.entries(mailboxIds).map(([id, held]) => [unifiedId(key, id), held]))
}

/** What was known of an account stays when it fails later: somebody may be reading in one of its folders. */
async function loadAccount(account: UnifiedAccount): Promise<UnifiedAccount> {
  const { source, error: _, warning: __, ...known } = account
  const [folders, options] = await Promise.allSettled([
    source.mailboxes(),
    source.writingOptions?.() ?? NO_WRITING_OPTIONS,
  ])
  // Whoever shares only a calendar counts as having mail, too.
  if (
    folders.status === 'rejected' &&
    folders.reason instanceof ApiError &&
    folders.reason.code === 'PERMISSION_DENIED'
  )
    return { ...known, source, boxes: [] }
  if (folders.status === 'rejected')
    return { ...known, source, error: errorMessage(folders.reason, 'This mailbox could not load.') }
  const loaded = { ...known, source, boxes: folders.value }
  if (options.status === 'fulfilled') return { ...loaded, options: options.value }
  if (known.options !== NO_WRITING_OPTIONS) return loaded
  return { ...loaded, warning: 'Mail loaded, but writing and mail actions are unavailable. Refresh to retry.' }
}

const ONLY_READ = {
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
  myRights: ONLY_READ,
}

function listedFolders({ key, name, boxes, options }: UnifiedAccount): MailFolder[] {
  const { mayAddItems, mayRemoveItems, maySetSeen, maySetKeywords } = ONLY_READ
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

/** The account's key and the id there, of a listed id. */
export function parseUnifiedId(id: string): [key?: string, id?: string] {
  try {
    const parts: unknown = JSON.parse(id)
    if (!Array.isArray(parts) || parts.length !== 2) return []
    const [key, own] = parts
    return typeof key === 'string' && typeof own === 'string' ? [key, own] : []
  } catch {
    return []
  }
}

function waiting(load: Promise<void>, signal: AbortSignal | undefined): Promise<void> {
  return signal ? unlessAborted(signal, load) : load
}
