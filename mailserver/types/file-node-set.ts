import { invalidProperties, SetError } from '../../server/jmap-host/errors.ts'
import { FILE_RIGHTS, type FileRight } from '../../shared/files/files.ts'
import type { JsonObject } from '../../shared/lib/json.ts'
import { unescapePointer } from '../../shared/lib/json-pointer.ts'
import type { Context } from '../protocol/context.ts'
import { setObjects } from '../protocol/set.ts'
import type { Account } from '../store/account.ts'
import { blankNode, type FileNode } from '../store/files.ts'
import { readBlob } from '../store/read-blob.ts'
import { noteShares } from '../store/share-notices.ts'
import { patchedShares } from '../store/sharing.ts'
import { FORBIDDEN_CHARACTERS, FORBIDDEN_NODE_NAMES, LONGEST_FILE_NAME, NEWER_KINDS } from './file-node-rules.ts'

export function setFileNodes(args: JsonObject, context: Context, account: Account): JsonObject {
  const writer = new NodeWriter(account, context, args)
  const answer = setObjects(args, context, account, {
    type: 'FileNode',
    create: (given) => writer.create(given),
    update: (id, patch) => writer.update(id, patch),
    destroy: (id) => writer.destroy(id),
  })
  const destroyed = [...((answer.destroyed ?? []) as string[]), ...writer.alsoDestroyed]
  return destroyed.length > 0 ? { ...answer, destroyed } : answer
}

/** A node that is being written, and the bytes that it is to have. */
interface Draft extends Omit<FileNode, 'id'> {
  id?: string
  content?: Buffer
}

class NodeWriter {
  /** What went with a folder, or made room for a file of its name. */
  readonly alsoDestroyed: string[] = []
  readonly #account: Account
  readonly #context: Context
  readonly #onExists: unknown
  readonly #removesChildren: boolean

  constructor(account: Account, context: Context, args: JsonObject) {
    this.#account = account
    this.#context = context
    this.#onExists = args.onExists
    this.#removesChildren = args.onDestroyRemoveChildren === true
  }

  get #isNewer(): boolean {
    return this.#context.switches.newerFiles
  }

  get #isOwner(): boolean {
    return this.#account === this.#context.user
  }

  create(given: JsonObject): JsonObject & { id: string } {
    const { files } = this.#account
    let draft: Draft = blankNode(this.#context.store.clock.now())
    for (const [path, value] of Object.entries(given)) draft = this.#with(draft, path, value, true)
    if (draft.name === '') throw invalidProperties('A file needs a name.', 'name')
    if (this.#isNewer) this.#checkKind(draft, given)
    else draft.kind = draft.content ? 'file' : 'directory'
    if (draft.kind === 'file') draft.executable ??= false
    if (draft.parentId === null && !this.#isOwner) throw invalidProperties('Only the owner adds here.', 'parentId')
    this.#permitAdding(draft.parentId)
    const parent = files.nodes.get(draft.parentId ?? '')
    if (parent && 'shareWith' in given) this.#permit(parent, 'mayShare')
    // What is new is as open as its folder, and stays so when the folder is closed.
    if (!this.#isNewer && !('shareWith' in given) && parent) draft.shareWith = new Map(parent.shareWith)
    this.#checkQuota(draft.content?.length ?? 0)
    const name = this.#freeName(draft)
    const { content, ...made } = draft
    const node = files.add({ ...made, name })
    if (content) files.setContent(node, { source: content })
    this.#noteShares(node, new Map())
    return { id: node.id, ...(name === draft.name ? {} : { name }) }
  }

  update(id: string, patch: JsonObject): JsonObject | undefined {
    const { files } = this.#account
    const node = this.#find(id)
    for (const path of Object.keys(patch)) this.#permit(node, this.#rightFor(path))
    if (!this.#isNewer) this.#permit(node, 'mayRename')
    let draft: Draft = { ...node, modified: this.#context.store.clock.now() }
    for (const [path, value] of Object.entries(patch)) draft = this.#with(draft, path, value, false)
    if (draft.parentId !== node.parentId) this.#permitAdding(draft.parentId)
    const wanted = draft.name
    draft.name = this.#freeName(draft)
    const { content, ...changed } = draft
    if (content) {
      this.#checkQuota(content.length - (node.size ?? 0))
      files.setContent(node, { source: content })
    }
    const { shareWith } = node
    files.change(node, { ...changed, blobId: node.blobId, size: node.size })
    this.#noteShares(node, shareWith)
    return node.name === wanted ? undefined : { name: node.name }
  }

  destroy(id: string): void {
    const { files } = this.#account
    const node = this.#find(id)
    this.#permit(node, 'mayDelete')
    const below = files.below(node)
    for (const one of below) this.#permit(one, 'mayDelete')
    if (below.length > 0 && !this.#removesChildren) throw new SetError('nodeHasChildren', 'The folder is not empty.')
    for (const one of [...below, node]) {
      files.remove(one)
      this.#noteShares({ ...one, shareWith: new Map() }, one.shareWith)
    }
    this.alsoDestroyed.push(...below.map((one) => one.id))
  }

  #find(id: string): FileNode {
    const node = this.#account.files.nodes.get(id)
    if (!node) throw new SetError('notFound', 'No such file.')
    return node
  }

  /** Older servers let whoever may rename a file do nearly everything with it. */
  #rightFor(path: string): FileRight {
    if (path.startsWith('shareWith')) return 'mayShare'
    return this.#isNewer && path === 'blobId' ? 'mayModifyContent' : 'mayRename'
  }

  #permit(node: FileNode, right: FileRight): void {
    if (this.#account.files.rightsOf(node, this.#context.user, this.#isNewer)[right]) return
    throw new SetError('forbidden', `You need the right ${right} for this file.`)
  }

  /** Older servers let whoever sees a folder add to it. */
  #permitAdding(parentId: string | null): void {
    const { files } = this.#account
    const parent = files.nodes.get(parentId ?? '')
    if (!parent || this.#isOwner) return
    if (!this.#isNewer && files.maySee(parent, this.#context.user, false)) return
    this.#permit(parent, 'mayAddChildren')
  }

  #checkKind({ kind, content }: Draft, given: JsonObject): void {
    if (!('@type' in given)) throw invalidProperties('A type is needed.', '@type')
    if ((kind === 'file') !== (content !== undefined)) throw invalidProperties('Only files have bytes.', 'blobId')
  }

  #checkQuota(added: number): void {
    if (added > 0) this.#account.checkRoom(added)
  }

  #with(draft: Draft, path: string, value: unknown, isNew: boolean): Draft {
    const [property = '', ...steps] = path.split('/').map(unescapePointer)
    const unfit = () => invalidProperties('This cannot be set.', path)
    if (steps.length > 0 && property !== 'shareWith') throw unfit()
    switch (property) {
      case 'name':
        return { ...draft, name: checkedName(value) }
      case 'parentId':
        return { ...draft, parentId: this.#checkedParent(draft, value) }
      case 'blobId':
        return { ...draft, ...this.#checkedContent(value) }
      case this.#isNewer ? 'mediaType' : 'type':
        if (value !== null && typeof value !== 'string') throw unfit()
        return { ...draft, type: value }
      case 'executable':
        if (value !== null && typeof value !== 'boolean') throw unfit()
        return { ...draft, executable: value }
      case 'created':
        if (!isNew) throw unfit()
        return { ...draft, created: this.#checkedTime(value, path) }
      case 'modified':
        return { ...draft, modified: this.#checkedTime(value, path) }
      case 'shareWith':
        return { ...draft, shareWith: this.#checkedShares(draft, steps, value) }
      case '@type': {
        const kind = Object.entries(NEWER_KINDS).find(([, name]) => name === value)?.[0]
        if (!isNew || !this.#isNewer || !kind) throw unfit()
        return { ...draft, kind: kind as FileNode['kind'] }
      }
      case 'nodeType':
        if (!isNew || this.#isNewer) throw unfit()
        return draft
      case 'target':
        return { ...draft, target: value }
      case 'accessed':
      case 'role':
      case 'size':
      case 'isSubscribed':
        return draft
      default:
        throw unfit()
    }
  }

  #checkedParent(draft: Draft, value: unknown): string | null {
    if (value === null) return null
    const { files } = this.#account
    const parent = typeof value === 'string' ? files.nodes.get(value) : undefined
    const isLoop = parent && [parent, ...files.above(parent)].some(({ id }) => id === draft.id)
    if (parent?.kind !== 'directory' || isLoop) throw invalidProperties('Not a folder for this.', 'parentId')
    return parent.id
  }

  /** The bytes of an upload or of anything else that the user can read, in whichever account it lies. */
  #checkedContent(value: unknown): { content?: Buffer } {
    if (value === null) return {}
    const { store, user } = this.#context
    const blob = store.blobs.find(String(value))?.blob
    const holder = blob && store.account(blob.accountId)
    if (!holder) throw invalidProperties('No such blob.', 'blobId')
    const content = readBlob(store, user, String(value))
    if (!content) throw new SetError('forbidden', 'This blob belongs to somebody else.')
    return { content }
  }

  #checkedTime(value: unknown, path: string): number {
    if (value === null) return this.#context.store.clock.now()
    const time = typeof value === 'string' ? Date.parse(value) : Number.NaN
    if (Number.isNaN(time)) throw invalidProperties('Not a date.', path)
    return time
  }

  #checkedShares(draft: Draft, steps: string[], value: unknown): FileNode['shareWith'] {
    const shares = patchedShares(draft.shareWith, steps, value, FILE_RIGHTS)
    const stranger = [...shares.keys()].find((id) => !this.#context.store.account(id) || id === this.#account.id)
    if (stranger !== undefined) throw invalidProperties('No such account.', 'shareWith')
    return shares
  }

  #noteShares({ id, shareWith }: FileNode, before: FileNode['shareWith']): void {
    const { store, user } = this.#context
    noteShares(store, user, { type: 'FileNode', id, accountId: this.#account.id }, before, shareWith)
  }

  /** The name that a node gets beside its siblings, once what the caller wants replaced is gone. */
  #freeName({ id, parentId, name, modified }: Draft): string {
    const siblings = [...this.#account.files.childrenOf(parentId)].filter((node) => node.id !== id)
    const twin = siblings.find((node) => node.name === name)
    if (!twin) return name
    if (this.#onExists === 'rename') {
      const [, stem, ending] = /^(.+?)(\.[^.]*)?$/s.exec(name)!
      for (let count = 2; ; count++) {
        const free = `${stem} (${count})${ending ?? ''}`
        if (!siblings.some((node) => node.name === free)) return free
      }
    }
    const gives = this.#onExists === 'replace' || (this.#onExists === 'newest' && modified > twin.modified)
    if (!gives) throw new SetError('alreadyExists', 'The name is taken.')
    this.destroy(twin.id)
    this.alsoDestroyed.push(twin.id)
    return name
  }
}

function checkedName(value: unknown): string {
  const name = typeof value === 'string' ? value : ''
  const isForbidden =
    FORBIDDEN_NODE_NAMES.includes(name.toUpperCase()) || [...FORBIDDEN_CHARACTERS].some((one) => name.includes(one))
  if (name === '' || isForbidden || Buffer.byteLength(name) > LONGEST_FILE_NAME) {
    throw invalidProperties('Not a fitting name.', 'name')
  }
  return name
}
