import type { MessageActionResult } from '../../../shared/mail/organising.ts'
import type { MailMessage } from '../../api/message.ts'
import { foldersOf, stateOf } from '../../api/message-state.ts'
import { patchThreadMember } from '../threads.ts'
import type { StoreCore } from './core.ts'
import { deselect } from './reading.ts'
import type { UndoChange } from './record.ts'
import { withRow } from './row-order.ts'
import { leaves } from './shown-mail.ts'
import { matchesView, viewKey } from './view.ts'

interface Circumstances {
  undone?: UndoChange
  automatic?: true
}

/** Brings what the server confirmed about a message to its row, to the open message and to the total. */
export function applyChangeResult(
  core: StoreCore,
  item: MailMessage,
  result: MessageActionResult,
  { undone, automatic }: Circumstances = {},
): void {
  const { state, list } = core
  const { id } = item
  const patch = { ...foldersOf(result.mailboxIds, state.mailboxes), ...stateOf(result.keywords) }
  core.confirmed.set(id, { ...core.confirmed.get(id), ...patch })
  if (state.opened?.id === id) core.set({ opened: { ...state.opened, ...patch } })
  const belongs = (message: MailMessage) => matchesView(message, state, core.source)

  const { rows } = list.state
  const index = rows.findIndex((row) => row.id === id)
  const kept = state.kept?.message.id === id ? state.kept : null
  const row = rows[index] ?? kept?.message
  if (!row && (item.threadMember || isMemberOfRow(rows, id))) {
    const keep = (member: MailMessage) => automatic === true || belongs(member)
    list.set({ rows: patchThreadMember(rows, id, patch, keep) })
    return
  }

  const changed = { ...(row ?? item), ...patch }
  // By then the row may know of a move from the answer to another change.
  const goes = [row ?? item, item].some((before) => leaves(before, changed, belongs))
  if (belongs(changed)) {
    if (index >= 0) list.set({ rows: rows.with(index, changed) })
    else if (kept || undone?.view === viewKey(state)) addRow(core, changed, (kept ?? undone)?.index)
    if (kept) core.set({ kept: null })
  } else if (row && state.selected === id && (automatic || !goes)) {
    core.set({ kept: { message: changed, index: kept?.index ?? Math.max(0, index) } })
    removeRow(core, id)
  } else {
    removeRow(core, id)
    if (kept) core.set({ kept: null })
    if (state.selected === id) deselect(core)
  }
}

function isMemberOfRow(rows: MailMessage[], id: string): boolean {
  return rows.some((row) => row.threadMembers?.some((member) => member.id === id))
}

function addRow({ list, state }: StoreCore, row: MailMessage, index: number | undefined): void {
  const { rows, position, loadingMore } = list.state
  const more = withRow(rows, row, state.reverse, index)
  if (more === rows) return
  const total = added(list.state.total, 1)
  if (more.at(-1) !== row || !position?.nextPosition) list.set({ rows: more, total })
  // Others that are not loaded yet may come before it.
  else list.set(loadingMore ? { total } : { rows: more, total, position: { ...position, stale: true } })
}

function removeRow({ list }: StoreCore, id: string): void {
  const { total } = list.state
  const rows = list.state.rows.filter((row) => row.id !== id)
  if (rows.length < list.state.rows.length) list.set({ rows, total: added(total, -1) })
}

function added(total: number | null | undefined, change: number): number | null | undefined {
  return typeof total === 'number' ? Math.max(0, total + change) : total
}
