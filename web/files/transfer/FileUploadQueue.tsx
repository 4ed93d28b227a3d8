/*
 * Shows the dialog in which chosen files are reviewed, uploaded, paused and retried, either as new
 * files or as new contents of one existing file. Chosen files become rows, which the reviewed run
 * holds. Starting passes these rows and the edited names to `uploadFiles`, which reports back
 * through the context of the run. What closing would lose depends on whether the source has
 * `stages`, where unfinished uploads are kept on the server.
 */
import { useState } from 'react'
import type { FileItem } from '../../../shared/files/files.ts'
import { isPending, isSelected } from '../../api/write-sequentially.ts'
import { errorMessage } from '../../lib/error-message.ts'
import { pluralize } from '../../lib/pluralize.ts'
import { Store } from '../../lib/store.ts'
import { Alert } from '../../ui/Alert.tsx'
import type { Aside } from '../../ui/AsideBar.tsx'
import { CheckField } from '../../ui/Field.tsx'
import { FileButton } from '../../ui/FileButton.tsx'
import { RunDialog } from '../../ui/RunDialog.tsx'
import { useReviewedRun } from '../../ui/use-reviewed-run.ts'
import type { DialogContext } from '../file-dialog.ts'
import { displayName, fileSizeText, pathText } from '../file-texts.ts'
import { useFiles, useFilesSource } from '../use-files.ts'
import { TransferList } from './TransferList.tsx'
import { MAX_FILES } from './transfer-row.ts'
import { type UploadRow, uploadFiles, uploadRows } from './upload-files.ts'
import { useDiscardUpload } from './use-discard-upload.tsx'

interface FileUploadQueueProps extends DialogContext {
  /**
   * Fills the first rows. A later choice in the dialog replaces them.
   */
  files?: File[]
  /** The file whose contents are replaced. */
  item?: FileItem
  /**
   * While it is hidden, the list of rows isn't rendered, but the run and its rows stay.
   */
  aside: Aside
  onClose(): void
}

/** Uploads files to the current folder, or replaces the contents of one. */
export function FileUploadQueue(props: FileUploadQueueProps) {
  const { files: initialFiles = [], item: replaced, accountId, page, aside, onClose } = props
  const files = useFiles()
  const source = useFilesSource()
  // The list and the upload share this one store. The initializer creates it once, so a later
  // render doesn't drop edited names.
  const [names] = useState(() => new Store<Record<string, string>>({}))
  // Only a replacement has the checkbox that sets this, so new uploads begin as confirmed. The
  // start button stays disabled while it is false.
  const [confirmed, setConfirmed] = useState(!replaced)
  // A replaced file stays in its own folder, whatever page is open. For new files null means the
  // top.
  const parentId = replaced ? replaced.parentId : (page.folder?.id ?? null)
  const createRows = (selected: File[]) => uploadRows(selected, page.uploadLimit, { parentId, replaced })
  const run = useReviewedRun<UploadRow>(files.workspace.environment.clock, '', () => createRows(initialFiles))
  const { rows, busy, hasStarted, selectedCount, hasUnconfirmed } = run
  const savedCount = rows.filter(({ status }) => status === 'done').length
  // Counts the rows that are still to be uploaded. Skipped rows stay in the list but are no longer
  // selected, so with 5 rows, 2 saved and 1 skipped, 2 remain.
  const remainingCount = rows.filter(isSelected).length

  const choose = (selected: File[]) => {
    // Too large a choice is refused as a whole, and the rows of the previous choice stay.
    if (selected.length > MAX_FILES) return run.setError('Choose up to 100 files at a time.')
    run.setError('')
    // Replaces the rows instead of adding to them. The file button is gone once a run has started,
    // so this can't drop rows that are already saved.
    run.setRows(createRows(selected))
  }
  const start = async () => {
    await run.write(
      (context) => uploadFiles(source, accountId, rows, names, context),
      'The files could not be uploaded.',
    )
    // Comes after the run has ended, so that the list is read with the files that it saved.
    files.refresh()
  }
  const close = () => {
    // Before the first run nothing has been sent, so the dialog just closes. Later it finishes
    // with a message, which is empty when no file was saved.
    if (!hasStarted) return onClose()
    const text = replaced ? 'File replaced and verified.' : `${pluralize(savedCount, 'file')} uploaded and verified.`
    files.finishDialog(savedCount > 0 ? text : '')
  }
  // Only deselects the row and clears its error and progress. Chunks on the server aren't touched
  // here, which is why stored rows go through `discardUpload.ask` instead.
  const skip = (row: UploadRow) =>
    run.setRows(rows.map((one) => (one.id === row.id ? { ...one, selected: false, error: undefined, sent: 0 } : one)))
  const discardUpload = useDiscardUpload(accountId, run, skip)
  // Offered only for a replacement and only between runs, because `review` leaves this dialog for
  // a new one.
  const outdated = replaced && !busy ? rows.find((row) => row.outdated && isSelected(row)) : undefined
  /** Starts again with the current version of the file that should be replaced. */
  const review = async ({ id, file, isStored }: UploadRow) => {
    try {
      // Reads the current item before anything is discarded: if this fails, the stored upload is
      // still there and the dialog shows the error.
      const item = await source.inspect(accountId, replaced!.id)
      // The stored upload was made against the old version. If discarding it fails, the new dialog
      // doesn't open.
      if (isStored) await source.stages?.discard(accountId, id)
      files.openDialogIn({ accountId, page }, { kind: 'replace', item, files: [file!] })
    } catch (error) {
      run.setError(errorMessage(error, 'The current item could not load.'))
    }
  }
  // With `stages`, only rows that the server doesn't know yet would be lost. Without them, closing
  // loses each remaining row.
  const discardPrompt = source.stages
    ? stagedDiscardPrompt(rows)
    : remainingCount > 0
      ? queueDiscardPrompt(hasUnconfirmed)
      : undefined

  const startLabel = replaced ? 'Replace contents' : 'Upload files'
  // The start button exists only while rows remain, and waits for the confirmation and for a
  // running discard. Its label goes by the first state that applies: busy, unconfirmed, started,
  // new. Rows can't be skipped in a replacement, which has just one file.
  return (
    <RunDialog
      area="YOUR FILES"
      title={replaced ? 'Replace file' : 'Upload files'}
      closeLabel="Close upload queue"
      run={run}
      stopLabel="Pause uploads"
      stoppingStatus="Pausing after the current save is confirmed..."
      closeButton={remainingCount > 0 || rows.length === 0 ? 'Close' : 'Done'}
      progressLabel="Files uploaded"
      discardPrompt={discardPrompt}
      aside={aside}
      onClose={close}
      actions={
        remainingCount > 0 && (
          <button
            type="button"
            className="primary"
            aria-busy={busy}
            disabled={busy || discardUpload.busy || !confirmed}
            onClick={start}
          >
            {busy ? 'Uploading...' : hasUnconfirmed ? 'Retry and continue' : hasStarted ? 'Resume uploads' : startLabel}
          </button>
        )
      }
    >
      <p>
        {replaced ? (
          <>
            New contents for <strong>{displayName(replaced)}</strong>
          </>
        ) : (
          <>
            Destination: <strong>{pathText(page.breadcrumbs)}</strong>
          </>
        )}
      </p>
      {!hasStarted && (
        <div className="button-row transfer-choice">
          <FileButton
            label="File to upload"
            className={rows.length > 0 ? 'button' : 'primary'}
            multiple={!replaced}
            disabled={busy}
            data-autofocus
            onFiles={choose}
          >
            {rows.length > 0 ? 'Choose again' : replaced ? 'Choose a file' : 'Choose files'}
          </FileButton>
          {!replaced && rows.length === 0 && (
            <button type="button" onClick={() => files.openDialogIn({ accountId, page }, { kind: 'folder-upload' })}>
              Upload a folder instead
            </button>
          )}
          <span className="note">
            Up to {fileSizeText(page.uploadLimit)} per file. {replaced ? CHOOSE_ONE : CHOOSE_SEVERAL}
          </span>
        </div>
      )}
      {rows.length > 1 && (
        <p role="status">
          {savedCount} of {rows.length} files saved{remainingCount > 0 && ` · ${remainingCount} remaining`}
        </p>
      )}
      {rows.length > 0 && !aside.isHidden && (
        <TransferList
          rows={rows}
          names={names}
          busy={busy}
          onSkip={
            selectedCount > 0 && !replaced && !discardUpload.busy
              ? (row) => (row.isStored ? discardUpload.ask(row) : skip(row))
              : undefined
          }
        />
      )}
      {outdated && (
        <div className="button-row">
          <button type="button" onClick={() => review(outdated)}>
            Refresh and review
          </button>
        </div>
      )}
      {discardUpload.question}
      {replaced ? (
        <Replacement
          name={displayName(replaced)}
          disabled={busy || hasStarted}
          checked={confirmed}
          onChange={setConfirmed}
        />
      ) : (
        rows.length > 0 && <p className="note">{source.stages ? KEPT : NOT_KEPT}</p>
      )}
      {hasUnconfirmed && !busy && rows.some(isPending) && (
        <p className="note">Retry checks the existing result before sending this same change again.</p>
      )}
    </RunDialog>
  )
}

const CHOOSE_ONE = 'The selected file supplies the new contents. The current name and folder stay the same.'
const CHOOSE_SEVERAL = 'Choose one or several files. Existing files are never overwritten.'
/**
 * Shown when the source has `stages`; otherwise `NOT_KEPT` tells that the queue lives in this tab
 * only.
 */
const KEPT =
  'Confirmed chunks are kept for 24 hours. After reopening, choose the original file for an unfinished upload. Completed uploads can finish saving without it.'
const NOT_KEPT = 'Review names, then upload. Existing files are never replaced. Keep this tab open to retain the queue.'

/** Uploads that the server has stored can be resumed from the list of uploads. */
function stagedDiscardPrompt(rows: UploadRow[]) {
  // Stored rows can be resumed and deselected ones aren't wanted, so neither is a loss. One
  // selected row that isn't stored is enough to ask. An empty list passes `every` and closes
  // without a question.
  if (rows.every((row) => row.isStored || !isSelected(row))) return undefined
  const question = 'Some files have not been registered for recovery. Closing will discard those selections.'
  return { label: 'Unfinished uploads', question, keep: 'Keep selections', leave: 'Close uploads anyway' }
}

function queueDiscardPrompt(hasUnconfirmed: boolean) {
  // An unconfirmed save comes first, as the file may already exist on the server and closing would
  // leave its result unknown.
  return { ...QUEUE_PROMPT, question: hasUnconfirmed ? UNCONFIRMED : UNFINISHED }
}

const QUEUE_PROMPT = { label: 'Unfinished uploads', keep: 'Keep queue', leave: 'Close queue' }
const UNCONFIRMED =
  'A save is still unconfirmed. Retry to learn its result before closing. Closing cannot cancel a file already saved.'
const UNFINISHED = 'Close this queue? Files already saved will remain; unfinished uploads will be discarded.'

interface ReplacementProps {
  name: string
  disabled: boolean
  checked: boolean
  onChange(checked: boolean): void
}

/**
 * The checked state belongs to the queue, since its start button depends on it. The queue disables
 * the box once a run has started, so the consent can't change after that.
 */
function Replacement({ name, disabled, checked, onChange }: ReplacementProps) {
  return (
    <>
      <Alert>
        This replaces the current contents. There is no Undo here. Download the current file first if you need a copy.
      </Alert>
      <CheckField
        label={`Replace the contents of ${name}`}
        disabled={disabled}
        checked={checked}
        onChange={(event) => onChange(event.target.checked)}
      />
    </>
  )
}
