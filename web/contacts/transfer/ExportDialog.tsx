/*
 * Lets the user choose which contacts to export and in which format, then builds the file and
 * starts its download. The selection is fixed when the dialog opens, whereas the current address
 * book follows the contacts store. One task runs the export and supplies the busy flag, the error
 * and the cancelling. Progress, the final count and the warning about contacts left out are kept
 * as separate texts.
 */
import { type ReactNode, useState } from 'react'
import type { ContactFileFormat } from '../../../shared/contacts/contact-files.ts'
import type { ContactSummary } from '../../../shared/contacts/contacts.ts'
import { downloadBlob } from '../../lib/start-download.ts'
import { useStore } from '../../lib/use-store.ts'
import { Alert } from '../../ui/Alert.tsx'
import { Dialog } from '../../ui/Dialog.tsx'
import { Field } from '../../ui/Field.tsx'
import { StatusLine } from '../../ui/StatusLine.tsx'
import { useTask } from '../../ui/use-task.ts'
import { AccountLine } from '../AccountLine.tsx'
import { useContactAccount, useContacts } from '../use-contacts.ts'
import { exportFile, notExportedText } from './export-file.ts'
import { withMembers } from './with-members.ts'

interface ExportDialogProps {
  /**
   * May be empty, in which case the open contact takes its place if there is one.
   */
  selection: ContactSummary[]
  /**
   * Renders content of the caller above the form and learns whether an export is running.
   */
  direction(busy: boolean): ReactNode
  onClose(): void
}

export function ExportDialog({ selection: initialSelection, direction, onClose }: ExportDialogProps) {
  const contacts = useContacts()
  const { source, accountId } = useContactAccount()
  const { clock } = contacts.workspace.environment
  const { books, view, open } = useStore(contacts, (state) => state)
  // Kept in state without a setter, so selecting or opening other contacts later does not change
  // what this dialog exports.
  const [selection] = useState(initialSelection.length || !open ? initialSelection : [open])
  // Undefined when the current view is not one of the address books. The option for the current
  // book is then missing.
  const book = books.find(({ id }) => id === view.bookId)
  // Starts with the narrowest choice that exists: the selection, then the current address book,
  // then the whole account.
  const [scope, setScope] = useState(selection.length ? 'selection' : book ? 'book' : 'all')
  const [format, setFormat] = useState<ContactFileFormat>('vcard')
  const [status, setStatus] = useState('')
  // Separate from the status, so the warning can stand next to the message with the count.
  const [notExported, setNotExported] = useState('')
  const { busy, error, run, cancel } = useTask()

  const download = () =>
    run(async (stop) => {
      // Removes the warning of an earlier export, which might not apply to this one.
      setNotExported('')
      // Other scopes leave the IDs undefined. With the scope "all" the book ID is undefined too,
      // so nothing narrows the export.
      const ids = scope === 'selection' ? await withMembers(source, accountId, selection, stop) : undefined
      const options = { format, ids, bookId: scope === 'book' ? book?.id : undefined }
      // Gives the export the signal to stop, the clock and a way to report progress in the status
      // line.
      const context = { stop, clock, setStatus }
      const { file, count, leftOut } = await exportFile(source.transfer, accountId, options, context)
      // Reached once the whole file has been built, so an export that fails earlier starts no
      // partial download.
      downloadBlob(file.name, file)
      setStatus(`${count} contacts exported.`)
      // The count and this warning can both apply, since contacts that are left out do not make
      // the export fail.
      if (leftOut.length > 0) setNotExported(notExportedText(leftOut, format))
    }, 'Contacts could not be exported.')
  // The status is set after cancelling, to replace the last progress message.
  const cancelExport = () => {
    cancel()
    setStatus('Cancelled.')
  }
  return (
    <Dialog
      title="Import / export contacts"
      closeLabel="Close contact transfer"
      busy={busy}
      onClose={onClose}
      footer={
        <>
          {busy ? (
            <button type="button" onClick={cancelExport}>
              Cancel
            </button>
          ) : (
            <button type="button" onClick={onClose}>
              Done
            </button>
          )}
          <button type="button" className="primary" aria-busy={busy} disabled={busy} onClick={download}>
            Download contacts
          </button>
        </>
      }
    >
      <AccountLine />
      {direction(busy)}
      <p>
        Download a portable copy with notes, custom fields and embedded contact media. Linked remote images are kept as
        links.
      </p>
      <Field label="Contacts to export">
        <select value={scope} disabled={busy} onChange={(event) => setScope(event.target.value)}>
          {selection.length > 0 && (
            <option value="selection">
              {selection.length === 1
                ? `Selected contact: ${selection[0]?.name}`
                : `Selected contacts (${selection.length})`}
            </option>
          )}
          {book && <option value="book">Current address book: {book.name}</option>}
          <option value="all">All address books in this account</option>
        </select>
      </Field>
      {scope === 'selection' && selection.length > 1 && (
        <details>
          <summary>{selection.length} selected contacts</summary>
          <p className="note">{selection.map(({ name }) => name).join(', ')}</p>
        </details>
      )}
      <Field label="File format">
        <select
          aria-label="Export file format"
          value={format}
          disabled={busy}
          onChange={(event) => setFormat(event.target.value as ContactFileFormat)}
        >
          <option value="vcard">vCard 4.0 (.vcf)</option>
          <option value="json">JSContact JSON (.json)</option>
        </select>
      </Field>
      {notExported && <Alert>{notExported}</Alert>}
      {error ? <Alert>{error}</Alert> : <StatusLine busy={busy}>{status}</StatusLine>}
    </Dialog>
  )
}
