/*
 * Opens the general sharing dialog for one file or folder, with a source bound to the account.
 * Loaded details get the display name on their way to the dialog, and a successful save refreshes
 * the file list and shows a notice.
 */
import { useMemo } from 'react'
import type { FileItem } from '../../../shared/files/files.ts'
import { SharingDialog } from '../../ui/sharing/SharingDialog.tsx'
import type { DialogContext } from '../file-dialog.ts'
import { displayName } from '../file-texts.ts'
import { useFiles, useFilesSource } from '../use-files.ts'
import { FILE_SHARING, FOLDER_SHARING } from './file-sharing.ts'

interface FileSharingDialogProps extends DialogContext {
  item: FileItem
  onClose(): void
}

export function FileSharingDialog({ item, accountId, onClose }: FileSharingDialogProps) {
  const files = useFiles()
  const source = useFilesSource()
  // The source object stays the same between renders until the files source or the account
  // changes.
  const sharing = useMemo(() => {
    const { load, ...others } = source.sharing(accountId)
    const loadWithDisplayName = async (id: string, signal?: AbortSignal) => {
      const detail = await load(id, signal)
      // The name comes after the spread and so replaces the loaded one, in a copy.
      return { ...detail, name: displayName(detail) }
    }
    return { load: loadWithDisplayName, ...others }
  }, [source, accountId])
  return (
    <SharingDialog
      kind={item.kind === 'folder' ? FOLDER_SHARING : FILE_SHARING}
      source={sharing}
      id={item.id}
      onClose={onClose}
      onSaved={() => {
        files.refresh()
        files.workspace.notices.notify('Access updated.', 'nav')
      }}
    />
  )
}
