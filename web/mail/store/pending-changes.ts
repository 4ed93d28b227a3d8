import { membershipAfter } from '../../api/membership.ts'
import type { MailMessage } from '../../api/message.ts'
import { folderFields, keywordFields } from '../../api/message-fields.ts'
import type { MailFolder, MailSource } from '../../api/source.ts'
import type { MailState } from './core.ts'
import type { ChangeRequest } from './mail-controller.ts'
import { withRow } from './row-order.ts'
import { matchesView } from './view.ts'

/** A change that the mail server has not confirmed yet, but that is already shown. */
export interface PendingChange {
  id: string
  request: ChangeRequest
  /** See `ChangeOptions`. */
  keepsRow: boolean
}

/** Applies the pending changes to a message. */
export function applyPendingChanges<Message extends MailMessage | undefined>(
  message: Message,
  pending: readonly PendingChange[],
  mailboxes: MailFolder[],
): Message {
  if (!message || pending.length === 0) return message
  let changed = message
  for (const { id, request } of pending)
    if (id === message.id) changed = { ...changed, ...afterRequest(changed, request, mailboxes) }
  return changed
}

function afterRequest(message: MailMessage, { type, change }: ChangeRequest, mailboxes: MailFolder[]) {
  if (type === 'membership') {
    const mailboxIds = Object.fromEntries(membershipAfter(message, change).map((id) => [id, true]))
    return folderFields(mailboxIds, mailboxes)
  }
  const { [change.keyword]: _, ...others } = message.keywords
  return keywordFields(change.value ? { ...others, [change.keyword]: true } : others)
}

/** Applies the pending changes to the rows. The open message stays in a list of unread mail after it was read. */
export function visibleRows(loadedRows: MailMessage[], state: MailState, source: MailSource): MailMessage[] {
  const { kept, pendingChanges, mailboxes, reverse } = state
  const rows = kept ? withRow(loadedRows, kept.message, reverse, kept.index) : loadedRows
  if (pendingChanges.length === 0) return rows
  const changing = Map.groupBy(pendingChanges, ({ id }) => id)
  const belongs = (message: MailMessage) => matchesView(message, state, source)
  const keepsRow = (id: string) => changing.get(id)?.every((change) => change.keepsRow) === true

  const changed = (message: MailMessage) => applyPendingChanges(message, changing.get(message.id) ?? [], mailboxes)
  const withMembers = (row: MailMessage): MailMessage => {
    if (!row.threadMembers?.some(({ id }) => changing.has(id))) return row
    const members = row.threadMembers.map(changed)
    return { ...row, threadMembers: members.filter(({ id }, at) => keepsRow(id) || belongs(members[at]!)) }
  }
  return rows.flatMap((row) => {
    const updated = withMembers(row)
    if (!changing.has(row.id)) return [updated]
    const newRow = changed(updated)
    const staysOpen = isInUse(state, row.id) && (keepsRow(row.id) || !leavesList(row, newRow, belongs))
    return staysOpen || belongs(newRow) ? [newRow] : []
  })
}

/** Whether a message is open, or its tags are being edited. */
export function isInUse({ selected, tagEditor }: MailState, id: string): boolean {
  return id === selected || id === tagEditor?.messageId
}

/**
 * Whether a change removes a message from the list. The open message may already be missing there, e.g. after it was
 * read: starring it must not close it.
 */
export function leavesList(
  before: MailMessage,
  after: MailMessage,
  belongs: (message: MailMessage) => boolean,
): boolean {
  return belongs(before) || folderKey(before) !== folderKey(after)
}

function folderKey({ mailboxIds }: MailMessage): string {
  return Object.keys(mailboxIds)
    .filter((id) => mailboxIds[id])
    .sort()
    .join()
}
