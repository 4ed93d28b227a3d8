/*
 * Copies or duplicates the selected items in three steps: choose a folder, review, write. The
 * review turns the selection and the chosen folder into rows and a destination, and the write uses
 * exactly these, not the current value of the picker. The run object holds the rows and the
 * progress flags, and the button labels, the content shown and the way of closing all follow from
 * them.
 */
import { useState } from 'react'
import type { FilePage } from '../../../shared/files/files.ts'
import { replaceBidiControls } from '../../../shared/lib/plain-text.ts'
import { pluralize } from '../../lib/pluralize.ts'
import { Alert } from '../../ui/Alert.tsx'
import { useReviewedRun } from '../../ui/use-reviewed-run.ts'
import type { CopyDialog, DialogContext } from '../file-dialog.ts'
import { pathText } from '../file-texts.ts'
import { DestinationPicker } from '../folders/DestinationPicker.tsx'
import { useFiles, useFilesSource } from '../use-files.ts'
import { applyCopy, type CopyRow, reviewCopy } from './copy.ts'
import { ReviewDialog } from './ReviewDialog.tsx'
import { ReviewedList } from './ReviewedList.tsx'
import type { ReviewedFolder } from './reviewed-folder.ts'

/**
 * Serves until the first review sets the real destination. It isn't shown before that, since the
 * list appears only once there are rows.
 */
const TOP_LEVEL: ReviewedFolder = { id: null, path: [] }

/** Copies files, and folders with their contents, after a review. */
export function CopyItemsDialog({ items, parentId, duplicate, accountId }: CopyDialog & DialogContext) {
  const files = useFiles()
  const account = { source: useFilesSource(), accountId }
  // Undefined until the picker reports a folder. The review button stays disabled meanwhile,
  // because it needs mayCreate to be exactly true.
  const [folder, setFolder] = useState<FilePage>()
  const [destination, setDestination] = useState(TOP_LEVEL)
  const run = useReviewedRun<CopyRow>(files.workspace.environment.clock)
  const { rows, busy, hasStarted, hasUnconfirmed, selectedCount } = run

  const review = () =>
    run.review(async (context) => {
      // A page without a folder is the top level, given as null. A choice not yet made would also
      // end up as null here, so the check of mayCreate on the button must stay. The duplicate flag
      // matters only for the review and the texts; the write gets just the rows and the
      // destination.
      const result = await reviewCopy(account, items, folder?.folder?.id ?? null, duplicate, context)
      // A stop may come while the reply is on its way. Throwing here keeps the rows and the
      // destination from a stopped review out of the dialog, so the two change only together.
      context.stop.throwIfAborted()
      setDestination(result.destination)
      context.setRows(result.rows)
      context.setStatus('')
    }, 'The copy could not be reviewed.')
  // The same call serves the first write, the rest after a stop, and the check of unconfirmed
  // copies. Only the button's label differs.
  const apply = () =>
    run.write((context) => applyCopy(account, { rows, destination }, context), 'The copy could not be confirmed.')

  // The order of the label cases matters: unconfirmed rows exist only after a start, so they must
  // be tested before hasStarted. Once writing has started, closing goes through finishDialog
  // instead of closeDialog. Each row takes the id of its node as the list key, and its path has
  // bidi control characters replaced, since these could make a file name display in a misleading
  // order.
  return (
    <ReviewDialog
      title={duplicate ? 'Duplicate items' : 'Copy items'}
      closeLabel="Close file copy"
      accountId={accountId}
      count={items.length}
      run={run}
      review={{ label: 'Review copy', allowed: folder?.mayCreate === true, run: review }}
      write={{
        label: hasUnconfirmed
          ? 'Check and continue'
          : hasStarted
            ? 'Copy remaining'
            : `Copy ${pluralize(selectedCount, 'item')}`,
        allowed: selectedCount > 0,
        run: apply,
      }}
      stopping="Stopping after the current item..."
      unconfirmed={UNCONFIRMED}
      onClose={() => (hasStarted ? files.finishDialog('') : files.closeDialog())}
      choice={
        <>
          <p>
            Choose where to {duplicate ? 'duplicate' : 'copy'} these items. Folder contents and empty folders are
            included. Existing items are kept; conflicting names get a copy suffix for review.
          </p>
          <DestinationPicker
            accountId={accountId}
            initialParent={parentId}
            excluded={items.map(({ id }) => id)}
            disabled={busy}
            onChange={setFolder}
          />
          <p className="note">
            Up to 1,000 items per review. Copies inherit destination access. Symbolic links keep their target text and
            are not followed.
          </p>
        </>
      }
      reviewed={
        <ReviewedList
          title={`Copy to ${pathText(destination.path)}`}
          items={rows.map((row) => ({ ...row, id: row.node.id, label: replaceBidiControls(row.path) }))}
          done="Copied"
        >
          {rows.some(({ status, node }) => status === 'unconfirmed' && node.kind === 'folder') && (
            <Alert>
              A folder whose creation response was lost cannot be identified safely by name alone. Its contents stay
              paused. Check the destination before starting a new copy.
            </Alert>
          )}
          <p className="note">
            This copies the contents listed in this review. Originals stay in place. If stopped, confirmed copies stay
            in the destination.
          </p>
        </ReviewedList>
      }
    />
  )
}

/**
 * Declared below the component but read only when it renders, after the module has been evaluated.
 * The question appears only while unconfirmed rows remain.
 */
const UNCONFIRMED =
  "Closing loses this tab's retry list. The unconfirmed copy may already exist. Check Files before repeating it."
