import { useState } from 'react'
import type { FolderAccount, MailFolder } from '../../api/source.ts'
import { Alert } from '../../ui/Alert.tsx'
import { Confirmation } from '../../ui/Confirmation.tsx'
import { Dialog } from '../../ui/Dialog.tsx'
import { SharingDialog } from '../../ui/sharing/SharingDialog.tsx'
import { useTask } from '../../ui/use-task.ts'
import { useWorkspace } from '../../workspace/use-workspace.ts'
import { folderOptions } from '../folder-options.tsx'
import { mailboxDescendants } from '../mailboxes.ts'
import { useMail } from '../use-mail.ts'
import {
  accountLabel,
  deletingAction,
  type FolderForm,
  type FolderIntent,
  folderForm,
  newFolderForm,
  openingForm,
  savingAction,
} from './folder-form.ts'
import { FOLDER_SHARING } from './folder-sharing.ts'

const SAVE_FAILED = 'The folder could not be saved.'

interface FolderDialogProps {
  initialFolder?: string
  /** With one, the dialog is there for that alone and closes after it. */
  intent?: FolderIntent
  onClose(): void
}

/** Creates, renames, moves, deletes and shares folders and labels. */
export function FolderDialog({ initialFolder, intent, onClose }: FolderDialogProps) {
  const mail = useMail()
  const { notify } = useWorkspace().notices
  const [form, setForm] = useState<FolderForm>(() => openingForm(mail, initialFolder, intent))
  const [deleting, setDeleting] = useState(intent === 'delete')
  const [sharing, setSharing] = useState(false)
  const { busy, error, run: save, setError } = useTask()

  const account = mail.folderAccounts.find(({ key }) => key === form.account)
  const folders = mail.organizationMailboxes.filter(({ originKey }) => !account || originKey === account.key)
  const folder = folders.find(({ id }) => id === form.folderId)
  const canManage = !account || account.canManage
  const canEdit = canManage && (!folder || folder.myRights.mayRename)
  const canDelete = canManage && folder !== undefined && isDeletable(folder, folders)
  const dirty = form.name !== form.shown.name || form.parentId !== form.shown.parentId

  const change = (next: FolderForm) => {
    setForm(next)
    setDeleting(false)
    setError('')
  }
  const run = async (allowed: boolean, action: Parameters<typeof mail.manageMailbox>[0]) => {
    if (!allowed || mail.actionBusy || !(await save(() => mail.manageMailbox(action), SAVE_FAILED))) return
    if (intent) onClose()
    else change(newFolderForm(form.account))
  }
  const submit = () => run(canEdit && form.name.trim() !== '' && !deleting, savingAction(form))
  const remove = () => folder && run(canDelete, deletingAction(folder.id, form))
  const refresh = () => {
    mail.retry()
    change(newFolderForm(form.account))
  }
  const discard = () =>
    change(folder ? folderForm(folder, form.account) : newFolderForm(form.account, form.shown.parentId))

  const fixed = busy || dirty
  const submitText = form.folderId ? 'Save changes' : 'Create folder'
  return (
    <Dialog
      title="Folders & labels"
      closeLabel="Close folder settings"
      busy={busy}
      onClose={onClose}
      footer={
        <>
          {folder && !deleting && (
            <button
              type="button"
              className="danger aside"
              disabled={busy || !canDelete}
              onClick={() => setDeleting(true)}
            >
              Delete empty folder
            </button>
          )}
          <button type="button" disabled={busy} onClick={onClose}>
            Done
          </button>
          <button
            type="submit"
            form="folder-form"
            className="primary"
            aria-busy={busy}
            disabled={busy || mail.actionBusy || !canEdit || !form.name.trim() || deleting}
          >
            {busy ? 'Saving…' : submitText}
          </button>
        </>
      }
    >
      <p>Create a folder, then use Move to file mail or Labels to keep it in multiple places.</p>
      {account && (
        <AccountChoice
          accounts={mail.folderAccounts}
          value={account.key}
          disabled={fixed}
          onChange={(key) => change(newFolderForm(key))}
        />
      )}
      {account && !canManage && (
        <Alert
          action={
            <button type="button" onClick={refresh}>
              Refresh folders
            </button>
          }
        >
          {account.error || 'Folder changes are unavailable for this account. Choose another account or refresh.'}
        </Alert>
      )}
      <label className="field">
        <span>Folder</span>
        <select
          aria-label="Folder to manage"
          value={folder?.id ?? ''}
          disabled={fixed || !canManage}
          onChange={({ target: { value } }) => {
            const chosen = folders.find(({ id }) => id === value)
            change(chosen ? folderForm(chosen, form.account) : newFolderForm(form.account))
          }}
        >
          <option value="">Create new folder or label</option>
          {folderOptions(folders)}
        </select>
      </label>
      {canManage && folder?.myRights.mayShare && mail.mailboxSharing && (
        <button type="button" disabled={fixed} onClick={() => setSharing(true)}>
          Manage folder sharing
        </button>
      )}
      <form
        id="folder-form"
        className="folder-form"
        onSubmit={(event) => {
          event.preventDefault()
          submit()
        }}
      >
        <label className="field">
          <span>Name</span>
          <input
            type="text"
            aria-label="Folder name"
            required
            maxLength={255}
            data-autofocus={intent === 'rename' || intent === 'create' || undefined}
            value={form.name}
            disabled={busy || !canEdit}
            onFocus={(event) => event.target.select()}
            onChange={(event) => change({ ...form, name: event.target.value })}
          />
        </label>
        <label className="field">
          <span>Inside</span>
          <select
            aria-label="Parent folder"
            value={form.parentId ?? ''}
            disabled={busy || !canEdit}
            onChange={(event) => change({ ...form, parentId: event.target.value || null })}
          >
            <option value="">Top level</option>
            {folderOptions(folders, parentsOf(folders, folder))}
          </select>
        </label>
      </form>
      {folder && <p className="note">{folderNote(canEdit, canDelete)}</p>}
      <p role="status" className="note unsaved-note">
        {dirty && (
          <>
            Save or discard these changes before choosing another folder or account.{' '}
            <button type="button" className="link" disabled={busy} onClick={discard}>
              Discard changes
            </button>
          </>
        )}
      </p>
      {error && (
        <Alert
          action={
            <button type="button" onClick={refresh}>
              Refresh folders
            </button>
          }
        >
          {error}
        </Alert>
      )}
      {folder && deleting && (
        <Confirmation label="Confirm delete" question={`Delete “${folder.name}”? This removes the empty folder.`}>
          <button type="button" disabled={busy} onClick={() => setDeleting(false)}>
            Keep folder
          </button>
          <button type="button" className="danger" disabled={busy || !canDelete} onClick={remove}>
            Delete folder
          </button>
        </Confirmation>
      )}
      {folder && sharing && mail.mailboxSharing && (
        <SharingDialog
          kind={FOLDER_SHARING}
          source={mail.mailboxSharing}
          id={folder.id}
          accountLabel={account && accountLabel(account)}
          onClose={() => setSharing(false)}
          onSaved={() => {
            notify('Folder access updated')
            mail.retry()
          }}
        />
      )}
    </Dialog>
  )
}

interface AccountChoiceProps {
  accounts: FolderAccount[]
  value: string
  disabled: boolean
  onChange(key: FolderForm['account']): void
}

function AccountChoice({ accounts, value, disabled, onChange }: AccountChoiceProps) {
  return (
    <label className="field">
      <span>Account</span>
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
    </label>
  )
}

function isDeletable({ id, role, totalEmails, myRights }: MailFolder, folders: MailFolder[]): boolean {
  return !role && myRights.mayDelete && totalEmails === 0 && !folders.some(({ parentId }) => parentId === id)
}

/** A folder can go into any that takes folders, but not into itself; where it is, it may stay. */
function parentsOf(folders: MailFolder[], folder?: MailFolder): (parent: MailFolder) => boolean {
  const inside = folder ? mailboxDescendants(folders, folder.id) : new Set()
  return ({ id, myRights }) => !inside.has(id) && (myRights.mayCreateChild || id === folder?.parentId)
}

function folderNote(canEdit: boolean, canDelete: boolean): string {
  if (!canEdit) return 'The server protects this folder from renaming.'
  return canDelete
    ? 'This folder is empty and can be deleted.'
    : 'Only empty folders without nested folders can be deleted. System folders are protected.'
}
