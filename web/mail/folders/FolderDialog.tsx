import { useState } from 'react'
import type { FolderAccount, FolderAction, MailFolder } from '../../api/source.ts'
import { Alert } from '../../ui/Alert.tsx'
import { Confirmation } from '../../ui/Confirmation.tsx'
import { Dialog } from '../../ui/Dialog.tsx'
import { Field } from '../../ui/Field.tsx'
import { Form } from '../../ui/Form.tsx'
import { SharingDialog } from '../../ui/sharing/SharingDialog.tsx'
import { useForm } from '../../ui/use-form.ts'
import { useTask } from '../../ui/use-task.ts'
import { useSource, useWorkspace } from '../../workspace/use-workspace.ts'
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
import './folder-dialog.css'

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
  const { mailboxSharing } = useSource()
  const form = useForm<FolderForm>(() => openingForm(mail, initialFolder, intent))
  const { values, shown, changed } = form
  const [deleting, setDeleting] = useState(intent === 'delete')
  const [sharing, setSharing] = useState(false)
  const { busy, error, run, setError } = useTask()

  const account = mail.folderAccounts.find(({ key }) => key === values.account)
  const folders = mail.organizationMailboxes.filter(({ originKey }) => !account || originKey === account.key)
  const folder = folders.find(({ id }) => id === values.folderId)
  const canManage = !account || account.canManage
  const canEdit = canManage && (!folder || folder.myRights.mayRename)
  const canDelete = canManage && folder !== undefined && isDeletable(folder, folders)
  const named = values.name.trim() !== ''

  const startAnew = () => {
    setDeleting(false)
    setError('')
  }
  const show = (next: FolderForm) => {
    form.show(next)
    startAnew()
  }
  const manage = async (allowed: boolean, action: FolderAction) => {
    if (!allowed || mail.actionBusy || !(await run(() => mail.manageMailbox(action), SAVE_FAILED))) return
    if (intent) onClose()
    else show(newFolderForm(values.account))
  }
  const save = () => manage(canEdit && named && !deleting, savingAction(values, shown))
  const remove = () => folder && manage(canDelete, deletingAction(folder.id, shown))
  const refresh = () => {
    mail.retry()
    show(newFolderForm(values.account))
  }

  const fixed = busy || changed
  const submitText = values.folderId ? 'Save changes' : 'Create folder'
  return (
    <Dialog
      title="Folders & labels"
      closeLabel="Close folder settings"
      busy={busy}
      holdsWork={changed}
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
            disabled={busy || mail.actionBusy || !canEdit || !named || deleting}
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
          onChange={(key) => show(newFolderForm(key))}
        />
      )}
      {account && !canManage && (
        <Alert retryLabel="Refresh folders" onRetry={refresh}>
          {account.error || 'Folder changes are unavailable for this account. Choose another account or refresh.'}
        </Alert>
      )}
      <Field label="Folder">
        <select
          aria-label="Folder to manage"
          value={folder?.id ?? ''}
          disabled={fixed || !canManage}
          onChange={({ target: { value } }) => {
            const chosen = folders.find(({ id }) => id === value)
            show(chosen ? folderForm(chosen, values.account) : newFolderForm(values.account))
          }}
        >
          <option value="">Create new folder or label</option>
          {folderOptions(folders)}
        </select>
      </Field>
      {canManage && folder?.myRights.mayShare && mailboxSharing && (
        <button type="button" disabled={fixed} onClick={() => setSharing(true)}>
          Manage folder sharing
        </button>
      )}
      <Form id="folder-form" onSubmit={save} onChange={startAnew}>
        <Field label="Name">
          <input
            type="text"
            aria-label="Folder name"
            required
            maxLength={255}
            data-autofocus={intent === 'rename' || intent === 'create' || undefined}
            disabled={busy || !canEdit}
            onFocus={(event) => event.target.select()}
            {...form.text('name')}
          />
        </Field>
        <Field label="Inside">
          <select aria-label="Parent folder" disabled={busy || !canEdit} {...form.text('parentId')}>
            <option value="">Top level</option>
            {folderOptions(folders, parentsOf(folders, folder))}
          </select>
        </Field>
      </Form>
      {folder && <p className="note">{folderNote(canEdit, canDelete)}</p>}
      <p role="status" className="note unsaved-note">
        {changed && (
          <>
            Save or discard these changes before choosing another folder or account.{' '}
            <button
              type="button"
              className="link"
              disabled={busy}
              onClick={() => show(folder ? folderForm(folder, values.account) : shown)}
            >
              Discard changes
            </button>
          </>
        )}
      </p>
      {error && (
        <Alert retryLabel="Refresh folders" onRetry={refresh}>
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
