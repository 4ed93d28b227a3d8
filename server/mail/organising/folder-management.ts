import { type JsonObject, line, object, whole } from '../../../shared/json.ts'
import type { Mailbox } from '../../../shared/mail.ts'
import type { MailboxAction, MailboxActionResult } from '../../../shared/organising.ts'
import { isAbsent, nullable, optional, variants } from '../../../shared/record.ts'
import { outcomeOf } from '../../jmap/answers.ts'
import { MAIL } from '../../jmap/capabilities.ts'
import { Failure } from '../../jmap/failure.ts'
import { isId } from '../../jmap/ids.ts'
import { guardedWrite } from '../../jmap/method-call.ts'
import { MailActions } from './mail-actions.ts'

const LONGEST_NAME = 255
/** Names the new folder in the request that creates it. */
const NEW = 'folder'

const placement = { name: isFolderName, parentId: nullable(isId) }
const asShown = { id: isId, expectedName: isFolderName, expectedParentId: nullable(isId), sortOrder: isAbsent }
const isMailboxAction = variants<MailboxAction>({
  create: { ...placement, sortOrder: optional(isPosition) },
  update: { ...placement, ...asShown },
  delete: asShown,
})

type Placement = Pick<Mailbox, 'name' | 'parentId'>

/** Creates, renames, moves and deletes folders; never deletes mail. */
export class MailboxActions extends MailActions {
  async manage(accountId: unknown, action: unknown): Promise<MailboxActionResult> {
    this.enabled(accountId)
    if (!isMailboxAction(action))
      throw new Failure(400, 'INVALID_MAILBOX', 'Choose a folder and a name of 1 to 255 characters.')
    const { folders, state } = await this.#folders(accountId)
    const plan = planned(action, folders)
    if ('done' in plan) return { id: plan.done, unchanged: true }

    const answer = await guardedWrite(
      this,
      {
        method: 'Mailbox/set',
        accountId,
        args: { ifInState: state, onDestroyRemoveEmails: false, ...plan.write },
        using: [MAIL],
        callId: 'folder',
      },
      { changed, lost: uncertain },
    )
    return { id: confirmed(action, answer) }
  }

  /** The folder list together with the one state that it belongs to. */
  async #folders(accountId: string): Promise<{ folders: Mailbox[]; state: string }> {
    const state = await this.#state(accountId)
    const { items } = await this.mailboxes(accountId)
    if (typeof state !== 'string' || (await this.#state(accountId)) !== state) throw changed()
    return { folders: items, state }
  }

  async #state(accountId: string): Promise<unknown> {
    const { state } = await this.call('Mailbox/get', accountId, { ids: [], properties: ['id'] })
    return state
  }
}

/** What a set call has to do, or the id of the folder that is as wanted already. */
type Plan = { write: JsonObject } | { done: string }

function planned(action: MailboxAction, folders: Mailbox[]): Plan {
  if (action.kind === 'create') return creation(action, folders)
  const { id } = action
  const current = folders.find((folder) => folder.id === id)
  if (!current) {
    if (action.kind === 'delete') return { done: id }
    throw changed()
  }
  const placed = action.kind === 'update' && isPlaced(current, desired(action))
  if (!isPlaced(current, { name: action.expectedName, parentId: action.expectedParentId })) {
    if (placed) return { done: id }
    throw changed()
  }
  if (action.kind === 'delete') {
    checkDeletion(current, folders)
    return { write: { destroy: [id] } }
  }
  checkPlacement(action, folders, current)
  return placed ? { done: id } : { write: { update: { [id]: desired(action) } } }
}

function creation(action: MailboxAction & { kind: 'create' }, folders: Mailbox[]): Plan {
  const { name, parentId } = desired(action)
  checkParent(parentId, folders)
  const twin = sibling({ name, parentId }, folders)
  // A create repeated after a lost answer finds the folder that it made.
  if (twin?.name === name && !twin.role && twin.myRights?.mayReadItems) return { done: twin.id }
  if (twin) throw taken()
  const { sortOrder } = action
  const folder = { name, parentId, role: null, isSubscribed: true, ...(sortOrder !== undefined && { sortOrder }) }
  return { write: { create: { [NEW]: folder } } }
}

function checkPlacement(action: MailboxAction & { kind: 'update' }, folders: Mailbox[], current: Mailbox): void {
  if (current.myRights?.mayRename !== true) throw denied('This folder cannot be renamed or moved.')
  checkParent(action.parentId, folders, current)
  if (sibling(desired(action), folders, current)) throw taken()
}

function checkDeletion(folder: Mailbox, folders: Mailbox[]): void {
  if (folder.role || folder.myRights?.mayDelete !== true) throw denied('This folder cannot be deleted.')
  if (folder.totalEmails !== 0 || folders.some(({ parentId }) => parentId === folder.id))
    throw new Failure(
      409,
      'MAILBOX_NOT_EMPTY',
      'Move its messages and nested folders elsewhere before deleting this folder.',
    )
}

/** Whether a folder may lie there: its new parent allows it, and no way up leads back to the folder. */
function checkParent(parentId: string | null, folders: Mailbox[], moved?: Mailbox): void {
  const byId = new Map(folders.map((folder) => [folder.id, folder]))
  const arrives = parentId !== null && (moved?.parentId ?? null) !== parentId
  if (arrives && byId.get(parentId)?.myRights?.mayCreateChild !== true)
    throw denied('This parent does not allow nested folders.')

  const visited = new Set(moved && [moved.id])
  for (let id = parentId; id !== null; ) {
    if (visited.has(id))
      throw new Failure(400, 'MAILBOX_CYCLE', 'A folder cannot be placed inside itself or its descendants.')
    visited.add(id)
    // Shared folders can lie in some that are not shared, and so not listed.
    id = byId.get(id)?.parentId ?? null
  }
}

/** Another folder in the same place whose name people would take for the same. */
function sibling({ name, parentId }: Placement, folders: Mailbox[], current?: Mailbox): Mailbox | undefined {
  const folded = name.toLowerCase()
  return folders.find(
    (folder) =>
      folder !== current && (folder.parentId ?? null) === parentId && folder.name.normalize().toLowerCase() === folded,
  )
}

function isPlaced(folder: Mailbox, { name, parentId }: Placement): boolean {
  return folder.name === name && (folder.parentId ?? null) === parentId
}

/** The name as it is stored. */
function desired({ name, parentId }: Placement): Placement {
  return { name: name.trim().normalize(), parentId }
}

function confirmed(action: MailboxAction, answer: JsonObject): string {
  const key = action.kind === 'create' ? NEW : action.id
  const refusal =
    outcomeOf(answer, 'notCreated', key) ??
    outcomeOf(answer, 'notUpdated', key) ??
    outcomeOf(answer, 'notDestroyed', key)
  if (refusal) throw rejected(refusal.value)

  if (action.kind === 'create') {
    const created = outcomeOf(answer, 'created', key)?.value
    if (object(created) && isId(created.id)) return created.id
  }
  if (action.kind === 'update' && outcomeOf(answer, 'updated', key)) return key
  if (action.kind === 'delete' && Array.isArray(answer.destroyed) && answer.destroyed.includes(key)) return key
  throw uncertain()
}

function isFolderName(value: unknown): value is string {
  return line(value, LONGEST_NAME) && value.trim() !== ''
}

function isPosition(value: unknown): value is number {
  return whole(value)
}

function changed(): Failure {
  return new Failure(409, 'MAILBOX_CHANGED', 'Folders changed in another session. Refresh and try again.')
}

function uncertain(): Failure {
  return new Failure(409, 'MAILBOX_UNCERTAIN', 'The change could not be confirmed. Refresh folders before retrying.')
}

function denied(message: string): Failure {
  return new Failure(403, 'MAILBOX_PERMISSION', message)
}

function taken(): Failure {
  return new Failure(409, 'MAILBOX_EXISTS', 'A folder with this name already exists in that location.')
}

function rejected(error: unknown): Failure {
  const filled = object(error) && (error.type === 'mailboxHasEmail' || error.type === 'mailboxHasChild')
  return new Failure(
    409,
    'MAILBOX_REJECTED',
    filled
      ? 'This folder is no longer empty. Refresh before trying again.'
      : 'The server rejected this folder change. Refresh and check your permissions.',
  )
}
