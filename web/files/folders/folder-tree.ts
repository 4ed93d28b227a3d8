import { MAX_FOLDER_ENTRIES } from '../../../shared/files/folder-uploads.ts'
import { splitFolderPath } from '../file-names.ts'

/** A file or folder in a folder that the user has chosen on this device. */
export interface FolderTreeEntry {
  /** Starts with the name of the chosen folder, with "/" between the names. */
  path: string
  name: string
  /** The path of the parent folder. Empty for the chosen folder itself. */
  parent: string
  /** Undefined for folders. */
  file?: File
}

/** The common part of the browser APIs for folders that were chosen or dropped. */
export interface ReadableFolder {
  kind: 'directory'
  name: string
  values(): AsyncIterable<ReadableFolder | { kind: 'file'; name: string; getFile(): Promise<File> }>
}

interface FileWithPath {
  path: string
  file: File
}

const TOO_MANY_MESSAGE = 'Choose a folder with up to 1,000 files and folders.'

/** Where macOS stores the icon of a folder. Some file choosers also return each folder as a file with the name ".". */
const IGNORED_FILES = ['Icon\r', '.']

/** Builds a tree from a list of files. It starts with the chosen folder, and each folder comes before its contents. */
export function buildFolderTree(files: FileWithPath[], folders: string[] = []): FolderTreeEntry[] {
  const entries = new Map<string, FolderTreeEntry>()
  const add = (parts: string[], file?: File) => {
    const path = parts.join('/')
    const existing = entries.get(path)
    if (existing && file) throw new Error('The folder selection contains duplicate paths.')
    if (existing?.file) throw new Error('A file and a folder have the same path.')
    if (existing) return
    entries.set(path, { path, name: parts.at(-1)!, parent: parts.slice(0, -1).join('/'), file })
  }
  const addFolders = (parts: string[]) => {
    for (let depth = 1; depth <= parts.length; depth++) add(parts.slice(0, depth))
  }
  // Macs decompose accented characters, and mail servers would treat the result as a different name.
  for (const path of folders) addFolders(splitFolderPath(path.normalize()))
  for (const { path, file } of files) {
    if (IGNORED_FILES.some((name) => path.endsWith(`/${name}`))) continue
    const parts = splitFolderPath(path.normalize())
    if (parts.length < 2) throw new Error('Choose a folder, including its parent directory.')
    addFolders(parts.slice(0, -1))
    add(parts, file)
  }
  const tree = [...entries.values()]
  if (tree.length > MAX_FOLDER_ENTRIES) throw new Error(TOO_MANY_MESSAGE)
  if (tree.filter(({ parent }) => parent === '').length !== 1) throw new Error('Choose exactly one folder.')
  const depth = ({ path }: FolderTreeEntry) => path.split('/').length
  return tree.sort((one, other) => depth(one) - depth(other) || one.path.localeCompare(other.path))
}

/** Reads a folder from a browser API, including empty folders. */
export async function walkDirectoryHandle(directory: ReadableFolder, signal?: AbortSignal): Promise<FolderTreeEntry[]> {
  const files: FileWithPath[] = []
  const folders: string[] = []
  const checkCount = () => {
    signal?.throwIfAborted()
    if (files.length + folders.length > MAX_FOLDER_ENTRIES) throw new Error(TOO_MANY_MESSAGE)
  }
  const visit = async (folder: ReadableFolder, path: string) => {
    splitFolderPath(path)
    folders.push(path)
    checkCount()
    for await (const child of folder.values()) {
      const childPath = `${path}/${child.name}`
      if (child.kind === 'directory') await visit(child, childPath)
      else files.push({ path: childPath, file: await child.getFile() })
      checkCount()
    }
  }
  await visit(directory, directory.name)
  return buildFolderTree(files, folders)
}
