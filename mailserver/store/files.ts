import { FILE_RIGHTS, type FileRight } from '../../shared/files/files.ts'
import type { SeedFile } from '../seed.ts'
import type { Blobs, Origin } from './blobs.ts'
import { Collection } from './collection.ts'
import type { Journal } from './journal.ts'
import { allRights, type Rights, type Shares } from './sharing.ts'

/** The rights of a user who can only read. */
export const READ_ONLY_RIGHTS: Rights<FileRight> = { ...allRights(FILE_RIGHTS, false), mayRead: true }

export interface FileNode {
  id: string
  parentId: string | null
  kind: 'directory' | 'file' | 'symlink'
  name: string
  /** Each file has its own blob, even if it was created from another one. */
  blobId: string | null
  size: number | null
  type: string | null
  target: unknown
  executable: boolean | null
  created: number
  modified: number
  shareWith: Shares<FileRight>
}

/** The files and folders of an account. */
export class Files {
  readonly nodes: Collection<FileNode>
  readonly #blobs: Blobs
  readonly #ownerId: string
  readonly #children = new Map<string | null, Set<FileNode>>()

  constructor(journal: Journal, blobs: Blobs, ownerId: string, seeds: Iterable<SeedFile>) {
    this.nodes = new Collection<FileNode>(journal, 'FileNode')
    this.#blobs = blobs
    this.#ownerId = ownerId
    for (const { path, content, type = null, modified = new Date() } of seeds) {
      const node = this.#findOrCreate(path.split('/'), modified.getTime(), content !== undefined)
      if (content !== undefined)
        this.setContent(node, typeof content === 'string' ? { source: Buffer.from(content) } : content)
      node.type = type
    }
  }

  add(node: Omit<FileNode, 'id'>): FileNode {
    const newNode = this.nodes.add({ ...node, id: this.nodes.newId() })
    this.childrenOf(newNode.parentId).add(newNode)
    return newNode
  }

  /**
   * Sets the content of a file. Unless the bytes are the same, the file gets a new blob, and the old one is deleted.
   */
  setContent(node: FileNode, origin: Origin): void {
    const current = this.contentOf(node)
    const { source } = origin
    if (current?.equals(source)) return
    if (node.blobId) this.#blobs.remove(node.blobId)
    const type = node.type ?? 'application/octet-stream'
    node.blobId = this.#blobs.add({ accountId: this.#ownerId, type, origin, nodeId: node.id }).id
    node.size = source.length
  }

  contentOf({ blobId }: FileNode): Buffer | undefined {
    return blobId === null ? undefined : this.#blobs.find(blobId)?.blob.origin.source
  }

  change(node: FileNode, changes: Partial<FileNode>): void {
    this.childrenOf(node.parentId).delete(node)
    Object.assign(node, changes)
    this.childrenOf(node.parentId).add(node)
    this.nodes.recordUpdate(node.id)
  }

  remove(node: FileNode): void {
    if (node.blobId) this.#blobs.remove(node.blobId)
    this.childrenOf(node.parentId).delete(node)
    this.nodes.remove(node.id)
  }

  childrenOf(parentId: string | null): Set<FileNode> {
    const children = this.#children.get(parentId) ?? new Set()
    this.#children.set(parentId, children)
    return children
  }

  /** Returns everything in a folder, the deepest nodes first. */
  descendantsOf(node: FileNode): FileNode[] {
    return [...this.childrenOf(node.id)].flatMap((child) => [...this.descendantsOf(child), child])
  }

  /** Returns the folders that contain a node, the nearest first. */
  ancestorsOf({ parentId }: FileNode): FileNode[] {
    const parent = parentId === null ? undefined : this.nodes.get(parentId)
    return parent ? [parent, ...this.ancestorsOf(parent)] : []
  }

  /**
   * Returns the nodes that appear in folders. Two programs can create nodes with the same name at the same time. Only
   * one of them appears.
   */
  listedNodes(): Set<FileNode> {
    const nodesByName = new Map(this.nodes.all().map((node) => [JSON.stringify([node.parentId, node.name]), node]))
    return new Set(nodesByName.values())
  }

  totalSize(): number {
    return this.nodes.all().reduce((sum, { size }) => sum + (size ?? 0), 0)
  }

  /** Returns the node at a path of names separated by "/". Stored names may be percent-encoded. */
  find(path: string): FileNode | undefined {
    return this.findByStoredNames(path.split('/'), (name, stored) => name === stored || name === decodeName(stored))
  }

  findByStoredNames(names: string[], isSame = (name: string, stored: string) => name === stored): FileNode | undefined {
    let current: FileNode | undefined
    for (const name of names) {
      const children = [...this.childrenOf(current?.id ?? null)]
      current = children.find((node) => isSame(name, node.name))
      if (!current) return undefined
    }
    return current
  }

  /**
   * Returns a user's rights to a node. In the older draft only shares of the node itself count, in the newer one also
   * those of the folders that contain it.
   */
  rightsOf(node: FileNode, user: { id: string }, isNewerDraft: boolean): Rights<FileRight> {
    if (user.id === this.#ownerId) return allRights(FILE_RIGHTS)
    const candidates = isNewerDraft ? [node, ...this.ancestorsOf(node)] : [node]
    const sharedNode = candidates.find(({ shareWith }) => shareWith.has(user.id))
    return sharedNode?.shareWith.get(user.id) ?? allRights(FILE_RIGHTS, false)
  }

  /** Whether a user can see a node. In the older draft, access to a folder includes the nodes directly in it. */
  canSee(node: FileNode, user: { id: string }, isNewerDraft: boolean): boolean {
    if (this.rightsOf(node, user, isNewerDraft).mayRead) return true
    const parent = isNewerDraft || node.parentId === null ? undefined : this.nodes.get(node.parentId)
    return parent !== undefined && this.rightsOf(parent, user, isNewerDraft).mayRead
  }

  isSharedWith(user: { id: string }): boolean {
    return this.nodes.all().some(({ shareWith }) => shareWith.get(user.id)?.mayRead)
  }

  #findOrCreate(names: string[], time: number, isFile: boolean): FileNode {
    const parents = names.slice(0, -1)
    const parentId = parents.length > 0 ? this.#findOrCreate(parents, time, false).id : null
    const name = names.at(-1)!
    const existing = [...this.childrenOf(parentId)].find((node) => node.name === name)
    return existing ?? this.add({ ...emptyNode(time), parentId, name, kind: isFile ? 'file' : 'directory' })
  }
}

function decodeName(name: string): string | undefined {
  try {
    return decodeURIComponent(name)
  } catch {
    return undefined
  }
}

export function emptyNode(time: number): Omit<FileNode, 'id'> {
  return {
    parentId: null,
    kind: 'directory',
    name: '',
    blobId: null,
    size: null,
    type: null,
    target: null,
    executable: null,
    created: time,
    modified: time,
    shareWith: new Map(),
  }
}
