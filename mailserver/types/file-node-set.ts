/*
 * Creates, changes and destroys files and folders under the rules of either an older or a newer
 * draft, chosen by a switch in the context. One NodeWriter serves a whole call. It applies the
 * client's properties one by one to a Draft, checks rights, shares, quota and name, and only then
 * writes to the store. Finding a free name can itself destroy a node that is being replaced. The
 * writer therefore collects the ids of nodes that disappear as a side effect, and these are added
 * to the response at the end.
 */
import { invalidProperties, SetError } from '../../server/jmap-host/errors.ts'
import { FILE_RIGHTS, type FileRight } from '../../shared/files/files.ts'
import type { JsonObject } from '../../shared/lib/json.ts'
import { unescapePointer } from '../../shared/lib/json-pointer.ts'
import type { Context } from '../protocol/context.ts'
import { setObjects } from '../protocol/set.ts'
import type { Account } from '../store/account.ts'
import { emptyNode, type FileNode } from '../store/files.ts'
import { readBlob } from '../store/read-blob.ts'
import { notifySharees } from '../store/share-notifications.ts'
import { checkSharees, patchShares } from '../store/sharing.ts'
import { FORBIDDEN_CHARACTERS, FORBIDDEN_NODE_NAMES, MAX_FILE_NAME_LENGTH, NEWER_TYPES } from './file-node-rules.ts'

export function setFileNodes(args: JsonObject, context: Context, account: Account): JsonObject {
  const writer = new NodeWriter(account, context, args)
  const response = setObjects(args, context, account, {
    type: 'FileNode',
    create: (properties) => writer.create(properties),
    update: (id, patch) => writer.update(id, patch),
    destroy: (id) => writer.destroy(id),
  })
  // Must come after setObjects, because the writer fills its list while the single operations run.
  const destroyed = [...((response.destroyed ?? []) as string[]), ...writer.alsoDestroyed]
  return destroyed.length > 0 ? { ...response, destroyed } : response
}

/** A node that is being written, with its new content. */
interface Draft extends Omit<FileNode, 'id'> {
  /**
   * Missing while a node is being created. The loop check and the search for siblings then match
   * no existing node.
   */
  id?: string
  content?: Buffer
}

class NodeWriter {
  /** Nodes that were destroyed with their folder, or because another one replaced them. */
  readonly alsoDestroyed: string[] = []
  readonly #account: Account
  readonly #context: Context
  /**
   * "rename", "replace" and "newest" have an effect. With any other value, a taken name is an
   * error.
   */
  readonly #onExists: unknown
  readonly #removesChildren: boolean

  constructor(account: Account, context: Context, args: JsonObject) {
    this.#account = account
    this.#context = context
    this.#onExists = args.onExists
    this.#removesChildren = args.onDestroyRemoveChildren === true
  }

  get #isNewerDraft(): boolean {
    return this.#context.switches.newerFiles
  }

  get #isOwner(): boolean {
    return this.#account === this.#context.user
  }

  create(properties: JsonObject): JsonObject & { id: string } {
    const { files } = this.#account
    let draft: Draft = emptyNode(this.#context.store.clock.now())
    // Each step returns a new draft, and later properties build on the earlier ones.
    for (const [path, value] of Object.entries(properties)) draft = this.#setProperty(draft, path, value, true)
    // parseName refuses an empty name, so an empty one at this point means that the client sent
    // none.
    if (draft.name === '') throw invalidProperties('A file needs a name.', 'name')
    // In the newer draft the client states the type. In the older one it follows from the bytes:
    // an empty file is still a file, because a Buffer of length 0 is truthy.
    if (this.#isNewerDraft) this.#checkKind(draft, properties)
    else draft.kind = draft.content ? 'file' : 'directory'
    if (draft.kind === 'file') draft.executable ??= false
    // A node without a parent is at the top level of the account, where there is no folder whose
    // rights could allow it.
    if (draft.parentId === null && !this.#isOwner)
      throw invalidProperties('Only the owner can add files here.', 'parentId')
    this.#requireAddRight(draft.parentId)
    const parent = files.nodes.get(draft.parentId ?? '')
    if (parent && 'shareWith' in properties) this.#requireRight(parent, 'mayShare')
    // A new node gets the shares of its folder, and keeps them if the folder is no longer shared.
    if (!this.#isNewerDraft && !('shareWith' in properties) && parent) draft.shareWith = new Map(parent.shareWith)
    checkSharees(draft.shareWith, this.#context.store, this.#account.id)
    this.#checkQuota(draft.content?.length ?? 0)
    // Comes after the other checks because it may destroy the node that has the name. If the quota
    // is exceeded, for example, that node is still there.
    const name = this.#findFreeName(draft)
    const { content, ...newNode } = draft
    const node = files.add({ ...newNode, name })
    if (content) files.setContent(node, { source: content })
    // The empty map stands for the time before the creation, so all shares count as new.
    this.#notifySharees(node, new Map())
    // The name is returned only if it differs from the requested one, so that the client learns
    // about the added number.
    return { id: node.id, ...(name === draft.name ? {} : { name }) }
  }

  update(id: string, patch: JsonObject): JsonObject | undefined {
    const { files } = this.#account
    const node = this.#find(id)
    // The right for each path is checked on the stored node before the draft is built.
    for (const path of Object.keys(patch)) this.#requireRight(node, this.#requiredRight(path))
    // In the older draft this applies to every update, even one that only changes the shares.
    if (!this.#isNewerDraft) this.#requireRight(node, 'mayRename')
    // The time of change is now, unless the patch sets "modified" itself.
    let draft: Draft = { ...node, modified: this.#context.store.clock.now() }
    for (const [path, value] of Object.entries(patch)) draft = this.#setProperty(draft, path, value, false)
    // Compares references, not contents: without a shareWith path, the draft still holds the map
    // of the node.
    if (draft.shareWith !== node.shareWith) checkSharees(draft.shareWith, this.#context.store, this.#account.id)
    if (draft.parentId !== node.parentId) this.#requireAddRight(draft.parentId)
    const requestedName = draft.name
    draft.name = this.#findFreeName(draft)
    const { content, ...changed } = draft
    if (content) {
      // Only the growth counts. From 100 to 250 bytes, 150 are checked; from 100 to 60, the result
      // is -40 and nothing is.
      this.#checkQuota(content.length - (node.size ?? 0))
      files.setContent(node, { source: content })
    }
    // Taken before files.change, because the notification needs the old shares and the node itself
    // is changed.
    const { shareWith } = node
    // The draft was copied before setContent and still has the old blobId and size. Taking both
    // from the node keeps the new content from being undone.
    files.change(node, { ...changed, blobId: node.blobId, size: node.size })
    this.#notifySharees(node, shareWith)
    return node.name === requestedName ? undefined : { name: node.name }
  }

  destroy(id: string): void {
    const { files } = this.#account
    const node = this.#find(id)
    this.#requireRight(node, 'mayDelete')
    const descendants = files.descendantsOf(node)
    // The rights for the whole tree are checked before the first removal, so a refusal deep inside
    // doesn't leave it half destroyed.
    for (const descendant of descendants) this.#requireRight(descendant, 'mayDelete')
    if (descendants.length > 0 && !this.#removesChildren)
      throw new SetError('nodeHasChildren', 'The folder is not empty.')
    // The contents go before their folder. For the notification, each removed node gets an empty
    // share map, so its former sharees lose access.
    for (const removed of [...descendants, node]) {
      files.remove(removed)
      this.#notifySharees({ ...removed, shareWith: new Map() }, removed.shareWith)
    }
    // The node itself isn't added, because its id was passed in. #findFreeName, which also calls
    // this method, adds that id on its own.
    this.alsoDestroyed.push(...descendants.map((descendant) => descendant.id))
  }

  #find(id: string): FileNode {
    const node = this.#account.files.nodes.get(id)
    if (!node) throw new SetError('notFound', 'No such file.')
    return node
  }

  /** In the older draft, `mayRename` is sufficient for nearly all changes. */
  #requiredRight(path: string): FileRight {
    // The prefix also covers pointers to a single share, such as shareWith/a.
    if (path.startsWith('shareWith')) return 'mayShare'
    return this.#isNewerDraft && path === 'blobId' ? 'mayModifyContent' : 'mayRename'
  }

  #requireRight(node: FileNode, right: FileRight): void {
    if (this.#account.files.rightsOf(node, this.#context.user, this.#isNewerDraft)[right]) return
    throw new SetError('forbidden', `You need the right ${right} for this file.`)
  }

  /** In the older draft, everybody who can see a folder can add to it. */
  #requireAddRight(parentId: string | null): void {
    const { files } = this.#account
    const parent = files.nodes.get(parentId ?? '')
    if (!parent || this.#isOwner) return
    if (!this.#isNewerDraft && files.canSee(parent, this.#context.user, false)) return
    this.#requireRight(parent, 'mayAddChildren')
  }

  #checkKind({ kind, content }: Draft, properties: JsonObject): void {
    if (!('@type' in properties)) throw invalidProperties('A type is needed.', '@type')
    // Both sides must agree: a file without bytes is refused, and so is a folder with them.
    if ((kind === 'file') !== (content !== undefined)) throw invalidProperties('Only files have bytes.', 'blobId')
  }

  #checkQuota(added: number): void {
    // Shrinking or unchanged content passes even if the account is already over its quota.
    if (added > 0) this.#account.checkQuota(added)
  }

  #setProperty(draft: Draft, path: string, value: unknown, isNew: boolean): Draft {
    // Split first and unescaped afterwards, so "shareWith/a~1b" gives the steps "shareWith" and
    // "a/b". The other way round, the escaped slash would start another step.
    const [property = '', ...steps] = path.split('/').map(unescapePointer)
    const invalid = () => invalidProperties('This cannot be set.', path)
    if (steps.length > 0 && property !== 'shareWith') throw invalid()
    switch (property) {
      case 'name':
        return { ...draft, name: parseName(value) }
      case 'parentId':
        return { ...draft, parentId: this.#parseParent(draft, value) }
      case 'blobId':
        return { ...draft, ...this.#readContent(value) }
      // The case label depends on the draft in use. The name from the other draft falls through to
      // the default and is refused.
      case this.#isNewerDraft ? 'mediaType' : 'type':
        if (value !== null && typeof value !== 'string') throw invalid()
        return { ...draft, type: value }
      case 'executable':
        if (value !== null && typeof value !== 'boolean') throw invalid()
        return { ...draft, executable: value }
      case 'created':
        if (!isNew) throw invalid()
        return { ...draft, created: this.#parseTime(value, path) }
      case 'modified':
        return { ...draft, modified: this.#parseTime(value, path) }
      case 'shareWith':
        return { ...draft, shareWith: this.#parseShares(draft, steps, value) }
      case '@type': {
        // Translates the client's name back into the stored kind, for example "SymLink" into
        // "symlink". Unknown names give undefined and are refused.
        const kind = Object.entries(NEWER_TYPES).find(([, name]) => name === value)?.[0]
        if (!isNew || !this.#isNewerDraft || !kind) throw invalid()
        return { ...draft, kind: kind as FileNode['kind'] }
      }
      case 'nodeType':
        if (!isNew || this.#isNewerDraft) throw invalid()
        return draft
      case 'target':
        return { ...draft, target: value }
      // These four are accepted without effect, so a request that contains them doesn't fail.
      case 'accessed':
      case 'role':
      case 'size':
      case 'isSubscribed':
        return draft
      default:
        throw invalid()
    }
  }

  #parseParent(draft: Draft, value: unknown): string | null {
    if (value === null) return null
    const { files } = this.#account
    const parent = typeof value === 'string' ? files.nodes.get(value) : undefined
    // A folder can't move into itself or below itself. When A moves into C at A/B/C, the ancestors
    // of C include A, so this is a loop.
    const isLoop = parent && [parent, ...files.ancestorsOf(parent)].some(({ id }) => id === draft.id)
    // An unknown id leaves the parent undefined, which fails the same test as a parent that isn't
    // a folder.
    if (parent?.kind !== 'directory' || isLoop) throw invalidProperties("This can't be the parent folder.", 'parentId')
    return parent.id
  }

  /** Returns the bytes of an upload or of any other blob that the user can read, in whichever account it is. */
  #readContent(value: unknown): { content?: Buffer } {
    if (value === null) return {}
    const { store, user } = this.#context
    // Existence is tested before access, so a missing blob and one that the user can't read give
    // different errors.
    const blob = store.blobs.find(String(value))?.blob
    const owner = blob && store.account(blob.accountId)
    if (!owner) throw invalidProperties('No such blob.', 'blobId')
    const content = readBlob(store, user, String(value))
    if (!content) throw new SetError('forbidden', 'This blob belongs to another user.')
    return { content }
  }

  #parseTime(value: unknown, path: string): number {
    if (value === null) return this.#context.store.clock.now()
    // Other types become NaN, so they share the error for unreadable dates.
    const time = typeof value === 'string' ? Date.parse(value) : Number.NaN
    if (Number.isNaN(time)) throw invalidProperties('Not a date.', path)
    return time
  }

  #parseShares(draft: Draft, steps: string[], value: unknown): FileNode['shareWith'] {
    // Starts from the shares in the draft, not in the stored node, so several pointers in one
    // patch add up.
    return patchShares(draft.shareWith, steps, value, FILE_RIGHTS)
  }

  #notifySharees({ id, shareWith }: FileNode, before: FileNode['shareWith']): void {
    const { store, user } = this.#context
    notifySharees(store, user, { type: 'FileNode', id, accountId: this.#account.id }, before, shareWith)
  }

  /**
   * Returns a name that no sibling has. If `onExists` allows it, the existing node is destroyed or the new name gets a
   * number.
   */
  #findFreeName({ id, parentId, name, modified }: Draft): string {
    // Without the filter, an update that keeps the name would collide with the node itself.
    const siblings = [...this.#account.files.childrenOf(parentId)].filter((node) => node.id !== id)
    const existing = siblings.find((node) => node.name === name)
    if (!existing) return name
    if (this.#onExists === 'rename') {
      // Splits off the last ending: "a.tar.gz" becomes "a.tar (2).gz". The stem needs at least one
      // character, so ".profile" has no ending and becomes ".profile (2)".
      const [, stem, ending] = /^(.+?)(\.[^.]*)?$/s.exec(name)!
      // Counts up to the first free number: if "a.txt" and "a (2).txt" exist, the result is "a
      // (3).txt".
      for (let count = 2; ; count++) {
        const freeName = `${stem} (${count})${ending ?? ''}`
        if (!siblings.some((node) => node.name === freeName)) return freeName
      }
    }
    // With "newest", the new node must be strictly newer. Equal times leave the existing one in
    // place and give the error.
    const canReplace = this.#onExists === 'replace' || (this.#onExists === 'newest' && modified > existing.modified)
    if (!canReplace) throw new SetError('alreadyExists', 'The name is taken.')
    // Uses the normal destroy, so replacing needs the right mayDelete and fails for a folder with
    // contents unless onDestroyRemoveChildren is true.
    this.destroy(existing.id)
    this.alsoDestroyed.push(existing.id)
    return name
  }
}

function parseName(value: unknown): string {
  const name = typeof value === 'string' ? value : ''
  const isForbidden =
    FORBIDDEN_NODE_NAMES.includes(name.toUpperCase()) || [...FORBIDDEN_CHARACTERS].some((one) => name.includes(one))
  // The limit counts UTF-8 bytes, not characters: 128 times "é" makes 256 bytes and is refused.
  if (name === '' || isForbidden || Buffer.byteLength(name) > MAX_FILE_NAME_LENGTH) {
    throw invalidProperties('Invalid name.', 'name')
  }
  return name
}
