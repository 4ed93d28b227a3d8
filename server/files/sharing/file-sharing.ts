import type {
  ShareAction,
  ShareEntry,
  SharePeople,
  ShareResult,
  ShareRights,
} from '../../../shared/accounts/sharing.ts'
import { FILE_RIGHTS, type FileShareDetail } from '../../../shared/files/files.ts'
import { isObject, trueKeys } from '../../../shared/lib/json.ts'
import {
  type AccessList,
  grantedRights,
  hasSameRights,
  isShareAction,
  normalizedAccess,
  parseAccessList,
} from '../../jmap/access-lists.ts'
import { FILES } from '../../jmap/capabilities.ts'
import { isId } from '../../jmap/ids.ts'
import { updateObject } from '../../jmap/object-write.ts'
import { parseSearchText, ShareDirectory, unknownPerson } from '../../jmap/share-directory.ts'
import { Failure } from '../../lib/failure.ts'
import { revisionOf } from '../../lib/revision.ts'
import { type AccessDiff, accessDiff, onlyRemovals } from '../access-diff.ts'
import { readLockedItems, runTreeChange } from '../coordination/run-file-changes.ts'
import { outcomeUnknown } from '../file-change.ts'
import { type FileNode, fileKind, fileRevision, isLegacyForm } from '../file-node.ts'
import { folderName } from '../file-tree.ts'
import type { FilesJmap } from '../files-jmap.ts'
import { canChangeAllAccess, changeNestedAccess, RENAME_DUPLICATES, shareLimitFailure } from '../nested-access.ts'

const SHARE_RIGHTS = [...FILE_RIGHTS, 'maySetMetadata']
/** What the rights really allow on legacy servers. */
const FOLDER_NOTICE =
  'On this server, people who can view a folder can also add items to it. People who can rename items can also replace their contents and move them elsewhere.'
const FILE_NOTICE = 'On this server, people who can rename a file can also replace its contents and move it elsewhere.'

interface SharedFile {
  node: FileNode
  ancestors: FileNode[]
  access: AccessList
  state: string
  revision: string
}

/** Shows and changes who else may use a file, or a folder with its contents. */
export class FileSharing {
  readonly #files: FilesJmap
  readonly #directory: ShareDirectory

  constructor(files: FilesJmap) {
    files.checkWritable()
    this.#files = files
    this.#directory = new ShareDirectory(files.connection, files.account.id, {
      code: 'FILE_DIRECTORY',
      unavailable: 'This connection does not provide a directory for sharing.',
      disabled:
        'Your server does not allow searching people. Existing access can still be managed. Ask your administrator to enable directory searches to add someone.',
    })
  }

  async detail(id: unknown): Promise<FileShareDetail> {
    const { node, ancestors, access, revision } = await this.#read(id)
    const closedTo = peopleWithoutAccess(node, ancestors, access)
    const { people, notice } = await this.#directory.findKnown([...new Set([...access.keys(), ...closedTo.keys()])])
    const toEntries = (access: AccessList): ShareEntry[] =>
      Array.from(access, ([principal, rights]) => ({
        id: principal,
        rights,
        person: people.find((person) => person.id === principal) ?? unknownPerson(principal),
      }))
    const kind = fileKind(node)
    const isLegacy = isLegacyForm(node)
    return {
      id: node.id,
      name: folderName(node).name,
      kind,
      revision,
      rights: SHARE_RIGHTS.filter((right) => isObject(node.myRights) && Object.hasOwn(node.myRights, right)),
      directoryNotice: notice,
      contentNeedsRename: isLegacy,
      inheritanceNotice: isLegacy ? (kind === 'folder' ? FOLDER_NOTICE : FILE_NOTICE) : '',
      entries: toEntries(access),
      closedTo: toEntries(closedTo),
      inherited: inheritedFrom(node, ancestors).map(folderName),
    }
  }

  async search(query: unknown): Promise<SharePeople> {
    const text = parseSearchText(query)
    if (text) return this.#directory.search(text)
    throw new Failure(400, 'INVALID_FILE_PERSON', 'Enter at least two characters of a name or email address.')
  }

  /** Changes the rights of one person. If a request is repeated after an interruption, it completes the change. */
  async save(action: unknown): Promise<ShareResult> {
    if (!isShareAction(action) || !Object.keys(action.rights ?? {}).every((right) => SHARE_RIGHTS.includes(right)))
      throw invalid('Choose a person and valid access permissions.')
    return runTreeChange(this.#files, () => this.#save(action))
  }

  async #save(action: ShareAction): Promise<ShareResult> {
    const { id, revision, principalId, rights } = action
    const shared = await this.#read(id)
    const existing = shared.access.get(principalId)
    const merged: ShareRights = rights ? { ...existing, ...rights } : {}
    const newRights = grantedRights(merged).length > 0 ? merged : undefined
    const isReviewed = revision === shared.revision
    const isDone = newRights ? existing !== undefined && hasSameRights(existing, newRights) : !existing
    // The access to single items in the folder may differ on purpose, so it isn't changed here.
    if (isDone && isReviewed) return { id, unchanged: true }
    const previousRights = isDone ? rightsBeforeInterruption(shared, action) : existing
    const diff = accessDiff({ [principalId]: previousRights ?? {} }, { [principalId]: newRights ?? {} })
    if (!isDone) {
      if (!isReviewed) throw changed()
      // Access can be removed at any time, even while somebody is editing a document.
      const addsRights = grantedRights(newRights).some((right) => existing?.[right] !== true)
      const conflict = addsRights ? (await readLockedItems(this.#files)).get(id) : undefined
      if (conflict) throw conflict
      await this.#check(shared, principalId, rights, existing)
      // Access to the contents is removed first and added last. So even after an interruption, everybody who can use
      // them is listed for this folder.
      await this.#changeNestedAccess(shared, onlyRemovals(diff))
      await this.#write(shared, principalId, newRights)
    }
    const hasChanged = await this.#changeNestedAccess(shared, diff, { checkAgain: true })
    const removesRights = Object.keys(onlyRemovals(diff)).length > 0
    if (removesRights && isLegacyForm(shared.node) && !(await canChangeAllAccess(this.#files, id)))
      throw denied(
        'The access to this folder was changed, but you are not allowed to share some of the items in it. Ask their owner who can still use them.',
      )
    return isDone && !hasChanged ? { id, unchanged: true } : { id }
  }

  async #read(id: unknown): Promise<SharedFile> {
    if (!isId(id)) throw invalid('Choose a file or folder.')
    const { tree, state } = await this.#files.get([id])
    const node = tree.find(id)
    if (!node) throw changed()
    const { shareable, rights } = tree.item(node)
    if (!shareable || !rights.mayRead)
      throw denied('You cannot manage sharing for this item. Open its parent folder to manage inherited access.')
    const access = parseAccessList(node.shareWith)
    if (!access) throw new Failure(502, 'INVALID_FILE_ACCESS', 'The server returned an unsupported access list.')
    const ancestors = tree.ancestors(node)
    return { node, ancestors, access, state, revision: shareRevision(node, ancestors, access) }
  }

  async #check(
    { node }: SharedFile,
    principalId: string,
    rights: ShareRights | null,
    existing?: ShareRights,
  ): Promise<void> {
    if (!rights) return
    if (isLegacyForm(node) && rights.mayModifyContent && !rights.mayRename)
      throw invalid(
        'This server also requires Rename and move permission to replace file contents. Review both permissions.',
      )
    if (!Object.keys(rights).every((right) => isObject(node.myRights) && Object.hasOwn(node.myRights, right)))
      throw invalid('This server does not support one of these permissions.')
    if (!existing && (await this.#directory.readCandidates([principalId])).length === 0)
      throw denied('This person is no longer available for sharing. Search again before saving.')
  }

  /** Only needed on legacy servers. On others, the access to a folder applies to its contents as well. */
  async #changeNestedAccess({ node }: SharedFile, diff: AccessDiff, options = {}): Promise<boolean> {
    if (!isLegacyForm(node) || fileKind(node) !== 'folder') return false
    return changeNestedAccess(this.#files, new Map([[node.id, diff]]), options)
  }

  async #write(
    { node, access, state, revision }: SharedFile,
    principalId: string,
    newRights?: ShareRights,
  ): Promise<void> {
    const { connection, account } = this.#files
    const reread = async () => {
      const current = await this.#read(node.id)
      return current.revision === revision ? current.state : undefined
    }
    const shareWith = new Map(access)
    if (newRights) shareWith.set(principalId, newRights)
    else shareWith.delete(principalId)
    await updateObject(
      connection,
      { type: 'FileNode', using: [FILES], accountId: account.id, state, basis: { reread }, options: RENAME_DUPLICATES },
      node.id,
      // Without the date, the server would set it to today.
      { shareWith: shareWith.size > 0 ? Object.fromEntries(shareWith) : null, modified: node.modified },
      {
        changed,
        noResponse: outcomeUnknown,
        rejected: (error) => {
          if (error.type === 'forbidden') return denied('The server no longer allows this change.')
          // Another program has just deleted it.
          if (error.type === 'notFound') return changed()
          return (
            shareLimitFailure(error) ??
            new Failure(409, 'FILE_REJECTED', 'The server rejected this change. Refresh and check the item.')
          )
        },
        methodError: (type) =>
          ['forbidden', 'accountReadOnly'].includes(type)
            ? denied('The server no longer allows this change.')
            : undefined,
      },
    )
  }
}

function shareRevision(node: FileNode, ancestors: FileNode[], access: AccessList): string {
  const parents = ancestors.map((folder) => [
    folder.id,
    normalizedAccess(parseAccessList(folder.shareWith) ?? new Map()),
    trueKeys(folder.myRights).sort(),
  ])
  return revisionOf([fileRevision(node), normalizedAccess(access), parents])
}

/**
 * Returns the rights that a person had before an interrupted change. It has reached the folder, but maybe not its
 * contents. The revision that the user has reviewed shows whether the person had any rights.
 */
function rightsBeforeInterruption(
  { node, ancestors, access }: SharedFile,
  { principalId, revision }: ShareAction,
): ShareRights {
  const others = new Map(access)
  others.delete(principalId)
  return shareRevision(node, ancestors, others) === revision ? {} : { mayRead: true }
}

/**
 * Returns the folders above an item that also give access to it. On legacy servers, this can only be the parent folder
 * of a file, since each folder has its own access list.
 */
function inheritedFrom(node: FileNode, ancestors: FileNode[]): FileNode[] {
  const parents = !isLegacyForm(node) ? ancestors : fileKind(node) === 'folder' ? [] : ancestors.slice(-1)
  return parents.filter((folder) => parseAccessList(folder.shareWith)?.size)
}

/**
 * Returns people who can read the parent folder of a folder, but not the folder itself. Either their access was
 * removed, or another program has created the folder: on legacy servers, that doesn't share it with anybody.
 */
function peopleWithoutAccess(node: FileNode, ancestors: FileNode[], access: AccessList): AccessList {
  const parentAccess =
    isLegacyForm(node) && fileKind(node) === 'folder' ? parseAccessList(ancestors.at(-1)?.shareWith) : undefined
  return new Map([...(parentAccess ?? [])].filter(([person, rights]) => rights.mayRead && !access.get(person)?.mayRead))
}

function changed(): Failure {
  return new Failure(409, 'FILES_CHANGED', 'Access or files changed. Refresh and review before saving again.')
}

function denied(message: string): Failure {
  return new Failure(403, 'FILE_PERMISSION', message)
}

function invalid(message: string): Failure {
  return new Failure(400, 'INVALID_FILE_ACTION', message)
}
