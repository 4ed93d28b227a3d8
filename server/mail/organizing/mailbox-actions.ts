import {
  isNonEmptyLine,
  isNonEmptyString,
  isObject,
  isWholeNumber,
  type JsonObject,
  objectOf,
} from '../../../shared/lib/json.ts'
import { isUndefined, nullable, optional, variants } from '../../../shared/lib/record.ts'
import type { Mailbox } from '../../../shared/mail/mail.ts'
import type { MailboxAction, MailboxActionResult } from '../../../shared/mail/organizing.ts'
import { CONTACTS, MAIL, MAIL_SHARE } from '../../jmap/capabilities.ts'
import type { JmapConnection } from '../../jmap/connection.ts'
import { destroyContainer } from '../../jmap/destroy-container.ts'
import { isId } from '../../jmap/ids.ts'
import {
  createObject,
  destroyObject,
  updateObject,
  type WriteFailures,
  type WriteResult,
  type WriteTarget,
} from '../../jmap/object-write.ts'
import { objectIn } from '../../jmap/responses.ts'
import { Failure } from '../../lib/failure.ts'
import type { ReadOnlyJmap } from '../reading/read-only-jmap.ts'
import { editableMail } from './editable-mail.ts'
import { renameInTwoSteps } from './rename-in-two-steps.ts'

const MAX_NAME_LENGTH = 255
/** The only thing that Cyrus returns in place of the property. */
const CYRUS_INVALID_NAME = 'Invalid mailbox name'
const KEEP_MESSAGES = { onDestroyRemoveEmails: false }

const placementFields = { name: isFolderName, parentId: nullable(isId) }
const expectedFields = {
  id: isId,
  expectedName: isFolderName,
  expectedParentId: nullable(isId),
  sortOrder: isUndefined,
  role: isUndefined,
}
const isMailboxAction = variants<MailboxAction>({
  create: { ...placementFields, sortOrder: optional(isPosition), role: optional(isArchive) },
  update: { ...placementFields, ...expectedFields },
  delete: expectedFields,
})

const failures: WriteFailures = { changed, noResponse: uncertain, rejected }

type Placement = Pick<Mailbox, 'name' | 'parentId'>

/** Creates, renames, moves and deletes folders. Never deletes mail. */
export class MailboxActions {
  readonly #mail: ReadOnlyJmap

  constructor(connection: JmapConnection, accountId: unknown) {
    this.#mail = editableMail(connection, accountId)
  }

  async manage(action: unknown): Promise<MailboxActionResult> {
    if (!isMailboxAction(action))
      throw new Failure(400, 'INVALID_MAILBOX', 'Choose a folder and a name of 1 to 255 characters.')
    const { plan, state } = await this.#plan(action)
    if ('unchangedId' in plan) return { id: plan.unchangedId, unchanged: true }
    // The state of folders changes with each new message. The write is still right if the plan is the same.
    const reread = async () => {
      const current = await this.#plan(action)
      return 'write' in current.plan && current.plan.changedId === plan.changedId ? current.state : undefined
    }
    const { account } = this.#mail
    const target = { type: 'Mailbox', using: [MAIL], accountId: account.id, state, basis: { reread } }
    const { id, visibleTo } = await plan.write(this.#mail, target)
    return { id, ...(visibleTo && { visibleTo }) }
  }

  async #plan(action: MailboxAction): Promise<{ plan: Plan; state: string }> {
    // Read before the list, so that the state also detects a folder that is created while the list is read.
    const stateRequest = this.#mail.call('Mailbox/get', { ids: [], properties: ['id'] })
    const { items: folders } = await this.#mail.folders()
    const { state } = await stateRequest
    if (!isNonEmptyString(state)) throw changed()
    return { plan: planAction(action, folders, this.#granteeId()), state }
  }

  /**
   * Returns the user's principal id if the account only shares folders with them. On Stalwart, they then have no access
   * to a new folder unless it is granted.
   */
  #granteeId(): string | undefined {
    const { isStalwart, session } = this.#mail.connection
    // The right to create folders at the top level is always reported, unlike the one to create address books.
    const contacts = session.accountCapabilities[this.#mail.account.id]?.[CONTACTS]
    const isShared = isObject(contacts) && contacts.mayCreateAddressBook === false
    return isStalwart && isShared ? (session.principalAccounts[0]?.currentUserPrincipalId ?? undefined) : undefined
  }
}

/** The write, or the id of the folder if nothing has to be changed. */
type Plan = FolderWrite | { unchangedId: string }

interface FolderWrite {
  /** The id of the changed folder. Undefined for a new one. */
  changedId?: string
  write: (mail: ReadOnlyJmap, folders: WriteTarget) => Promise<WriteResult & Pick<MailboxActionResult, 'visibleTo'>>
}

function planAction(action: MailboxAction, folders: Mailbox[], granteeId?: string): Plan {
  if (action.kind === 'create') return planCreation(action, folders, granteeId)
  const { id } = action
  const current = folders.find((folder) => folder.id === id)
  if (!current) {
    if (action.kind === 'delete') return { unchangedId: id }
    throw changed()
  }
  const isDone = action.kind === 'update' && isAtPlacement(current, normalizePlacement(action))
  if (!isAtPlacement(current, { name: action.expectedName, parentId: action.expectedParentId })) {
    if (isDone) return { unchangedId: id }
    throw changed()
  }
  if (action.kind === 'delete') {
    checkDeletion(current, folders)
    return {
      changedId: id,
      write: ({ connection, call }, target) => {
        const defaultId = folders.find(({ role }) => role === 'inbox')?.id
        const { accountId, using } = target
        return destroyContainer(
          id,
          { call, type: 'Email', idsProperty: 'mailboxIds', defaultId },
          () => destroyObject(connection, target, id, failures, KEEP_MESSAGES),
          (emailId, patch) => updateObject(connection, { type: 'Email', accountId, using }, emailId, patch, failures),
        )
      },
    }
  }
  checkPlacement(action, folders, current)
  if (isDone) return { unchangedId: id }
  const placement = normalizePlacement(action)
  const isSibling =
    (current.parentId ?? null) === placement.parentId && foldCase(current.name) === foldCase(placement.name)
  if (isSibling)
    return {
      changedId: id,
      write: (mail, target) => renameInTwoSteps(mail, target, { id, from: current.name, to: placement.name }, failures),
    }
  return {
    changedId: id,
    write: ({ connection }, target) => updateObject(connection, target, id, { ...placement }, failures),
  }
}

function planCreation(action: MailboxAction & { kind: 'create' }, folders: Mailbox[], granteeId?: string): Plan {
  const { name, parentId } = normalizePlacement(action)
  checkParent(parentId, folders)
  const sibling = findSibling({ name, parentId }, folders)
  const { sortOrder, role = null } = action
  const folderWithRole = role && folders.find((folder) => folder.role === role)
  if (folderWithRole) return { unchangedId: folderWithRole.id }
  if (role && sibling && !sibling.role && sibling.myRights?.mayRename)
    return {
      changedId: sibling.id,
      write: ({ connection }, target) => updateObject(connection, target, sibling.id, { role }, failures),
    }
  // If the response was lost, the repeated request finds the folder that it has created.
  if (!role && sibling?.name === name && !sibling.role && sibling.myRights?.mayReadItems)
    return { unchangedId: sibling.id }
  if (sibling) throw nameTaken()
  const folder = { name, parentId, role, isSubscribed: true, ...(sortOrder !== undefined && { sortOrder }) }
  const parent = folders.find(({ id }) => id === parentId)
  return {
    write: async (mail, target) => {
      const access = parent ? await readAccess(mail, parent) : {}
      const hasAccess = Object.keys(access).length > 0
      // Owners may want a folder for themselves, so they decide whether to share it.
      if (!parent || !granteeId) {
        const result = await createObject(mail.connection, target, folder, failures)
        return hasAccess ? { ...result, visibleTo: 'owner' } : result
      }
      // The list contains the user, or a group that they may leave later. So they get no other access.
      const shared = { ...folder, shareWith: hasAccess ? access : { [granteeId]: parent.myRights } }
      const result = await createObject(mail.connection, { ...target, using: [MAIL, MAIL_SHARE] }, shared, failures)
      return hasAccess ? result : { ...result, visibleTo: 'creatorAndOwner' }
    },
  }
}

/**
 * Returns who may use a folder. Stalwart leaves it to its clients to share a new one inside it with the same people.
 * Only people who may manage sharing can read that.
 */
async function readAccess({ connection, call }: ReadOnlyJmap, { id, myRights }: Mailbox): Promise<JsonObject> {
  if (!connection.isStalwart || !myRights?.mayShare) return {}
  const folders = await call('Mailbox/get', { ids: [id], properties: ['id', 'shareWith'] })
  return objectOf(objectIn(folders, id)?.shareWith)
}

function checkPlacement(action: MailboxAction & { kind: 'update' }, folders: Mailbox[], current: Mailbox): void {
  if (current.myRights?.mayRename !== true) throw notPermitted('This folder cannot be renamed or moved.')
  checkParent(action.parentId, folders, current)
  if (findSibling(normalizePlacement(action), folders, current)) throw nameTaken()
}

function checkDeletion(folder: Mailbox, folders: Mailbox[]): void {
  if (folder.role || folder.myRights?.mayDelete !== true) throw notPermitted('This folder cannot be deleted.')
  if (folder.totalEmails !== 0 || folders.some(({ parentId }) => parentId === folder.id))
    throw new Failure(
      409,
      'MAILBOX_NOT_EMPTY',
      'Move its messages and nested folders elsewhere before deleting this folder.',
    )
}

/** Throws if a folder can't have this parent: the parent doesn't allow it, or is inside the folder. */
function checkParent(parentId: string | null, folders: Mailbox[], moved?: Mailbox): void {
  const byId = new Map(folders.map((folder) => [folder.id, folder]))
  const hasNewParent = parentId !== null && (moved?.parentId ?? null) !== parentId
  if (hasNewParent && byId.get(parentId)?.myRights?.mayCreateChild !== true)
    throw notPermitted('This parent does not allow nested folders.')

  const visited = new Set(moved && [moved.id])
  for (let id = parentId; id !== null; ) {
    if (visited.has(id))
      throw new Failure(400, 'MAILBOX_CYCLE', 'A folder cannot be placed inside itself or its descendants.')
    visited.add(id)
    // A shared folder may be inside one that isn't shared, and therefore not in the list.
    id = byId.get(id)?.parentId ?? null
  }
}

/** Finds another folder with the same parent and the same name, ignoring case. */
function findSibling({ name, parentId }: Placement, folders: Mailbox[], current?: Mailbox): Mailbox | undefined {
  return folders.find(
    (folder) =>
      folder !== current && (folder.parentId ?? null) === parentId && foldCase(folder.name) === foldCase(name),
  )
}

function foldCase(name: string): string {
  return name.normalize().toLowerCase()
}

function isAtPlacement(folder: Mailbox, { name, parentId }: Placement): boolean {
  return folder.name === name && (folder.parentId ?? null) === parentId
}

/** Returns the name in the form in which it is stored. */
function normalizePlacement({ name, parentId }: Placement): Placement {
  return { name: name.trim().normalize(), parentId }
}

function isFolderName(value: unknown): value is string {
  return isNonEmptyLine(value, MAX_NAME_LENGTH) && value.trim() !== ''
}

function isArchive(value: unknown): value is 'archive' {
  return value === 'archive'
}

function isPosition(value: unknown): value is number {
  return isWholeNumber(value)
}

function changed(): Failure {
  return new Failure(409, 'MAILBOX_CHANGED', 'Folders changed in another session. Refresh and try again.')
}

function uncertain(): Failure {
  return new Failure(409, 'MAILBOX_UNCERTAIN', 'The change could not be confirmed. Refresh folders before retrying.')
}

function notPermitted(message: string): Failure {
  return new Failure(403, 'MAILBOX_PERMISSION', message)
}

function nameTaken(): Failure {
  return new Failure(409, 'MAILBOX_EXISTS', 'A folder with this name already exists in that location.')
}

function rejected(error: JsonObject): Failure {
  return new Failure(409, 'MAILBOX_REJECTED', rejectionMessage(error))
}

function rejectionMessage({ type, properties, description }: JsonObject): string {
  if (type === 'mailboxHasEmail' || type === 'mailboxHasChild')
    return 'This folder is no longer empty. Refresh before trying again.'
  // Each mail server refuses other characters, such as the separator of its paths or the wildcards of IMAP.
  if ((Array.isArray(properties) && properties.includes('name')) || description === CYRUS_INVALID_NAME)
    return 'The mail server does not allow this name. Choose a shorter one, or one without characters such as "/", "." and "%".'
  return 'The server rejected this folder change. Refresh and check your permissions.'
}
