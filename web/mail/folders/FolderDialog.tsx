/*
 * Connects the folder form with the general manager dialog. The account and folder on the screen
 * aren't state of their own but are looked up from `values` on each render, so resetting the form
 * through `show` is what switches between folders, accounts and a new folder. The rights of the
 * folder and its account then decide which fields and buttons are usable. Saving and deleting both
 * go through `manage`, which sends the action and either closes the dialog or starts an empty
 * form. Sharing opens a second dialog beside the manager and doesn't touch the form.
 */
import { useState } from 'react'
import type { FolderAccount, FolderAction, MailFolder } from '../../api/source.ts'
import { Alert } from '../../ui/Alert.tsx'
import { Field } from '../../ui/Field.tsx'
import { ManagerDialog } from '../../ui/manager/ManagerDialog.tsx'
import type { Manager, ManagerTexts } from '../../ui/manager/use-manager.ts'
import { SharingDialog } from '../../ui/sharing/SharingDialog.tsx'
import { useForm } from '../../ui/use-form.ts'
import { useTask } from '../../ui/use-task.ts'
import { useSource, useWorkspace } from '../../workspace/use-workspace.ts'
import { folderOptions } from '../folder-options.tsx'
import { mailboxDescendants } from '../mailboxes.ts'
import { useMail } from '../use-mail.ts'
import {
  accountLabel,
  deleteAction,
  type FolderForm,
  type FolderIntent,
  folderForm,
  initialForm,
  newFolderForm,
  saveAction,
} from './folder-form.ts'
import { FOLDER_SHARING } from './folder-sharing.ts'

const TEXTS: ManagerTexts = {
  label: 'Folder',
  short: 'folder',
  create: 'Create new folder or label',
  choose: 'Create new folder or label',
  save: 'Save changes',
  saving: 'Saving…',
  unsaved: 'Save or discard these changes before choosing another folder or account.',
  discard: 'Discard changes',
  reload: 'Refresh folders',
  notSaved: 'The folder could not be saved.',
  onlyEmpty: 'Only empty folders without nested folders can be deleted. System folders are protected.',
  delete: { question: (name) => `Delete “${name}”? This removes the empty folder.`, confirm: 'Delete folder' },
}

interface FolderDialogProps {
  /**
   * The folder to edit. With the intent `create`, it is proposed as the parent instead, provided
   * that it has no role and allows subfolders.
   */
  initialFolder?: string
  /** If set, the dialog is only for this and closes afterwards. */
  intent?: FolderIntent
  onClose(): void
}

/** Creates, renames, moves, deletes and shares folders and labels. */
export function FolderDialog({ initialFolder, intent, onClose }: FolderDialogProps) {
  const mail = useMail()
  const { notify } = useWorkspace().notices
  const { mailboxSharing } = useSource()
  const form = useForm<FolderForm>(() => initialForm(mail, initialFolder, intent))
  const { values, initialValues, changed } = form
  const [sharing, setSharing] = useState(false)
  const { busy, error, run, setError } = useTask()

  const account = mail.folderAccounts.find(({ key }) => key === values.account)
  // Without an account, the folders of all origins are listed. Otherwise, a folder can only be
  // moved within its own account, since the parents are chosen from this list too.
  const folders = mail.organizationMailboxes.filter(({ originKey }) => !account || originKey === account.key)
  const folder = folders.find(({ id }) => id === values.folderId)
  const canManage = !account || account.canManage
  const canEdit = canManage && (!folder || folder.myRights.mayRename)
  // The parent of a shared folder may not be shared. Then the folder seems to be at the top level.
  const isTopFolder = folder && !folders.some(({ id }) => id === folder.parentId)
  // A folder that is already at the top may stay there, even if the account allows no new top
  // folders. Otherwise, the empty option would be disabled and the name couldn't be changed
  // without moving the folder.
  const mayBeTopFolder = isTopFolder || mail.mayAddTopFolder(account?.key)
  const canDelete = canManage && folder !== undefined && isDeletable(folder, folders)

  const show = (next: FolderForm) => {
    form.reset(next)
    setError('')
  }
  // If the request fails, `show` isn't reached, so the entered values stay for another try. Calls
  // `onClose` only for a dialog with an intent, and only after success.
  const manage = async (action: FolderAction) => {
    const saved = await run(async () => {
      await mail.manageMailbox(action)
      // Before the task ends. Otherwise, the focus would return to a button that is disabled a moment later.
      if (!intent) show(newFolderForm(values.account))
    }, TEXTS.notSaved)
    if (saved && intent) onClose()
  }
  const manager: Manager<MailFolder, FolderForm> = {
    texts: TEXTS,
    list: { state: '', mayCreate: canManage, items: folders },
    item: folder,
    form,
    canEdit: true,
    busy,
    saving: busy,
    error,
    doneMessage: '',
    // An id that isn't in the list leads to the form for a new folder in the same account.
    choose: (id) => {
      const selectedFolder = folders.find((one) => one.id === id)
      show(selectedFolder ? folderForm(selectedFolder, values.account) : newFolderForm(values.account))
    },
    // The initial values tell the server what the user has seen: renaming Bills to Invoices sends
    // `name` Invoices with `expectedName` Bills.
    save: () => manage(saveAction(values, initialValues)),
    // `folder!` relies on `mayDelete`, which is only true if `canDelete` has found a folder.
    // Unsaved edits don't matter here, as the expected name and parent come from the initial
    // values.
    send: () => manage(deleteAction(folder!.id, initialValues)),
    refresh: mail.retry,
  }
  return (
    <>
      <ManagerDialog
        manager={manager}
        title="Folders & labels"
        closeLabel="Close folder settings"
        intro={
          <>
            <p>Create a folder, then use Move to file mail or Labels to keep it in multiple places.</p>
            {account && (
              <AccountChoice
                accounts={mail.folderAccounts}
                value={account.key}
                disabled={busy || changed}
                onChange={(key) => show(newFolderForm(key))}
              />
            )}
            {account && !canManage && (
              <Alert retryLabel="Refresh folders" onRetry={mail.retry}>
                {account.error || 'Folder changes are unavailable for this account. Choose another account or refresh.'}
              </Alert>
            )}
          </>
        }
        options={folderOptions(folders)}
        maySave={canEdit && !mail.actionBusy}
        mayDelete={canDelete && !mail.actionBusy}
        deletes={intent === 'delete'}
        note={folderNote(canEdit, canDelete)}
        settings={
          canManage &&
          folder?.myRights.mayShare &&
          mailboxSharing && (
            <div className="manager-setting">
              <button type="button" disabled={changed} onClick={() => setSharing(true)}>
                Manage folder sharing
              </button>
            </div>
          )
        }
        onClose={onClose}
      >
        <Field label="Name">
          <input
            type="text"
            aria-label="Folder name"
            required
            maxLength={255}
            data-autofocus={intent === 'rename' || intent === 'create' || undefined}
            disabled={!canEdit}
            onFocus={(event) => event.target.select()}
            {...form.text('name')}
          />
        </Field>
        <Field label="Inside">
          <select aria-label="Parent folder" required={!mayBeTopFolder} disabled={!canEdit} {...form.text('parentId')}>
            <option value="" disabled={!mayBeTopFolder}>
              {mayBeTopFolder ? 'Top level' : 'Choose a folder'}
            </option>
            {folderOptions(folders, parentsOf(folders, folder))}
          </select>
        </Field>
      </ManagerDialog>
      {folder && sharing && mailboxSharing && (
        <SharingDialog
          kind={FOLDER_SHARING}
          source={mailboxSharing}
          id={folder.id}
          accountLabel={account && accountLabel(account)}
          onClose={() => setSharing(false)}
          onSaved={() => {
            notify('Folder access updated')
            mail.retry()
          }}
        />
      )}
    </>
  )
}

interface AccountChoiceProps {
  accounts: FolderAccount[]
  value: string
  disabled: boolean
  onChange(key: FolderForm['account']): void
}

/**
 * The event only has the key as a string, so the account is looked up to pass on its key with the
 * type of the form.
 */
function AccountChoice({ accounts, value, disabled, onChange }: AccountChoiceProps) {
  return (
    <Field label="Account">
      <select
        aria-label="Folder account"
        value={value}
        disabled={disabled}
        onChange={(event) => onChange(accounts.find(({ key }) => key === event.target.value)?.key)}
      >
        {accounts.map((account) => (
          <option key={account.key} value={account.key}>
            {accountLabel(account)}
            {!account.canManage && ' - unavailable for changes'}
          </option>
        ))}
      </select>
    </Field>
  )
}

/**
 * A nested folder is only noticed if it is in `folders`, so this needs the whole list of the
 * account: an empty folder 2026 with the subfolder May is refused.
 */
function isDeletable({ id, role, totalEmails, myRights }: MailFolder, folders: MailFolder[]): boolean {
  return !role && myRights.mayDelete && totalEmails === 0 && !folders.some(({ parentId }) => parentId === id)
}

/**
 * Returns which folders can be the parent of a folder: those that allow subfolders, but neither itself nor one of its
 * subfolders. The current parent is always allowed.
 */
function parentsOf(folders: MailFolder[], folder?: MailFolder): (parent: MailFolder) => boolean {
  // A new folder has no descendants to leave out, and its undefined `parentId` matches no folder,
  // so only `mayCreateChild` counts. For an existing one, keeping the current parent selectable
  // lets it be renamed where no further subfolders are allowed.
  const descendants = folder ? mailboxDescendants(folders, folder.id) : new Set()
  return ({ id, myRights }) => !descendants.has(id) && (myRights.mayCreateChild || id === folder?.parentId)
}

/**
 * A folder that can't be edited gets the first text even if it could be deleted.
 */
function folderNote(canEdit: boolean, canDelete: boolean): string {
  if (!canEdit) return 'The server protects this folder from renaming.'
  return canDelete ? 'This folder is empty and can be deleted.' : TEXTS.onlyEmpty
}
