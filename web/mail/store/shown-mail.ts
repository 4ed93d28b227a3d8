import { membershipAfter } from '../../api/membership.ts'
import type { MailMessage } from '../../api/message.ts'
import { foldersOf, stateOf } from '../../api/message-state.ts'
import type { MailFolder, MailSource } from '../../api/source.ts'
import type { MailState } from './core.ts'
import type { ChangeRequest } from './record.ts'
import { withRow } from './row-order.ts'
import { matchesView } from './view.ts'

/** A change that the mail server has not confirmed yet. It is shown as done. */
export interface PendingChange {
  id: string
  request: ChangeRequest
  /** Nobody asked for it. */
  automatic: boolean
}

/** A message as it is when all that was asked for is done. */
export function withPending<Message extends MailMessage | undefined>(
  message: Message,
  pending: readonly PendingChange[],
  mailboxes: MailFolder[],
): Message {
  if (!message || pending.length === 0) return message
  let now = message
  for (const { id, request } of pending)
    if (id === message.id) now = { ...now, ...afterRequest(now, request, mailboxes) }
  return now
}

function afterRequest(message: MailMessage, { member, action }: ChangeRequest, mailboxes: MailFolder[]) {
  if (member === 'membership') {
    const mailboxIds = Object.fromEntries(membershipAfter(message, action).map((id) => [id, true]))
    return foldersOf(mailboxIds, mailboxes)
  }
  const { [action.keyword]: _, ...others } = message.keywords
  return stateOf(action.value ? { ...others, [action.keyword]: true } : others)
}

/** The rows as the user sees them, with the open message that left the list by being read. */
export function shownRows(listed: MailMessage[], state: MailState, source: MailSource): MailMessage[] {
  const { kept, pending, mailboxes, selected, reverse } = state
  const rows = kept ? withRow(listed, kept.message, reverse, kept.index) : listed
  if (pending.length === 0) return rows
  const changing = Map.groupBy(pending, ({ id }) => id)
  const belongs = (message: MailMessage) => matchesView(message, state, source)
  const isAutomatic = (id: string) => changing.get(id)?.every(({ automatic }) => automatic) === true

  const after = (message: MailMessage) => withPending(message, changing.get(message.id) ?? [], mailboxes)
  const withMembers = (row: MailMessage): MailMessage => {
    if (!row.threadMembers?.some(({ id }) => changing.has(id))) return row
    const members = row.threadMembers.map(after)
    return { ...row, threadMembers: members.filter(({ id }, at) => isAutomatic(id) || belongs(members[at]!)) }
  }
  return rows.flatMap((row) => {
    const shown = withMembers(row)
    if (!changing.has(row.id)) return [shown]
    const changed = after(shown)
    const staysOpen = row.id === selected && (isAutomatic(row.id) || !leaves(row, changed, belongs))
    return staysOpen || belongs(changed) ? [changed] : []
  })
}

/** A star closes no message that was open although the list does not have it, as one that was just read. */
export function leaves(before: MailMessage, after: MailMessage, belongs: (message: MailMessage) => boolean): boolean {
  return belongs(before) || placesOf(before) !== placesOf(after)
}

function placesOf({ mailboxIds }: MailMessage): string {
  return Object.keys(mailboxIds)
    .filter((id) => mailboxIds[id])
    .sort()
    .join()
}
