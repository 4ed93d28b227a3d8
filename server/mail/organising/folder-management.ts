/*
 * Carries out one folder action at a time, in two steps: a pure planning step compares the action
 * with the current folder list, and a write step runs what the plan holds. Planning ends in a
 * write, in the id of a folder that is already as wanted, or in a Failure. The same planning runs
 * again when the folder state has moved on before the write, so a write goes ahead only while it
 * is still the right one. Actions carry the name and parent that the user saw, which is how
 * changes from other sessions are noticed.
 */
import { type JsonObject, isNonEmptyLine, isNonEmptyString, isWholeNumber } from '../../../shared/lib/json.ts'
import { isUndefined, nullable, optional, variants } from '../../../shared/lib/record.ts'
import type { Mailbox } from '../../../shared/mail/mail.ts'
import type { MailboxAction, MailboxActionResult } from '../../../shared/mail/organising.ts'
import { MAIL } from '../../jmap/capabilities.ts'
import type { JmapConnection } from '../../jmap/connection.ts'
import { destroyContainer } from '../../jmap/destroy-container.ts'
import { isId } from '../../jmap/ids.ts'
import {
  type WriteResult,
  createObject,
  destroyObject,
  updateObject,
  type WriteFailures,
  type WriteTarget,
} from '../../jmap/object-write.ts'
import { Failure } from '../../lib/failure.ts'
import type { ReadOnlyJmap } from '../reading/read-only-jmap.ts'
import { renameByDetour } from './folder-renaming.ts'
import { organisableMail } from './organisable-mail.ts'

const LONGEST_NAME = 255
/**
 * With false, JMAP has the server refuse to destroy a folder that still holds mail. That covers
 * messages which arrive after checkDeletion has looked; the error mailboxHasEmail gets its words
 * in rejection.
 */
const KEEPING_MAIL = { onDestroyRemoveEmails: false }

const placement = { name: isFolderName, parentId: nullable(isId) }
/**
 * What the user saw when choosing the action. The expected values are compared with the folder as
 * it is now; sortOrder and role may come with a create only.
 */
const asShown = {
  id: isId,
  expectedName: isFolderName,
  expectedParentId: nullable(isId),
  sortOrder: isUndefined,
  role: isUndefined,
}
const isMailboxAction = variants<MailboxAction>({
  create: { ...placement, sortOrder: optional(isPosition), role: optional(isArchive) },
  update: { ...placement, ...asShown },
  delete: asShown,
})

const failures: WriteFailures = { changed, noResponse: uncertain, rejected }

type Placement = Pick<Mailbox, 'name' | 'parentId'>

/** Creates, renames, moves and deletes folders; never deletes mail. */
export class MailboxActions {
  readonly #mail: ReadOnlyJmap

  constructor(connection: JmapConnection, accountId: unknown) {
    this.#mail = organisableMail(connection, accountId)
  }

  /**
   * Takes unchecked input and gives the id of the folder concerned, with unchanged set when
   * nothing had to be written.
   */
  async manage(action: unknown): Promise<MailboxActionResult> {
    if (!isMailboxAction(action))
      throw new Failure(400, 'INVALID_MAILBOX', 'Choose a folder and a name of 1 to 255 characters.')
    const { plan, state } = await this.#plan(action)
    if ('done' in plan) return { id: plan.done, unchanged: true }
    // Folders change with all mail that comes in; what matters is that the same is still to be done.
    const reread = async () => {
      const now = await this.#plan(action)
      // Two creations both have undefined here and so count as the same. If the folder has
      // meanwhile become as wanted, the plan has no write and the answer is undefined, which
      // renameByDetour reports as a change by others. A Failure from planning passes through.
      return 'write' in now.plan && now.plan.changes === plan.changes ? now.state : undefined
    }
    const { account } = this.#mail
    const written = { type: 'Mailbox', using: [MAIL], accountId: account.id, state, basis: { reread } }
    const { id } = await plan.write(this.#mail, written)
    return { id }
  }

  /**
   * Pairs a plan with the folder state that guards its write. Asking for no ids gives the state
   * without any folder data.
   */
  async #plan(action: MailboxAction): Promise<{ plan: Plan; state: string }> {
    // Before the list: a folder that is made while that is read would be missing from it.
    const before = this.#mail.call('Mailbox/get', { ids: [], properties: ['id'] })
    const { items: folders } = await this.#mail.folders()
    const { state } = await before
    // Without a state the write could not be made conditional on unchanged folders.
    if (!isNonEmptyString(state)) throw changed()
    return { plan: planned(action, folders), state }
  }
}

/** What has to be written, or the id of the folder that is as wanted already. */
type Plan = FolderWrite | { done: string }

interface FolderWrite {
  /** The folder that is there already; nothing for a new one. */
  changes?: string
  write: (mail: ReadOnlyJmap, folders: WriteTarget) => Promise<WriteResult>
}

/**
 * Decides without any request what an action comes to, so that it can be repeated on a fresh list.
 */
function planned(action: MailboxAction, folders: Mailbox[]): Plan {
  if (action.kind === 'create') return creation(action, folders)
  const { id } = action
  const current = folders.find((folder) => folder.id === id)
  if (!current) {
    // A delete that is repeated after a lost answer finds the folder gone, which is what was
    // wanted.
    if (action.kind === 'delete') return { done: id }
    throw changed()
  }
  // Worked out before the expected place is checked. Renaming "Work" to "Jobs" a second time finds
  // "Jobs": not the expected name, but the desired one, so it is done rather than a conflict.
  const placed = action.kind === 'update' && isPlaced(current, desired(action))
  if (!isPlaced(current, { name: action.expectedName, parentId: action.expectedParentId })) {
    if (placed) return { done: id }
    throw changed()
  }
  if (action.kind === 'delete') {
    checkDeletion(current, folders)
    return {
      changes: id,
      write: ({ connection, call }, written) => {
        // The Inbox is handed over as the default folder for mail; it stays undefined if no folder
        // has that role.
        const home = folders.find(({ role }) => role === 'inbox')?.id
        const { accountId, using } = written
        return destroyContainer(
          id,
          { call, type: 'Email', idsProperty: 'mailboxIds', defaultId: home },
          () => destroyObject(connection, written, id, failures, KEEPING_MAIL),
          (late, places) => updateObject(connection, { type: 'Email', accountId, using }, late, places, failures),
        )
      },
    }
  }
  checkPlacement(action, folders, current)
  // Reached when expected and desired place are equal, so nothing is to be written. Missing rights
  // have already been refused above.
  if (placed) return { done: id }
  const wanted = desired(action)
  // True when only case or Unicode form differs, as from "work" to "Work" under the same parent.
  // Identical names have returned above.
  const isSibling = (current.parentId ?? null) === wanted.parentId && folded(current.name) === folded(wanted.name)
  if (isSibling)
    return {
      changes: id,
      write: (mail, written) => renameByDetour(mail, written, { id, from: current.name, to: wanted.name }, failures),
    }
  return {
    changes: id,
    write: ({ connection }, written) => updateObject(connection, written, id, { ...wanted }, failures),
  }
}

/**
 * Plans a new folder. The order of the checks matters: a folder that already serves the purpose is
 * used before a name that is in use is refused.
 */
function creation(action: MailboxAction & { kind: 'create' }, folders: Mailbox[]): Plan {
  const { name, parentId } = desired(action)
  checkParent(parentId, folders)
  const twin = sibling({ name, parentId }, folders)
  const { sortOrder, role = null } = action
  // There is to be one folder per role, so an existing archive is the answer whatever its name or
  // place.
  const holder = role && folders.find((folder) => folder.role === role)
  if (holder) return { done: holder.id }
  // Asked for "Archive" with the role while a plain "archive" lies there, this gives the role to
  // that folder and leaves its name alone.
  if (role && twin && !twin.role && twin.myRights?.mayRename)
    return {
      changes: twin.id,
      write: ({ connection }, written) => updateObject(connection, written, twin.id, { role }, failures),
    }
  // A create repeated after a lost answer finds the folder that it made.
  if (!role && twin?.name === name && !twin.role && twin.myRights?.mayReadItems) return { done: twin.id }
  // What is left is a real conflict: "trip" beside a wanted "Trip", for example, or a folder of
  // that name that has a role.
  if (twin) throw taken()
  const folder = { name, parentId, role, isSubscribed: true, ...(sortOrder !== undefined && { sortOrder }) }
  return { write: ({ connection }, written) => createObject(connection, written, folder, failures) }
}

function checkPlacement(action: MailboxAction & { kind: 'update' }, folders: Mailbox[], current: Mailbox): void {
  if (current.myRights?.mayRename !== true) throw denied('This folder cannot be renamed or moved.')
  checkParent(action.parentId, folders, current)
  if (sibling(desired(action), folders, current)) throw taken()
}

function checkDeletion(folder: Mailbox, folders: Mailbox[]): void {
  // Folders with a role, such as the Inbox, are kept whatever the rights say.
  if (folder.role || folder.myRights?.mayDelete !== true) throw denied('This folder cannot be deleted.')
  // A missing count is not 0 either, so a folder is deleted only when it is known to be empty.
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
  // The right to add a child matters only when the parent changes: a rename in place passes
  // without it. A new folder has no old parent, so any parent but the top level is checked.
  const arrives = parentId !== null && (moved?.parentId ?? null) !== parentId
  if (arrives && byId.get(parentId)?.myRights?.mayCreateChild !== true)
    throw denied('This parent does not allow nested folders.')

  // Starts with the moved folder. Moving A below its grandchild C walks C, B, A and meets A again.
  // The set also ends the walk if the list itself holds a loop.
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
  // The folder itself is left out by identity, so current has to be the very object from this
  // list, as planned finds it.
  return folders.find(
    (folder) => folder !== current && (folder.parentId ?? null) === parentId && folded(folder.name) === folded(name),
  )
}

/**
 * For comparison only, never stored: composed and decomposed accents become equal, and so do
 * "Work" and "work".
 */
function folded(name: string): string {
  return name.normalize().toLowerCase()
}

function isPlaced(folder: Mailbox, { name, parentId }: Placement): boolean {
  return folder.name === name && (folder.parentId ?? null) === parentId
}

/** The name as it is stored. */
function desired({ name, parentId }: Placement): Placement {
  // " Work " becomes "Work" in composed form. Comparisons with existing folders and the write both
  // use this, so they can't disagree.
  return { name: name.trim().normalize(), parentId }
}

/**
 * A name of spaces alone would be empty once desired has trimmed it.
 */
function isFolderName(value: unknown): value is string {
  return isNonEmptyLine(value, LONGEST_NAME) && value.trim() !== ''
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

function denied(message: string): Failure {
  return new Failure(403, 'MAILBOX_PERMISSION', message)
}

function taken(): Failure {
  return new Failure(409, 'MAILBOX_EXISTS', 'A folder with this name already exists in that location.')
}

function rejected({ type, properties }: JsonObject): Failure {
  return new Failure(409, 'MAILBOX_REJECTED', rejection(type, properties))
}

/**
 * Turns the server's error into advice. Both arguments come from its answer and may be anything,
 * so they are checked before use.
 */
function rejection(type: unknown, properties: unknown): string {
  if (type === 'mailboxHasEmail' || type === 'mailboxHasChild')
    return 'This folder is no longer empty. Refresh before trying again.'
  // Where a path names a folder, its name can hold no separator.
  if (Array.isArray(properties) && properties.includes('name'))
    return 'The mail server does not allow this name. Choose a shorter one, or one without "/" and ".".'
  return 'The server rejected this folder change. Refresh and check your permissions.'
}
