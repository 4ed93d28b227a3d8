import type { MailMessage } from '../api/message.ts'

/** The row's own message, then the others of its conversation. */
export function threadMembersOf(row: MailMessage): MailMessage[] {
  return [row, ...(row.threadMembers ?? []).filter(({ id }) => id !== row.id)]
}

/** Whether a message moves with the row of its conversation. A half-written answer does so only when it is chosen. */
export function movesAlong(row: MailMessage, member: MailMessage): boolean {
  return member !== row && !row.isDraft && !member.isDraft
}

/** Each row after the other messages of its conversation. */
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

/** The number beside a conversation; 0 for none. */
export function threadBadgeCount({ threadSize = 0 }: MailMessage): number {
  return threadSize > 1 ? Math.min(threadSize, 999) : 0
}

/** Changes a message inside the conversation rows that have it, or takes it out of them. */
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
