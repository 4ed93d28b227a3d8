/*
 * Imports contacts from a file in two phases, a preview that the user can adjust and a run that
 * writes the selected rows. Choosing a file or another address book opens a new reader and fills
 * the rows, and starting passes that reader and the rows to the import, which also goes through
 * what the preview left unread. The reviewed run holds the rows, progress and failures, while the
 * dialog holds the target and the file. The account stays the one from opening, even when the
 * dialog is hidden and another account is shown.
 */
import { type ReactNode, useState } from 'react'
import { isPending, isSelected } from '../../api/write-sequentially.ts'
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

/** The usual limit of mail servers. */
const VCARDS_PER_HOUR = 10_000
/**
 * Serves both as the step for showing more rows and as the limit up to which a list counts as
 * short.
 */
const PAGE_SIZE = 200

interface ImportDialogProps {
  direction(busy: boolean): ReactNode
  onClose(): void
}

export function ImportDialog({ direction, onClose }: ImportDialogProps) {
  const contacts = useContacts()
  const { clock } = contacts.workspace.environment
  // Stored with the contacts and not here, so other parts of the page can read it as well.
  const isHidden = useStore(contacts, ({ transfer }) => transfer?.isHidden === true)
  const { source, accountId: shownAccountId } = useContactAccount()
  // Keeps the account of the import, since users can switch to another one while it is hidden.
  const [accountId] = useState(shownAccountId)
  // A snapshot from opening, for the same reason: the books must belong to the account of the
  // import, not to one shown later.
  const [{ books, view }] = useState(contacts.state)
  // Takes the address book that a new contact would get in this view. Without one the value is
  // empty, which keeps the import button disabled.
  const [bookId, setBookId] = useState(() => newContact(books, view.bookId, 'individual').addressBookIds[0] ?? '')
  // Remembered so that the same file can be previewed again for another address book.
  const [chosenFile, setChosenFile] = useState<File>()
  const [file, setFile] = useState<ContactFileReader>()
  const run = useReviewedRun<ImportRow>(clock)
  const { rows, busy, hasStarted, selectedCount } = run
  // Counts selected rows that match an existing contact, since importing these overwrites data. It
  // drives the warning at the bottom.
  const replacementCount = rows.filter((row) => isSelected(row) && row.item?.existing).length
  // Contacts in the file that are not among the rows yet. They can be imported even if no row is
  // selected.
  const remaining = file?.remaining ?? 0

  // Shows the name of the new file at once and drops the old reader, so its count and remainder
  // are not shown for the new file.
  const preview = (newFile: File, targetBookId: string) => {
    setChosenFile(newFile)
    setFile(undefined)
    return run.review(async (context) => {
      context.setStatus('Reading contact file...')
      const reader = await ContactFileReader.open(source.transfer, accountId, targetBookId, newFile, context.stop)
      // Set before the rows are read, so the note about a very long file can appear while the
      // preview is still running.
      setFile(reader)
      await previewContacts(reader, context)
    }, 'The file could not be previewed.')
  }
  /** The preview depends on the address book, because a contact may already exist in it. */
  const chooseBook = (newBookId: string) => {
    setBookId(newBookId)
    if (chosenFile) preview(chosenFile, newBookId)
  }
  // Refreshes the contacts after the run has finished, so that the list is read again with what
  // was written.
  const start = async () => {
    // The reader was opened during an earlier render, and the source may have changed since. This
    // gives the reader and the import the same transfer.
    file!.transfer = source.transfer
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
      discardPrompt={run.hasUnconfirmed ? DISCARD_PROMPT : undefined}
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
            disabled={busy || !bookId || (selectedCount === 0 && remaining === 0)}
            onClick={start}
          >
            {importLabel(hasStarted, selectedCount, remaining)}
          </button>
        )
      }
    >
      <AccountName source={source} accountId={accountId} />
      {direction(busy || hasStarted)}
      {rows.length === 0 && (
        <p>Choose a vCard (UTF-8) or JSContact JSON file that you exported from a phone or another program.</p>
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
      {file && (file.count > VCARDS_PER_HOUR || (remaining > 0 && !busy)) && <LongImport file={file} />}
      {rows.length > 0 && (
        <>
          <p className="note">
            New contacts are selected. Select an existing contact to replace it. If the file contains a contact twice,
            the first entry is imported unless you select another one.
          </p>
          <ImportList rows={rows} disabled={busy} hasStarted={hasStarted} onChange={run.setRows} />
        </>
      )}
      {replacementCount > 0 && (
        <Alert>
          {replacementCount} existing {replacementCount === 1 ? 'contact' : 'contacts'} will be replaced with the
          selected file entries. Fields absent from the file will be removed. Existing address-book memberships are
          kept.
        </Alert>
      )}
    </RunDialog>
  )
}

/**
 * Used while some results are unconfirmed. The rows hold the contact IDs needed for a retry, and
 * they are lost when the dialog closes.
 */
const DISCARD_PROMPT = {
  label: 'Unconfirmed imports',
  question:
    'Some imports are unconfirmed. Keep this window open to retry safely with the same contact IDs. Closing discards this retry list.',
  keep: 'Keep retry list',
  leave: 'Close anyway',
}

/**
 * With 3 selected and 50 remaining, the label is "Import 3 selected and the rest" before the start
 * and "Import / retry selected" after it. With none selected and 50 remaining it is "Import the
 * rest" in both cases.
 */
function importLabel(hasStarted: boolean, selectedCount: number, remaining: number): string {
  if (selectedCount === 0 && remaining > 0) return 'Import the rest'
  return hasStarted
    ? 'Import / retry selected'
    : `Import ${selectedCount} selected${remaining > 0 ? ' and the rest' : ''}`
}

/** A warning before the import, because a large address book can take hours. */
function LongImport({ file: { format, count } }: { file: ContactFileReader }) {
  // The first 10,000 contacts need no waiting, and each further batch adds an hour. Subtracting
  // one keeps full batches from counting too much: 10,000 gives 0, 10,001 gives 1, 20,000 gives 1
  // and 25,000 gives 2.
  const hours = Math.floor((count - 1) / VCARDS_PER_HOUR)
  return (
    <>
      <p className="note">
        This file has {count.toLocaleString()} contacts. After those below, the import continues automatically: it adds
        new contacts and lists existing ones for you to review.
      </p>
      {format === 'vcard' && hours > 0 && (
        <p className="note">
          Many mail servers accept only 10,000 vCards an hour, so this may take about {hours}{' '}
          {hours === 1 ? 'hour' : 'hours'}. You may not be able to add attachments during that time. Keep this window
          open. If the import is interrupted, choose the file again: nothing is imported twice. JSContact JSON files are
          not limited.
        </p>
      )}
    </>
  )
}

interface ImportListProps {
  rows: ImportRow[]
  disabled: boolean
  hasStarted: boolean
  /**
   * Receives the complete list, including rows that are not displayed, and not just the changed
   * row.
   */
  onChange(rows: ImportRow[]): void
}

function ImportList({ rows, disabled, hasStarted, onChange }: ImportListProps) {
  // Grows by one page with each click, from 200 to 400 and so on, to limit how many rows are
  // rendered.
  const [maxRows, setMaxRows] = useState(PAGE_SIZE)
  // In a long list, imported contacts are hidden.
  const isShortList = rows.length <= PAGE_SIZE
  // Collects the IDs of contacts that were written or may have been. Rows without an item add
  // nothing.
  const importedUids = new Set(
    rows.flatMap(({ item, status }) => (item && ['unconfirmed', 'done'].includes(status) ? item.uid : [])),
  )
  // If one of two entries with the same ID was imported, the other can no longer be selected. An
  // unconfirmed row is exempt, because its own ID is in the set and it must remain available for a
  // retry.
  const isSelectable = (row: ImportRow) =>
    isPending(row) && (row.status === 'unconfirmed' || !importedUids.has(row.item!.uid))
  // Keeps positions instead of rows, so hiding some does not renumber the others. If the first 40
  // of 250 rows are done, the list starts at index 40, and an unnamed contact there is still
  // "Contact 41".
  const indexes = [...rows.keys()].filter((index) => isShortList || !hasStarted || rows[index]!.status !== 'done')
  return (
    <>
      <ul className="contact-import-list" aria-label="Contact import preview">
        {indexes.slice(0, maxRows).map((index) => {
          const row = rows[index]!
          const { item, error, leftOut } = row
          // The number is the place in the file preview, counted from one.
          const name = item?.name || `Contact ${index + 1}`
          return (
            <li key={index}>
              <label>
                <input
                  type="checkbox"
                  aria-label={`${item?.existing ? 'Replace' : 'Import'} ${name}`}
                  checked={isSelected(row)}
                  disabled={disabled || !isSelectable(row)}
                  onChange={({ target }) => onChange(withSelected(rows, row, target.checked))}
                />
                <span>
                  <strong>{name}</strong>
                  <small>{[item?.email, statusText(row)].filter(Boolean).join(' · ')}</small>
                  {leftOut && leftOut.length > 0 && (
                    <small>Not accepted by the mail server: {leftOut.join(', ')}</small>
                  )}
                  {error && <small className="error">{error}</small>}
                </span>
              </label>
            </li>
          )
        })}
      </ul>
      {indexes.length > maxRows && (
        <LoadMore busy={false} count={maxRows} onLoad={() => setMaxRows(maxRows + PAGE_SIZE)}>
          Show more of {indexes.length.toLocaleString()} contacts
        </LoadMore>
      )}
    </>
  )
}

/**
 * The order of the checks decides which text wins. An imported row says so even if it replaced a
 * contact, and a duplicate entry is reported before any match with an existing contact. A row
 * without an item gets no status, which leaves its error to explain it.
 */
function statusText({ item, status, duplicate }: ImportRow): string {
  if (status === 'done') return 'Imported'
  if (!item) return ''
  if (duplicate) return 'Duplicate entry. An address book can contain only one of them.'
  if (item.existing) return `Existing: ${item.existing.name}`
  if (item.elsewhere) return 'In another address book. Select it to add a copy to this one.'
  return 'New contact'
}
