import type {
  ShareAction,
  ShareEntry,
  SharePeople,
  ShareResult,
  ShareRights,
} from '../../../shared/accounts/sharing.ts'
import { FILE_RIGHTS, type FileShareDetail } from '../../../shared/files/files.ts'
import { isObject, trueKeys } from '../../../shared/lib/json.ts'
import { type AccessList, parseAccessList, normalizedAccess, grantedRights, isShareAction, hasSameRights } from '../../jmap/access-lists.ts'
import { FILES } from '../../jmap/capabilities.ts'
import { isId } from '../../jmap/ids.ts'
import { updateObject } from '../../jmap/object-write.ts'
import { ShareDirectory, parseSearchText, unknownPerson } from '../../jmap/share-directory.ts'
import { Failure } from '../../lib/failure.ts'
import { revisionOf } from '../../lib/revision.ts'
import { changeAccessBelow, managesAll, REVEALING, sharedWithMost } from '../access-below.ts'
import { type AccessShift, accessShift, takenBy } from '../access-shift.ts'
import { uncertain } from '../file-change.ts'
import { type FileNode, fileKind, fileRevision, isOlderForm } from '../file-node.ts'
import { folderName } from '../file-tree.ts'
import type { FilesJmap } from '../files-jmap.ts'
import { editedItems, inFolderTurn } from '../turns/in-turn.ts'

const SHARE_RIGHTS = [...FILE_RIGHTS, 'maySetMetadata']
/** What the rights really allow on servers of the older form. */
const FOLDER_NOTICE =
  'On this server, whoever may view a folder may also add to it, and whoever may rename may also replace contents and move items away.'
const FILE_NOTICE = 'On this server, whoever may rename a file may also replace its contents and move it away.'

interface SharedFile {
  node: FileNode
  ancestors: FileNode[]
  access: AccessList
  state: string
  revision: string
}

/** Who else may use a file, or a folder with all that lies in it. */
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
    const closedTo = outsiders(node, ancestors, access)
    const { people, notice } = await this.#directory.findKnown([...new Set([...access.keys(), ...closedTo.keys()])])
    const entriesOf = (list: AccessList): ShareEntry[] =>
      Array.from(list, ([principal, rights]) => ({
        id: principal,
        rights,
        person: people.find((person) => person.id === principal) ?? unknownPerson(principal),
      }))
    const kind = fileKind(node)
    const isOlder = isOlderForm(node)
    return {
      id: node.id,
      name: folderName(node).name,
      kind,
      revision,
      rights: SHARE_RIGHTS.filter((right) => isObject(node.myRights) && Object.hasOwn(node.myRights, right)),
      directoryNotice: notice,
      contentNeedsRename: isOlder,
      inheritanceNotice: isOlder ? (kind === 'folder' ? FOLDER_NOTICE : FILE_NOTICE) : '',
      entries: entriesOf(access),
      closedTo: entriesOf(closedTo),
      inherited: openers(node, ancestors).map(folderName),
    }
  }

  async search(query: unknown): Promise<SharePeople> {
    const words = parseSearchText(query)
    if (words) return this.#directory.search(words)
    throw new Failure(400, 'INVALID_FILE_PERSON', 'Enter at least two characters of a name or email address.')
  }

  /** Gives, changes or takes one person's rights. A repeated request finds its own result, and finishes it. */
  async save(action: unknown): Promise<ShareResult> {
    if (!isShareAction(action) || !Object.keys(action.rights ?? {}).every((right) => SHARE_RIGHTS.includes(right)))
      throw invalid('Choose a person and valid access permissions.')
    return inFolderTurn(this.#files, () => this.#save(action))
  }

  async #save(action: ShareAction): Promise<ShareResult> {
    const { id, revision, principalId, rights } = action
    const shared = await this.#read(id)
    const existing = shared.access.get(principalId)
    const merged: ShareRights = rights ? { ...existing, ...rights } : {}
    const wanted = grantedRights(merged).length > 0 ? merged : undefined
    const isReviewed = revision === shared.revision
    const isDone = wanted ? existing !== undefined && hasSameRights(existing, wanted) : !existing
    // Who was taken off something in the folder stays off, and who was given only that keeps it.
    if (isDone && isReviewed) return { id, unchanged: true }
    const before = isDone ? brokenOff(shared, action) : existing
    const shift = accessShift({ [principalId]: before ?? {} }, { [principalId]: wanted ?? {} })
    if (!isDone) {
      if (!isReviewed) throw changed()
      // Access can always be taken away, also from somebody who never closes a document.
      const isGiving = grantedRights(wanted).some((right) => existing?.[right] !== true)
      const edited = isGiving ? (await editedItems(this.#files)).get(id) : undefined
      if (edited) throw edited
      await this.#check(shared, principalId, rights, existing)
      // Taken from below first and given there last, nobody has access that this folder does not show.
      await this.#below(shared, takenBy(shift))
      await this.#write(shared, principalId, wanted)
    }
    const hasChanged = await this.#below(shared, shift, { last: true })
    const isTaking = Object.keys(takenBy(shift)).length > 0
    if (isTaking && isOlderForm(shared.node) && !(await managesAll(this.#files, id)))
      throw denied(
        'This is done, but something in this folder is not yours to share. Ask its owner who can still use that.',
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
    if (isOlderForm(node) && rights.mayModifyContent && !rights.mayRename)
      throw invalid(
        'This server also requires Rename and move permission to replace file contents. Review both permissions.',
      )
    if (!Object.keys(rights).every((right) => isObject(node.myRights) && Object.hasOwn(node.myRights, right)))
      throw invalid('This server does not support one of these permissions.')
    if (!existing && (await this.#directory.readCandidates([principalId])).length === 0)
      throw denied('This person is no longer available for sharing. Search again before saving.')
  }

  /** On newer servers a folder's share holds for all that lies in it. */
  async #below({ node }: SharedFile, shift: AccessShift, options = {}): Promise<boolean> {
    if (!isOlderForm(node) || fileKind(node) !== 'folder') return false
    return changeAccessBelow(this.#files, new Map([[node.id, shift]]), options)
  }

  async #write(
    { node, access, state, revision }: SharedFile,
    principalId: string,
    wanted?: ShareRights,
  ): Promise<void> {
    const { connection, account } = this.#files
    const reread = async () => {
      const now = await this.#read(node.id)
      return now.revision === revision ? now.state : undefined
    }
    const shareWith = new Map(access)
    if (wanted) shareWith.set(principalId, wanted)
    else shareWith.delete(principalId)
    await updateObject(
      connection,
      { type: 'FileNode', using: [FILES], accountId: account.id, state, basis: { reread }, options: REVEALING },
      node.id,
      // Sharing is no change of the contents, whose date stays.
      { shareWith: shareWith.size > 0 ? Object.fromEntries(shareWith) : null, modified: node.modified },
      {
        changed,
        noResponse: uncertain,
        rejected: (error) => {
          if (error.type === 'forbidden') return denied('The server no longer allows this change.')
          // Another program has deleted it at that moment.
          if (error.type === 'notFound') return changed()
          return (
            sharedWithMost(error) ??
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
  const above = ancestors.map((folder) => [
    folder.id,
    normalizedAccess(parseAccessList(folder.shareWith) ?? new Map()),
    trueKeys(folder.myRights).sort(),
  ])
  return revisionOf([fileRevision(node), normalizedAccess(access), above])
}

/**
 * What somebody could do before a change that has reached the folder, and perhaps not all that lies in it. The reviewed revision
 * tells whether that was nothing.
 */
function brokenOff({ node, ancestors, access }: SharedFile, { principalId, revision }: ShareAction): ShareRights {
  const others = new Map(access)
  others.delete(principalId)
  return shareRevision(node, ancestors, others) === revision ? {} : { mayRead: true }
}

/**
 * The folders that open an item besides its own access. On older servers only a file is open to whoever may read its folder: each
 * folder has people of its own.
 */
function openers(node: FileNode, ancestors: FileNode[]): FileNode[] {
  const above = !isOlderForm(node) ? ancestors : fileKind(node) === 'folder' ? [] : ancestors.slice(-1)
  return above.filter((folder) => parseAccessList(folder.shareWith)?.size)
}

/**
 * Who may use the folder above a folder, and not this one. Somebody has taken them off, or another program has made it: on older
 * servers such a folder is open to nobody.
 */
function outsiders(node: FileNode, ancestors: FileNode[], access: AccessList): AccessList {
  const around = isOlderForm(node) && fileKind(node) === 'folder' ? parseAccessList(ancestors.at(-1)?.shareWith) : undefined
  return new Map([...(around ?? [])].filter(([person, rights]) => rights.mayRead && !access.get(person)?.mayRead))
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
