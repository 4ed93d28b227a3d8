import { validTagKeyword } from '../../../shared/mail-tags.ts'
import type { MessageActionResult } from '../../../shared/organising.ts'
import type { MailMessage } from '../../api/message.ts'
import { ApiError, isSignInOver } from '../../api/request.ts'
import { pause } from '../../lib/clock.ts'
import { messageOf } from '../../lib/message-of.ts'
import type { NoticeAnchor, Undo } from '../../workspace/notices.ts'
import { readOpenNextAfterMove } from '../reading-preferences.ts'
import { threadMembersOf } from '../threads.ts'
import { applyChangeResult } from './change-result.ts'
import type { MailState, StoreCore } from './core.ts'
import { refreshMailboxes } from './loading.ts'
import { unreadMembers } from './mark-read.ts'
import type { ChangeRequest, Flag, RoleMove, UndoChange } from './record.ts'
import {
  canRoleMove,
  canTag,
  membershipsOf,
  organizationEnabled,
  ownerSource,
  permittedFlag,
  prefScopeOf,
  roleMoveTargets,
} from './rights.ts'
import { viewKey } from './view.ts'

export const BUSY = 'Wait for the current mail action to finish.'

const ROLE_DONE_TEXTS: Record<RoleMove, string> = {
  archive: 'Archived',
  trash: 'Moved to Trash',
  junk: 'Moved to Junk',
  inbox: 'Moved to Inbox',
}
const ORGANIZED = { move: 'Message moved.', add: 'Label added.', remove: 'Label removed.' }

/** What a change says when it is done, and when the server found it made already. */
interface Words {
  done: string
  unchanged: string
}

const undone = new WeakMap<Undo, UndoChange[]>()

export function recordUndo(core: StoreCore, text: string, changes: UndoChange[], anchor: NoticeAnchor): void {
  const undo = { text, run: () => undoChanges(core, changes) }
  undone.set(undo, changes)
  core.workspace.notices.offerUndo(undo, anchor)
}

/** What the offer that is shown would take back. */
export function undoable({ workspace }: StoreCore): UndoChange[] {
  const { undo } = workspace.notices.state
  return (undo && undone.get(undo)) ?? []
}

/** One change at a time. A change refused for that reason, or failed, rejects, so that no dialog closes on it. */
export async function runExclusive<T>(core: StoreCore, work: () => Promise<T>): Promise<T> {
  if (core.busy) throw new Error(BUSY)
  return core.workspace.change('mail', work)
}

/** For buttons: the failure is shown in the toast, and a second press while a change runs does nothing. */
export async function fromButton(core: StoreCore, work: () => Promise<unknown>): Promise<void> {
  if (!core.busy) await runExclusive(core, work).catch(() => {})
}

export async function setFlag(core: StoreCore, keyword: Flag, value: boolean, id?: string): Promise<void> {
  const message = findMessage(core, id)
  if (!message || !permittedFlag(core, message, keyword)) return
  const conversation = keyword === '$seen' && value ? conversationOf(core, message) : null
  if (conversation) return fromButton(core, () => markThreadRead(core, conversation))
  const current = hasFlag(message, keyword)
  if (current === value) return
  const words =
    keyword === '$seen'
      ? { done: value ? 'Marked read.' : 'Marked unread.', unchanged: 'Read status already matches.' }
      : { done: value ? 'Message starred.' : 'Star removed.', unchanged: 'Star status already matches.' }
  await fromButton(core, () => change(core, message, flagRequest(message, keyword, value), words))
}

export async function moveToRole(core: StoreCore, role: RoleMove, id?: string): Promise<void> {
  const message = findMessage(core, id)
  if (!message || !canRoleMove(core, role, message)) return
  const conversation = conversationOf(core, message)
  if (conversation) return fromButton(core, () => moveThreadToRole(core, conversation, role))
  const request = roleMoveRequest(core, message, role)
  await fromButton(core, () => changeMembership(core, message, request, `${ROLE_DONE_TEXTS[role]}.`, true))
}

export async function organize(
  core: StoreCore,
  kind: 'move' | 'add' | 'remove',
  targetId: string,
  sourceId?: string,
): Promise<void> {
  const message = openMessage(core)
  if (!message || !organizationEnabled(core)) throw new Error('Select an available message.')
  const request = organizeRequest(message, kind, targetId, sourceId ?? sourceFolderOf(core.state, message))
  await runExclusive(core, () => changeMembership(core, message, request, ORGANIZED[kind], kind === 'move'))
}

export async function setTag(core: StoreCore, keyword: string, value: boolean, id?: string): Promise<void> {
  const message = findMessage(core, id)
  if (!message || !canTag(core, message) || !validTagKeyword(keyword))
    throw new Error('This message does not permit that tag change.')
  const done = value ? 'Tag applied' : 'Tag removed'
  const words = { done: `${done}.`, unchanged: 'Tag already matches.' }
  await runExclusive(core, async () => {
    await change(core, message, tagRequest(message, keyword, value), words)
    if (core.source.mode === 'demo') core.workspace.notices.notify(`${done} in the sample mailbox.`)
  })
}

/** Takes changes back, the topmost row first so that each returns to its place. What fails can be tried again. */
async function undoChanges(core: StoreCore, done: UndoChange[]): Promise<void> {
  const { notices } = core.workspace
  await fromButton(core, async () => {
    const changes = done.toSorted((one, other) => one.index - other.index)
    const { failed, reason } = await inTurn(core, changes, 'Undo could not be confirmed.', async (undone) => {
      applyChangeResult(core, undone.item, await sendWhenAllowed(core, undone.inverse), { undone })
    })
    await refreshMailboxes(core)
    const { anchor } = notices.state
    if (failed.length === 0) return notices.notify('Undone.', anchor)
    recordUndo(core, `${failed.length} changes still need undo.`, failed, anchor)
    throw new Error(`${changes.length - failed.length} of ${changes.length} changes undone. ${reason}`)
  })
}

/** The open message, or the row with that id. */
function findMessage(core: StoreCore, id = core.state.selected): MailMessage | undefined {
  const opened = openMessage(core)
  return opened?.id === id ? opened : core.state.rows.find((row) => row.id === id)
}

export function openMessage({ state }: StoreCore): MailMessage | undefined {
  return state.opened?.id === state.selected ? state.opened : undefined
}

export function hasFlag(message: MailMessage, keyword: Flag): boolean {
  return keyword === '$seen' ? !message.unread : message.star
}

export function flagRequest({ id }: MailMessage, keyword: Flag, value: boolean): ChangeRequest {
  return { member: 'flag', action: { id, keyword, value, expectedValue: !value } }
}

export function tagRequest({ id, keywords }: MailMessage, keyword: string, value: boolean): ChangeRequest {
  return { member: 'tag', action: { id, keyword, value, expectedValue: keywords[keyword] === true } }
}

export function roleMoveRequest(core: StoreCore, message: MailMessage, role: RoleMove): ChangeRequest {
  const targetIds = roleMoveTargets(message, role, core.state.mailboxes)
  if (!targetIds) throw new Error('Some selected messages cannot be moved to this folder.')
  const expectedMailboxIds = membershipsOf(message)
  return { member: 'membership', action: { id: message.id, kind: 'restore', targetIds, expectedMailboxIds } }
}

export function organizeRequest(
  message: MailMessage,
  kind: 'move' | 'add' | 'remove',
  targetId: string,
  sourceId: string,
): ChangeRequest {
  const expected = { id: message.id, expectedMailboxIds: membershipsOf(message), targetId }
  return { member: 'membership', action: kind === 'move' ? { ...expected, kind, sourceId } : { ...expected, kind } }
}

/** The folder that a message is moved out of: the one shown, else one with a role, else its first. */
export function sourceFolderOf({ folder, mailboxes }: MailState, message: MailMessage): string {
  if (message.mailboxIds[folder]) return folder
  const holding = mailboxes.filter(({ id }) => message.mailboxIds[id])
  return (holding.find(({ role }) => role) ?? holding[0])?.id ?? membershipsOf(message)[0] ?? ''
}

const UNAVAILABLE: Record<ChangeRequest['member'], string> = {
  flag: 'Read and star changes are unavailable.',
  tag: 'Tag changes are unavailable for this connection.',
  membership: 'Folder changes are unavailable.',
}

export async function send({ source }: StoreCore, request: ChangeRequest): Promise<MessageActionResult> {
  const answer =
    request.member === 'membership' ? source.membership?.(request.action) : source[request.member]?.(request.action)
  if (!answer) throw new Error(UNAVAILABLE[request.member])
  return answer
}

/** For many changes: a mail server that takes no more requests for now has changed nothing, and is asked again later. */
export async function sendWhenAllowed(core: StoreCore, request: ChangeRequest): Promise<MessageActionResult> {
  for (let wait = 5000; ; wait = Math.min(wait * 2, 30_000)) {
    try {
      return await send(core, request)
    } catch (error) {
      if (!(error instanceof ApiError) || error.status !== 429) throw error
    }
    await pause(core.page.clock, wait, core.lifetime)
  }
}

/** Changes one after the other. One that fails does not stop the others, but an ended sign-in does. */
export async function inTurn<T>(
  core: StoreCore,
  items: T[],
  otherwise: string,
  change: (item: T, index: number) => Promise<void>,
): Promise<{ failed: T[]; reason: string }> {
  const failed: T[] = []
  let reason = ''
  for (const [index, item] of items.entries()) {
    if (!core.running) break
    try {
      await change(item, index)
    } catch (error) {
      reason ||= messageOf(error, otherwise)
      if (isSignInOver(error)) return { failed: [...failed, ...items.slice(index)], reason }
      failed.push(item)
    }
  }
  return { failed, reason }
}

/** Where the row of a message stands before it is changed. */
export function placeOf({ state }: StoreCore, { id }: MailMessage): { view: string; index: number } {
  return {
    view: viewKey(state),
    index: Math.max(
      0,
      state.rows.findIndex((row) => row.id === id),
    ),
  }
}

/** The request that undoes a confirmed one. */
export function inverseOf(item: MailMessage, request: ChangeRequest, result: MessageActionResult): ChangeRequest {
  if (request.member !== 'membership') {
    const { action } = request
    return { ...request, action: { ...action, value: action.expectedValue, expectedValue: action.value } }
  }
  const expectedMailboxIds = membershipsOf({ ...item, mailboxIds: result.mailboxIds })
  const action = { id: item.id, kind: 'restore' as const, targetIds: membershipsOf(item), expectedMailboxIds }
  return { member: 'membership', action }
}

async function change(
  core: StoreCore,
  message: MailMessage,
  request: ChangeRequest,
  words: Words,
  nextRow: () => string | undefined = () => undefined,
): Promise<void> {
  const place = placeOf(core, message)
  // The row is what comes back, not the message with its body.
  const item = core.state.rows.find(({ id }) => id === message.id) ?? message
  const result = await send(core, request)
  if (!core.running) return
  applyChangeResult(core, message, result, { next: nextRow() })
  refreshMailboxes(core)
  if (result.unchanged) core.workspace.notices.notify(`${words.unchanged} Message refreshed.`)
  else recordUndo(core, words.done, [{ item, inverse: inverseOf(message, request, result), ...place }], 'actions')
}

async function changeMembership(
  core: StoreCore,
  message: MailMessage,
  request: ChangeRequest,
  done: string,
  leaves: boolean,
): Promise<void> {
  const words = { done, unchanged: 'Folders and labels already match.' }
  await change(core, message, request, words, leaves ? rowToOpenAfter(core, message) : undefined)
}

/** The row below a selected message, when the account opens it after a move and the user did not go on meanwhile. */
function rowToOpenAfter(core: StoreCore, message: MailMessage): () => string | undefined {
  const { rows, selected } = core.state
  if (selected !== message.id || !readOpenNextAfterMove(prefScopeOf(ownerSource(core, message)))) return () => undefined
  const next = rows[rows.findIndex(({ id }) => id === message.id) + 1]?.id
  const view = viewKey(core.state)
  const { selections } = core
  return () => {
    const same = core.isShown && viewKey(core.state) === view && core.selections === selections
    return same ? next : undefined
  }
}

/** The row that a message stands for, when that is a conversation of several. */
function conversationOf({ state }: StoreCore, { id }: MailMessage): MailMessage | null {
  const row = state.grouped ? state.rows.find((other) => other.id === id) : undefined
  return row && threadMembersOf(row).length > 1 ? row : null
}

async function markThreadRead(core: StoreCore, row: MailMessage): Promise<void> {
  const unread = unreadMembers(core, row)
  if (unread.length === 0) return core.workspace.notices.notify('Read status already matches.')
  await changeConversation(
    core,
    row,
    unread,
    (member) => flagRequest(member, '$seen', true),
    (count) => (count > 1 ? `Marked ${count} messages read.` : 'Marked read.'),
  )
}

/** The row's own message moves last, so that the row stays for as long as something of it can fail. */
async function moveThreadToRole(core: StoreCore, row: MailMessage, role: RoleMove): Promise<void> {
  const others = threadMembersOf(row).filter((member) => member !== row && canRoleMove(core, role, member))
  const done = ROLE_DONE_TEXTS[role]
  await changeConversation(
    core,
    row,
    [...others, row],
    (member) => roleMoveRequest(core, member, role),
    (count) => (count > 1 ? `${done}: ${count} messages.` : `${done}.`),
  )
}

/** A failure ends it; what was confirmed before can be undone. */
async function changeConversation(
  core: StoreCore,
  row: MailMessage,
  members: MailMessage[],
  requestFor: (member: MailMessage) => ChangeRequest,
  text: (count: number) => string,
): Promise<void> {
  const place = placeOf(core, row)
  const nextRow = rowToOpenAfter(core, row)
  const changes: UndoChange[] = []
  try {
    for (const member of members) {
      const request = requestFor(member)
      const result = await sendWhenAllowed(core, request)
      if (!core.running) return
      applyChangeResult(core, member, result, { next: member === row ? nextRow() : undefined })
      if (!result.unchanged) changes.push({ item: member, inverse: inverseOf(member, request, result), ...place })
    }
  } finally {
    refreshMailboxes(core)
    if (changes.length) recordUndo(core, text(changes.length), changes, 'actions')
  }
}
