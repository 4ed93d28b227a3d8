import { FILE_RIGHTS, type FileRight } from '../../shared/files/files.ts'
import type { SeedFile } from '../seed.ts'
import type { Blobs, Origin } from './blobs.ts'
import { Collection } from './collection.ts'
import type { Journal } from './journal.ts'
import { allRights, type Rights, type Shares } from './sharing.ts'

/** The rights of who may only look at something. */
export const readOnly: Rights<FileRight> = { ...allRights(FILE_RIGHTS, false), mayRead: true }

export interface FileNode {
  id: string
  parentId: string | null
  kind: 'directory' | 'file' | 'symlink'
  name: string
  /** Each file has a blob of its own, whatever it was made from. */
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
      const node = this.#at(path.split('/'), modified.getTime(), content !== undefined)
      if (content !== undefined)
        this.setContent(node, typeof content === 'string' ? { source: Buffer.from(content) } : content)
      node.type = type
    }
  }

  add(node: Omit<FileNode, 'id'>): FileNode {
    const added = this.nodes.add({ ...node, id: this.nodes.newId() })
    this.childrenOf(added.parentId).add(added)
    return added
  }

  /** Gives a file its bytes; equal ones leave its blob as it is, others end it. */
  setContent(node: FileNode, origin: Origin): void {
    const before = this.contentOf(node)
    const { source } = origin
    if (before?.equals(source)) return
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
    this.nodes.changed(node.id)
  }

  remove(node: FileNode): void {
    if (node.blobId) this.#blobs.remove(node.blobId)
    this.childrenOf(node.parentId).delete(node)
    this.nodes.remove(node.id)
  }

  childrenOf(parentId: string | null): Set<FileNode> {
    const found = this.#children.get(parentId) ?? new Set()
    this.#children.set(parentId, found)
    return found
  }

  /** All that lies in a folder, the deepest first. */
  below(node: FileNode): FileNode[] {
    return [...this.childrenOf(node.id)].flatMap((child) => [...this.below(child), child])
  }

  /** The folders that something lies in, the nearest first. */
  above({ parentId }: FileNode): FileNode[] {
    const parent = parentId === null ? undefined : this.nodes.get(parentId)
    return parent ? [parent, ...this.above(parent)] : []
  }

  /** All that folders show: of several items with one name, which two programs can make at one moment, only one. */
  shown(): Set<FileNode> {
    const places = new Map(this.nodes.all().map((node) => [JSON.stringify([node.parentId, node.name]), node]))
    return new Set(places.values())
  }

  octets(): number {
    return this.nodes.all().reduce((sum, { size }) => sum + (size ?? 0), 0)
  }

  /** The node at a path of names joined by "/", as people know them: some are stored as addresses have them. */
  find(path: string): FileNode | undefined {
    return this.findStored(path.split('/'), (name, stored) => name === stored || name === readAddress(stored))
  }

  findStored(names: string[], isSame = (name: string, stored: string) => name === stored): FileNode | undefined {
    let found: FileNode | undefined
    for (const name of names) {
      const children = [...this.childrenOf(found?.id ?? null)]
      found = children.find((node) => isSame(name, node.name))
      if (!found) return undefined
    }
    return found
  }

  /**
   * What a user may do with a node. Older servers count only what was granted on the node itself; on newer ones a grant
   * on a folder holds for all below it.
   */
  rightsOf(node: FileNode, user: { id: string }, isNewer: boolean): Rights<FileRight> {
    if (user.id === this.#ownerId) return allRights(FILE_RIGHTS)
    const granting = isNewer ? [node, ...this.above(node)] : [node]
    const granted = granting.find(({ shareWith }) => shareWith.has(user.id))
    return granted?.shareWith.get(user.id) ?? allRights(FILE_RIGHTS, false)
  }

  /** On older servers a folder that may be read opens itself and what lies directly in it. */
  maySee(node: FileNode, user: { id: string }, isNewer: boolean): boolean {
    if (this.rightsOf(node, user, isNewer).mayRead) return true
    const parent = isNewer || node.parentId === null ? undefined : this.nodes.get(node.parentId)
    return parent !== undefined && this.rightsOf(parent, user, isNewer).mayRead
  }

  isSharedWith(user: { id: string }): boolean {
    return this.nodes.all().some(({ shareWith }) => shareWith.get(user.id)?.mayRead)
  }

  #at(names: string[], time: number, isFile: boolean): FileNode {
    const parents = names.slice(0, -1)
    const parentId = parents.length > 0 ? this.#at(parents, time, false).id : null
    const name = names.at(-1)!
    const known = [...this.childrenOf(parentId)].find((node) => node.name === name)
    return known ?? this.add({ ...blankNode(time), parentId, name, kind: isFile ? 'file' : 'directory' })
  }
}

function readAddress(name: string): string | undefined {
  try {
    return decodeURIComponent(name)
  } catch {
    return undefined
  }
}

export function blankNode(time: number): Omit<FileNode, 'id'> {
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
