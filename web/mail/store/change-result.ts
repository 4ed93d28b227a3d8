import type { MessageActionResult } from '../../../shared/mail/organizing.ts'
import type { MailMessage } from '../../api/message.ts'
import { folderFields, keywordFields } from '../../api/message-fields.ts'
import { patchThreadMember } from '../threads.ts'
import type { StoreCore } from './core.ts'
import type { UndoChange } from './mail-controller.ts'
import { deselect } from './open-message.ts'
import { isInUse, leavesList } from './pending-changes.ts'
import { rowKey, withRow } from './row-order.ts'
import { matchesView, viewKey } from './view.ts'

interface ResultOptions {
  undone?: UndoChange
  keepsRow?: true
}

/** Applies a confirmed change to the row of a message, to the open message and to the total. */
export function applyChangeResult(
  core: StoreCore,
  item: MailMessage,
  result: MessageActionResult,
  { undone, keepsRow }: ResultOptions = {},
): void {
  const { state, list } = core
  const { id } = item
  const before = { ...item, ...core.confirmedChanges.get(id) }
  const patch = { ...folderFields(result.mailboxIds, state.mailboxes), ...keywordFields(result.keywords) }
  core.confirmedChanges.set(id, { ...core.confirmedChanges.get(id), ...patch })
  if (state.opened?.id === id) core.set({ opened: { ...state.opened, ...patch } })
  const belongs = (message: MailMessage) => matchesView(message, state, core.source)

  const { rows } = list.state
  const index = rows.findIndex((row) => row.id === id)
  const kept = state.kept?.message.id === id ? state.kept : null
  const row = rows[index] ?? kept?.message
  if (!row && (item.threadMember || isMemberOfRow(rows, id))) {
    const keep = (member: MailMessage) => keepsRow === true || belongs(member)
    list.set({ rows: patchThreadMember(rows, id, patch, keep) })
    if (state.kept) {
      const [message] = patchThreadMember([state.kept.message], id, patch, keep)
      core.set({ kept: { ...state.kept, message: message! } })
    }
    return
  }

  const changed = { ...(row ?? item), ...patch }
  const conversation = rows.find((other) => rowKey(other) === `thread:${item.threadId}`)
  // The response to another change may already have updated the row.
  const leaves = [row ?? item, item].some((before) => leavesList(before, changed, belongs))
  if (belongs(changed)) {
    if (index >= 0) list.set({ rows: rows.with(index, changed) })
    // Search results keep moved messages, and a repeated undo may already have succeeded. At IMAP providers, such
    // messages can have new ids.
    else if (undone && !kept && (result.unchanged || belongs(before))) core.checkMail()
    else if (conversation) list.set({ rows: rows.with(rows.indexOf(conversation), withMember(conversation, changed)) })
    else if (kept || undone?.view === viewKey(state)) addRow(core, changed, (kept ?? undone)?.index)
    if (kept) core.set({ kept: null })
  } else if (row && isInUse(state, id) && (keepsRow || !leaves)) {
    core.set({ kept: { message: changed, index: kept?.index ?? Math.max(0, index) } })
    removeRow(core, id)
  } else if (!row && !state.kept && undone?.view === viewKey(state)) {
    // Under "Unread", a message that was read stayed in the list because it was open.
    core.set({ kept: { message: changed, index: undone.index } })
  } else {
    removeRow(core, id)
    if (kept) core.set({ kept: null })
    // A message that was opened from a notification or a contact may not be in the list.
    if (state.selected === id && leaves && !keepsRow) deselect(core)
  }
}

function isMemberOfRow(rows: MailMessage[], id: string): boolean {
  return rows.some((row) => row.threadMembers?.some((member) => member.id === id))
}

function withMember(row: MailMessage, message: MailMessage): MailMessage {
  return { ...row, threadMembers: [...(row.threadMembers ?? []), { ...message, threadMember: true }] }
}

function addRow({ list, state }: StoreCore, row: MailMessage, index: number | undefined): void {
  const { rows, position, loadingMore } = list.state
  const newRows = withRow(rows, row, state.reverse, index)
  if (newRows === rows) return
  const total = addTo(list.state.total, 1)
  if (newRows.at(-1) !== row || !position?.nextPosition) list.set({ rows: newRows, total })
  // Rows that aren't loaded yet may belong before this one.
  else list.set(loadingMore ? { total } : { rows: newRows, total, position: { ...position, stale: true } })
}

function removeRow({ list }: StoreCore, id: string): void {
  const { total } = list.state
  const rows = list.state.rows.filter((row) => row.id !== id)
  if (rows.length < list.state.rows.length) list.set({ rows, total: addTo(total, -1) })
}

function addTo(total: number | null | undefined, change: number): number | null | undefined {
  return typeof total === 'number' ? Math.max(0, total + change) : total
}
