import type { FileItem, FilePage } from '../../shared/files.ts'
import { previewFormatOf } from '../preview/preview.ts'
import type { Action } from '../ui/action.ts'
import type { FileDialog } from './file-dialog.ts'
import type { Files } from './files-store.ts'

type FileActionId = 'open' | 'preview' | 'favorite' | 'download' | 'share' | 'replace' | 'rename' | 'move' | 'delete'

/** What can be done with an item: its row, its details and its menu offer the same. */
export function fileActions(files: Files, item: FileItem): Record<FileActionId, Action<FileActionId>> {
  const { id, kind, rights } = item
  const isManaged = isManageableItem(files.page, item)
  const isFavorite = files.library.isFavorite(id)
  const open = (dialog: FileDialog) => () => files.openDialog(dialog)
  return {
    open: {
      id: 'open',
      label: 'Open folder',
      icon: 'folder',
      group: 'view',
      allowed: kind === 'folder',
      run: () => files.showFolder(id, item.name),
    },
    preview: {
      id: 'preview',
      label: 'Preview file',
      icon: 'maximize-2',
      group: 'view',
      allowed: previewOf(item) === 'fits',
      run: open({ kind: 'preview', item }),
    },
    download: {
      id: 'download',
      label: 'Download file',
      icon: 'download',
      group: 'view',
      allowed: item.downloadable,
      run: () => files.download(item),
    },
    favorite: {
      id: 'favorite',
      label: isFavorite ? 'Remove from favorites' : 'Add to favorites',
      icon: 'star',
      group: 'organize',
      allowed: true,
      run: () => files.library.favorite(id),
    },
    share: {
      id: 'share',
      label: 'Manage sharing',
      icon: 'share-2',
      group: 'share',
      allowed: isManaged && item.shareable,
      run: open({ kind: 'share', item }),
    },
    replace: {
      id: 'replace',
      label: 'Replace file',
      icon: 'arrow-left-right',
      group: 'edit',
      allowed: isManaged && item.replaceable,
      run: open({ kind: 'replace', item }),
    },
    rename: {
      id: 'rename',
      label: 'Rename',
      icon: 'pen-line',
      group: 'edit',
      allowed: isManaged && rights.mayRename,
      run: open({ kind: 'rename', item }),
    },
    move: {
      id: 'move',
      label: 'Move',
      icon: 'folder-input',
      group: 'organize',
      allowed: isManaged && rights.mayRename,
      run: open({ kind: 'move', item }),
    },
    delete: {
      id: 'delete',
      label: 'Delete',
      icon: 'trash-2',
      group: 'remove',
      allowed: isManaged && rights.mayDelete,
      run: open({ kind: 'delete', item }),
    },
  }
}

/** What can be done with several items. While there is nothing, none can be picked. */
export function selectionActions(_files: Files, _selection: FileItem[]): Action[] {
  return []
}

/** What can be done where items are shown. */
export function placeActions(files: Files): Action[] {
  const { page } = files
  const folder = page?.folder
  const { rename, delete: remove } = folder ? fileActions(files, folder) : {}
  return [
    {
      id: 'upload',
      label: 'Add File',
      icon: 'plus',
      group: 'other',
      allowed: page?.canUpload === true,
      run: () => files.openDialog({ kind: 'upload' }),
    },
    {
      id: 'new-folder',
      label: 'New folder',
      icon: 'folder',
      group: 'other',
      allowed: page?.mayCreate === true,
      run: () => files.openDialog({ kind: 'new-folder' }),
    },
    ...(rename ? [{ ...rename, label: 'Rename folder' }] : []),
    ...(remove ? [{ ...remove, label: 'Delete folder' }] : []),
  ]
}

/** Whether a file can be shown in the page: null where it never can. */
export function previewOf(item: FileItem): 'fits' | 'too-large' | null {
  const format = previewFormatOf({ ...item, size: item.size ?? -1 })
  if (!format) return null
  return item.size! <= format.limit ? 'fits' : 'too-large'
}

/** What the mail server uses itself, as the folder for its trash, is left as it is. */
function isManageableItem(page: FilePage | undefined, { role, kind }: FileItem): boolean {
  return page?.writable === true && role === null && kind !== 'unknown'
}
