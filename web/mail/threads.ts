import type { MailMessage } from '../api/message.ts'

/** The messages of a conversation, starting with the one that the row represents. */
export function threadMembersOf(row: MailMessage): MailMessage[] {
  return [row, ...(row.threadMembers ?? []).filter(({ id }) => id !== row.id)]
}

/** Whether a message is moved together with its conversation. A draft is moved only by itself. */
export function movesAlong(row: MailMessage, member: MailMessage): boolean {
  return member !== row && !row.isDraft && !member.isDraft
}

/** The rows, each preceded by the other messages of its conversation that should be included. */
export function withMembers(
  rows: MailMessage[],
  include: (row: MailMessage, member: MailMessage) => boolean,
): MailMessage[] {
  return rows.flatMap((row) => {
    const [, ...others] = threadMembersOf(row)
    return [...others.filter((member) => include(row, member)), row]
  })
}

export function threadHasUnread(row: MailMessage): boolean {
  return row.unread || (row.threadMembers ?? []).some(({ unread }) => unread)
}

/** The number that is shown next to a conversation, or 0. */
export function threadBadgeCount({ threadSize = 0 }: MailMessage): number {
  return threadSize > 1 ? Math.min(threadSize, 999) : 0
}

/** Updates a message in the rows of its conversation, or removes it from them. */
export function patchThreadMember(
  rows: MailMessage[],
  id: string,
  patch: Partial<MailMessage>,
  keep: (member: MailMessage) => boolean,
): MailMessage[] {
  if (!rows.some((row) => row.threadMembers?.some((member) => member.id === id))) return rows
  return rows.map((row) => {
    if (!row.threadMembers?.some((member) => member.id === id)) return row
    const members = row.threadMembers.map((member) => (member.id === id ? { ...member, ...patch } : member))
    return { ...row, threadMembers: members.filter((member) => member.id !== id || keep(member)) }
  })
}
