import { Readable } from 'node:stream'
import type { FileItem } from '../../../shared/files/files.ts'
import { isWholeNumber } from '../../../shared/lib/json.ts'
import type { Manifest } from '../../http/export-tickets.ts'
import type { OpenArchive } from '../../http/send-download.ts'
import { zipSize, zipStream } from '../../http/zip-stream.ts'
import { BlobBatches, getSmallBlobs } from '../../jmap/blob-batches.ts'
import { openBlob } from '../../jmap/blobs.ts'
import { BLOB } from '../../jmap/capabilities.ts'
import { batches } from '../../jmap/ids.ts'
import { maxObjectsPerCall } from '../../jmap/limits.ts'
import { Failure } from '../../lib/failure.ts'
import { yieldToEventLoop } from '../../lib/yield-to-event-loop.ts'
import { allNodes } from '../all-nodes.ts'
import { chosenFiles } from '../browsing/chosen-files.ts'
import { type FileNode, fileRevision } from '../file-node.ts'
import type { FileTree } from '../file-tree.ts'
import type { FilesJmap } from '../files-jmap.ts'
import { archiveName, type UsedNames } from './archive-name.ts'

export const FILE_EXPORT_LIMIT = 10_000
const DEEPEST = 128
const LONGEST_PATH = 16_384
const LARGEST_INDEX = 8_388_608
/** What an entry takes up beside its names. */
const ENTRY_BYTES = 256

interface ExportedItem {
  id: string
  revision: string
  /** Its path in the archive; that of a folder ends with "/". */
  name: string
  /** Zero for folders. */
  size: number
  /** Empty for folders. */
  blobId: string
  modified: string
}

export interface FileExportManifest extends Manifest {
  files: ExportedItem[]
  /** Before anything of it was read. */
  state: string
  /** How many of the entries are files. */
  count: number
  folders: number
  renamed: number
}

/** Hands out chosen files and folders, with all that is in them, as one ZIP. */
export class FileExports {
  readonly #files: FilesJmap

  constructor(files: FilesJmap) {
    this.#files = files
  }

  /** Works out what the archive will hold, and under which names. */
  async prepare(ids: unknown, signal?: AbortSignal): Promise<FileExportManifest> {
    if (!Array.isArray(ids) || ids.length === 0)
      throw new Failure(400, 'INVALID_FILE_SELECTION', 'Select files or folders to download.')
    const { state } = await this.#files.get([])
    const { items } = await chosenFiles(this.#files, ids)
    // Also one whose folder another program has just removed.
    if (items.length < ids.length) throw exportChanged()
    const roots = items.filter(({ ancestorIds }) => !ancestorIds.some((id) => ids.includes(id)))
    const list = new ExportList()
    const used: UsedNames = new Map()
    const { tree } = await this.#files.get(roots.map(({ id }) => id))
    for (const { id } of roots) {
      signal?.throwIfAborted()
      const root = tree.find(id)
      if (!root) throw exportChanged()
      if (tree.item(root).kind === 'folder') await this.#addFolder(list, root, tree, used)
      else list.add(root, tree, { path: '', depth: 0, used })
    }
    const { content } = list
    const [first] = content.files
    const name = roots.length === 1 && first?.name.endsWith('/') ? first.name.slice(0, -1) : 'Tavro-files'
    return { accountId: this.#files.account.id, name: `${name}.zip`, state, ...content }
  }

  /** Opens the archive when all that it holds is still as it was prepared; its first file is under way then. */
  async open(manifest: FileExportManifest, signal?: AbortSignal): Promise<OpenArchive> {
    await this.#checkUnchanged(manifest)
    const { files } = manifest
    const first = files.findIndex(({ blobId }) => blobId !== '')
    const portions = new BlobBatches(files, (_, small) => this.#smallFiles(small))
    const begun = first < 0 ? undefined : await beginning(this.#read(portions, files, first, signal))
    const archive = zipStream(files, (index) =>
      index === first && begun ? begun : this.#read(portions, files, index, signal),
    )
    const checked = heldBack(archive, () => this.#checkUnchanged(manifest))
    return { stream: Readable.from(checked, { objectMode: false, highWaterMark: 65_536 }), size: zipSize(files) }
  }

  async #addFolder(list: ExportList, root: FileNode, above: FileTree, used: UsedNames): Promise<void> {
    const most = FILE_EXPORT_LIMIT - list.content.files.length
    const nodes = await allNodes(this.#files, { filter: { ancestorId: root.id }, most, tooMany })
    const found = nodes.filter((node): node is FileNode => node.id !== root.id)
    const tree = above.with(this.#files.treeOf(found))
    const inside = Map.groupBy(found, ({ parentId }) => parentId)
    const before = list.content.files.length
    const visit = async (node: FileNode, place: ArchivePlace) => {
      await yieldToEventLoop()
      const path = list.add(node, tree, place)
      const contents = (inside.get(node.id) ?? []).sort((a, b) => (String(a.name) < String(b.name) ? -1 : 1))
      const names: UsedNames = new Map()
      for (const inner of contents) await visit(inner, { path, depth: place.depth + 1, used: names })
    }
    await visit(root, { path: '', depth: 0, used })
    // Something was moved while the list was read.
    if (list.content.files.length - before !== found.length + 1) throw exportChanged()
  }

  /** Others may save whatever they like, but for what is in the archive. */
  async #checkUnchanged({ state, files }: FileExportManifest): Promise<void> {
    if ((await this.#files.get([])).state === state) return
    for (const batch of batches(files, maxObjectsPerCall(this.#files.connection))) {
      const { tree } = await this.#files.get(batch.map(({ id }) => id))
      for (const { id, revision } of batch) {
        const node = tree.find(id)
        if (!node || fileRevision(node) !== revision || !tree.item(node).rights.mayRead) throw exportChanged()
      }
    }
  }

  async #smallFiles(small: ExportedItem[]): Promise<Map<string, Buffer>> {
    const { account, connection, call } = this.#files
    const tells = account.personal && connection.session.accountCapabilities[account.id]?.[BLOB] !== undefined
    return tells
      ? getSmallBlobs(
          call,
          small.filter(({ blobId }) => blobId !== ''),
        )
      : new Map()
  }

  async *#read(
    portions: BlobBatches<ExportedItem>,
    files: ExportedItem[],
    index: number,
    signal?: AbortSignal,
  ): AsyncGenerator<Uint8Array, undefined> {
    const bytes = await portions.bytesOf(index)
    if (bytes) {
      yield bytes
      return
    }
    const { blobId, size } = files[index]!
    const blob = { accountId: this.#files.account.id, blobId, name: 'File', size }
    const download = await openBlob(this.#files.connection, blob, { signal })
    try {
      yield* download.stream
    } finally {
      download.cancel()
    }
  }
}

interface ArchivePlace {
  /** Of the folder, with its final "/"; empty at the top. */
  path: string
  depth: number
  used: UsedNames
}

/** The entries of an archive in their order, each folder before what is in it. */
class ExportList {
  readonly content = { files: [] as ExportedItem[], bytes: 0, count: 0, folders: 0, renamed: 0 }
  #index = 0

  /** Gives the path under which the contents of a folder go. */
  add(node: FileNode, tree: FileTree, { path, depth, used }: ArchivePlace): string {
    const { content } = this
    if (content.files.length >= FILE_EXPORT_LIMIT || depth > DEEPEST) throw tooMany()
    const item = tree.item(node)
    checkExportable(item)
    const name = archiveName(item.name, used)
    const isFolder = item.kind === 'folder'
    const entry = {
      id: node.id,
      revision: item.revision,
      name: path + name + (isFolder ? '/' : ''),
      size: isFolder ? 0 : (item.size ?? 0),
      modified: item.modified,
      blobId: isFolder ? '' : String(node.blobId),
    }
    const pathBytes = Buffer.byteLength(entry.name)
    if (pathBytes > LONGEST_PATH) throw tooLarge('A folder path is too long. Download a smaller subfolder instead.')
    this.#index += pathBytes + Buffer.byteLength(node.id) + ENTRY_BYTES
    if (this.#index > LARGEST_INDEX)
      throw tooLarge('The folder index is too large. Download smaller folders separately.')
    content.files.push(entry)
    content.bytes += entry.size
    if (!isWholeNumber(content.bytes)) throw tooLarge('This selection is too large. Download smaller folders separately.')
    if (isFolder) content.folders++
    else content.count++
    if (name !== item.name) content.renamed++
    return entry.name
  }
}

function checkExportable({ kind, rights, downloadable }: FileItem): void {
  if (!rights.mayRead || (kind === 'file' && !downloadable))
    throw new Failure(
      403,
      'FILE_PERMISSION',
      'One of the selected items cannot be downloaded with your current permissions.',
    )
  if (kind !== 'file' && kind !== 'folder')
    throw new Failure(
      400,
      'FILE_EXPORT_TYPE',
      'This selection contains a symbolic link or unsupported item. Select regular files and folders without links.',
    )
}

/** Content whose first bytes are there already. */
async function beginning(content: AsyncGenerator<Uint8Array, undefined>): Promise<AsyncGenerator<Uint8Array>> {
  const first = await content.next()
  return (async function* () {
    if (first.done) return
    yield first.value
    yield* content
  })()
}

/** Keeps the last bytes until all has proved right, so that nobody takes a broken archive for a whole one. */
async function* heldBack(archive: AsyncIterable<Uint8Array>, prove: () => Promise<void>): AsyncGenerator<Uint8Array> {
  let held: Uint8Array | undefined
  for await (const chunk of archive) {
    if (held) yield held
    held = chunk
  }
  await prove()
  if (held) yield held
}

function exportChanged(): Failure {
  return new Failure(
    409,
    'FILES_CHANGED',
    'Files changed during ZIP preparation or download. Prepare the selection again.',
  )
}

function tooMany(): Failure {
  return tooLarge('This selection exceeds 10,000 items or 128 folder levels. Download smaller folders separately.')
}

function tooLarge(message: string): Failure {
  return new Failure(400, 'FILE_EXPORT_LIMIT', message)
}
