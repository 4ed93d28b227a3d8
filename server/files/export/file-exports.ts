/*
 * Turns selected file and folder ids into a ZIP download in two steps. `prepare` walks the folders
 * and records the name, size and revision of each entry in a manifest, without reading contents.
 * `open` compares that manifest with the server and streams the contents in the same order.
 * Entries are addressed by their index in `files`, so the order must not change between the steps.
 * The comparison is repeated before the last bytes are sent, and a difference ends the export with
 * `FILES_CHANGED`.
 */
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
import { readFileCollection } from '../browsing/file-collection.ts'
import { type FileNode, fileRevision } from '../file-node.ts'
import type { FileTree } from '../file-tree.ts'
import type { FilesJmap } from '../files-jmap.ts'
import { readAllNodes } from '../read-all-nodes.ts'
import { archiveName, type UsedNames } from './archive-name.ts'

/**
 * Counts files and folders together. The message in `tooMany` repeats this number and the maximum
 * depth, so they have to be changed together.
 */
export const FILE_EXPORT_LIMIT = 10_000
const MAX_DEPTH = 128
const MAX_PATH_BYTES = 16_384
/**
 * Limits the sum over all entries. With 10,000 entries, about 838 bytes remain for each, of which
 * 256 are the fixed part and the rest is for its path and id.
 */
const MAX_INDEX_BYTES = 8_388_608
/** The size of an entry in the index, in addition to its names. */
const ENTRY_BYTES = 256

interface ExportedItem {
  id: string
  revision: string
  /** Its path in the archive. Those of folders end with "/". */
  name: string
  /** Zero for folders. */
  size: number
  /** Empty for folders. */
  blobId: string
  modified: string
}

export interface FileExportManifest extends Manifest {
  files: ExportedItem[]
  /** The state before the files were read. */
  state: string
  /** The number of files. */
  count: number
  folders: number
  renamed: number
}

/** Exports selected files and folders, with their contents, as a ZIP archive. */
export class FileExports {
  readonly #files: FilesJmap

  constructor(files: FilesJmap) {
    this.#files = files
  }

  /** Determines the entries of the archive and their names. */
  async prepare(ids: unknown, signal?: AbortSignal): Promise<FileExportManifest> {
    if (!Array.isArray(ids) || ids.length === 0)
      throw new Failure(400, 'INVALID_FILE_SELECTION', 'Select files or folders to download.')
    // The state has to be read before the items. If something changes in between, the state is
    // then already outdated, and `#checkUnchanged` compares the revisions instead of skipping
    // them.
    const { state } = await this.#files.get([])
    const { items } = await readFileCollection(this.#files, ids)
    // An item may be missing because another program has just deleted its folder.
    if (items.length < ids.length) throw exportChanged()
    // Drops items that are inside another selected folder, which will include them anyway.
    // Otherwise they would appear twice in the archive.
    const roots = items.filter(({ ancestorIds }) => !ancestorIds.some((id) => ids.includes(id)))
    const list = new EntryList()
    // Shared by all roots, because they end up side by side at the top level of the archive even
    // if they come from different folders.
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
    // The first entry belongs to the first root. A single folder `A/` therefore gives `A.zip`,
    // while a single file or several roots get the general name.
    const [first] = content.files
    const name = roots.length === 1 && first?.name.endsWith('/') ? first.name.slice(0, -1) : 'Tavro-files'
    return { accountId: this.#files.account.id, name: `${name}.zip`, state, ...content }
  }

  /**
   * Opens the archive unless one of its files has changed since it was prepared. The first file is already being read
   * then.
   */
  async open(manifest: FileExportManifest, signal?: AbortSignal): Promise<OpenArchive> {
    await this.#checkUnchanged(manifest)
    const { files } = manifest
    // Folders have no blob and are skipped. The result is -1 if the selection contains only
    // folders, and then nothing is read in advance.
    const first = files.findIndex(({ blobId }) => blobId !== '')
    const blobBatches = new BlobBatches(files, (_, items) => this.#getSmallFiles(items))
    const firstContent = first < 0 ? undefined : await startReading(this.#read(blobBatches, files, first, signal))
    // The first file has to continue with the generator that was already started. A new one would
    // request its contents again.
    const archive = zipStream(files, (index) =>
      index === first && firstContent ? firstContent : this.#read(blobBatches, files, index, signal),
    )
    const checkedArchive = checkBeforeEnd(archive, () => this.#checkUnchanged(manifest))
    // Without `objectMode: false`, `Readable.from` would count chunks instead of bytes for the
    // high-water mark. The size is calculated from the manifest alone, so it is known before the
    // contents are read.
    return { stream: Readable.from(checkedArchive, { objectMode: false, highWaterMark: 65_536 }), size: zipSize(files) }
  }

  async #addFolder(list: EntryList, root: FileNode, above: FileTree, used: UsedNames): Promise<void> {
    // Earlier roots use up part of the limit: after 4 entries, 9,996 remain.
    const maxNodes = FILE_EXPORT_LIMIT - list.content.files.length
    const nodes = await readAllNodes(this.#files, { filter: { ancestorId: root.id }, maxNodes, tooMany })
    // `visit` adds the root itself, and the count at the end expects it to be absent here.
    const contents = nodes.filter((node): node is FileNode => node.id !== root.id)
    // The folders above the root must stay in the tree, since `item` needs the complete path to
    // determine the rights.
    const tree = above.merge(this.#files.createTree(contents))
    const childrenOf = Map.groupBy(contents, ({ parentId }) => parentId)
    // Nodes whose parent isn't in the list are never visited. The walk then adds fewer entries
    // than the contents plus the root, which reveals the gap.
    const entriesBefore = list.content.files.length
    const visit = async (node: FileNode, location: ArchiveLocation) => {
      await yieldToEventLoop()
      const path = list.add(node, tree, location)
      // Compares UTF-16 code units, so `Inner` comes before `a.txt`. The order also decides which
      // of two clashing names gets a number.
      const children = (childrenOf.get(node.id) ?? []).sort((a, b) => (String(a.name) < String(b.name) ? -1 : 1))
      const names: UsedNames = new Map()
      for (const inner of children) await visit(inner, { path, depth: location.depth + 1, used: names })
    }
    await visit(root, { path: '', depth: 0, used })
    // An item was moved while the list was being read.
    if (list.content.files.length - entriesBefore !== contents.length + 1) throw exportChanged()
  }

  /** Other files in the account may change. */
  async #checkUnchanged({ state, files }: FileExportManifest): Promise<void> {
    // The same state means that nothing in the account has changed, which saves reading all
    // entries again.
    if ((await this.#files.get([])).state === state) return
    for (const batch of batches(files, maxObjectsPerCall(this.#files.connection))) {
      const { tree } = await this.#files.get(batch.map(({ id }) => id))
      for (const { id, revision } of batch) {
        const node = tree.find(id)
        // The revision doesn't cover rights, so a withdrawn right to read has to be checked
        // separately.
        if (!node || fileRevision(node) !== revision || !tree.item(node).rights.mayRead) throw exportChanged()
      }
    }
  }

  async #getSmallFiles(items: ExportedItem[]): Promise<Map<string, Buffer>> {
    const { account, connection, call } = this.#files
    // In other accounts, or without this capability, the map stays empty and `#read` downloads
    // each file separately.
    const canGetBlobs = account.personal && connection.session.accountCapabilities[account.id]?.[BLOB] !== undefined
    return canGetBlobs
      ? getSmallBlobs(
          call,
          items.filter(({ blobId }) => blobId !== ''),
        )
      : new Map()
  }

  async *#read(
    blobBatches: BlobBatches<ExportedItem>,
    files: ExportedItem[],
    index: number,
    signal?: AbortSignal,
  ): AsyncGenerator<Uint8Array, undefined> {
    const bytes = await blobBatches.bytesOf(index)
    // An empty buffer is truthy too, so an empty file from a batch doesn't cause a download.
    if (bytes) {
      yield bytes
      return
    }
    const { blobId, size } = files[index]!
    const blob = { accountId: this.#files.account.id, blobId, name: 'File', size }
    const download = await openBlob(this.#files.connection, blob, { signal })
    try {
      // If the consumer stops early, the generator is closed at this point and the `finally` block
      // still cancels the download.
      yield* download.stream
    } finally {
      download.cancel()
    }
  }
}

interface ArchiveLocation {
  /** The path of the folder, with a "/" at the end. Empty at the top level. */
  path: string
  depth: number
  used: UsedNames
}

/** The entries of an archive. Each folder comes before its contents. */
class EntryList {
  readonly content = { files: [] as ExportedItem[], bytes: 0, count: 0, folders: 0, renamed: 0 }
  #indexBytes = 0

  /** Returns the path of the new entry, with which the paths of its contents start. */
  add(node: FileNode, tree: FileTree, { path, depth, used }: ArchiveLocation): string {
    const { content } = this
    // Checked before the entry is added: the 10,000th still fits, the next one fails. Roots have
    // depth 0, so depth 128 is still allowed.
    if (content.files.length >= FILE_EXPORT_LIMIT || depth > MAX_DEPTH) throw tooMany()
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
    // Measured in UTF-8 bytes, not characters: `É` counts as 2.
    const pathBytes = Buffer.byteLength(entry.name)
    if (pathBytes > MAX_PATH_BYTES) throw tooLarge('A folder path is too long. Download a smaller subfolder instead.')
    this.#indexBytes += pathBytes + Buffer.byteLength(node.id) + ENTRY_BYTES
    if (this.#indexBytes > MAX_INDEX_BYTES)
      throw tooLarge('The folder index is too large. Download smaller folders separately.')
    content.files.push(entry)
    content.bytes += entry.size
    if (!isWholeNumber(content.bytes))
      throw tooLarge('This selection is too large. Download smaller folders separately.')
    if (isFolder) content.folders++
    else content.count++
    // Counts names that were cleaned as well as those that got a number because of a clash.
    if (name !== item.name) content.renamed++
    return entry.name
  }
}

function checkExportable({ kind, rights, downloadable }: FileItem): void {
  // Folders are never `downloadable`, so that flag is only required of files.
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

/** Starts to read a file, so that errors occur before the response begins. */
async function startReading(content: AsyncGenerator<Uint8Array, undefined>): Promise<AsyncGenerator<Uint8Array>> {
  // An error from the server is thrown here, while the caller still awaits. The chunk is kept and
  // passed on first below.
  const first = await content.next()
  return (async function* () {
    if (first.done) return
    yield first.value
    yield* content
  })()
}

/**
 * Holds back the last bytes until the check has succeeded, so that nobody mistakes an inconsistent archive for a
 * complete one.
 */
async function* checkBeforeEnd(
  archive: AsyncIterable<Uint8Array>,
  check: () => Promise<void>,
): AsyncGenerator<Uint8Array> {
  // Output is one chunk behind: with three chunks, the second releases the first, the third
  // releases the second, and the third itself waits for the check.
  let lastChunk: Uint8Array | undefined
  for await (const chunk of archive) {
    if (lastChunk) yield lastChunk
    lastChunk = chunk
  }
  // If this throws, the stream fails and the client has received fewer bytes than the announced
  // size.
  await check()
  if (lastChunk) yield lastChunk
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
