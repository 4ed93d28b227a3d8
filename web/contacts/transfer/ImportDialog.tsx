import { type ReactNode, useState } from 'react'
import { isSelected, isPending } from '../../api/write-sequentially.ts'
import { useStore } from '../../lib/use-store.ts'
import { Alert } from '../../ui/Alert.tsx'
import { Field } from '../../ui/Field.tsx'
import { FileButton } from '../../ui/FileButton.tsx'
import { LoadMore } from '../../ui/LoadMore.tsx'
import { NamedOptions } from '../../ui/NamedOptions.tsx'
import { RunDialog } from '../../ui/RunDialog.tsx'
import { useReviewedRun } from '../../ui/use-reviewed-run.ts'
import { AccountName } from '../AccountLine.tsx'
import { newContact } from '../editor/contact-form.ts'
import { useContactAccount, useContacts } from '../use-contacts.ts'
import { ContactFileReader, type ImportRow, withSelected } from './contact-file-reader.ts'
import { importContacts, previewContacts } from './import-run.ts'
import './import-list.css'

/** What mail servers usually allow. */
const READ_IN_AN_HOUR = 10_000
const SHOWN_ROWS = 200

interface ImportDialogProps {
  direction(busy: boolean): ReactNode
  onClose(): void
}

export function ImportDialog({ direction, onClose }: ImportDialogProps) {
  const contacts = useContacts()
  const { clock } = contacts.workspace.environment
  const isHidden = useStore(contacts, ({ transfer }) => transfer?.isHidden === true)
  // While it is put aside, another account can be looked at.
  const [account] = useState(useContactAccount())
  const [{ books, view }] = useState(contacts.state)
  const { source, accountId } = account
  const [bookId, setBookId] = useState(() => newContact(books, view.bookId, 'individual').addressBookIds[0] ?? '')
  const [chosenFile, setChosenFile] = useState<File>()
  const [file, setFile] = useState<ContactFileReader>()
  const run = useReviewedRun<ImportRow>(clock)
  const { rows, busy, hasStarted, selectedCount } = run
  const replaced = rows.filter((row) => isSelected(row) && row.item?.existing).length
  const left = file?.left ?? 0

  const preview = (next: File, intoBook: string) => {
    setChosenFile(next)
    setFile(undefined)
    return run.review(async (context) => {
      context.setStatus('Reading contact file...')
      const opened = await ContactFileReader.open(source.transfer, accountId, intoBook, next, context.stop)
      setFile(opened)
      await previewContacts(opened, context)
    }, 'The file could not be previewed.')
  }
  /** Which contact exists already depends on the book. */
  const chooseBook = (next: string) => {
    setBookId(next)
    if (chosenFile) preview(chosenFile, next)
  }
  const start = async () => {
    await run.write(
      (context) => importContacts(source.transfer, accountId, bookId, file!, rows, context),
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
      stopLabel={hasStarted ? 'Stop after current contact' : 'Cancel'}
      stoppingStatus="Stopping after the current contact is confirmed..."
      progressLabel="Contacts imported"
      discardPrompt={run.hasUnconfirmed ? LOSS : undefined}
      hasUnsavedWork={busy}
      aside={{
        isHidden,
        setHidden: (isHidden) => contacts.set({ transfer: { isHidden } }),
        showLabel: 'Show import',
      }}
      onClose={onClose}
      actions={
        rows.length > 0 && (
          <button
            type="button"
            className="primary"
            aria-busy={busy}
            disabled={busy || !bookId || (selectedCount === 0 && left === 0)}
            onClick={start}
          >
            {importLabel(hasStarted, selectedCount, left)}
          </button>
        )
      }
    >
      <AccountName {...account} />
      {direction(busy || hasStarted)}
      {rows.length === 0 && (
        <p>Preview a UTF-8 vCard or JSContact JSON file, as phones and other programs export it.</p>
      )}
      <Field label="Import into">
        <select
          aria-label="Import into address book"
          value={bookId}
          disabled={busy || hasStarted}
          onChange={(event) => chooseBook(event.target.value)}
        >
          <NamedOptions items={books.filter(({ myRights }) => myRights.mayWrite)} />
        </select>
      </Field>
      <div className="button-row contact-import-file">
        {!hasStarted && (
          <FileButton
            label="Contact file"
            accept=".vcf,.vcard,.json,text/vcard,application/json"
            disabled={busy}
            onFiles={([next]) => preview(next!, bookId)}
          >
            {chosenFile ? 'Change file' : 'Choose file'}
          </FileButton>
        )}
        <span>{chosenFile?.name}</span>
      </div>
      {file && (file.count > READ_IN_AN_HOUR || (left > 0 && !busy)) && <LongImport file={file} />}
      {rows.length > 0 && (
        <>
          <p className="note">
            New contacts are selected. Select an existing contact to replace it. Of a contact that the file has twice
            the first entry comes in, unless you select another one in its place.
          </p>
          <ImportList rows={rows} disabled={busy} begun={hasStarted} onChange={run.setRows} />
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

function importLabel(begun: boolean, chosen: number, left: number): string {
  if (chosen === 0 && left > 0) return 'Import the rest'
  return begun ? 'Import / retry selected' : `Import ${chosen} selected${left > 0 ? ' and the rest' : ''}`
}

/** Said before anything is written: an address book of many years can take a night. */
function LongImport({ file: { format, count } }: { file: ContactFileReader }) {
  const hours = Math.floor((count - 1) / READ_IN_AN_HOUR)
  return (
    <>
      <p className="note">
        This file has {count.toLocaleString()} contacts. After the first ones the import goes on by itself: it adds
        those that are new, and leaves those that exist for you to choose.
      </p>
      {format === 'vcard' && hours > 0 && (
        <p className="note">
          Many mail servers read only 10,000 vCards an hour. Then this takes about {hours}{' '}
          {hours === 1 ? 'hour' : 'hours'}, in which new attachments have to wait too. Keep this window open. After a
          break choose the file again: nothing is imported twice. JSContact JSON files need no such time.
        </p>
      )}
    </>
  )
}

interface ImportListProps {
  rows: ImportRow[]
  disabled: boolean
  begun: boolean
  onChange(rows: ImportRow[]): void
}

function ImportList({ rows, disabled, begun, onChange }: ImportListProps) {
  const [most, setMost] = useState(SHOWN_ROWS)
  // Of a long list stays what can still be done something about.
  const isShort = rows.length <= SHOWN_ROWS
  const written = new Set(
    rows.flatMap(({ item, status }) => (item && ['unconfirmed', 'done'].includes(status) ? item.uid : [])),
  )
  const isOpen = (row: ImportRow) => isPending(row) && (row.status === 'unconfirmed' || !written.has(row.item!.uid))
  const places = [...rows.keys()].filter((place) => isShort || !begun || rows[place]!.status !== 'done')
  return (
    <>
      <ul className="contact-import-list" aria-label="Contact import preview">
        {places.slice(0, most).map((place) => {
          const row = rows[place]!
          const { item, error, leftOut } = row
          const name = item?.name || `Contact ${place + 1}`
          return (
            <li key={place}>
              <label>
                <input
                  type="checkbox"
                  aria-label={`${item?.existing ? 'Replace' : 'Import'} ${name}`}
                  checked={isSelected(row)}
                  disabled={disabled || !isOpen(row)}
                  onChange={({ target }) => onChange(withSelected(rows, row, target.checked))}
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
      {places.length > most && (
        <LoadMore busy={false} count={most} onLoad={() => setMost(most + SHOWN_ROWS)}>
          Show more of {places.length.toLocaleString()}
        </LoadMore>
      )}
    </>
  )
}

function stateOf({ item, status, duplicate }: ImportRow): string {
  if (status === 'done') return 'Imported'
  if (!item) return ''
  if (duplicate) return 'The same contact again. An address book holds only one of them.'
  if (item.existing) return `Existing: ${item.existing.name}`
  if (item.elsewhere) return 'In another address book. Select it for a copy in this one.'
  return 'New contact'
}
