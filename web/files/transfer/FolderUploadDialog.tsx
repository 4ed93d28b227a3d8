/*
 * Shows the dialog that uploads a folder with its contents, and continues an upload that was
 * interrupted. The tree of a chosen folder, or the stored plan, becomes rows with the folder
 * itself first. Until that first row is saved, the name and the choice can change freely;
 * afterwards a chosen folder only supplies the files for the existing rows. Where the source
 * offers `folders`, the plan is kept on the server, so skipping goes there too and a complete
 * upload is discarded.
 */
import { useEffect, useState } from 'react'
import type { FolderUploadView } from '../../../shared/files/folder-uploads.ts'
import { isSelected } from '../../api/write-sequentially.ts'
import { errorMessage } from '../../lib/error-message.ts'
import { randomUuid } from '../../lib/random-id.ts'
import { Store } from '../../lib/store.ts'
import { useStore } from '../../lib/use-store.ts'
import type { Aside } from '../../ui/AsideBar.tsx'
import { Confirmation } from '../../ui/Confirmation.tsx'
import { Field } from '../../ui/Field.tsx'
import { RunDialog } from '../../ui/RunDialog.tsx'
import { useReviewedRun } from '../../ui/use-reviewed-run.ts'
import type { DialogContext } from '../file-dialog.ts'
import { displayName, pathText } from '../file-texts.ts'
import { FolderButton } from '../folders/FolderButton.tsx'
import type { FolderTreeEntry } from '../folders/folder-tree.ts'
import { useFiles, useFilesSource } from '../use-files.ts'
import { type FolderRow, isFinished, matchResumedFiles, rowsOfTree, rowsOfUpload, withContents } from './folder-rows.ts'
import { TransferList } from './TransferList.tsx'
import { isSkipped } from './transfer-row.ts'
import { discardUpload, uploadFolder } from './upload-folder.ts'

interface FolderUploadDialogProps extends DialogContext {
  /** An interrupted upload. */
  upload?: FolderUploadView
  /**
   * A folder that is already chosen when the dialog opens. A given `upload` takes precedence over
   * it.
   */
  tree?: FolderTreeEntry[]
  aside: Aside
  onClose(): void
}

/** Uploads a folder of this device with its contents. */
export function FolderUploadDialog({ upload, tree = [], accountId, page, aside, onClose }: FolderUploadDialogProps) {
  const files = useFiles()
  const source = useFilesSource()
  // Undefined when the server keeps no plans. Then the queue exists only in this dialog.
  const { folders } = source
  // A resumed upload keeps its id. For a new one, `randomUuid` is passed as the initializer and
  // called once, so each retry from this dialog names the same upload.
  const [uploadId] = useState(upload?.id ?? randomUuid)
  const [names] = useState(() => new Store<Record<string, string>>({}))
  // True while a skip is under way. It blocks the start button and further skips, so the rows
  // don't change from two sides.
  const [skipping, setSkipping] = useState(false)
  // The stored row for which the dialog asks whether its upload should be canceled.
  const [canceling, setCanceling] = useState<FolderRow>()
  const run = useReviewedRun<FolderRow>(files.workspace.environment.clock, '', () =>
    upload ? rowsOfUpload(upload) : rowsOfTree(tree, page.uploadLimit),
  )
  const { rows, busy, hasStarted, hasUnconfirmed } = run
  // The uploaded folder itself, or undefined as long as nothing is chosen.
  const [root] = rows
  // Takes the edited name, then that of the row. An edit to an empty text counts as a name here,
  // because `??` passes over only null and undefined. The field can thus be cleared, and the start
  // button is disabled meanwhile.
  const name = useStore(names, (changed) => (root && changed[root.id]) ?? root?.name ?? '')
  // A resumed upload goes to the folder of its plan, even when another page is open.
  const parentId = upload ? upload.plan.parentId : (page.folder?.id ?? null)
  const savedCount = rows.filter(({ status }) => status === 'done').length
  const remainingCount = rows.filter(isSelected).length
  // Folders have null as their size and need no `File`. Saved and skipped rows need none either,
  // so only files that are still to be sent count.
  const isMissingFiles = rows.some((row) => row.size !== null && !row.file && row.status !== 'done' && !isSkipped(row))
  /** The folder already exists, so its name and the planned contents can no longer change. */
  const hasStartedSaving = root?.status === 'done' || root?.status === 'unconfirmed'
  // From here on the rows are fixed. An unconfirmed folder counts as well, since it may already
  // exist on the server.
  const needsOriginal = upload !== undefined || hasStartedSaving

  const choose = (tree: FolderTreeEntry[]) => {
    run.setError('')
    // Keeps the rows with their progress and looks for their files in the chosen tree. New rows
    // would no longer fit the plan.
    if (needsOriginal) return run.setRows(matchResumedFiles(rows, tree))
    run.setRows(rowsOfTree(tree, page.uploadLimit))
  }
  const start = async () => {
    await run.write(
      (context) => uploadFolder({ source, accountId, parentId, name, uploadId }, rows, context),
      'The folder could not be uploaded.',
    )
    files.refresh()
  }
  const skip = async (row: FolderRow) => {
    // Closes the question first, so that it can't be answered twice while the request runs.
    setCanceling(undefined)
    run.setError('')
    setSkipping(true)
    try {
      // Before the folder is saved, a skip only changes the rows here, and the later upload starts
      // from those.
      if (folders && hasStartedSaving) {
        // `skip` needs the revision of the upload, which is read right before it because saving
        // may have changed it since the dialog opened.
        const { revision } = await folders.get(accountId, uploadId)
        await folders.skip(accountId, uploadId, row.id, revision)
      }
      // Reached only when the server has accepted the skip, so after a failure the rows still show
      // what is planned there.
      const skipped = withContents(rows, row)
      // Skipping a folder includes what it contains, but saved rows stay as they are: of one saved
      // and one waiting file, only the waiting one is deselected.
      run.setRows(rows.map((one) => (skipped.has(one) && one.status !== 'done' ? skipRow(one) : one)))
    } catch (error) {
      run.setError(errorMessage(error, 'This item could not be skipped.'))
    } finally {
      setSkipping(false)
    }
  }

  // Without a chosen folder `hasStartedSaving` is false, so an empty list doesn't count as
  // complete.
  const isComplete = hasStartedSaving && isFinished(rows)
  // Depends on the boolean instead of the rows, so it runs when the upload becomes complete and
  // not at each change of a row.
  useEffect(() => {
    // The upload is no longer needed. If this fails, the server deletes it after a few days.
    if (folders && isComplete) discardUpload(folders, accountId, uploadId).catch(() => {})
  }, [folders, isComplete, accountId, uploadId])

  // After a run the dialog finishes without a message, and before one it simply closes. The folder
  // button stays for a new choice until the rows are fixed, and then returns only while files are
  // missing. Skipping a row that is stored on the server asks first; other rows are skipped at
  // once.
  return (
    <RunDialog
      area="YOUR FILES"
      title={upload && root ? displayName(root) : 'Upload folder'}
      closeLabel="Close folder upload"
      run={run}
      stopLabel="Pause uploads"
      stoppingStatus="Pausing after the current save..."
      closeButton={remainingCount > 0 ? 'Close' : 'Done'}
      progressLabel="Folder uploaded"
      discardPrompt={discardPrompt(remainingCount, folders !== undefined, needsOriginal)}
      aside={aside}
      onClose={() => (hasStarted ? files.finishDialog('') : onClose())}
      actions={
        remainingCount > 0 && (
          <button
            type="button"
            className={isMissingFiles && needsOriginal ? 'button' : 'primary'}
            aria-busy={busy}
            disabled={busy || skipping || !name.trim()}
            onClick={start}
          >
            {busy
              ? 'Uploading...'
              : hasUnconfirmed
                ? 'Retry and continue'
                : savedCount > 0
                  ? 'Resume uploads'
                  : 'Upload folder'}
          </button>
        )
      }
    >
      {!upload && (
        <p>
          Destination: <strong>{pathText(page.breadcrumbs)}</strong>
        </p>
      )}
      <p className="note">{folders ? KEPT : NOT_KEPT}</p>
      {!hasStarted && tree.length === 0 && (
        <p className="note">This browser's picker includes files and parent folders, but not empty folders.</p>
      )}
      {(needsOriginal ? isMissingFiles : !busy) && (
        <div className="button-row">
          <FolderButton
            label={needsOriginal ? 'Original folder' : 'Folder to upload'}
            className={rows.length > 0 && !needsOriginal ? 'button' : 'primary'}
            disabled={busy}
            data-autofocus
            onFolder={choose}
            onFailure={run.setError}
          >
            {needsOriginal ? 'Select original folder' : root ? 'Choose another folder' : 'Choose folder'}
          </FolderButton>
        </div>
      )}
      {root && !hasStartedSaving && (
        <Field label="Folder name">
          <input
            type="text"
            aria-label="Upload folder name"
            maxLength={255}
            dir="auto"
            disabled={busy}
            value={name}
            onChange={(event) => names.set({ [root.id]: event.target.value })}
          />
        </Field>
      )}
      {root && (
        <p role="status">
          {savedCount} of {rows.length} items saved
        </p>
      )}
      {!aside.isHidden && (
        <TransferList
          hasFixedNames
          rows={rows}
          names={names}
          busy={busy}
          skipLabel={(row) => `${row.size === null ? 'Skip folder and contents' : 'Skip file'}: ${row.name}`}
          onSkip={skipping ? undefined : (row) => (row.isStored ? setCanceling(row) : skip(row))}
        />
      )}
      {canceling && !busy && (
        <Confirmation label="Cancel file" question={CANCEL}>
          <button type="button" onClick={() => setCanceling(undefined)}>
            Keep upload
          </button>
          <button type="button" className="danger" onClick={() => skip(canceling)}>
            Cancel this file
          </button>
        </Confirmation>
      )}
    </RunDialog>
  )
}

/**
 * Shown when the source has `folders`; `NOT_KEPT` is for a queue that ends with the tab.
 */
const KEPT =
  'Upload plans survive closing this window. To resume unfinished files, select the original folder again. Confirmed chunks are retained for 24 hours. Existing folders are never merged.'
const NOT_KEPT =
  'Review the tree before uploading. Existing items are never replaced or merged. Keep this tab open until the queue finishes.'
const CANCEL =
  'Cancel this unfinished file? Saved files stay in your library. A save awaiting confirmation must be verified first.'

function skipRow(row: FolderRow): FolderRow {
  // Clears what an earlier attempt left behind. With `isStored` reset, the row no longer counts as
  // an upload that has to be canceled on the server.
  return { ...row, status: 'ready', selected: false, isStored: false, error: undefined, receipt: undefined }
}

/** Returns the question before closing if something would be lost. */
function discardPrompt(remaining: number, isStored: boolean, isPlanned: boolean) {
  // With 5 items remaining, a plan that the server keeps closes without a question, while a fresh
  // selection asks. Without stored plans it asks whenever items remain, even after saving has
  // begun.
  if (remaining === 0 || (isStored && isPlanned)) return undefined
  const label = 'Unfinished uploads'
  if (isStored) {
    const question = 'This selection has not been confirmed as a saved plan. Close anyway?'
    return { label, question, keep: 'Keep selection', leave: 'Close' }
  }
  // Reached only without stored plans, where the remaining queue is lost and a save under way
  // can't be taken back.
  const question =
    'Close this queue? Confirmed items remain. An unconfirmed save may already exist; closing cannot cancel it.'
  return { label, question, keep: 'Keep queue', leave: 'Close queue' }
}
