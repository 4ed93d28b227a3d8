import { validTagKeyword } from '../../../shared/mail/mail-tags.ts'
import type { MailMessage } from '../../api/message.ts'
import { messageOf } from '../../lib/message-of.ts'
import { type NoticeAnchor, Remediable, type Undo } from '../../workspace/notices.ts'
import { readOpenNextAfterMove } from '../reading-preferences.ts'
import { movesAlong, threadMembersOf, withMembers } from '../threads.ts'
import { withArchive } from './archive-folder.ts'
import { cancellation } from './cancellation.ts'
import { type Circumstances, changeMessages, type Outcome, type Wish } from './change-queue.ts'
import {
  flagRequest,
  hasFlag,
  organizeRequest,
  roleMoveRequest,
  sourceFolderOf,
  tagRequest,
} from './change-requests.ts'
import { inTurn, withConversations } from './conversations.ts'
import { ALONE, type StoreCore } from './core.ts'
import { unreadMembers } from './mark-read.ts'
import type { Flag, RoleMove, UndoChange } from './record.ts'
import {
  canRoleMove,
  canTag,
  mayRoleMove,
  organizationEnabled,
  ownerSource,
  permittedFlag,
  prefScopeOf,
} from './rights.ts'

export const BUSY = 'Wait for the current mail action to finish.'

const ROLE_DONE_TEXTS: Record<RoleMove, string> = {
  archive: 'Archived',
  trash: 'Moved to Trash',
  junk: 'Moved to Junk',
  inbox: 'Moved to Inbox',
  drafts: 'Put back into Drafts',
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

/** One such work at a time. When it is refused for that reason, or fails, it rejects, so that no dialog closes on it. */
export async function runAlone<T>(core: StoreCore, work: () => Promise<T>): Promise<T> {
  if (core.busy) throw new Error(BUSY)
  return core.workspace.change(ALONE, work)
}

export async function setFlag(core: StoreCore, keyword: Flag, value: boolean, id?: string): Promise<void> {
  const message = findMessage(core, id)
  if (!message || !permittedFlag(core, message, keyword)) return
  const conversation = keyword === '$seen' && value ? conversationOf(core, message) : null
  if (conversation) return fromButton(core, () => markThreadRead(core, conversation))
  if (hasFlag(message, keyword) === value) return
  const words =
    keyword === '$seen'
      ? { done: value ? 'Marked read.' : 'Marked unread.', unchanged: 'Read status already matches.' }
      : { done: value ? 'Message starred.' : 'Star removed.', unchanged: 'Star status already matches.' }
  const wish: Wish = (now) => flagRequest(now, keyword, value)
  const set = () => change(core, message, wish, words)
  await fromButton(core, () => (keyword === '$seen' ? inTurn(core, [message], wish, set) : set()))
}

export async function moveToRole(core: StoreCore, role: RoleMove, id?: string): Promise<void> {
  const message = findMessage(core, id)
  if (!message || !canRoleMove(core, role, message)) return
  const conversation = conversationOf(core, message)
  if (conversation) return fromButton(core, () => moveThreadToRole(core, conversation, role))
  const words = { done: `${ROLE_DONE_TEXTS[role]}.`, unchanged: SAME_FOLDERS }
  const next = rowToOpenAfter(core, message)
  const move = () => change(core, message, (now) => roleMoveRequest(core, now, role), words, { next })
  await fromButton(core, () => withArchive(core, role, [message], move))
}
const SAME_FOLDERS = 'Folders and labels already match.'

export async function organize(
  core: StoreCore,
  kind: 'move' | 'add' | 'remove',
  targetId: string,
  sourceId?: string,
): Promise<void> {
  const message = core.known
  if (!message || !organizationEnabled(core)) throw new Error('Select an available message.')
  const from = sourceId ?? sourceFolderOf(core.state, message)
  const words = { done: ORGANIZED[kind], unchanged: SAME_FOLDERS }
  const next = kind === 'move' ? rowToOpenAfter(core, message) : undefined
  await core.workspace.attempt(() =>
    change(core, message, (now) => organizeRequest(now, kind, targetId, from), words, { next }),
  )
}

export async function setTag(core: StoreCore, keyword: string, value: boolean, id?: string): Promise<void> {
  const message = findMessage(core, id)
  if (!message || !canTag(core, message) || !validTagKeyword(keyword))
    throw new Error('This message does not permit that tag change.')
  const done = value ? 'Tag applied' : 'Tag removed'
  const words = { done: `${done}.`, unchanged: 'Tag already matches.' }
  await core.workspace.attempt(() => change(core, message, (now) => tagRequest(now, keyword, value), words))
  if (core.source.mode === 'demo') core.workspace.notices.notify(`${done} in the sample mailbox.`)
}

/** Takes changes back, the topmost row first so that each returns to its place. What fails can be tried again. */
async function undoChanges(core: StoreCore, done: UndoChange[]): Promise<void> {
  const { notices } = core.workspace
  await fromButton(core, async () => {
    const changes = done.toSorted((one, other) => one.index - other.index)
    const tried = await Promise.all(
      changes.map(async (undone) => {
        const [outcome] = await changeMessages(core, [undone.item], () => undone.inverse, { undone })
        return { undone, error: outcome?.error }
      }),
    )
    const failed = tried.filter(({ error }) => error)
    const { anchor } = notices.state
    if (failed.length === 0) return notices.notify('Undone.', anchor)
    const left = failed.map((one) => one.undone)
    recordUndo(core, `${failed.length} changes still need undo.`, left, anchor)
    const reason = messageOf(failed[0]?.error, 'Undo could not be confirmed.')
    throw new Error(`${changes.length - failed.length} of ${changes.length} changes undone. ${reason}`)
  })
}

/** For buttons: the failure is shown, and nobody waits for it. */
async function fromButton(core: StoreCore, work: () => Promise<unknown>): Promise<void> {
  await core.workspace.attempt(work).catch(() => {})
}

/** The open message, or the row with that id. */
function findMessage(core: StoreCore, id = core.state.selected): MailMessage | undefined {
  return core.opened?.id === id ? core.opened : core.rows.find((row) => row.id === id)
}

async function change(
  core: StoreCore,
  message: MailMessage,
  wish: Wish,
  words: Words,
  circumstances?: Circumstances,
): Promise<void> {
  const outcomes = await changeMessages(core, [message], wish, circumstances)
  if (core.running) tell(core, outcomes, () => words.done, `${words.unchanged} Message refreshed.`)
}

/** Offers to undo what was done; then says why the rest failed. */
function tell(core: StoreCore, outcomes: Outcome[], done: (count: number) => string, unchanged: string): void {
  const changes = outcomes.flatMap(({ undo }) => undo ?? [])
  if (changes.length) recordUndo(core, done(changes.length), changes, 'actions')
  const failed = outcomes.find(({ error }) => error)
  const remedy = cancellation(core, outcomes)
  if (failed?.error instanceof Error && remedy) throw new Remediable(failed.error, remedy)
  if (failed) throw failed.error
  if (!changes.length) core.workspace.notices.notify(unchanged)
}

/** The row below a selected message, when the account opens it after a move. */
function rowToOpenAfter(core: StoreCore, message: MailMessage): string | undefined {
  const { rows } = core
  if (core.state.selected !== message.id) return undefined
  if (!readOpenNextAfterMove(prefScopeOf(ownerSource(core, message)))) return undefined
  return rows[rows.findIndex(({ id }) => id === message.id) + 1]?.id
}

/** The row that a message stands for, when that is a conversation of several. */
function conversationOf({ state, rows }: StoreCore, { id }: MailMessage): MailMessage | null {
  const row = state.grouped ? rows.find((other) => other.id === id) : undefined
  return row && (row.threadAwaited || threadMembersOf(row).length > 1) ? row : null
}

async function markThreadRead(core: StoreCore, conversation: MailMessage): Promise<void> {
  const wish: Wish = (now) => flagRequest(now, '$seen', true)
  const outcomes = await withConversations(core, [conversation], wish, ([row], asked) =>
    changeMessages(core, unreadMembers(core, row!), wish, asked),
  )
  const text = (count: number) => (count > 1 ? `Marked ${count} messages read.` : 'Marked read.')
  if (core.running) tell(core, outcomes, text, 'Read status already matches.')
}

async function moveThreadToRole(core: StoreCore, conversation: MailMessage, role: RoleMove): Promise<void> {
  const next = rowToOpenAfter(core, conversation)
  const wish: Wish = (now) => roleMoveRequest(core, now, role)
  const move = (rows: MailMessage[], asked: Circumstances) =>
    withArchive(core, role, rows, () => {
      const moving = withMembers(rows, (row, member) => movesAlong(row, member) && mayRoleMove(core, role, member))
      return changeMessages(core, moving, wish, asked)
    })
  const outcomes = await withConversations(core, [conversation], wish, move, { next })
  const done = ROLE_DONE_TEXTS[role]
  if (core.running)
    tell(core, outcomes, (count) => (count > 1 ? `${done}: ${count} messages.` : `${done}.`), SAME_FOLDERS)
}
