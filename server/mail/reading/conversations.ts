import type { ConversationContents, ConversationRow, ThreadMember } from '../../../shared/mail/mail.ts'
import { THREAD_MEMBER_LIMIT } from '../../jmap/protocol.ts'

/** The properties of the other messages in a conversation. */
export const MEMBER_PROPERTIES = ['id', 'threadId', 'mailboxIds', 'keywords', 'receivedAt', 'messageId']

export interface Conversations {
  /** By thread id, the message ids of each conversation that could be read, without duplicates. */
  threads: Map<string, string[]>
  /** Those messages, or the first of them if there are too many. */
  members: ThreadMember[]
}

/** Adds to each row the other messages of its conversation in the same folder. */
export function addConversations<Row extends ConversationRow>(
  rows: Row[],
  { threads, members }: Conversations,
  mailboxId: string,
  excludeMailboxId?: string,
): (Row & ConversationContents)[] {
  const membersById = new Map(members.map((member) => [member.id, member]))
  const isIncomplete = [...threads.values()].flat().length > THREAD_MEMBER_LIMIT
  const isInFolder = ({ mailboxIds }: ThreadMember) =>
    mailboxIds?.[mailboxId] === true && !(excludeMailboxId && mailboxIds[excludeMailboxId] === true)
  return rows.map((row) => {
    const ids = threads.get(row.threadId)
    if (!ids) return row
    const others = ids.filter((id) => id !== row.id)
    const visibleMembers = others.flatMap((id) => membersById.get(id) ?? []).filter(isInFolder)
    return {
      ...row,
      threadSize: Math.max(ids.length, 1),
      threadMembers: visibleMembers.filter(({ threadId }) => threadId === row.threadId).sort(newestFirst),
      ...(isIncomplete && others.some((id) => !membersById.has(id)) && { threadMembersIncomplete: true }),
    }
  })
}

function newestFirst(a: ThreadMember, b: ThreadMember): number {
  return receivedTime(b) - receivedTime(a)
}

function receivedTime({ receivedAt }: ThreadMember): number {
  return Date.parse(receivedAt) || 0
}
