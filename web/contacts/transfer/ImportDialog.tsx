import { type ReactNode, useState } from 'react'
import { useStore } from '../../lib/use-store.ts'
import { Alert } from '../../ui/Alert.tsx'
import { Confirmation } from '../../ui/Confirmation.tsx'
import { Dialog } from '../../ui/Dialog.tsx'
import { Field } from '../../ui/Field.tsx'
import { FileButton } from '../../ui/FileButton.tsx'
import { NamedOptions } from '../../ui/NamedOptions.tsx'
import { StatusLine } from '../../ui/StatusLine.tsx'
import { useTask } from '../../ui/use-task.ts'
import { AccountLine } from '../AccountLine.tsx'
import { newContact } from '../editor/contact-form.ts'
import { useContactAccount, useContacts } from '../use-contacts.ts'
import { type ImportRow, importRows, isImportable, previewFile } from './import-run.ts'
import './import-list.css'

interface ImportDialogProps {
  direction(busy: boolean): ReactNode
  onClose(): void
}

export function ImportDialog({ direction, onClose }: ImportDialogProps) {
  const contacts = useContacts()
  const { source, accountId } = useContactAccount()
  const { clock } = contacts.workspace.surroundings
  const { books, view } = useStore(contacts, (state) => state)
  const [bookId, setBookId] = useState(() => newContact(books, view.bookId, 'individual').addressBookIds[0] ?? '')
  const [rows, setRows] = useState<ImportRow[]>([])
  const [fileName, setFileName] = useState('')
  const [status, setStatus] = useState('')
  const [imported, setImported] = useState(false)
  const [asking, setAsking] = useState(false)
  const { busy, pausing, error, run, pause, cancel } = useTask()

  const importable = rows.filter(isImportable)
  const unconfirmed = rows.some((row) => row.status === 'failed')
  const replaced = importable.filter(({ item }) => item?.existing).length
  const telling = (stop: AbortSignal) => ({ stop, clock, tell: setStatus, show: setRows })
  const forget = () => {
    setRows([])
    setFileName('')
    setStatus('')
  }
  const preview = async ([file]: File[]) => {
    forget()
    setFileName(file!.name)
    const read = await run(
      (stop) => previewFile(source.transfer, accountId, file!, telling(stop)),
      'The file could not be previewed.',
    )
    if (!read) setStatus('')
  }
  const start = async () => {
    setImported(true)
    await run(
      (stop) => importRows(source.transfer, accountId, bookId, rows, telling(stop)),
      'Contacts could not be imported.',
    )
    contacts.refresh()
  }
  const close = () => (unconfirmed ? setAsking(true) : onClose())

  return (
    <Dialog
      title="Import / export contacts"
      closeLabel="Close contact transfer"
      className="contact-import"
      busy={busy}
      holdsWork={busy || unconfirmed}
      onClose={close}
      footer={
        asking ? (
          <Confirmation
            label="Unconfirmed imports"
            question="Some imports are unconfirmed. Keep this window open to retry safely with the same contact IDs. Closing discards this retry list."
          >
            <button type="button" onClick={() => setAsking(false)}>
              Keep retry list
            </button>
            <button type="button" className="danger" onClick={onClose}>
              Close anyway
            </button>
          </Confirmation>
        ) : (
          <>
            <StatusLine busy={busy}>
              {pausing ? 'Stopping after the current contact is confirmed...' : status}
            </StatusLine>
            {busy ? (
              <button type="button" disabled={pausing} onClick={imported ? pause : cancel}>
                {imported ? 'Stop after current contact' : 'Cancel'}
              </button>
            ) : (
              <button type="button" onClick={close}>
                Done
              </button>
            )}
            {rows.length > 0 && (
              <button
                type="button"
                className="primary"
                aria-busy={busy}
                disabled={busy || !bookId || importable.length === 0}
                onClick={start}
              >
                {imported ? 'Import / retry selected' : `Import ${importable.length} selected`}
              </button>
            )}
          </>
        )
      }
    >
      <AccountLine />
      {direction(busy || imported)}
      {rows.length === 0 && (
        <p>Preview a UTF-8 vCard 3.0 / 4.0 or JSContact JSON file. Up to 200 contacts and 10 MiB per file.</p>
      )}
      <Field label="Import into">
        <select
          aria-label="Import into address book"
          value={bookId}
          disabled={busy || imported}
          onChange={(event) => setBookId(event.target.value)}
        >
          <NamedOptions of={books.filter(({ myRights }) => myRights.mayWrite)} />
        </select>
      </Field>
      <div className="button-row contact-import-file">
        {!imported && (
          <FileButton
            label="Contact file"
            accept=".vcf,.vcard,.json,text/vcard,application/json"
            disabled={busy}
            onFiles={preview}
          >
            {fileName ? 'Change file' : 'Choose file'}
          </FileButton>
        )}
        <span>{fileName}</span>
      </div>
      {rows.length > 0 && (
        <>
          <p className="note">
            New contacts are selected. Select an existing contact to replace it. Repeated UIDs in the file are skipped
            after the first entry.
          </p>
          <ImportList rows={rows} disabled={busy} onChange={setRows} />
        </>
      )}
      {replaced > 0 && (
        <Alert>
          {replaced} existing {replaced === 1 ? 'contact' : 'contacts'} will be replaced with the selected file entries.
          Fields absent from the file will be removed. Existing address-book memberships are kept.
        </Alert>
      )}
      {error && <Alert>{error}</Alert>}
    </Dialog>
  )
}

interface ImportListProps {
  rows: ImportRow[]
  disabled: boolean
  onChange(rows: ImportRow[]): void
}

function ImportList({ rows, disabled, onChange }: ImportListProps) {
  return (
    <ul className="contact-import-list" aria-label="Contact import preview">
      {rows.map((row, index) => {
        const { item, selected, duplicate, status, error, leftOut } = row
        const name = item?.name || `Contact ${index + 1}`
        return (
          // biome-ignore lint/suspicious/noArrayIndexKey: the contacts of a file keep their places
          <li key={index}>
            <label>
              <input
                type="checkbox"
                aria-label={`${item?.existing ? 'Replace' : 'Import'} ${name}`}
                checked={selected}
                disabled={disabled || !item || duplicate || status === 'imported'}
                onChange={({ target }) => onChange(rows.with(index, { ...row, selected: target.checked }))}
              />
              <span>
                <strong>{name}</strong>
                <small>{[item?.email, stateOf(row)].filter(Boolean).join(' · ')}</small>
                {leftOut && leftOut.length > 0 && <small>Not kept by the mail server: {leftOut.join(', ')}</small>}
                {error && <small className="error">{error}</small>}
              </span>
            </label>
          </li>
        )
      })}
    </ul>
  )
}

function stateOf({ item, status, duplicate }: ImportRow): string {
  if (status === 'imported') return 'Imported'
  if (!item) return ''
  if (duplicate) return 'Duplicate UID in this file, skipped'
  if (item.existing) return `Existing: ${item.existing.name}`
  return item.assignedUid ? 'New contact, assigned a stable UID for this import' : 'New contact'
}
