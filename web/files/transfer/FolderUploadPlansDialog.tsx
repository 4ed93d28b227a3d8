/*
 * Shows the folder uploads that the server has on record and lets the user resume or clear each
 * one. The list is requested on mount and again after a record is cleared. Choosing an entry opens
 * the folder upload dialog with the same account and page. Clearing goes through a question first:
 * the trash button only sets the candidate, and the confirmed candidate is passed to the clearing
 * task. While that task runs, the dialog and its buttons are blocked, so two clearings can't
 * overlap.
 */
import { useEffect, useEffectEvent, useState } from 'react'
import type { FolderUploadView } from '../../../shared/files/folder-uploads.ts'
import { Alert } from '../../ui/Alert.tsx'
import { Confirmation } from '../../ui/Confirmation.tsx'
import { Dialog } from '../../ui/Dialog.tsx'
import { Icon } from '../../ui/Icon.tsx'
import { IconButton } from '../../ui/IconButton.tsx'
import { StatusLine } from '../../ui/StatusLine.tsx'
import { useLatestRequest } from '../../ui/use-latest-request.ts'
import { useTask } from '../../ui/use-task.ts'
import type { DialogContext } from '../file-dialog.ts'
import { displayName } from '../file-texts.ts'
import { useFiles, useFilesSource } from '../use-files.ts'
import '../folders/destination-picker.css'
import './transfer-list.css'

/** Lists interrupted folder uploads. */
export function FolderUploadPlansDialog({ accountId, page, onClose }: DialogContext & { onClose(): void }) {
  const files = useFiles()
  const source = useFilesSource()
  const list = useLatestRequest<FolderUploadView[]>('Folder uploads could not load.')
  const clearing = useTask()
  const [candidate, setCandidate] = useState<FolderUploadView>()
  const [notice, setNotice] = useState('')
  const load = () => list.run((signal) => source.folders!.list(accountId, signal))
  // The effect event lets the effect call the loader without naming it as a dependency. With the
  // loader in the list, its new identity on each render would request the list again and again.
  const loadOnce = useEffectEvent(load)
  useEffect(() => void loadOnce(), [])

  const clear = async ({ id, plan, progress }: FolderUploadView) => {
    setCandidate(undefined)
    setNotice('')
    const isCleared = await clearing.run(async () => {
      const folders = source.folders!
      // Each change must name the current revision, so the calls run one after another and pass on
      // what the last one returned. With two pending entries, get returns r1, the first skip takes
      // r1 and returns r2, the second returns r3, and discard takes r3. Sending the skips in
      // parallel would give them the same outdated revision.
      let { revision } = await folders.get(accountId, id)
      // Cancel unfinished files first.
      for (const entry of plan.entries)
        if (progress[entry.id]?.phase === 'pending')
          ({ revision } = await folders.skip(accountId, id, entry.id, revision))
      await folders.discard(accountId, id, revision)
      // Reloading inside the task keeps the buttons disabled until the list has been requested
      // again, so the cleared entry can't be opened or cleared a second time meanwhile.
      await load()
    }, 'This upload could not be cleared.')
    if (isCleared) setNotice('Upload record cleared. Saved files and folders are kept.')
  }
  // There is no data before the first response. The empty message therefore tests the data itself,
  // not just this fallback, or it would show during loading.
  const uploads = list.data ?? []
  return (
    <Dialog
      area="YOUR FILES"
      title="Folder uploads"
      closeLabel="Close folder uploads"
      busy={clearing.busy}
      onClose={onClose}
      footer={
        <button type="button" disabled={clearing.busy} onClick={onClose}>
          Done
        </button>
      }
    >
      <p className="note">
        Upload plans survive closing this window. To resume unfinished files, select the original folder again.
      </p>
      {list.busy && !list.data && <StatusLine busy>Loading saved folder uploads...</StatusLine>}
      {list.data && uploads.length === 0 && <p>No saved folder uploads.</p>}
      <ul className="file-transfers">
        {uploads.map((upload) => (
          <SavedUpload
            key={upload.id}
            upload={upload}
            disabled={clearing.busy}
            onOpen={() => files.openDialogIn({ accountId, page }, { kind: 'folder-upload', upload })}
            onClear={() => setCandidate(upload)}
          />
        ))}
      </ul>
      {candidate && (
        <Confirmation label="Clear upload record" question={CLEAR}>
          <button type="button" onClick={() => setCandidate(undefined)}>
            Keep plan
          </button>
          <button type="button" className="danger" onClick={() => clear(candidate)}>
            Clear plan
          </button>
        </Confirmation>
      )}
      <StatusLine>{notice}</StatusLine>
      {list.error && <Alert onRetry={list.retry}>{list.error}</Alert>}
      {clearing.error && <Alert>{clearing.error}</Alert>}
    </Dialog>
  )
}

const CLEAR = 'Remove this plan and stop its remaining uploads? Files and folders already saved stay in your library.'

interface SavedUploadProps {
  upload: FolderUploadView
  disabled: boolean
  onOpen(): void
  onClear(): void
}

function SavedUpload({ upload: { plan, progress }, disabled, onOpen, onClear }: SavedUploadProps) {
  const { entries } = plan
  // The first entry is the uploaded folder itself, whose path is just its name. A plan without
  // entries would throw here.
  const name = displayName({ name: entries[0]!.path })
  // Folders count as entries too, the root included. A plan with a root, one subfolder and two
  // files, of which just the root is saved, reads "1 of 4 saved". Entries without progress aren't
  // counted as saved.
  const savedCount = entries.filter(({ id }) => progress[id]?.phase === 'saved').length
  /** It isn't clear whether the folder exists. Resuming the upload finds that out first. */
  const hasPendingFolder = entries.some(({ id, kind }) => kind === 'folder' && progress[id]?.phase === 'pending')
  return (
    <li>
      <button
        type="button"
        className="folder-choice"
        aria-label={`Resume ${name}`}
        disabled={disabled}
        onClick={onOpen}
      >
        <Icon name="folder" />
        <span dir="auto">{name}</span>
        <small>
          {savedCount} of {entries.length} saved
        </small>
      </button>
      {!hasPendingFolder && (
        <IconButton name="trash-2" label={`Clear upload record: ${name}`} disabled={disabled} onClick={onClear} />
      )}
    </li>
  )
}
