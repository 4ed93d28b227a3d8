/*
 * Prepares a ZIP of the selected items on the server and then lets the user start its download.
 * The prepared state drives the dialog: without it, the selection is listed and the main button
 * prepares; with it, the totals are shown and the same button downloads. Preparing runs as a task
 * that can be cancelled, while a started download is left to the browser and not followed here.
 */
import { useState } from 'react'
import type { FileExportTicket } from '../../../shared/files/file-exports.ts'
import type { FileItem } from '../../../shared/files/files.ts'
import { pluralize } from '../../lib/pluralize.ts'
import { downloadLocation, startDownload } from '../../lib/start-download.ts'
import { Alert } from '../../ui/Alert.tsx'
import { Dialog } from '../../ui/Dialog.tsx'
import { StatusLine } from '../../ui/StatusLine.tsx'
import { useTask } from '../../ui/use-task.ts'
import { AccountLine } from '../AccountLine.tsx'
import type { DialogContext } from '../file-dialog.ts'
import { displayName, fileSizeText } from '../file-texts.ts'
import { FileThumbnail } from '../thumbnails/FileThumbnail.tsx'
import { useFilesSource } from '../use-files.ts'
import './reviewed-list.css'

interface ZipDownloadDialogProps extends Pick<DialogContext, 'accountId'> {
  items: FileItem[]
  onClose(): void
}

/**
 * The totals from the server's reply, with a ready URL in place of the ticket.
 */
type PreparedZip = Omit<FileExportTicket, 'ticket'> & { url: string }

/**
 * 2 to the power of 30 bytes.
 */
const GIBIBYTE = 1_073_741_824

/** Downloads several files and folders as a ZIP archive, after the server has checked their contents. */
export function ZipDownloadDialog({ items, accountId, onClose }: ZipDownloadDialogProps) {
  const source = useFilesSource()
  const [prepared, setPrepared] = useState<PreparedZip>()
  // Says only that the download was handed over, not that it has finished or succeeded.
  const [started, setStarted] = useState(false)
  const { busy, error, run, cancel } = useTask()

  // Both states are reset before the request, so while a new archive is being prepared, the old
  // one can't be downloaded and its totals aren't shown. If the request fails, the dialog is back
  // at the selection with an error.
  const prepare = () => {
    setPrepared(undefined)
    setStarted(false)
    return run(async (signal) => {
      const ids = items.map(({ id }) => id)
      const zip = await source.exportSelection(accountId, ids, signal)
      // Without this, a cancellation that comes just as the reply arrives would still show the
      // archive as ready.
      signal.throwIfAborted()
      setPrepared(zip)
    }, 'The ZIP could not be prepared.')
  }
  // Keeps the prepared archive, so the same URL can be used again through "Download ZIP again".
  const download = (zip: PreparedZip) => {
    startDownload(zip)
    setStarted(true)
  }
  // The length check comes first, so items[0] exists. A single file isn't a folder and gets the
  // general texts, with "1 SELECTED" above the title.
  const isOneFolder = items.length === 1 && items[0]!.kind === 'folder'
  // While busy, only the close button and "Cancel preparation" remain, because preparing has
  // already cleared the old result. After a success, the main button changes from "Review ZIP" to
  // "Download ZIP", and "Prepare again" appears beside it for when files have changed.
  return (
    <Dialog
      area={isOneFolder ? 'YOUR FILES' : `${items.length} SELECTED`}
      title={isOneFolder ? 'Download folder' : 'Download selected files'}
      closeLabel="Close file download"
      onClose={onClose}
      footer={
        <>
          <button type="button" onClick={onClose}>
            {started ? 'Done' : 'Cancel'}
          </button>
          {busy && (
            <button type="button" onClick={cancel}>
              Cancel preparation
            </button>
          )}
          {prepared && (
            <button type="button" onClick={prepare}>
              Prepare again
            </button>
          )}
          {!busy && (
            <button
              type="button"
              className="primary"
              data-autofocus
              onClick={() => (prepared ? download(prepared) : prepare())}
            >
              {prepared ? (started ? 'Download ZIP again' : 'Download ZIP') : 'Review ZIP'}
            </button>
          )}
        </>
      }
    >
      <AccountLine accountId={accountId} />
      <p>
        {isOneFolder
          ? 'Download a ZIP with the contents of this folder, including empty subfolders.'
          : 'Download a ZIP with the selected files and folder contents. Folder structure and empty folders are included. A selected file inside a selected folder is included once.'}
      </p>
      {prepared ? <Prepared {...prepared} /> : <Selected items={items} />}
      <StatusLine busy={busy}>{busy ? 'Checking files and folder contents...' : started && STARTED}</StatusLine>
      {error && <Alert>{error}</Alert>}
    </Dialog>
  )
}

/**
 * Built once when the module loads, so the place named by downloadLocation() stays the same until
 * the page is reloaded.
 */
const STARTED = `Download started. Check progress, completion or cancellation ${downloadLocation()}. If it fails, prepare the ZIP again.`

/**
 * Lists the items as selected. What is inside a folder isn't known here; it is counted only in the
 * prepared totals.
 */
function Selected({ items }: { items: FileItem[] }) {
  return (
    <section className="reviewed-files" aria-label="Selected items">
      <ul>
        {items.map((item) => (
          <li key={item.id}>
            <FileThumbnail item={item} inRow />
            <strong dir="auto">{displayName(item)}</strong>
            <small>{item.kind === 'folder' ? 'Folder and contents' : 'File'}</small>
          </li>
        ))}
      </ul>
      <p className="note">
        Up to 10,000 items per ZIP. Symbolic links are not followed. Files and permissions are checked before
        downloading.
      </p>
    </section>
  )
}

/**
 * The note on adjusted names appears only if at least one name changes, while the counts are shown
 * even when they are 0.
 */
function Prepared({ count, folders, bytes, renamed }: PreparedZip) {
  // From 1 GiB on, the size is given with one decimal: 1,610,612,736 bytes become "1.5 GiB", and
  // exactly 1,073,741,824 become "1.0 GiB".
  const size = bytes < GIBIBYTE ? fileSizeText(bytes) : `${(bytes / GIBIBYTE).toFixed(1)} GiB`
  return (
    <>
      <p>
        <strong>
          {pluralize(count, 'file')} · {pluralize(folders, 'folder')} · {size}
        </strong>
      </p>
      <p className="note">
        Size before ZIP headers. This download is ready for 10 minutes. If files change, prepare it again.
      </p>
      {renamed > 0 && (
        <p className="note">
          {pluralize(renamed, 'name')} will be adjusted inside the ZIP for safe extraction or to keep duplicate names
          separate. Original names on the server stay unchanged.
        </p>
      )}
    </>
  )
}
