/*
 * Turns a drop into either a flat list of files or the tree of one folder. All items are read
 * before the first await, and a dropped folder is then wrapped as a ReadableFolder whose contents
 * are listed when its values are iterated.
 */
import { type FolderTreeEntry, type ReadableFolder, walkDirectoryHandle } from './folder-tree.ts'

/** Returns the files that were dropped on the page, or the tree of a folder. */
export async function readDroppedFiles({ items }: DataTransfer): Promise<File[] | { tree: FolderTreeEntry[] }> {
  // Browsers only provide these during the drop event.
  const entries = [...items].map((item) => ({ file: item.getAsFile(), entry: item.webkitGetAsEntry() }))
  const [folder] = entries.flatMap(({ entry }) => (isFolder(entry) ? entry : []))
  if (!folder) return entries.flatMap(({ file }) => file ?? [])
  // The count covers every dropped item, so a folder with one file beside it is refused, and so
  // are two folders.
  if (entries.length > 1) throw new Error('Drop either files or a single folder.')
  return { tree: await walkDirectoryHandle(toReadableFolder(folder)) }
}

function toReadableFolder(folder: FileSystemDirectoryEntry): ReadableFolder {
  return { kind: 'directory', name: folder.name, values: () => readContents(folder) }
}

async function* readContents(folder: FileSystemDirectoryEntry): ReturnType<ReadableFolder['values']> {
  const reader = folder.createReader()
  for (;;) {
    // One call may return just part of a large folder. The same reader is asked again until it
    // gives an empty batch, which marks the end.
    const batch = await new Promise<FileSystemEntry[]>((resolve, reject) => reader.readEntries(resolve, reject))
    if (batch.length === 0) return
    for (const entry of batch) {
      if (isFolder(entry)) yield toReadableFolder(entry)
      else
        yield {
          kind: 'file',
          name: entry.name,
          getFile: () => new Promise((resolve, reject) => (entry as FileSystemFileEntry).file(resolve, reject)),
        }
    }
  }
}

function isFolder(entry: FileSystemEntry | null): entry is FileSystemDirectoryEntry {
  return entry?.isDirectory === true
}
