import type { DraftScope } from '../../api/draft-scope.ts'
import type { MailMessage } from '../../api/message.ts'
import type { MailFolder, MailSource } from '../../api/source.ts'
import type { StoreCore } from './core.ts'
import type { RoleMove } from './mail-controller.ts'

/** The source of the account that a message belongs to. Only the combined inbox has several. */
export function ownerSource({ source }: StoreCore, message?: MailMessage): MailSource {
  if (source.mode !== 'live' || !source.unified) return source
  return message ? source.unified.owner(message.id).source : source.unified.defaultSource
}

/** The key of an account in the reading preferences. */
export function prefScopeOf(source: MailSource): string {
  return source.mode === 'live' ? source.draftScope : `${source.username}:${source.accountName}`
}

export function isAnyDraft({ isDraft, editableDraft }: MailMessage): boolean {
  return isDraft || editableDraft
}

export function membershipsOf({ mailboxIds }: MailMessage): string[] {
  return Object.keys(mailboxIds).filter((id) => mailboxIds[id])
}

export function organizationEnabled(core: StoreCore): boolean {
  return core.source.membership !== undefined && allowsChanges(core)
}

export function allowsChanges({ source, writingOptions }: StoreCore): boolean {
  return source.mode === 'demo' || writingOptions?.mailActionsEnabled === true
}

export function permittedFlag(core: StoreCore, message: MailMessage, keyword: string): boolean {
  return !core.list.state.outdated && mayFlag(core, message, keyword)
}

/** Whether a flag may be changed, which all folders of the message must allow. */
export function mayFlag(core: StoreCore, message: MailMessage, keyword: string): boolean {
  const { mailboxes } = core.state
  if (!core.source.flag || !organizationEnabled(core)) return false
  const right = keyword === '$seen' ? 'maySetSeen' : 'maySetKeywords'
  const memberships = membershipsOf(message)
  const allows = (id: string) => mailboxes.some((folder) => folder.id === id && folder.myRights[right])
  return memberships.length > 0 && memberships.every(allows)
}

export function canTag(core: StoreCore, message: MailMessage): boolean {
  return !core.list.state.outdated && mayTag(core, message)
}

export function mayTag(core: StoreCore, message: MailMessage): boolean {
  if (isAnyDraft(message) || !mayFlag(core, message, '$flagged')) return false
  return ownerSource(core, message).tag !== undefined
}

export function canRoleMove(core: StoreCore, role: RoleMove, message?: MailMessage): boolean {
  if (!message || core.list.state.outdated || !organizationEnabled(core)) return false
  return mayRoleMove(core, role, message)
}

/** Whether the move is allowed, even if the change was made in another list or before signing in again. */
export function mayRoleMove(core: StoreCore, role: RoleMove, message: MailMessage): boolean {
  const { mailboxes } = core.state
  const folders = role === 'archive' && needsArchive(core, message) ? [...mailboxes, futureArchive(message)] : mailboxes
  const targetIds = roleMoveTargets(core, message, role, folders)
  return targetIds !== null && !isExactlyIn(message, targetIds)
}

/** Whether a message can be in several folders at the same time. */
export function canLabel({ writingOptions, state }: StoreCore, { origin }: MailMessage): boolean {
  if (!origin) return writingOptions?.labelsEnabled !== false
  return state.folderAccounts.some(({ key, canLabel }) => key === origin.key && canLabel)
}

/** Whether the archive folder is missing, as in new accounts, and can be created. */
export function needsArchive(core: StoreCore, message: MailMessage): boolean {
  if (core.source.mode === 'demo' || !core.source.manageMailbox) return false
  return !folderForRole('archive', message, core.state.mailboxes) && mayAddTopFolder(core, message.origin?.key)
}

/**
 * Whether folders can be created at the top level. If an account only shares folders with the user, they can only
 * create subfolders. `originKey` selects the account in the combined inbox.
 */
export function mayAddTopFolder({ writingOptions, state }: StoreCore, originKey?: DraftScope): boolean {
  if (!originKey) return writingOptions?.topFoldersEnabled !== false
  return state.folderAccounts.some(
    ({ key, canManage, canAddTopFolder }) => key === originKey && canManage && canAddTopFolder,
  )
}

function folderForRole(role: RoleMove, message: MailMessage, folders: MailFolder[]): MailFolder | undefined {
  const folder = accountFolders(message, folders).find((folder) => folder.role === role)
  return folder ?? (role === 'archive' ? gmailArchive(message, folders) : undefined)
}

/** Gmail has no archive folder: archived messages are only in the one that contains all mail. */
function gmailArchive(message: MailMessage, folders: MailFolder[]): MailFolder | undefined {
  return accountFolders(message, folders).find(({ role, myRights }) => role === 'all' && myRights.mayAddItems)
}

function accountFolders({ origin }: MailMessage, folders: MailFolder[]): MailFolder[] {
  return folders.filter(({ originKey, virtual }) => originKey === origin?.key && !virtual)
}

function futureArchive({ origin }: MailMessage): MailFolder {
  const rights = { mayReadItems: true, mayAddItems: true, mayRemoveItems: true, maySetSeen: true, maySetKeywords: true }
  return {
    id: '',
    name: 'Archive',
    role: 'archive',
    parentId: null,
    sortOrder: 0,
    totalEmails: 0,
    unreadEmails: 0,
    originKey: origin?.key,
    myRights: { ...rights, mayCreateChild: true, mayRename: true, mayDelete: true, maySubmit: true },
  }
}

/** Whether these are all folders of a message. */
export function isExactlyIn(message: MailMessage, folderIds: string[]): boolean {
  return new Set(membershipsOf(message)).symmetricDifference(new Set(folderIds)).size === 0
}

/**
 * Returns all folders of a message after moving it to the folder of a role, or null if that is impossible. If it is
 * already there, these are its current folders. Only junk can be moved to the inbox, and drafts only to the trash and
 * back.
 *
 * Folders without a role are labels, which are kept. But a message that is only in such folders was filed there, so it
 * is moved out of them.
 */
export function roleMoveTargets(
  core: StoreCore,
  message: MailMessage,
  role: RoleMove,
  folders: MailFolder[],
): string[] | null {
  const writable = folders.filter(({ myRights }) => myRights.mayAddItems)
  const target = folderForRole(role, message, writable)
  const memberships = membershipsOf(message)
  if (!target) return null

  const foldersById = new Map(folders.map((folder) => [folder.id, folder]))
  const roleOf = (id: string) => foldersById.get(id)?.role
  const isFiled = memberships.every((id) => foldersById.has(id) && !roleOf(id))
  const isLabeled = canLabel(core, message) && !isFiled
  const stays = (id: string) =>
    isLabeled && (role === 'archive' ? !['inbox', 'trash', 'junk'].includes(roleOf(id) ?? '') : !roleOf(id))
  const targetIds = [...new Set([...memberships.filter(stays), target.id])]
  if (isExactlyIn(message, targetIds)) return targetIds

  // In Gmail, starred messages and those with a label are also in other folders. Archiving them would only remove their
  // star or label, and leave them in the inbox. That also applies if another program has created a label "Archive".
  const isGmailLabel = (id: string) => [undefined, null, 'flagged', 'important'].includes(roleOf(id))
  if (role === 'archive' && gmailArchive(message, folders) && memberships.every(isGmailLabel)) return null
  // Drafts of some programs lack the keyword $draft.
  const isDraft = isAnyDraft(message) || memberships.some((id) => roleOf(id) === 'drafts')
  const isRestored = role === 'drafts' && memberships.some((id) => roleOf(id) === 'trash')
  if (isDraft ? role !== 'trash' && !isRestored : role === 'drafts') return null
  if (role === 'inbox' && !memberships.some((id) => roleOf(id) === 'junk')) return null
  const mayLeave = (id: string) => targetIds.includes(id) || foldersById.get(id)?.myRights.mayRemoveItems
  return memberships.every(mayLeave) ? targetIds : null
}
