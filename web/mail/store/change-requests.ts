/*
 * Turns a wanted flag, tag or folder change into a plain request object that also records what the
 * message is expected to look like before the change. Nothing is sent or stored here. A move by
 * role resolves its target folders first and can end in null or in an error, while the other
 * requests are built without such checks. A separate lookup finds the folder that a message is
 * moved out of.
 */
import type { MailMessage } from '../../api/message.ts'
import type { MailState, StoreCore } from './core.ts'
import type { ChangeRequest, Flag, RoleMove } from './mail-controller.ts'
import { isExactlyIn, membershipsOf, roleMoveTargets } from './rights.ts'

export function hasFlag(message: MailMessage, keyword: Flag): boolean {
  return keyword === '$seen' ? !message.unread : message.star
}

export function flagRequest({ id }: MailMessage, keyword: Flag, value: boolean): ChangeRequest {
  // The expected value is derived from the new one, not read from the message: starring expects an
  // unstarred message.
  return { type: 'flag', change: { id, keyword, value, expectedValue: !value } }
}

export function tagRequest({ id, keywords }: MailMessage, keyword: string, value: boolean): ChangeRequest {
  return { type: 'tag', change: { id, keyword, value, expectedValue: keywords[keyword] === true } }
}

/** Returns null if the message is already there. */
export function roleMoveRequest(core: StoreCore, message: MailMessage, role: RoleMove): ChangeRequest | null {
  const targetIds = roleMoveTargets(core, message, role, core.state.mailboxes)
  if (!targetIds) throw new Error('Some selected messages cannot be moved to this folder.')
  // Checked before the sending state, so a message that is already in its targets gives null even
  // while it is being sent.
  if (isExactlyIn(message, targetIds)) return null
  if (isBeingSent(core, message)) throw new Error('This message is being sent, so it cannot be moved now.')
  const expectedMailboxIds = membershipsOf(message)
  return { type: 'membership', change: { id: message.id, kind: 'restore', targetIds, expectedMailboxIds } }
}

function isBeingSent(core: StoreCore, { id }: MailMessage): boolean {
  const { source, workspace } = core
  // In a unified source, the sending state has to be asked with the id and the source of the
  // owning account.
  const owner = source.mode === 'live' && source.unified ? source.unified.owner(id) : { id, source }
  return workspace.commands.state.isBeingSent?.(owner.id, owner.source) === true
}

export function organizeRequest(
  message: MailMessage,
  kind: 'move' | 'add' | 'remove',
  targetId: string,
  sourceId: string,
): ChangeRequest {
  const expected = { id: message.id, expectedMailboxIds: membershipsOf(message), targetId }
  return { type: 'membership', change: kind === 'move' ? { ...expected, kind, sourceId } : { ...expected, kind } }
}

/** The folder that a message is moved out of: the one that is shown or, if it isn't in that, one with a role. */
export function sourceFolderOf({ folder, mailboxes }: MailState, message: MailMessage): string {
  if (message.mailboxIds[folder]) return folder
  const folders = mailboxes.filter(({ id }) => message.mailboxIds[id])
  return (folders.find(({ role }) => role) ?? folders[0])?.id ?? membershipsOf(message)[0] ?? ''
}
