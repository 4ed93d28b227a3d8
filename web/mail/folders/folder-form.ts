import type { DraftScope } from '../../api/draft-scope.ts'
import type { FolderAccount, FolderAction, MailFolder } from '../../api/source.ts'
import type { MailController } from '../store/mail-controller.ts'

export type FolderIntent = 'create' | 'rename' | 'delete'

/** The form of the folder dialog. */
export interface FolderForm {
  /** Undefined if there is only one account. */
  account?: DraftScope
  /** The folder that is edited. Undefined when creating one. */
  folderId?: string
  name: string
  /** Empty at the top level. */
  parentId: string
}

type FolderScreen = Pick<MailController, 'organizationMailboxes' | 'folderAccounts' | 'folder'>

export function initialForm(mail: FolderScreen, folderId?: string, intent?: FolderIntent): FolderForm {
  const { organizationMailboxes: folders, folderAccounts } = mail
  const initial = folders.find(({ id }) => id === folderId)
  const owner = (initial ?? folders.find(({ id }) => id === mail.folder))?.originKey
  const account = owner ?? preferredAccount(folderAccounts)?.key
  if (initial && intent !== 'create') return folderForm(initial, account)
  const canContain = initial && !initial.role && initial.myRights.mayCreateChild
  return newFolderForm(account, canContain ? initial.id : '')
}

export function newFolderForm(account?: DraftScope, parentId = ''): FolderForm {
  return { account, name: '', parentId }
}

export function folderForm({ id, name, parentId }: MailFolder, account?: DraftScope): FolderForm {
  return { account, folderId: id, name, parentId: parentId ?? '' }
}

function preferredAccount(accounts: FolderAccount[]): FolderAccount | undefined {
  const manageable = accounts.filter(({ canManage }) => canManage)
  return manageable.find(({ isDefault }) => isDefault) ?? manageable[0] ?? accounts[0]
}

/** The request that saves the form. */
export function saveAction({ account, folderId, name, parentId }: FolderForm, initial: FolderForm): FolderAction {
  const fields = { name, parentId: parentId || null }
  if (folderId) return { kind: 'update', ...fields, ...expectedState(folderId, initial) }
  return { kind: 'create', ...fields, ...(account && { originKey: account }) }
}

export function deleteAction(folderId: string, initial: FolderForm): FolderAction {
  return { kind: 'delete', ...expectedState(folderId, initial) }
}

/** The server rejects the change if the folder no longer is as the user has seen it. */
function expectedState(id: string, initial: FolderForm) {
  return { id, expectedName: initial.name, expectedParentId: initial.parentId || null }
}

/** The name of the account, with the username unless it contains that. */
export function accountLabel({ name, username }: Pick<FolderAccount, 'name' | 'username'>): string {
  return name.includes(username) ? name : `${name} (${username})`
}
