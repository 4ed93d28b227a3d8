import { MAX_FOLDER_ENTRIES } from '../../../shared/files/folder-uploads.ts'
import { splitFolderPath } from '../file-names.ts'

/** One file or folder of a folder that was chosen on this device. */
export interface FolderTreeEntry {
  /** From the chosen folder down, with "/" between the names. */
  path: string
  name: string
  /** The path of the folder above; empty for the chosen one. */
  parent: string
  /** Folders have none. */
  file?: File
}

/** What browsers give of a folder that was chosen, or dropped on the page. */
export interface ReadableFolder {
  kind: 'directory'
  name: string
  values(): AsyncIterable<ReadableFolder | { kind: 'file'; name: string; getFile(): Promise<File> }>
}

interface FoundFile {
  path: string
  file: File
}

const TOO_MANY = 'Choose a folder with up to 1,000 files and folders.'

/** What was found as one tree: the chosen folder first, and every folder before its contents. */
export function buildFolderTree(files: FoundFile[], folders: string[] = []): FolderTreeEntry[] {
  const entries = new Map<string, FolderTreeEntry>()
  const add = (parts: string[], file?: File) => {
    const path = parts.join('/')
    const known = entries.get(path)
    if (known && file) throw new Error('The folder selection contains duplicate paths.')
    if (known?.file) throw new Error('A file and a folder have the same path.')
    if (known) return
    entries.set(path, { path, name: parts.at(-1)!, parent: parts.slice(0, -1).join('/'), file })
  }
  const addFolders = (parts: string[]) => {
    for (let depth = 1; depth <= parts.length; depth++) add(parts.slice(0, depth))
  }
  // Names from a Mac are decomposed: mail servers would take the same name in other letters for another one.
  for (const path of folders) addFolders(splitFolderPath(path.normalize()))
  for (const { path, file } of files) {
    const parts = splitFolderPath(path.normalize())
    if (parts.length < 2) throw new Error('Choose a folder, including its parent directory.')
    addFolders(parts.slice(0, -1))
    add(parts, file)
  }
  const tree = [...entries.values()]
  if (tree.length > MAX_FOLDER_ENTRIES) throw new Error(TOO_MANY)
  if (tree.filter(({ parent }) => parent === '').length !== 1) throw new Error('Choose exactly one folder.')
  const depth = ({ path }: FolderTreeEntry) => path.split('/').length
  return tree.sort((one, other) => depth(one) - depth(other) || one.path.localeCompare(other.path))
}

/** The same for a folder that the browser opened, with the empty folders in it. */
export async function walkDirectoryHandle(directory: ReadableFolder, signal?: AbortSignal): Promise<FolderTreeEntry[]> {
  const files: FoundFile[] = []
  const folders: string[] = []
  const count = () => {
    signal?.throwIfAborted()
    if (files.length + folders.length > MAX_FOLDER_ENTRIES) throw new Error(TOO_MANY)
  }
  const visit = async (folder: ReadableFolder, path: string) => {
    splitFolderPath(path)
    folders.push(path)
    count()
    for await (const child of folder.values()) {
      const childPath = `${path}/${child.name}`
      if (child.kind === 'directory') await visit(child, childPath)
      else files.push({ path: childPath, file: await child.getFile() })
      count()
    }
  }
  await visit(directory, directory.name)
  return buildFolderTree(files, folders)
}
