import { isNonEmptyString } from '../../../shared/lib/json.ts'
import type { SearchCriteria } from '../../../shared/mail/mail.ts'
import type { MailboxActionResult } from '../../../shared/mail/organizing.ts'
import type { DraftScope } from '../../api/draft-scope.ts'
import type { FolderAction, MailFolder } from '../../api/source.ts'
import { runExclusively } from './changes.ts'
import type { StoreCore } from './core.ts'
import { refreshMailboxes } from './load-mail.ts'
import { allowsChanges } from './rights.ts'
import { updateSavedSearches } from './store-preferences.ts'
import { viewKey } from './view.ts'

const DONE = { create: 'Folder created.', update: 'Folder updated.', delete: 'Folder deleted.' }
const VISIBILITY = {
  owner: (name: string) => `The folder “${name}” is not shared. Others who use the folder above it cannot see it.`,
  creatorAndOwner: (name: string) => `Only you and the owner of this mailbox can see the folder “${name}”.`,
}

export function mailboxManagementEnabled(core: StoreCore): boolean {
  const { source } = core
  if (!source.manageMailbox || !allowsChanges(core)) return false
  const unified = source.mode === 'live' ? source.unified : undefined
  return !unified || unified.folderAccounts().some(({ canManage }) => canManage)
}

/** Creates a label and returns its id. `originKey` selects the account in the combined inbox. */
export async function createLabel(core: StoreCore, name: string, originKey?: DraftScope): Promise<string> {
  if (!mailboxManagementEnabled(core) || core.isBusy)
    throw new Error('Label creation is unavailable while another change is in progress.')
  const label = name.trim().normalize('NFC')
  if (!isNonEmptyString(label, 255) || /\p{Cc}/u.test(label))
    throw new Error('Enter a label name of 1 to 255 characters.')
  const existing = core.source.mode === 'demo' ? sampleLabel(core, label) : undefined
  if (existing) return existing.id
  return runExclusively(core, async () => {
    const action: FolderAction = { kind: 'create', name: label, parentId: null }
    const result = await manage(core, { ...action, ...accountOfLabel(core, originKey) })
    if (!result?.id) throw new Error('The label could not be confirmed. Retry to check it before creating another.')
    return result.id
  })
}

export async function manageMailbox(core: StoreCore, action: FolderAction): Promise<void> {
  if (!mailboxManagementEnabled(core) || core.isBusy)
    throw new Error('Folder management is unavailable while another change is in progress.')
  const result = await runExclusively(core, () =>
    action.kind === 'create' ? createFolder(core, action) : manage(core, action),
  )
  const { notices } = core.workspace
  notices.notify(DONE[action.kind], 'nav')
  // A warning, because the dialog that creates folders covers notices until they are gone.
  if (action.kind === 'create' && result?.visibleTo)
    notices.warn({ text: VISIBILITY[result.visibleTo](action.name.trim()) })
}

/**
 * Creates a folder. If it already exists, that is an error, unless an earlier attempt has created it and its response
 * was lost.
 */
async function createFolder(core: StoreCore, action: FolderAction): Promise<MailboxActionResult | undefined> {
  const request = JSON.stringify(action)
  const isRepeated = core.unconfirmedFolder === request
  core.unconfirmedFolder = request
  const result = await manage(core, action)
  core.unconfirmedFolder = ''
  if (result?.unchanged && !isRepeated) throw new Error('A folder with this name already exists in that location.')
  return result
}

/** The existing label with this name. Mail servers look for it themselves. */
function sampleLabel({ state }: StoreCore, name: string): MailFolder | undefined {
  const lowerCaseName = name.toLocaleLowerCase()
  const labels = state.mailboxes.filter(({ role, parentId, virtual }) => !role && !parentId && !virtual)
  return labels.find((label) => label.name.toLocaleLowerCase() === lowerCaseName)
}

function accountOfLabel(core: StoreCore, requestedKey: DraftScope | undefined): { originKey?: DraftScope } {
  const unified = core.source.mode === 'live' ? core.source.unified : undefined
  if (!unified) return {}
  const originKey = requestedKey ?? core.opened?.origin?.key
  if (!unified.folderAccounts().some(({ key, canManage }) => key === originKey && canManage))
    throw new Error('This message account does not permit creating labels.')
  return { originKey }
}

async function manage(core: StoreCore, action: FolderAction): Promise<MailboxActionResult | undefined> {
  const { mailboxes, folder, selected } = core.state
  const row = core.rows.find(({ id }) => id === selected)
  const result = await core.source.manageMailbox?.(action)
  const rename = (newFolders: MailFolder[]) => {
    if (action.kind !== 'update') return {}
    const { id, name, parentId } = action
    const renamed = mailboxes.map((each) => (each.id === id ? { ...each, name: name.trim(), parentId } : each))
    const changes = updateFolderIds(core, renamed, newFolders, folder)
    const view = viewKey({ ...core.state, ...changes })
    if (view !== viewKey(core.state)) core.pendingSelection = { view, id: selected, row }
    return changes
  }
  // If this fails, the folder list is stale, but the change has been saved.
  await refreshMailboxes(core, false, rename)
  return result
}

/**
 * At IMAP providers, a renamed folder gets a new id, and so do those inside it. Keeps the open folder open, and lets
 * searches in a folder still find its messages.
 */
function updateFolderIds(core: StoreCore, renamed: MailFolder[], mailboxes: MailFolder[], openId: string) {
  const currentId = (id: string) => {
    const missing = mailboxes.some((each) => each.id === id) ? undefined : renamed.find((each) => each.id === id)
    if (!missing) return id
    const path = pathOf(id, renamed)
    const isSame = (each: MailFolder) => each.originKey === missing.originKey && pathOf(each.id, mailboxes) === path
    return mailboxes.find(isSame)?.id ?? id
  }
  updateSavedSearches(core, (search) => ({ ...search, criteria: withFolderId(search.criteria, currentId) }))
  const searchCriteria = withFolderId(core.state.searchCriteria, currentId)
  return currentId(openId) === openId ? { searchCriteria } : { searchCriteria, folder: currentId(openId) }
}

function withFolderId(criteria: SearchCriteria, currentId: (id: string) => string): SearchCriteria {
  return criteria.mailboxId ? { ...criteria, mailboxId: currentId(criteria.mailboxId) } : criteria
}

/** Leaves out the Inbox: some IMAP providers keep the folders there that are created at the top level. */
function pathOf(id: string | null, mailboxes: MailFolder[]): string {
  const folder = mailboxes.find((each) => each.id === id)
  return folder && folder.role !== 'inbox' ? `${pathOf(folder.parentId, mailboxes)}\n${folder.name}` : ''
}
