/*
 * Checks rows in the message list and changes, moves, tags or exports them together. The checked
 * ids are kept in `core.state.checked`, and the rows are derived from them whenever they are
 * needed. A change takes its rows at the start, runs exclusively, and passes them through
 * `changeAll` to the change queue, for some kinds together with the other members of their
 * conversations. The outcomes then become a summary with an undo and, if some failed, an error.
 * Confirmed messages are unchecked and failed ones stay checked, so that they can be tried again.
 */
import { validTagKeyword } from '../../../shared/mail/mail-tags.ts'
import type { MailMessage } from '../../api/message.ts'
import type { MailFolder } from '../../api/source.ts'
import { errorMessage } from '../../lib/error-message.ts'
import { pluralize } from '../../lib/pluralize.ts'
import { movesAlong, threadMembersOf, withMembers } from '../threads.ts'
import { withArchive } from './archive-folder.ts'
import { cancellation } from './cancellation.ts'
import { type ChangeOptions, type CreateRequest, changeMessages, type Outcome } from './change-queue.ts'
import {
  flagRequest,
  hasFlag,
  organizeRequest,
  roleMoveRequest,
  sourceFolderOf,
  tagRequest,
} from './change-requests.ts'
import { BUSY, runExclusively } from './changes.ts'
import { completeConversations, runInOrder, withConversations } from './conversations.ts'
import type { StoreCore } from './core.ts'
import type {
  BulkKind,
  BulkTagResult,
  ChangeRequest,
  ExportGroup,
  Flag,
  RoleMove,
  UndoChange,
} from './mail-controller.ts'
import { isAnyDraft, mayFlag, mayRoleMove, mayTag, membershipsOf, organizationEnabled } from './rights.ts'
import { recordUndo, undoable } from './undo.ts'

/**
 * Applies to the ids as passed, including duplicates. The error text in `bulkTag` repeats the
 * number, so change both together.
 */
const MAX_TAGGED_MESSAGES = 500

/**
 * Kinds that are missing here are treated as role moves by `allows` and `bulkRequest`. The cast
 * there hides a forgotten flag kind from the type checker.
 */
const FLAGS: Partial<Record<BulkKind, [keyword: Flag, value: boolean]>> = {
  read: ['$seen', true],
  unread: ['$seen', false],
  star: ['$flagged', true],
  unstar: ['$flagged', false],
}

/**
 * The result follows the order of the list, not the order of checking, and skips ids without a
 * loaded row: rows a, b, c with c, a, x checked give a, c.
 */
export function checkedRows(rows: MailMessage[], checked: string[]): MailMessage[] {
  if (checked.length === 0) return NONE
  const ids = new Set(checked)
  return rows.filter(({ id }) => ids.has(id))
}
/**
 * Shared, so that repeated calls without checked messages return the same array. Callers must not
 * modify it.
 */
const NONE: MailMessage[] = []

function checkedOf({ rows, state }: StoreCore): MailMessage[] {
  return checkedRows(rows, state.checked)
}

/** `through` also checks all rows between this one and the last one that was checked, or the open one. */
export function toggleChecked(core: StoreCore, id: string, through = false): void {
  const { rows, state } = core
  const { checked, selected } = state
  // A range only ever adds checks. A single click on a checked row removes its check.
  const isChecking = through || !checked.includes(id)
  const indexOf = (row: string | null) => rows.findIndex((other) => other.id === row)
  // -1 for a single click, and also if the starting row is no longer in the list. In both cases,
  // only the clicked row is affected.
  const from = through ? indexOf(checked.at(-1) ?? selected) : -1
  const to = indexOf(id)
  // The range works in both directions: with rows a to e and d checked, a range to b goes from
  // index 3 to 1 and yields b, c, d. The new order is c, d, b, so the next range starts at b.
  const range = from < 0 ? [id] : rows.slice(Math.min(from, to), Math.max(from, to) + 1).map((row) => row.id)
  // Removing the whole range first prevents duplicate ids when it overlaps earlier checks. For a
  // single click, this is what unchecks the row.
  const others = checked.filter((other) => !range.includes(other))
  // The last id is where the next range starts.
  core.set({ checked: isChecking ? [...others, ...range.filter((other) => other !== id), id] : others })
}

/** Also checks the message that the user has opened if it would be the first, as clicks with Ctrl do elsewhere. */
export function toggleAnotherChecked(core: StoreCore, id: string): void {
  const { checked, selected, mailOpen } = core.state
  // The open message is checked first, so that the clicked one ends up last and becomes the start
  // of the next range. It must be in the list, which also proves that `selected` is not null.
  if (checked.length === 0 && mailOpen && selected !== id && core.rows.some((row) => row.id === selected))
    toggleChecked(core, selected!)
  toggleChecked(core, id)
}

export function selectLoaded(core: StoreCore): void {
  const { rows } = core
  const { checked } = core.state
  // If all rows are checked already, the same command unchecks them. Otherwise the new selection
  // replaces the old one, which drops ids that are no longer listed.
  const all = rows.every(({ id }) => checked.includes(id))
  core.set({ checked: all ? [] : rows.map(({ id }) => id) })
}

/**
 * One row that allows the change is enough. For flags, the checked rows that do not allow it fail
 * individually later and are reported.
 */
export function canBulk(core: StoreCore, kind: BulkKind): boolean {
  if (core.isBusy || core.list.state.outdated || !organizationEnabled(core)) return false
  return checkedOf(core).some((row) => allows(core, kind, row))
}

export async function bulkAction(core: StoreCore, kind: BulkKind): Promise<void> {
  if (!canBulk(core, kind)) return
  // Taken before the work starts, so that checking other rows in the meantime does not change what
  // is processed.
  const checked = checkedOf(core)
  // Marking as unread and starring affect only the row itself, even in a grouped list. Marking as
  // read and the role moves cover the conversation.
  const wholeConversations = core.state.grouped && !['unread', 'star', 'unstar'].includes(kind)
  // Members that do not allow the change are left out instead of failing. Reading includes every
  // other member, while moves also ask `movesAlong`.
  const isIncluded = (row: MailMessage, member: MailMessage) =>
    allows(core, kind, member) && (kind === 'read' || movesAlong(row, member))
  const createRequest: CreateRequest = (row) => bulkRequest(core, kind, row)
  // Uses the rows it is given, not `checked`, and adds their members just before the change.
  const changeConversations = (rows: MailMessage[], options: ChangeOptions) =>
    withArchive(core, kind, rows, () => changeAll(core, withMembers(rows, isIncluded), createRequest, options))
  const changeRows = () => withArchive(core, kind, checked, () => changeAll(core, checked, createRequest))
  await runExclusively(core, async () => {
    const outcomes = await (wholeConversations
      ? withConversations(core, checked, createRequest, changeConversations)
      : runInOrder(core, checked, createRequest, changeRows))
    report(core, outcomes, 'processed')
  })
}

/** Why the checked messages can't be moved or labeled together, or an empty text. */
export function bulkOrganizeBlocked(core: StoreCore): string {
  const rows = checkedOf(core)
  // Has to come first: `every` is true for an empty list, so the text about drafts would appear
  // when nothing is checked.
  if (rows.length === 0) return 'Select messages first.'
  // Rows without an origin share the key undefined and count as one account.
  if (new Set(rows.map(({ origin }) => origin?.key)).size > 1)
    return 'The selected messages are in different accounts. Pick messages from one account.'
  // A mixed selection is allowed, because `bulkOrganize` leaves out the drafts.
  return rows.every(isAnyDraft) ? 'Drafts cannot be moved or labelled.' : ''
}

export function canBulkOrganize(core: StoreCore): boolean {
  return organizationEnabled(core) && !core.isBusy && !bulkOrganizeBlocked(core)
}

export function bulkOrganizeMailboxes(core: StoreCore, mailboxes: MailFolder[]): MailFolder[] {
  // Folders are offered only if all checked rows share one account. Without checked rows, the set
  // is empty and so is the result.
  const origins = new Set(checkedOf(core).map(({ origin }) => origin?.key))
  return origins.size === 1 ? mailboxes.filter(({ originKey }) => origins.has(originKey)) : []
}

export async function bulkOrganize(core: StoreCore, kind: 'move' | 'add', targetId: string): Promise<void> {
  // The second text is for cases that `bulkOrganizeBlocked` does not explain, such as a running
  // change or a missing target.
  if (!canBulkOrganize(core) || !targetId) throw new Error(bulkOrganizeBlocked(core) || 'Select an available message.')
  const checked = checkedOf(core)
  // Use the current folder, even if the user opens another one before the change is sent.
  const { state } = core
  const createRequest: CreateRequest = (row) => {
    const sourceId = sourceFolderOf(state, row)
    // A move compares only the source folder. A message in both inbox and archive, moved from the
    // inbox to the archive, still has to leave the inbox, whereas adding it to the archive needs
    // no request.
    const isThere = kind === 'move' ? sourceId === targetId : membershipsOf(row).includes(targetId)
    return isThere ? null : organizeRequest(row, kind, targetId, sourceId)
  }
  const organized = (rows: MailMessage[], options: ChangeOptions) => {
    // Drafts are filtered after the members are added, since a conversation can contain drafts
    // even if its row is not one.
    const all = state.grouped ? withMembers(rows, () => true) : rows
    return changeAll(
      core,
      all.filter((row) => !isAnyDraft(row)),
      createRequest,
      options,
    )
  }
  await runExclusively(core, async () => {
    const outcomes = await withConversations(core, checked, createRequest, organized)
    report(core, outcomes, kind === 'move' ? 'moved' : 'labelled')
  })
}

/** `append` adds the changes to the current undo notice, so that a first attempt and its retry are undone together. */
export async function bulkTag(
  core: StoreCore,
  keyword: string,
  value: boolean,
  ids: string[],
  append = false,
): Promise<BulkTagResult> {
  if (!validTagKeyword(keyword) || ids.length === 0 || ids.length > MAX_TAGGED_MESSAGES)
    throw new Error('Choose a tag and up to 500 loaded messages.')
  if (core.isBusy) throw new Error(BUSY)
  const idsToTag = new Set(ids)
  const targets = core.rows.filter(({ id }) => idsToTag.has(id))
  // Compared with the size of the set, so that duplicate ids do not look like missing rows.
  // Nothing has been sent at this point.
  if (targets.length < idsToTag.size)
    throw new Error('Some messages are no longer loaded. Close this window and review the selection.')
  // Must be read before `changeAll`, which replaces the list notice with an empty one.
  const earlier = append ? undoable(core) : []

  return runExclusively(core, async () => {
    const outcomes = await changeAll(core, targets, (row) => {
      // Thrown while the request is created, so only this message fails and the others are still
      // sent.
      if (!mayTag(core, row)) throw new Error('Tag changes are not allowed for this message.')
      // Sent even if the row already has the tag, so that the server confirms every message.
      return tagRequest(row, keyword, value)
    })
    const failed = failedOf(outcomes)
    const completed = outcomes.length - failed.length
    // The text counts this attempt only, but the undo covers both: after 8 of 10 and a retry with
    // 2 of 2, it reverts all 10.
    offerUndo(core, `${completed} of ${outcomes.length} tag changes confirmed.`, [...earlier, ...undosOf(outcomes)])
    if (failed.length)
      core.workspace.notices.showError(
        `${pluralize(failed.length, 'message')} could not be confirmed. Retry the remaining messages or close and refresh. Confirmed changes can be undone.`,
      )
    return { completed, failed: failed.map(({ message }) => message.id) }
  })
}

/** Groups the checked messages by account for the export. */
export function mailExportGroups(core: StoreCore): ExportGroup[] {
  const { source } = core
  if (source.mode === 'demo') return []
  // In a unified mailbox, each message belongs to the source of its account and has its own id
  // there. Otherwise the current source and id apply.
  const ownerOf = ({ id }: MailMessage) => source.unified?.owner(id) ?? { source, id }
  // The set prevents double counting when several checked rows belong to the same conversation.
  const idsOf = (rows: MailMessage[]) => [
    ...new Set(rows.flatMap(threadMembersOf).map((message) => ownerOf(message).id)),
  ]
  const groups = Map.groupBy(checkedOf(core), (row) => ownerOf(row).source)
  return [...groups].map(([owner, rows]) => ({
    key: owner.draftScope,
    name: owner.username === owner.accountName ? owner.accountName : `${owner.accountName} (${owner.username})`,
    count: idsOf(rows).length,
    available: owner.exportMessages !== undefined,
    // Uses the rows that were checked when the groups were made. The ids are collected again from
    // the completed conversations, so there can be more of them than `count` says.
    async prepare(signal) {
      if (!owner.exportMessages) throw new Error('Export is unavailable for this mailbox.')
      return owner.exportMessages(idsOf(await completeConversations(core, rows)), signal)
    },
  }))
}

function allows(core: StoreCore, kind: BulkKind, row: MailMessage): boolean {
  const flag = FLAGS[kind]
  return flag ? mayFlag(core, row, flag[0]) : mayRoleMove(core, kind as RoleMove, row)
}

/** Returns null if the row doesn't have to change. */
function bulkRequest(core: StoreCore, kind: BulkKind, row: MailMessage): ChangeRequest | null {
  const flag = FLAGS[kind]
  if (!flag) return roleMoveRequest(core, row, kind as RoleMove)
  const [keyword, value] = flag
  // Checked before the current value, so a message that does not allow the change fails even if it
  // already has the desired state.
  if (!mayFlag(core, row, keyword)) {
    const kindOfChange = keyword === '$seen' ? 'read-status' : 'star'
    throw new Error(`Some selected messages do not allow ${kindOfChange} changes.`)
  }
  return hasFlag(row, keyword) === value ? null : flagRequest(row, keyword, value)
}

/**
 * `createRequest` runs once for the immediate display and again with the confirmed message before
 * sending, so it must not have side effects.
 */
async function changeAll(
  core: StoreCore,
  targets: MailMessage[],
  createRequest: CreateRequest,
  options?: ChangeOptions,
): Promise<Outcome[]> {
  let count = 0
  // Counts messages whose turn has come, not confirmed ones. Those that turn out to need no
  // request count, too.
  const countUp = () => core.set({ bulkProgress: `${++count} of ${targets.length}` })
  core.workspace.notices.notify('', 'list')
  const outcomes = await changeMessages(core, targets, createRequest, { ...options, onStart: countUp })
  const done = new Set(outcomes.filter(({ error }) => !error).map(({ message }) => message.id))
  // Reads the checks again after the wait, because the user may have changed them in the meantime.
  core.set({ bulkProgress: '', checked: core.state.checked.filter((id) => !done.has(id)) })
  return outcomes
}

function failedOf(outcomes: Outcome[]): Outcome[] {
  return outcomes.filter(({ error }) => error)
}

function undosOf(outcomes: Outcome[]): UndoChange[] {
  return outcomes.flatMap(({ undo }) => undo ?? [])
}

/**
 * Without changes to revert, for example if all messages were already in the desired state, the
 * summary appears without an undo.
 */
function offerUndo(core: StoreCore, summary: string, changes: UndoChange[]): void {
  if (changes.length) recordUndo(core, summary, changes, 'list')
  else core.workspace.notices.notify(summary, 'list')
}

function report(core: StoreCore, outcomes: Outcome[], done: string): void {
  const failed = failedOf(outcomes)
  const { length } = outcomes
  offerUndo(core, `${length - failed.length} of ${length} messages ${done}.`, undosOf(outcomes))
  // Without this, the list would stay blank after all loaded rows were moved away, even if the
  // folder has more.
  if (core.rows.length === 0) core.list.loadMore()
  if (!failed.length) return
  // Only the reason of the first failure is shown, on behalf of all of them.
  const reason = errorMessage(failed[0]?.error, 'A message could not be changed.')
  core.workspace.notices.showError(
    `${pluralize(failed.length, 'message')} could not be confirmed. ${reason} Refresh before retrying; completed changes can be undone.`,
    cancellation(core, failed),
  )
}
