/*
 * Recovers file uploads that were interrupted, with the server's stages as the starting point.
 * Each stage becomes a row held by the reviewed run, and the run shares these rows with the list,
 * the file choice, the discard question and the upload itself. A row whose contents are incomplete
 * stays blocked until the user picks a matching original file. Resuming hands the rows and the
 * edited names to the uploader, then refreshes the files.
 */
import { useEffect, useEffectEvent, useState } from 'react'
import type { UploadStage } from '../../../shared/files/file-uploads.ts'
import { isSelected } from '../../api/write-sequentially.ts'
import { Store } from '../../lib/store.ts'
import { Alert } from '../../ui/Alert.tsx'
import type { Aside } from '../../ui/AsideBar.tsx'
import { FileButton } from '../../ui/FileButton.tsx'
import { IconButton } from '../../ui/IconButton.tsx'
import { RunDialog } from '../../ui/RunDialog.tsx'
import { StatusLine } from '../../ui/StatusLine.tsx'
import { useLatestRequest } from '../../ui/use-latest-request.ts'
import { useReviewedRun } from '../../ui/use-reviewed-run.ts'
import type { DialogContext } from '../file-dialog.ts'
import { compareNames } from '../file-names.ts'
import { useFiles, useFilesSource } from '../use-files.ts'
import { DIFFERENT_FILE, isOriginal } from './resume-staged-upload.ts'
import { TransferList } from './TransferList.tsx'
import { SAVED_SEPARATELY, type UploadRow, uploadFiles } from './upload-files.ts'
import { useDiscardUpload } from './use-discard-upload.tsx'

/**
 * The stage stays with the row because later steps need it: the chosen file is compared with it,
 * and its completeness decides whether a file is needed at all.
 */
interface RecoveredRow extends UploadRow {
  stage: UploadStage
}

interface StagedUploadsDialogProps extends Pick<DialogContext, 'accountId'> {
  aside: Aside
  onClose(): void
}

/** Lists interrupted file uploads whose contents are partly stored on the server. */
export function StagedUploadsDialog({ accountId, aside, onClose }: StagedUploadsDialogProps) {
  const files = useFiles()
  const source = useFilesSource()
  // Holds edited names by row id, apart from the rows, so typing doesn't replace a row. The list
  // writes to it and the uploader reads from it. The initializer function creates the store once
  // per opened dialog.
  const [names] = useState(() => new Store<Record<string, string>>({}))
  const list = useLatestRequest<UploadStage[]>('Uploads could not load.')
  const run = useReviewedRun<RecoveredRow>(files.workspace.environment.clock)
  const { rows, busy, hasStarted } = run
  // Removes the discarded row by id instead of loading the list again, which would rebuild the
  // rows and lose the files already chosen for others.
  const discardUpload = useDiscardUpload(accountId, run, ({ id }) => run.setRows(rows.filter((row) => row.id !== id)))

  const load = useEffectEvent(() =>
    list.run(async (signal) => {
      // An aborted request must not set rows, since it could overwrite those of a newer one.
      // Sorting works on a copy, so the stages are returned in the server's order.
      const stages = await source.stages!.list(accountId, signal)
      if (!signal.aborted)
        run.setRows(stages.toSorted((one, other) => compareNames(one.name, other.name)).map(createRow))
      return stages
    }),
  )
  useEffect(() => void load(), [])

  // Rows are compared by identity, so the caller must pass the object that is currently in the
  // list. A wrong file adds just an error: the row keeps its status, and the error makes the file
  // button appear again.
  const choose = (row: RecoveredRow, file: File) => {
    const changes = isOriginal(row.stage, file)
      ? { file, status: 'ready' as const, error: undefined }
      : { error: DIFFERENT_FILE }
    run.setRows(rows.map((one) => (one === row ? { ...row, ...changes } : one)))
  }
  const start = async () => {
    await run.write((context) => uploadFiles(source, accountId, rows, names, context), 'Uploads could not start.')
    files.refresh()
  }
  // Once a run has started, closing goes through the files workspace instead of merely dismissing
  // the dialog.
  const close = () => (hasStarted ? files.finishDialog('') : onClose())

  return (
    <RunDialog
      area="YOUR FILES"
      title="Uploads"
      closeLabel="Close uploads"
      run={run}
      stopLabel="Pause uploads"
      stoppingStatus="Pausing after the current save is confirmed..."
      closeButton="Close"
      progressLabel="Files uploaded"
      aside={aside}
      onClose={close}
      actions={
        rows.some(isSelected) && (
          <button
            type="button"
            className="primary"
            aria-busy={busy}
            disabled={busy || discardUpload.busy}
            onClick={start}
          >
            {busy ? 'Working...' : 'Resume uploads'}
          </button>
        )
      }
    >
      <p className="note">
        Confirmed chunks are kept for 24 hours. After reopening, choose the original file for an unfinished upload.
        Completed uploads can finish saving without it.
      </p>
      {list.busy && <StatusLine busy>Loading uploads...</StatusLine>}
      {list.error && (
        <Alert onRetry={list.retry} retryLabel="Reload uploads">
          {list.error}
        </Alert>
      )}
      {list.data && rows.length === 0 && <p>No saved uploads.</p>}
      {!aside.isHidden && (
        <TransferList
          rows={rows}
          names={names}
          busy={busy}
          tools={(row) => (
            <UploadTools row={row} busy={busy || discardUpload.busy} onFile={choose} onDiscard={discardUpload.ask} />
          )}
        />
      )}
      {discardUpload.question}
    </RunDialog>
  )
}

interface UploadToolsProps {
  row: RecoveredRow
  busy: boolean
  onFile(row: RecoveredRow, file: File): void
  onDiscard(row: RecoveredRow): void
}

function UploadTools({ row, busy, onFile, onDiscard }: UploadToolsProps) {
  const { status, name, file, error, stage } = row
  const isDone = status === 'done'
  // A complete stage never asks for a file, as the server already has all the contents. Otherwise
  // the button shows while no file is chosen, and also after an error, so that another one can be
  // picked.
  const needsFile = !isDone && !stage.complete && (!file || error !== undefined)
  return (
    <>
      {needsFile && (
        <FileButton
          label={`Original file for ${name}`}
          className="button"
          disabled={busy}
          onFiles={([file]) => onFile(row, file!)}
        >
          Original file
        </FileButton>
      )}
      {status !== 'unconfirmed' && (
        <IconButton
          name={isDone ? 'check' : 'trash-2'}
          label={`${isDone ? 'Clear completed upload' : 'Discard upload'}: ${name}`}
          disabled={busy}
          onClick={() => onDiscard(row)}
        />
      )}
    </>
  )
}

/** Creates a row with the result of the last attempt. */
function createRow(stage: UploadStage): RecoveredRow {
  const { id, name, parentId, size, received, replacement, phase, error } = stage
  const row: RecoveredRow = {
    id,
    name,
    parentId,
    size,
    stage,
    sent: received,
    isStored: true,
    status: statusOf(stage),
    error: error?.message,
  }
  if (!replacement) return row
  const replaced = { ...replacement, name }
  // A rejected replacement keeps its target, but its name stays editable because the upload is
  // saved as a separate file. Any other replacement gets a fixed name, which disables the input in
  // the list.
  if (phase === 'rejected') return { ...row, replaced, note: SAVED_SEPARATELY }
  const note = `Replacement for ${name}. Only the reviewed file version can be replaced. Its name and folder stay the same.`
  return { ...row, replaced, note, fixedName: true }
}

/**
 * The phase takes precedence over completeness: a pending save is unconfirmed even if all contents
 * arrived, and that status hides the discard button. A rejected stage is ready if complete and
 * blocked if not.
 */
function statusOf({ phase, complete }: UploadStage): UploadRow['status'] {
  if (phase === 'saved') return 'done'
  if (phase === 'pending') return 'unconfirmed'
  return complete ? 'ready' : 'blocked'
}
