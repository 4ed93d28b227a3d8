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
import type { FilePlace } from '../file-dialog.ts'
import { shownName } from '../file-texts.ts'
import { useFiles, useFilesSource } from '../use-files.ts'
import '../folders/destination-picker.css'
import './transfer-list.css'

/** The uploads of folders that broke off. */
export function FolderUploadPlansDialog({ accountId, page, onClose }: FilePlace & { onClose(): void }) {
  const files = useFiles()
  const source = useFilesSource()
  const list = useLatestRequest<FolderUploadView[]>('Folder uploads could not load.')
  const clearing = useTask()
  const [asked, setAsked] = useState<FolderUploadView>()
  const [notice, setNotice] = useState('')
  const load = () => list.run((signal) => source.folders!.list(accountId, signal))
  const loadOnce = useEffectEvent(load)
  useEffect(() => void loadOnce(), [])

  const clear = async ({ id, plan, progress }: FolderUploadView) => {
    setAsked(undefined)
    setNotice('')
    const isCleared = await clearing.run(async () => {
      const folders = source.folders!
      let { revision } = await folders.get(accountId, id)
      // Files on their way are given up first.
      for (const entry of plan.entries)
        if (progress[entry.id]?.phase === 'pending')
          ({ revision } = await folders.skip(accountId, id, entry.id, revision))
      await folders.discard(accountId, id, revision)
      await load()
    }, 'This upload could not be cleared.')
    if (isCleared) setNotice('Upload record cleared. Saved files and folders are kept.')
  }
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
            onClear={() => setAsked(upload)}
          />
        ))}
      </ul>
      {asked && (
        <Confirmation label="Clear upload record" question={CLEAR}>
          <button type="button" onClick={() => setAsked(undefined)}>
            Keep plan
          </button>
          <button type="button" className="danger" onClick={() => clear(asked)}>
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
  const name = shownName({ name: entries[0]!.path })
  const saved = entries.filter(({ id }) => progress[id]?.phase === 'saved').length
  /** Such a folder has to be looked for first. */
  const isOpen = entries.some(({ id, kind }) => kind === 'folder' && progress[id]?.phase === 'pending')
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
          {saved} of {entries.length} saved
        </small>
      </button>
      {!isOpen && (
        <IconButton name="trash-2" label={`Clear upload record: ${name}`} disabled={disabled} onClick={onClear} />
      )}
    </li>
  )
}
