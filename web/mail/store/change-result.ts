import type { MessageActionResult } from '../../../shared/organising.ts'
import type { MailMessage } from '../../api/message.ts'
import { foldersOf, stateOf } from '../../api/message-state.ts'
import { patchThreadMember } from '../threads.ts'
import type { MailState, StoreCore } from './core.ts'
import { withRow } from './merge-first-page.ts'
import { deselect, select } from './reading.ts'
import type { UndoChange } from './record.ts'
import { membershipsOf } from './rights.ts'
import { matchesView, viewKey } from './view.ts'

interface Circumstances {
  /** The change that this one takes back: its row returns to its place. */
  undone?: UndoChange
  /** The message to open when this one leaves the list. */
  next?: string
  /** Nobody asked for it: the open message stays in the list even when it no longer belongs there. */
  automatic?: true
}

/** Brings what the server confirmed about a message to its row, to the open message and to the total. */
export function applyChangeResult(
  core: StoreCore,
  item: MailMessage,
  result: MessageActionResult,
  { undone, next, automatic }: Circumstances = {},
): void {
  const { state } = core
  const patch = { ...foldersOf(result.mailboxIds, state.mailboxes), ...stateOf(result.keywords) }
  core.confirmed.set(item.id, { ...core.confirmed.get(item.id), ...patch })
  const opened = state.opened?.id === item.id ? { ...state.opened, ...patch } : state.opened
  const belongs = (message: MailMessage) => matchesView(message, state, core.source)

  const row = state.rows.find(({ id }) => id === item.id)
  if (!row && (item.threadMember || isMemberOfRow(state.rows, item.id))) {
    const keep = (member: MailMessage) => automatic === true || belongs(member)
    core.set({ opened, rows: patchThreadMember(state.rows, item.id, patch, keep) })
    return
  }

  const before = row ?? item
  const changed = { ...item, ...patch }
  // By then the row may know of a move from the answer to another change.
  const moved = [before, item].some((one) => places(one) !== places(changed))
  if (belongs(changed)) {
    const returns = !row && undone?.view === viewKey(state)
    core.set({
      opened,
      ...(returns ? withRowBack(state, changed, undone.index) : withRowChanged(state, item.id, patch)),
    })
  } else if (state.selected === item.id && (automatic || (!belongs(before) && !moved))) {
    // A star closes no message that was open although the list does not have it, as one that was just read.
    core.set({ opened, ...withRowKept(state, item.id, patch) })
  } else {
    core.set({ opened, ...withRowGone(state, item.id) })
    if (state.selected !== item.id) return
    if (next !== undefined && core.state.rows.some(({ id }) => id === next)) select(core, next)
    else deselect(core)
  }
}

function places(message: MailMessage): string {
  return membershipsOf(message).sort().join()
}

function isMemberOfRow(rows: MailMessage[], id: string): boolean {
  return rows.some((row) => row.threadMembers?.some((member) => member.id === id))
}

function withRowChanged(state: MailState, id: string, patch: Partial<MailMessage>): Partial<MailState> {
  const rows = state.rows.map((row) => (row.id === id ? { ...row, ...patch } : row))
  return state.keptRow === id ? { rows, keptRow: null, total: added(state.total, 1) } : { rows }
}

function withRowBack(state: MailState, row: MailMessage, index: number): Partial<MailState> {
  const rows = withRow(state.rows, row, state.reverse, index)
  if (rows === state.rows) return {}
  const total = added(state.total, 1)
  const { list, loadingMore } = state
  if (rows.at(-1) !== row || !list?.nextPosition) return { rows, total }
  // Others that are not loaded yet may come before it.
  return loadingMore ? { total } : { rows, total, list: { ...list, stale: true } }
}

/** The row stays, but the list has one message less. */
function withRowKept(state: MailState, id: string, patch: Partial<MailMessage>): Partial<MailState> {
  const rows = state.rows.map((row) => (row.id === id ? { ...row, ...patch } : row))
  if (state.keptRow === id || !rows.some((row) => row.id === id)) return { rows }
  return { rows, keptRow: id, total: added(state.total, -1) }
}

function withRowGone(state: MailState, id: string): Partial<MailState> {
  const rows = state.rows.filter((row) => row.id !== id)
  const counted = rows.length < state.rows.length && state.keptRow !== id
  return { rows, total: counted ? added(state.total, -1) : state.total }
}

function added(total: MailState['total'], change: number): MailState['total'] {
  return typeof total === 'number' ? Math.max(0, total + change) : total
}
