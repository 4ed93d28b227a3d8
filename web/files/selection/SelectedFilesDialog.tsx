/*
 * Moves or permanently deletes the selected items in three steps: choose, review, apply. The mode
 * decides which form is shown, what the review receives and which conditions the write button has.
 * A review stores rows in the run object and an optional destination here, and applying uses both
 * as reviewed. Deleting also needs a ticked confirmation, which each new review clears.
 */
import { useState } from 'react'
import type { FileItem, FilePage } from '../../../shared/files/files.ts'
import { pluralize } from '../../lib/pluralize.ts'
import { Alert } from '../../ui/Alert.tsx'
import { CheckField, Field } from '../../ui/Field.tsx'
import { useReviewedRun } from '../../ui/use-reviewed-run.ts'
import type { DialogContext } from '../file-dialog.ts'
import { displayName, moveNotice, pathText } from '../file-texts.ts'
import { DestinationPicker } from '../folders/DestinationPicker.tsx'
import { useFiles, useFilesSource } from '../use-files.ts'
import { applyMoveOrDelete, type MoveDeleteRow, reviewMoveOrDelete } from './move-or-delete.ts'
import { ReviewDialog } from './ReviewDialog.tsx'
import { ReviewedList } from './ReviewedList.tsx'
import type { ReviewedFolder } from './reviewed-folder.ts'

/** Moves or deletes several items after a review. */
export function SelectedFilesDialog({ items, accountId, page }: DialogContext & { items: FileItem[] }) {
  const files = useFiles()
  const account = { source: useFilesSource(), accountId }
  const [mode, setMode] = useState<'move' | 'delete'>('move')
  const [folder, setFolder] = useState<FilePage>()
  // Stays undefined when the review gives no destination. The list's heading then speaks of
  // deletion instead of a move.
  const [destination, setDestination] = useState<ReviewedFolder>()
  const [confirmed, setConfirmed] = useState(false)
  const run = useReviewedRun<MoveDeleteRow>(files.workspace.environment.clock)
  const { rows, busy, hasStarted, hasUnconfirmed, selectedCount } = run
  const isMove = mode === 'move'
  // One item from another folder is enough. With items from folders A and B, moving to A is
  // allowed for the sake of the one from B, but if all of them are in A, there is nothing to move.
  // Null stands for the top level on both sides of the comparison.
  const isElsewhere =
    folder?.mayCreate === true && items.some(({ parentId }) => parentId !== (folder.folder?.id ?? null))

  const review = () => {
    // A tick belongs to the list it was given for. Without this reset, going back and reviewing
    // again would show a new list that is already confirmed for deletion.
    setConfirmed(false)
    return run.review(async (context) => {
      // Null and undefined differ here: null moves to the top level, undefined goes with a
      // deletion. Merging the two would mix up the actions.
      const folderId = isMove ? (folder?.folder?.id ?? null) : undefined
      const result = await reviewMoveOrDelete(account, items, folderId, context)
      // Keeps the result of a stopped review from replacing the destination and the rows.
      context.stop.throwIfAborted()
      setDestination(result.destination)
      context.setRows(result.rows)
      context.setStatus('')
    }, 'These files could not be reviewed.')
  }
  // Passes the reviewed destination rather than the picker's folder, so the write matches what the
  // user has seen.
  const apply = () =>
    run.write(
      (context) => applyMoveOrDelete(account, { rows, destination }, context),
      'The batch could not be confirmed.',
    )
  // Before any write, the dialog just closes. Afterwards only the ids of completed rows are handed
  // over: with three done, one blocked and one unconfirmed, that is three ids.
  const close = () => {
    if (!hasStarted) return files.closeDialog()
    files.finishSelection(rows.filter(({ status }) => status === 'done').map(({ id }) => id))
  }
  // Counts the rows still selected for the write, which can be fewer than the selected items in
  // the dialog's header.
  const count = pluralize(selectedCount, 'item')
  const submitLabel = isMove ? `Move ${count}` : `Delete ${count} permanently`

  // The confirmation counts only for deletions, and it stays ticked after a stop, so the remaining
  // items can be applied without a new tick. The checkbox is disabled while the run is busy. The
  // note about skipped items waits until no row is left to apply.
  return (
    <ReviewDialog
      title="Selected files"
      closeLabel="Close selected file actions"
      accountId={accountId}
      count={items.length}
      run={run}
      review={{ label: 'Review changes', allowed: !isMove || isElsewhere, run: review }}
      write={{
        label: hasUnconfirmed ? 'Check and continue' : hasStarted ? 'Apply remaining' : submitLabel,
        allowed: selectedCount > 0 && (isMove || confirmed),
        danger: !isMove,
        run: apply,
      }}
      stopping="Stopping after the current item finishes..."
      unconfirmed={UNCONFIRMED}
      onClose={close}
      choice={
        <>
          <Field label="Action">
            <select
              aria-label="File bulk action"
              value={mode}
              disabled={busy}
              onChange={(event) => {
                // An error from an earlier review belongs to the action chosen then, so it goes
                // away with the change.
                run.setError('')
                // The select gives a plain string. Anything but 'delete' becomes 'move', so an
                // unexpected value can't lead to a deletion.
                setMode(event.target.value === 'delete' ? 'delete' : 'move')
              }}
            >
              <option value="move">Move items</option>
              <option value="delete">Delete files and empty folders</option>
            </select>
          </Field>
          {isMove ? (
            <>
              <p className="note">
                Choose the destination. Existing items will not be overwritten. {moveNotice(items)}
              </p>
              <DestinationPicker
                accountId={accountId}
                initialParent={page.folder?.id ?? null}
                excluded={items.map(({ id }) => id)}
                disabled={busy}
                onChange={setFolder}
              />
            </>
          ) : (
            <Alert>Deletion is permanent, with no Undo. Folders containing items will be skipped.</Alert>
          )}
        </>
      }
      reviewed={
        <ReviewedList
          title={destination ? `Move to ${pathText(destination.path)}` : 'Permanently delete reviewed items'}
          items={rows.map((row) => ({ ...row, label: displayName(row) }))}
          done="Completed"
        >
          {!isMove && (
            <CheckField
              label="Permanently delete the ready items. There is no Undo."
              disabled={busy}
              checked={confirmed}
              onChange={(event) => setConfirmed(event.target.checked)}
            />
          )}
          {selectedCount === 0 && rows.some(({ status }) => status === 'blocked') && (
            <p className="note">Close this review to refresh and review the skipped items separately.</p>
          )}
        </ReviewedList>
      }
    />
  )
}

/**
 * Asked before closing only while the run has unconfirmed rows, since the rows live in this
 * dialog's state and are gone afterwards.
 */
const UNCONFIRMED =
  "An outcome is still unconfirmed. Closing loses this tab's exact retry list. Check the affected items before starting new actions."
