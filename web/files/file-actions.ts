/*
 * Describes what can be done with an item, a selection or the current folder, as data that rows,
 * menus and toolbars can show. Building a list changes nothing; each `run` later calls a store
 * method, often `openDialog`, which does nothing until a page has loaded. Labels and permissions
 * are read from the store while building, so a list is only as current as its last build.
 * `folderActions` reuses the entries that `fileActions` makes for the folder itself.
 */
import type { FileItem, FilePage } from '../../shared/files/files.ts'
import { previewFormatOf } from '../preview/preview.ts'
import type { Action } from '../ui/action.ts'
import type { FileDialog } from './file-dialog.ts'
import type { Files } from './files-store.ts'

/**
 * `fileActions` returns a record over this type, so an id added here without an entry there
 * doesn't compile.
 */
type FileActionId =
  | 'open'
  | 'preview'
  | 'document'
  | 'favorite'
  | 'download'
  | 'share'
  | 'replace'
  | 'copy'
  | 'duplicate'
  | 'cut'
  | 'rename'
  | 'move'
  | 'delete'

/** The actions for one item. Its row, its details and its context menu all use them. */
export function fileActions(files: Files, item: FileItem): Record<FileActionId, Action<FileActionId>> {
  const { id, kind, rights } = item
  // The base condition of the actions that change, share, copy or cut the item. It is false until
  // the page has loaded, while preview and favorites don't depend on it.
  const isManaged = isManageableItem(files.page, item)
  const isFavorite = files.library.isFavorite(id)
  // Returns a function, so the dialog opens on the click and not while the list is built. It gets
  // the item as it was at that time, even if the list has been reloaded since.
  const open = (dialog: FileDialog) => () => files.openDialog(dialog)
  // The order of the entries counts, because `FilePane` lists part of them with `Object.values`.
  // Entries that aren't allowed stay in the record, so callers have to check `allowed`.
  return {
    open: {
      id: 'open',
      label: 'Open folder',
      icon: 'folder',
      group: 'view',
      allowed: kind === 'folder',
      // The name labels the new end of the path until the folder's own page has loaded.
      run: () => files.showFolder(id, item.name),
    },
    preview: {
      id: 'preview',
      label: 'Preview file',
      icon: 'maximize-2',
      group: 'view',
      allowed: previewState(item) === 'fits',
      run: open({ kind: 'preview', item }),
    },
    document: {
      id: 'document',
      label: 'Open in document editor',
      icon: 'file-pen-line',
      group: 'view',
      allowed: item.downloadable && files.source?.office !== undefined,
      run: open({ kind: 'document', item }),
    },
    download:
      kind === 'folder'
        ? {
            id: 'download',
            label: 'Download folder',
            icon: 'download',
            group: 'view',
            allowed: true,
            run: open({ kind: 'zip', items: [item] }),
          }
        : {
            id: 'download',
            label: 'Download file',
            icon: 'download',
            group: 'view',
            allowed: item.downloadable,
            disabled: files.downloads.state.busy,
            // Starts without a dialog, unlike a folder, which goes through the ZIP dialog. Since
            // there is one download task, `busy` disables this entry for other files too.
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
    copy: {
      id: 'copy',
      label: 'Copy',
      icon: 'copy',
      group: 'clipboard',
      allowed: isManaged,
      run: () => files.setClipboard('copy', [item]),
    },
    duplicate: {
      id: 'duplicate',
      label: 'Duplicate',
      icon: 'files',
      group: 'edit',
      allowed: isManaged,
      run: open({ kind: 'copy', items: [item], parentId: item.parentId, duplicate: true }),
    },
    cut: {
      id: 'cut',
      label: 'Cut',
      icon: 'scissors',
      group: 'clipboard',
      allowed: isManaged && rights.mayRename,
      // Nothing moves yet. `paste` opens the selection dialog for cut items, but the copy dialog
      // for copied ones. That is why cutting needs `mayRename`, as `move` does, and copying
      // doesn't.
      run: () => files.setClipboard('cut', [item]),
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

/** The actions for several items. The dialogs check their contents and rights. */
export function selectionActions(files: Files, items: FileItem[]): Action[] {
  const { page } = files
  const isWritable = page?.writable === true
  // Null at the top level, but also for favorites and recent files. The latter don't reach the
  // dialog, because duplicating is allowed only in the `folder` collection.
  const parentId = page?.folder?.id ?? null
  // In a shared folder, the user may not be allowed to change anything. This depends on all rows, so that the toolbar
  // stays the same whatever is selected.
  const { rows } = files.list.state
  // One suitable row is enough: if one of three rows may be renamed, Cut is offered even when the
  // other two are selected. Without rows it is false.
  const isMovable = isWritable && rows.some(({ rights }) => rights.mayRename)
  // The second part matters where rows may be deleted but none renamed. Actions is then offered,
  // and Cut isn't.
  const isChangeable = isMovable || (isWritable && rows.some(({ rights }) => rights.mayDelete))
  return [
    {
      id: 'copy',
      label: 'Copy',
      icon: 'copy',
      group: 'clipboard',
      allowed: isWritable,
      run: () => files.setClipboard('copy', items),
    },
    {
      id: 'cut',
      label: 'Cut',
      icon: 'scissors',
      group: 'clipboard',
      allowed: isMovable,
      run: () => files.setClipboard('cut', items),
    },
    {
      id: 'duplicate',
      label: 'Duplicate',
      icon: 'files',
      group: 'edit',
      allowed: isWritable && files.state.view.collection === 'folder',
      run: () => files.openDialog({ kind: 'copy', items, parentId, duplicate: true }),
    },
    {
      id: 'actions',
      label: 'Actions',
      icon: 'folder-input',
      group: 'organize',
      allowed: isChangeable,
      run: () => files.openDialog({ kind: 'selection', items }),
    },
    {
      id: 'zip',
      label: 'Download ZIP',
      icon: 'download',
      group: 'view',
      allowed: page !== undefined,
      // Needs no write access, just a loaded page, without which `openDialog` would do nothing.
      run: () => files.openDialog({ kind: 'zip', items }),
    },
  ]
}

/** The actions for the current folder. */
export function folderActions(files: Files): Action[] {
  const { page } = files
  const folder = page?.folder
  // Without a folder, the empty object leaves all three undefined, and the spreads below add no
  // entries. `delete` is a reserved word and can't be a variable name.
  const { download, rename, delete: remove } = folder ? fileActions(files, folder) : {}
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
    ...(download ? [download] : []),
    ...(rename ? [{ ...rename, label: 'Rename folder' }] : []),
    ...(remove ? [{ ...remove, label: 'Delete folder' }] : []),
  ]
}

/** Whether a file can be previewed. Null if its format isn't supported. */
export function previewState(item: FileItem): 'fits' | 'too-large' | null {
  // An unknown size is passed as -1, which no real file has, so it can't be mistaken for the 0 of
  // an empty file.
  const format = previewFormatOf({ ...item, size: item.size ?? -1 })
  if (!format) return null
  // The limit itself still fits: with a limit of 1000, a file of 1000 bytes can be previewed and
  // one of 1001 can't.
  return item.size! <= format.limit ? 'fits' : 'too-large'
}

/** Items that the mail server uses itself, such as the folder for its trash, can't be changed. */
function isManageableItem(page: FilePage | undefined, { role, kind }: FileItem): boolean {
  // Comparing with `true` also rejects a page that hasn't loaded. Links pass this test, but
  // unknown kinds don't.
  return page?.writable === true && role === null && kind !== 'unknown'
}
