/*
 * Turns a drop into a flat list of files, or into a tree when it holds a folder. Directory entries
 * are wrapped as ReadableFolder, so that walkDirectoryHandle can read them and apply its limits.
 * Each folder is read only when the walk asks for its contents.
 */
import { type FolderTreeEntry, type ReadableFolder, walkDirectoryHandle } from './chosen-folder.ts'

/** Files that were dropped on the page, or one folder with all that is in it. */
export async function droppedFiles({ items }: DataTransfer): Promise<File[] | { tree: FolderTreeEntry[] }> {
  // They can be asked for only while they are dropped.
  const dropped = [...items].map((item) => ({ file: item.getAsFile(), entry: item.webkitGetAsEntry() }))
  const [folder] = dropped.flatMap(({ entry }) => (isFolder(entry) ? entry : []))
  if (!folder) return dropped.flatMap(({ file }) => file ?? [])
  // A folder is accepted only alone: with a file beside it, there are two items.
  if (dropped.length > 1) throw new Error('Drop files or one folder.')
  return { tree: await walkDirectoryHandle(readable(folder)) }
}

function readable(folder: FileSystemDirectoryEntry): ReadableFolder {
  return { kind: 'directory', name: folder.name, values: () => contentsOf(folder) }
}

async function* contentsOf(folder: FileSystemDirectoryEntry): ReturnType<ReadableFolder['values']> {
  const reader = folder.createReader()
  // One call of readEntries may return just a part of the folder, so it is repeated until an empty
  // batch marks the end.
  for (;;) {
    const some = await new Promise<FileSystemEntry[]>((found, failed) => reader.readEntries(found, failed))
    if (some.length === 0) return
    for (const entry of some) {
      if (isFolder(entry)) yield readable(entry)
      else
        yield {
          kind: 'file',
          name: entry.name,
          getFile: () => new Promise((found, failed) => (entry as FileSystemFileEntry).file(found, failed)),
        }
    }
  }
}

function isFolder(entry: FileSystemEntry | null): entry is FileSystemDirectoryEntry {
  return entry?.isDirectory === true
}
