import type { FileAccount } from '../../shared/accounts/session.ts'
import { FILE_RIGHTS, type FileItem, type FileRight, type FolderName } from '../../shared/files/files.ts'
import { isObject, isWholeNumber } from '../../shared/lib/json.ts'
import { shortText } from '../jmap/responses.ts'
import { decodeFileName } from '../jmap/file-names.ts'
import { isId } from '../jmap/ids.ts'
import { Failure } from '../lib/failure.ts'
import { type FileNode, fileKind, fileRevision, isOlderForm, mediaTypeOf } from './file-node.ts'

const DEEPEST = 256

/** What the connection allows beside the rights to each file. */
interface FileAbilities {
  account: FileAccount
  writable: boolean
  uploads: boolean
  downloads: boolean
}

/** Some files and folders with all folders above them, as one answer has told them. */
export class FileTree {
  readonly #nodes: Map<string, FileNode>
  readonly #abilities: FileAbilities
  /** Of many changes in one folder, each asks about that. */
  readonly #items = new WeakMap<FileNode, FileItem>()

  constructor(nodes: FileNode[], abilities: FileAbilities) {
    this.#nodes = new Map(nodes.map((node) => [node.id, node]))
    this.#abilities = abilities
  }

  /** The same with what another answer of the same moment has told. */
  with(other: FileTree): FileTree {
    return new FileTree([...this.#nodes.values(), ...other.#nodes.values()], this.#abilities)
  }

  find(id: string | null | undefined): FileNode | undefined {
    return this.#nodes.get(id ?? '')
  }

  /** The folder that shows an item; null at the top, which for a shared item is where the shared part begins. */
  placeOf({ parentId }: FileNode): string | null {
    const isCut = !this.#abilities.account.personal && !this.find(parentId)
    return isCut ? null : (parentId ?? null)
  }

  /** The folders above, from the top down. */
  ancestors(node: FileNode): FileNode[] {
    const above = this.#above(node)
    if (above) return above
    throw new Failure(502, 'INVALID_FILE_PATH', 'The folder path is incomplete. Refresh or open Files again.')
  }

  /** Whether a folder above it has gone or cannot be read. */
  isStranded(node: FileNode): boolean {
    return this.#above(node) === undefined
  }

  #above(node: FileNode): FileNode[] | undefined {
    const above: FileNode[] = []
    const met = new Set([node.id])
    for (let id = this.placeOf(node); id !== null; ) {
      const parent = this.find(id)
      if (!parent || fileKind(parent) !== 'folder' || met.has(id) || above.length === DEEPEST) return undefined
      met.add(id)
      above.unshift(parent)
      id = this.placeOf(parent)
    }
    return above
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
    const { account, writable, uploads, downloads } = this.#abilities
    const kind = fileKind(node)
    const rights = this.#rights(node)
    const role = typeof node.role === 'string' ? node.role.slice(0, 80) : null
    const size = isWholeNumber(node.size) ? node.size : null
    const isChangeable = writable && !role
    // Older servers have one right for all changes: without it, those to contents and to sharing alone do nothing.
    const isOthers = isOlderForm(node) && !account.personal
    const mayWrite = !isOthers || rights.mayRename
    const shareable =
      isChangeable && mayWrite && isObject(node.myRights) && rights.mayShare && Object.hasOwn(node, 'shareWith')
    return {
      id: node.id,
      parentId: this.placeOf(node),
      name: shortText(decodeFileName(node.name)) || 'Unnamed item',
      kind,
      size,
      mediaType: mediaTypeOf(node).slice(0, 200),
      created: shortText(node.created, 50),
      modified: shortText(node.modified, 50),
      role,
      rights,
      shareable,
      ...(isOthers && !shareable && { keepsPeople: true }),
      replaceable: isChangeable && mayWrite && kind === 'file' && rights.mayRead && rights.mayModifyContent && uploads,
      downloadable: downloads && rights.mayRead && kind === 'file' && isId(node.blobId) && size !== null,
      revision: fileRevision(node),
    }
  }

  #rights(node: FileNode): Record<FileRight, boolean> {
    const above = this.ancestors(node).reverse()
    const told = [node, ...above].map(({ myRights }) => myRights).filter(isObject)
    const own = told[0] ?? {}
    // Older servers tell only what was granted on the node itself, and yet open what lies in a folder that may be read.
    const inherits = isOlderForm(node) && told.some(({ mayRead }) => mayRead === true)
    // Newer ones tell no rights of files at the top, which only their owner sees.
    const { personal } = this.#abilities.account
    const owns = told.length === 0 && !node.parentId && personal && ['file', 'link'].includes(fileKind(node))
    const allowed = (right: FileRight) =>
      own[right] === true ||
      (right === 'mayRead' && inherits) ||
      (owns && right !== 'mayAddChildren' && right !== 'mayShare')
    return Object.fromEntries(FILE_RIGHTS.map((right) => [right, allowed(right)])) as Record<FileRight, boolean>
  }
}

export function folderName({ id, name }: FileNode): FolderName {
  return { id, name: shortText(decodeFileName(name)) || 'Unnamed folder' }
}
