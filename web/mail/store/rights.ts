import type { MailMessage } from '../../api/message.ts'
import type { MailFolder, MailSource } from '../../api/source.ts'
import type { StoreCore } from './core.ts'
import type { RoleMove } from './record.ts'

/** The account source that holds a message; in the combined inbox each message has its own. */
export function ownerSource({ source }: StoreCore, message?: MailMessage): MailSource {
  if (source.mode !== 'live' || !source.unified) return source
  return message ? source.unified.owner(message.id).source : source.unified.defaultSource
}

/** Names an account among the reading preferences. */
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

/** Every folder that holds the message must allow the change. */
export function mayFlag(core: StoreCore, message: MailMessage, keyword: string): boolean {
  const { mailboxes } = core.state
  if (!core.source.flag || !organizationEnabled(core)) return false
  const right = keyword === '$seen' ? 'maySetSeen' : 'maySetKeywords'
  const memberships = membershipsOf(message)
  const allows = (id: string) => mailboxes.some((box) => box.id === id && box.myRights[right])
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

/** Also for a change that was asked for earlier, before another list or a new sign-in. */
export function mayRoleMove(core: StoreCore, role: RoleMove, message: MailMessage): boolean {
  const { mailboxes } = core.state
  const folders = role === 'archive' && lacksArchive(core, message) ? [...mailboxes, comingArchive(message)] : mailboxes
  return roleMoveTargets(core, message, role, folders) !== null
}

/** Whether a message can lie in several folders at once. */
export function canLabel({ writingOptions, state }: StoreCore, { origin }: MailMessage): boolean {
  if (!origin) return writingOptions?.labelsEnabled !== false
  return state.folderAccounts.some(({ key, canLabel }) => key === origin.key && canLabel)
}

/** New accounts have none; the first use makes it, where folders may be made. */
export function lacksArchive(core: StoreCore, message: MailMessage): boolean {
  const { origin } = message
  const { mailboxes, folderAccounts } = core.state
  if (core.source.mode === 'demo' || !core.source.manageMailbox) return false
  if (placeFor('archive', message, mailboxes)) return false
  if (!origin) return core.writingOptions?.topFoldersEnabled !== false
  return folderAccounts.some(
    ({ key, canManage, canAddTopFolder }) => key === origin.key && canManage && canAddTopFolder,
  )
}

/** Where a role's messages go. Gmail archives by leaving them in no other folder than the one that shows all mail. */
function placeFor(role: RoleMove, { origin }: MailMessage, folders: MailFolder[]): MailFolder | undefined {
  const own = folders.filter(({ originKey, virtual }) => originKey === origin?.key && !virtual)
  const all = role === 'archive' ? own.find((box) => box.role === 'all' && box.myRights.mayAddItems) : undefined
  return own.find((box) => box.role === role) ?? all
}

function comingArchive({ origin }: MailMessage): MailFolder {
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

/**
 * All folders of a message after its move to the folder of a role; labels stay, where there are any. Null when it cannot
 * move there. Only junk goes back to the inbox. Drafts can be thrown away, and be put back from there.
 */
export function roleMoveTargets(
  core: StoreCore,
  message: MailMessage,
  role: RoleMove,
  folders: MailFolder[],
): string[] | null {
  const open = folders.filter(({ myRights }) => myRights.mayAddItems)
  const target = placeFor(role, message, open)
  const memberships = membershipsOf(message)
  if (!target || memberships.includes(target.id)) return null

  const known = new Map(folders.map((box) => [box.id, box]))
  const roleOf = (id: string) => known.get(id)?.role
  // Gmail shows these once more. Taken from here, they would lose their star and stay in the Inbox.
  const isShownAgain = (id: string) => ['flagged', 'important'].includes(roleOf(id) ?? '')
  if (target.role === 'all' && memberships.every(isShownAgain)) return null
  const isBack = role === 'drafts' && memberships.some((id) => roleOf(id) === 'trash')
  if (isAnyDraft(message) ? role !== 'trash' && !isBack : role === 'drafts') return null
  if (role === 'inbox' && !memberships.some((id) => roleOf(id) === 'junk')) return null
  const isLabelled = canLabel(core, message)
  const stays = (id: string) =>
    isLabelled && (role === 'archive' ? !['inbox', 'trash'].includes(roleOf(id) ?? '') : !roleOf(id))
  if (memberships.some((id) => !stays(id) && !known.get(id)?.myRights.mayRemoveItems)) return null
  return [...memberships.filter(stays), target.id]
}
