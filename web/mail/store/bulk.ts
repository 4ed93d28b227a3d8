import { validTagKeyword } from '../../../shared/mail-tags.ts'
import type { MailMessage } from '../../api/message.ts'
import type { LiveSource, MailFolder } from '../../api/source.ts'
import { threadMembersOf } from '../threads.ts'
import { applyChangeResult } from './change-result.ts'
import {
  BUSY,
  flagRequest,
  fromButton,
  hasFlag,
  inTurn,
  inverseOf,
  organizeRequest,
  placeOf,
  recordUndo,
  roleMoveRequest,
  runExclusive,
  sendWhenAllowed,
  sourceFolderOf,
  tagRequest,
  undoable,
} from './changes.ts'
import type { MailState, StoreCore } from './core.ts'
import { loadMore, refreshMailboxes } from './loading.ts'
import type { BulkKind, BulkTagResult, ChangeRequest, ExportGroup, Flag, RoleMove, UndoChange } from './record.ts'
import {
  canRoleMove,
  isAnyDraft,
  mayFlag,
  mayTag,
  membershipsOf,
  organizationEnabled,
  permittedFlag,
} from './rights.ts'

const MOST_TAGGED = 500

const FLAGS: Partial<Record<BulkKind, [keyword: Flag, value: boolean]>> = {
  read: ['$seen', true],
  unread: ['$seen', false],
  star: ['$flagged', true],
  unstar: ['$flagged', false],
}

interface Outcome {
  changes: UndoChange[]
  /** The messages that are as they should be, whether or not that took a change. */
  done: string[]
  failed: string[]
  /** Why the first of them failed. */
  reason: string
}

export function checkedRows({ rows, checked }: Pick<MailState, 'rows' | 'checked'>): MailMessage[] {
  if (checked.length === 0) return NONE
  const ids = new Set(checked)
  return rows.filter(({ id }) => ids.has(id))
}
const NONE: MailMessage[] = []

export function setChecked(core: StoreCore, checked: string[]): void {
  if (!core.busy) core.set({ checked })
}

export function toggleChecked(core: StoreCore, id: string): void {
  const { checked } = core.state
  setChecked(core, checked.includes(id) ? checked.filter((other) => other !== id) : [...checked, id])
}

export function selectLoaded(core: StoreCore): void {
  const { rows, checked } = core.state
  const all = rows.every(({ id }) => checked.includes(id))
  setChecked(core, all ? [] : rows.map(({ id }) => id))
}

export function canBulk(core: StoreCore, kind: BulkKind): boolean {
  return !core.busy && checkedRows(core.state).some((row) => allows(core, kind, row))
}

export async function bulkAction(core: StoreCore, kind: BulkKind): Promise<void> {
  if (!canBulk(core, kind)) return
  const checked = checkedRows(core.state)
  const wholeConversations = core.state.grouped && !['unread', 'star', 'unstar'].includes(kind)
  const targets = wholeConversations ? withMembers(checked, (member) => allows(core, kind, member)) : checked
  await fromButton(core, async () => {
    const outcome = await changeEach(core, targets, (row) => bulkRequest(core, kind, row))
    report(core, outcome, `${outcome.done.length} of ${targets.length} messages processed.`)
  })
}

/** Why the checked rows cannot be moved or labelled together; empty when they can. */
export function bulkOrganizeBlocked({ state }: StoreCore): string {
  const rows = checkedRows(state)
  if (rows.length === 0) return 'Select messages first.'
  if (new Set(rows.map(({ origin }) => origin?.key)).size > 1)
    return 'The selected messages are in different accounts. Pick messages from one account.'
  return rows.every(isAnyDraft) ? 'Drafts cannot be moved or labelled.' : ''
}

export function canBulkOrganize(core: StoreCore): boolean {
  const { loading, loadingMore } = core.state
  return organizationEnabled(core) && !core.busy && !loading && !loadingMore && !bulkOrganizeBlocked(core)
}

export function bulkOrganizeMailboxes(core: StoreCore, mailboxes: MailFolder[]): MailFolder[] {
  const origins = new Set(checkedRows(core.state).map(({ origin }) => origin?.key))
  return origins.size === 1 ? mailboxes.filter(({ originKey }) => origins.has(originKey)) : []
}

export async function bulkOrganize(core: StoreCore, kind: 'move' | 'add', targetId: string): Promise<void> {
  if (!canBulkOrganize(core) || !targetId) throw new Error(bulkOrganizeBlocked(core) || 'Select an available message.')
  const checked = checkedRows(core.state)
  const rows = core.state.grouped ? withMembers(checked, () => true) : checked
  const targets = rows.filter((row) => !isAnyDraft(row))
  // They leave the folder that is shown now, whatever is looked at meanwhile.
  const { state } = core
  await runExclusive(core, async () => {
    const outcome = await changeEach(core, targets, (row) => {
      const sourceId = sourceFolderOf(state, row)
      const there = kind === 'move' ? sourceId === targetId : membershipsOf(row).includes(targetId)
      return there ? null : organizeRequest(row, kind, targetId, sourceId)
    })
    const done = kind === 'move' ? 'moved' : 'labelled'
    report(core, outcome, `${outcome.done.length} of ${targets.length} messages ${done}.`)
  })
}

/** `append` keeps what the undo entry holds: one entry then covers a first attempt and its retry. */
export async function bulkTag(
  core: StoreCore,
  keyword: string,
  value: boolean,
  ids: string[],
  append = false,
): Promise<BulkTagResult> {
  if (!validTagKeyword(keyword) || ids.length === 0 || ids.length > MOST_TAGGED)
    throw new Error('Choose a tag and up to 500 loaded messages.')
  if (core.busy) throw new Error(BUSY)
  const wanted = new Set(ids)
  const targets = core.state.rows.filter(({ id }) => wanted.has(id))
  if (targets.length < wanted.size)
    throw new Error('Some messages are no longer loaded. Close this window and review the selection.')
  const earlier = append ? undoable(core) : []

  return runExclusive(core, async () => {
    const { changes, done, failed } = await changeEach(core, targets, (row) => {
      if (!mayTag(core, row)) throw new Error('Tag changes are not allowed for this message.')
      // Also when the row has it already: what is counted as confirmed is what the server says.
      return tagRequest(row, keyword, value)
    })
    const text = `${done.length} of ${targets.length} tag changes confirmed.`
    if (earlier.length || changes.length) recordUndo(core, text, [...earlier, ...changes], 'list')
    else core.workspace.notices.notify(text, 'list')
    if (failed.length)
      core.workspace.notices.fail(
        `${failed.length} messages could not be confirmed. Retry the remaining messages or close and refresh. Confirmed changes can be undone.`,
      )
    return { completed: done.length, failed }
  })
}

/** The checked rows by the account that exports them. */
export function mailExportGroups({ source, state }: StoreCore): ExportGroup[] {
  if (source.mode === 'demo') return []
  const groups = new Map<LiveSource, Set<string>>()
  for (const row of checkedRows(state)) {
    const owner = source.unified?.owner(row.id) ?? { source, id: row.id }
    groups.set(owner.source, (groups.get(owner.source) ?? new Set()).add(owner.id))
  }
  return [...groups].map(([owner, ids]) => ({
    key: owner.draftScope,
    name: owner.username === owner.accountName ? owner.accountName : `${owner.accountName} (${owner.username})`,
    count: ids.size,
    available: owner.exportMessages !== undefined,
    async prepare(signal) {
      if (!owner.exportMessages) throw new Error('Export is unavailable for this mailbox.')
      return owner.exportMessages([...ids], signal)
    },
  }))
}

function allows(core: StoreCore, kind: BulkKind, row: MailMessage): boolean {
  const flag = FLAGS[kind]
  return flag ? permittedFlag(core, row, flag[0]) : canRoleMove(core, kind as RoleMove, row)
}

/** Each row after the other messages of its conversation. */
function withMembers(rows: MailMessage[], include: (member: MailMessage) => boolean): MailMessage[] {
  return rows.flatMap((row) => [...threadMembersOf(row).slice(1).filter(include), row])
}

/** Nothing when the row is as it should be. */
function bulkRequest(core: StoreCore, kind: BulkKind, row: MailMessage): ChangeRequest | null {
  const flag = FLAGS[kind]
  if (!flag) return roleMoveRequest(core, row, kind as RoleMove)
  const [keyword, value] = flag
  if (!mayFlag(core, row, keyword)) {
    const changes = keyword === '$seen' ? 'read-status' : 'star'
    throw new Error(`Some selected messages do not allow ${changes} changes.`)
  }
  return hasFlag(row, keyword) === value ? null : flagRequest(row, keyword, value)
}

async function changeEach(
  core: StoreCore,
  targets: MailMessage[],
  requestFor: (row: MailMessage) => ChangeRequest | null,
): Promise<Outcome> {
  const changes: UndoChange[] = []
  const done: string[] = []
  const places = targets.map((row) => placeOf(core, row))
  core.workspace.notices.notify('', 'list')
  const { failed, reason } = await inTurn(core, targets, 'A message could not be changed.', async (row, index) => {
    core.set({ bulkProgress: `${index + 1} of ${targets.length}` })
    const request = requestFor(row)
    if (request) {
      const result = await sendWhenAllowed(core, request)
      applyChangeResult(core, row, result)
      if (!result.unchanged) changes.push({ item: row, inverse: inverseOf(row, request, result), ...places[index]! })
    }
    done.push(row.id)
  })
  core.set({ bulkProgress: '', checked: core.state.checked.filter((id) => !done.includes(id)) })
  return { changes, done, failed: failed.map(({ id }) => id), reason }
}

function report(core: StoreCore, { changes, failed, reason }: Outcome, summary: string): void {
  if (changes.length) recordUndo(core, summary, changes, 'list')
  else core.workspace.notices.notify(summary, 'list')
  refreshMailboxes(core)
  if (core.state.rows.length === 0) loadMore(core)
  if (failed.length)
    core.workspace.notices.fail(
      `${failed.length} messages could not be confirmed. ${reason} Refresh before retrying; completed changes can be undone.`,
    )
}
