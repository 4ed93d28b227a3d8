import { type ReactNode, useState } from 'react'
import { isChosen, isPending } from '../../api/write-in-turn.ts'
import { useStore } from '../../lib/use-store.ts'
import { Alert } from '../../ui/Alert.tsx'
import { Field } from '../../ui/Field.tsx'
import { FileButton } from '../../ui/FileButton.tsx'
import { NamedOptions } from '../../ui/NamedOptions.tsx'
import { RunDialog } from '../../ui/RunDialog.tsx'
import { useReviewedRun } from '../../ui/use-reviewed-run.ts'
import { AccountLine } from '../AccountLine.tsx'
import { newContact } from '../editor/contact-form.ts'
import { useContactAccount, useContacts } from '../use-contacts.ts'
import { type ImportRow, importRows, previewFile } from './import-run.ts'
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
  const [fileName, setFileName] = useState('')
  const run = useReviewedRun<ImportRow>(clock)
  const { rows, busy, begun, chosen } = run
  const replaced = rows.filter((row) => isChosen(row) && row.item?.existing).length

  const preview = ([file]: File[]) => {
    setFileName(file!.name)
    return run.review(
      (telling) => previewFile(source.transfer, accountId, file!, telling),
      'The file could not be previewed.',
    )
  }
  const start = async () => {
    await run.write(
      (telling) => importRows(source.transfer, accountId, bookId, rows, telling),
      'Contacts could not be imported.',
    )
    contacts.refresh()
  }

  return (
    <RunDialog
      title="Import / export contacts"
      closeLabel="Close contact transfer"
      className="contact-import"
      run={run}
      stop={begun ? 'Stop after current contact' : 'Cancel'}
      stopping="Stopping after the current contact is confirmed..."
      loss={run.open ? LOSS : undefined}
      holdsWork={busy}
      onClose={onClose}
      actions={
        rows.length > 0 && (
          <button
            type="button"
            className="primary"
            aria-busy={busy}
            disabled={busy || !bookId || chosen === 0}
            onClick={start}
          >
            {begun ? 'Import / retry selected' : `Import ${chosen} selected`}
          </button>
        )
      }
    >
      <AccountLine />
      {direction(busy || begun)}
      {rows.length === 0 && (
        <p>Preview a UTF-8 vCard 3.0 / 4.0 or JSContact JSON file. Up to 200 contacts and 10 MiB per file.</p>
      )}
      <Field label="Import into">
        <select
          aria-label="Import into address book"
          value={bookId}
          disabled={busy || begun}
          onChange={(event) => setBookId(event.target.value)}
        >
          <NamedOptions of={books.filter(({ myRights }) => myRights.mayWrite)} />
        </select>
      </Field>
      <div className="button-row contact-import-file">
        {!begun && (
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
          <ImportList rows={rows} disabled={busy} onChange={run.show} />
        </>
      )}
      {replaced > 0 && (
        <Alert>
          {replaced} existing {replaced === 1 ? 'contact' : 'contacts'} will be replaced with the selected file entries.
          Fields absent from the file will be removed. Existing address-book memberships are kept.
        </Alert>
      )}
    </RunDialog>
  )
}

const LOSS = {
  label: 'Unconfirmed imports',
  question:
    'Some imports are unconfirmed. Keep this window open to retry safely with the same contact IDs. Closing discards this retry list.',
  keep: 'Keep retry list',
  leave: 'Close anyway',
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
        const { item, error, leftOut } = row
        const name = item?.name || `Contact ${index + 1}`
        return (
          // biome-ignore lint/suspicious/noArrayIndexKey: the contacts of a file keep their places
          <li key={index}>
            <label>
              <input
                type="checkbox"
                aria-label={`${item?.existing ? 'Replace' : 'Import'} ${name}`}
                checked={isChosen(row)}
                disabled={disabled || !isPending(row)}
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
  if (status === 'done') return 'Imported'
  if (!item) return ''
  if (duplicate) return 'Duplicate UID in this file, skipped'
  if (item.existing) return `Existing: ${item.existing.name}`
  return item.assignedUid ? 'New contact, assigned a stable UID for this import' : 'New contact'
}
