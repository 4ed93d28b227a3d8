import type { DraftScope } from '../../api/draft-scope.ts'
import type { FolderAccount, FolderAction, MailFolder } from '../../api/source.ts'
import type { MailController } from '../store/record.ts'

export type FolderIntent = 'create' | 'rename' | 'delete'

/** What is changed in the folder dialog. */
export interface FolderForm {
  /** Absent where there is only one. */
  account?: DraftScope
  /** The folder that is changed; absent for a new one. */
  folderId?: string
  name: string
  /** Empty at the top level. */
  parentId: string
}

type FolderScreen = Pick<MailController, 'organizationMailboxes' | 'folderAccounts' | 'folder'>

export function openingForm(mail: FolderScreen, folderId?: string, intent?: FolderIntent): FolderForm {
  const { organizationMailboxes: folders, folderAccounts } = mail
  const initial = folders.find(({ id }) => id === folderId)
  const owner = (initial ?? folders.find(({ id }) => id === mail.folder))?.originKey
  const account = owner ?? preferredAccount(folderAccounts)?.key
  if (initial && intent !== 'create') return folderForm(initial, account)
  const holds = initial && !initial.role && initial.myRights.mayCreateChild
  return newFolderForm(account, holds ? initial.id : '')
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

/** The change that the form asks for. */
export function savingAction({ account, folderId, name, parentId }: FolderForm, shown: FolderForm): FolderAction {
  const place = { name, parentId: parentId || null }
  if (folderId) return { kind: 'update', ...place, ...asShown(folderId, shown) }
  return { kind: 'create', ...place, ...(account && { originKey: account }) }
}

export function deletingAction(folderId: string, shown: FolderForm): FolderAction {
  return { kind: 'delete', ...asShown(folderId, shown) }
}

/** The server refuses to change a folder that is no longer as the user was shown it. */
function asShown(id: string, shown: FolderForm) {
  return { id, expectedName: shown.name, expectedParentId: shown.parentId || null }
}

/** The account's name, and whose it is where the name does not say so. */
export function accountLabel({ name, username }: Pick<FolderAccount, 'name' | 'username'>): string {
  return name.includes(username) ? name : `${name} (${username})`
}
