import type { FileAccount } from '../../shared/accounts/session.ts'
import { FILE_RIGHTS, type FileItem, type FileRight, type FolderName } from '../../shared/files/files.ts'
import { isObject, isWholeNumber } from '../../shared/lib/json.ts'
import { decodeFileName } from '../jmap/file-names.ts'
import { isId } from '../jmap/ids.ts'
import { shortText } from '../jmap/responses.ts'
import { Failure } from '../lib/failure.ts'
import { type FileNode, fileKind, fileRevision, isLegacyForm, mediaTypeOf } from './file-node.ts'

const MAX_DEPTH = 256

/** What the connection allows, regardless of the rights to each file. */
interface ConnectionAbilities {
  account: FileAccount
  writable: boolean
  canUpload: boolean
  canDownload: boolean
}

/** Files and folders from one response, together with all folders above them. */
export class FileTree {
  readonly #nodes: Map<string, FileNode>
  readonly #abilities: ConnectionAbilities
  /** Cached, since many changes in the same folder need its rights. */
  readonly #items = new WeakMap<FileNode, FileItem>()

  constructor(nodes: FileNode[], abilities: ConnectionAbilities) {
    this.#nodes = new Map(nodes.map((node) => [node.id, node]))
    this.#abilities = abilities
  }

  /** Adds the nodes of another response for the same state. */
  merge(other: FileTree): FileTree {
    return new FileTree([...this.#nodes.values(), ...other.#nodes.values()], this.#abilities)
  }

  find(id: string | null | undefined): FileNode | undefined {
    return this.#nodes.get(id ?? '')
  }

  /**
   * The folder in which the user sees an item. Null at the top level, which in other people's accounts also contains
   * the shared items themselves.
   */
  parentIdOf({ parentId }: FileNode): string | null {
    const isSharedRoot = !this.#abilities.account.personal && !this.find(parentId)
    return isSharedRoot ? null : (parentId ?? null)
  }

  /** The folders that contain a node, starting at the top level. */
  ancestors(node: FileNode): FileNode[] {
    const ancestors = this.#findAncestors(node)
    if (ancestors) return ancestors
    throw new Failure(502, 'INVALID_FILE_PATH', 'The folder path is incomplete. Refresh or open Files again.')
  }

  /** Whether a folder above it was deleted or can't be read. */
  hasMissingAncestor(node: FileNode): boolean {
    return this.#findAncestors(node) === undefined
  }

  #findAncestors(node: FileNode): FileNode[] | undefined {
    const ancestors: FileNode[] = []
    const seenIds = new Set([node.id])
    for (let id = this.parentIdOf(node); id !== null; ) {
      const parent = this.find(id)
      if (!parent || fileKind(parent) !== 'folder' || seenIds.has(id) || ancestors.length === MAX_DEPTH)
        return undefined
      seenIds.add(id)
      ancestors.unshift(parent)
      id = this.parentIdOf(parent)
    }
    return ancestors
  }

  breadcrumbs(folder: FileNode): FolderName[] {
    return [...this.ancestors(folder), folder].map(folderName)
  }

  item(node: FileNode): FileItem {
    const item = this.#items.get(node) ?? this.#describe(node)
    this.#items.set(node, item)
    return item
  }

  #describe(node: FileNode): FileItem {
    const { account, writable, canUpload, canDownload } = this.#abilities
    const kind = fileKind(node)
    const rights = this.#rights(node)
    const role = typeof node.role === 'string' ? node.role.slice(0, 80) : null
    const size = isWholeNumber(node.size) ? node.size : null
    const isChangeable = writable && !role
    // Legacy servers only have one right for all changes. Without `mayRename`, the rights to change contents and to
    // share have no effect.
    const isSharedLegacyNode = isLegacyForm(node) && !account.personal
    const mayWrite = !isSharedLegacyNode || rights.mayRename
    const shareable =
      isChangeable && mayWrite && isObject(node.myRights) && rights.mayShare && Object.hasOwn(node, 'shareWith')
    return {
      id: node.id,
      parentId: this.parentIdOf(node),
      name: shortText(decodeFileName(node.name)) || 'Unnamed item',
      kind,
      size,
      mediaType: mediaTypeOf(node).slice(0, 200),
      created: shortText(node.created, 50),
      modified: shortText(node.modified, 50),
      role,
      rights,
      shareable,
      ...(isSharedLegacyNode && !shareable && { keepsPeople: true }),
      replaceable:
        isChangeable && mayWrite && kind === 'file' && rights.mayRead && rights.mayModifyContent && canUpload,
      downloadable: canDownload && rights.mayRead && kind === 'file' && isId(node.blobId) && size !== null,
      revision: fileRevision(node),
    }
  }

  #rights(node: FileNode): Record<FileRight, boolean> {
    const ancestors = this.ancestors(node).reverse()
    const knownRights = [node, ...ancestors].map(({ myRights }) => myRights).filter(isObject)
    const ownRights = knownRights[0] ?? {}
    // Legacy servers only return the rights that were granted for the node itself. But everyone who can read a folder
    // can also read what it contains.
    const inheritsRead = isLegacyForm(node) && knownRights.some(({ mayRead }) => mayRead === true)
    // Other servers don't return the rights for files at the top level, which only their owner can see.
    const { personal } = this.#abilities.account
    const isOwnFile =
      knownRights.length === 0 && !node.parentId && personal && ['file', 'link'].includes(fileKind(node))
    const isGranted = (right: FileRight) =>
      ownRights[right] === true ||
      (right === 'mayRead' && inheritsRead) ||
      (isOwnFile && right !== 'mayAddChildren' && right !== 'mayShare')
    return Object.fromEntries(FILE_RIGHTS.map((right) => [right, isGranted(right)])) as Record<FileRight, boolean>
  }
}

export function folderName({ id, name }: FileNode): FolderName {
  return { id, name: shortText(decodeFileName(name)) || 'Unnamed folder' }
}
