/*
 * Carries out the flag, tag and folder changes that people make to messages. An action finds its
 * message, checks the rights and gives `changeMessages` a function that builds the request for a
 * message. The outcomes then go to `reportOutcomes`, which records the undo, throws the first
 * error or says that nothing changed. In a grouped list, marking as read and moving by role cover
 * the whole conversation. Actions started by a button swallow the error once it is shown, while
 * `organize` and `setTag` reject, so that their caller can react.
 */
import { validTagKeyword } from '../../../shared/mail/mail-tags.ts'
import type { MailMessage } from '../../api/message.ts'
import { FixableError } from '../../workspace/notices.ts'
import { readOpenNextAfterMove } from '../reading-preferences.ts'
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
import { runInOrder, withConversations } from './conversations.ts'
import { EXCLUSIVE, type StoreCore } from './core.ts'
import type { Flag, RoleMove } from './mail-controller.ts'
import { unreadMembers } from './mark-read.ts'
import {
  canRoleMove,
  canTag,
  mayRoleMove as mayMoveToRole,
  organizationEnabled,
  ownerSource,
  permittedFlag,
  prefScopeOf,
} from './rights.ts'
import { recordUndo } from './undo.ts'

export const BUSY = 'Wait for the current mail action to finish.'

const ROLE_DONE_TEXTS: Record<RoleMove, string> = {
  archive: 'Archived',
  trash: 'Moved to Trash',
  junk: 'Moved to Junk',
  inbox: 'Moved to Inbox',
  drafts: 'Moved back to Drafts',
}
const ORGANIZE_DONE_TEXTS = { move: 'Message moved.', add: 'Label added.', remove: 'Label removed.' }

/** The notices after a change, and if the server already had the new state. */
interface ChangeTexts {
  done: string
  unchanged: string
}

/**
 * Runs work that must not overlap with similar work. Rejects if other work is running or if it fails, so that a dialog
 * stays open.
 */
export async function runExclusively<T>(core: StoreCore, work: () => Promise<T>): Promise<T> {
  if (core.isBusy) throw new Error(BUSY)
  return core.workspace.change(EXCLUSIVE, work)
}

export async function setFlag(core: StoreCore, keyword: Flag, value: boolean, id?: string): Promise<void> {
  const message = findMessage(core, id)
  // A flag that may not be set is ignored silently, whereas `setTag` throws in that case.
  if (!message || !permittedFlag(core, message, keyword)) return
  // Only marking as read covers the conversation. Marking as unread and starring change just this
  // message, even if its row stands for several.
  const conversation = keyword === '$seen' && value ? conversationOf(core, message) : null
  if (conversation) return runFromButton(core, () => markThreadRead(core, conversation))
  // Must come after the conversation case: the message of the row can be read while others in its
  // conversation are still unread.
  if (hasFlag(message, keyword) === value) return
  const texts =
    keyword === '$seen'
      ? { done: value ? 'Marked read.' : 'Marked unread.', unchanged: 'Read status already matches.' }
      : { done: value ? 'Message starred.' : 'Star removed.', unchanged: 'Star status already matches.' }
  const createRequest: CreateRequest = (current) => flagRequest(current, keyword, value)
  const set = () => changeOne(core, message, createRequest, texts)
  // Only changes of the read status go through `runInOrder`; a star goes straight to `changeOne`.
  await runFromButton(core, () => (keyword === '$seen' ? runInOrder(core, [message], createRequest, set) : set()))
}

export async function moveToRole(core: StoreCore, role: RoleMove, id?: string): Promise<void> {
  const message = findMessage(core, id)
  if (!message || !canRoleMove(core, role, message)) return
  const conversation = conversationOf(core, message)
  if (conversation) return runFromButton(core, () => moveThreadToRole(core, conversation, role))
  const texts = { done: `${ROLE_DONE_TEXTS[role]}.`, unchanged: SAME_FOLDERS }
  // Determined before the move starts, because the message may have left the list afterwards and
  // its position would be lost.
  const next = rowToOpenAfter(core, message)
  const move = () => changeOne(core, message, (current) => roleMoveRequest(core, current, role), texts, { next })
  // `roleMoveRequest` looks up the target folders when it is called, so it has to run inside
  // `withArchive`, which can create a missing archive folder first.
  await runFromButton(core, () => withArchive(core, role, [message], move))
}
const SAME_FOLDERS = 'Folders and labels already match.'

export async function organize(
  core: StoreCore,
  kind: 'move' | 'add' | 'remove',
  targetId: string,
  sourceId?: string,
): Promise<void> {
  const message = core.selectedMessage
  if (!message || !organizationEnabled(core)) throw new Error('Select an available message.')
  // The source folder matters only for `move`: `organizeRequest` leaves it out for `add` and
  // `remove`.
  const from = sourceId ?? sourceFolderOf(core.state, message)
  const texts = { done: ORGANIZE_DONE_TEXTS[kind], unchanged: SAME_FOLDERS }
  const next = kind === 'move' ? rowToOpenAfter(core, message) : undefined
  await core.workspace.attempt(() =>
    changeOne(core, message, (current) => organizeRequest(current, kind, targetId, from), texts, { next }),
  )
}

export async function setTag(core: StoreCore, keyword: string, value: boolean, id?: string): Promise<void> {
  const message = findMessage(core, id)
  if (!message || !canTag(core, message) || !validTagKeyword(keyword))
    throw new Error('This message does not permit that tag change.')
  const done = value ? 'Tag applied' : 'Tag removed'
  const texts = { done: `${done}.`, unchanged: 'Tag already matches.' }
  const createRequest: CreateRequest = (current) => tagRequest(current, keyword, value)
  // In a list of tagged mail, people replace the tag by another one in the same dialog.
  const options: ChangeOptions = core.state.tagEditor?.messageId === message.id ? { keepsRow: true } : {}
  // There is no catch here, so a failure reaches the dialog and skips the notice for the sample
  // mailbox below.
  await core.workspace.attempt(() => changeOne(core, message, createRequest, texts, options))
  if (core.source.mode === 'demo') core.workspace.notices.notify(`${done} in the sample mailbox.`)
}

/** Runs work that was started by a button: an error is shown, but not thrown. */
async function runFromButton(core: StoreCore, work: () => Promise<unknown>): Promise<void> {
  await core.workspace.attempt(work).catch(() => {})
}

/** Returns the open message if it has this id, otherwise its row. */
function findMessage(core: StoreCore, id = core.state.selected): MailMessage | undefined {
  // The open message may have no row, for example if it was opened from a notification. Without an
  // id the selected message is meant, and if nothing is selected the result is undefined.
  return core.opened?.id === id ? core.opened : core.rows.find((row) => row.id === id)
}

async function changeOne(
  core: StoreCore,
  message: MailMessage,
  createRequest: CreateRequest,
  texts: ChangeTexts,
  options?: ChangeOptions,
): Promise<void> {
  const outcomes = await changeMessages(core, [message], createRequest, options)
  // Once the store has stopped running, the outcomes are dropped without an undo, an error or a
  // notice.
  if (core.isRunning) reportOutcomes(core, outcomes, () => texts.done, `${texts.unchanged} Message refreshed.`)
}

/** Offers to undo the successful changes, then throws the first error. */
function reportOutcomes(
  core: StoreCore,
  outcomes: Outcome[],
  done: (count: number) => string,
  unchanged: string,
): void {
  const changes = outcomes.flatMap(({ undo }) => undo ?? [])
  // Recorded before an error is thrown, or the successful part could not be undone. If two of
  // three messages were changed and one failed, the undo covers those two and the error follows.
  if (changes.length) recordUndo(core, done(changes.length), changes, 'actions')
  const failed = outcomes.find(({ error }) => error)
  const remedy = cancellation(core, outcomes)
  // If canceling a delivery would clear the way, the error carries that remedy, so that the notice
  // can offer it.
  if (failed?.error instanceof Error && remedy) throw new FixableError(failed.error, remedy)
  if (failed) throw failed.error
  // Reached only if nothing failed, so missing undo data means here that there was nothing to
  // change.
  if (!changes.length) core.workspace.notices.notify(unchanged)
}

/** The id of the next row, if the account is set to open it after a move. */
function rowToOpenAfter(core: StoreCore, message: MailMessage): string | undefined {
  const { rows } = core
  // Moving a message that isn't selected, such as one archived from its row, must not open another
  // one.
  if (core.state.selected !== message.id) return undefined
  if (!readOpenNextAfterMove(prefScopeOf(ownerSource(core, message)))) return undefined
  // With the rows m1, m2 and m3, moving m2 gives m3. After the last row there is nothing to open,
  // so the result is undefined.
  return rows[rows.findIndex(({ id }) => id === message.id) + 1]?.id
}

/** The row of a message, if it represents a conversation with several messages. */
function conversationOf({ state, rows }: StoreCore, { id }: MailMessage): MailMessage | null {
  const row = state.grouped ? rows.find((other) => other.id === id) : undefined
  // A pending row counts as a conversation even if only one member is known so far.
  return row && (row.threadPending || threadMembersOf(row).length > 1) ? row : null
}

async function markThreadRead(core: StoreCore, conversation: MailMessage): Promise<void> {
  const createRequest: CreateRequest = (current) => flagRequest(current, '$seen', true)
  // The unread members are taken from the row that `withConversations` hands to the callback, not
  // from the one passed in, which may still be pending.
  const outcomes = await withConversations(core, [conversation], createRequest, ([row], options) =>
    changeMessages(core, unreadMembers(core, row!), createRequest, options),
  )
  const text = (count: number) => (count > 1 ? `Marked ${count} messages read.` : 'Marked read.')
  if (core.isRunning) reportOutcomes(core, outcomes, text, 'Read status already matches.')
}

async function moveThreadToRole(core: StoreCore, conversation: MailMessage, role: RoleMove): Promise<void> {
  const next = rowToOpenAfter(core, conversation)
  const createRequest: CreateRequest = (current) => roleMoveRequest(core, current, role)
  const move = (rows: MailMessage[], options: ChangeOptions) =>
    withArchive(core, role, rows, () => {
      // Chosen only inside `withArchive`, so that the rights are judged when the archive folder
      // can exist. Members that don't move along or may not be moved are left out, because a
      // request for them could throw.
      const moving = withMembers(rows, (row, member) => movesAlong(row, member) && mayMoveToRole(core, role, member))
      return changeMessages(core, moving, createRequest, options)
    })
  const outcomes = await withConversations(core, [conversation], createRequest, move, { next })
  // The count is that of the changes that can be undone: three give "Archived: 3 messages." and
  // one gives "Archived."
  const done = ROLE_DONE_TEXTS[role]
  if (core.isRunning)
    reportOutcomes(core, outcomes, (count) => (count > 1 ? `${done}: ${count} messages.` : `${done}.`), SAME_FOLDERS)
}
