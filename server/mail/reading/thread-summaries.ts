import type { ConversationContents, ConversationRow, ThreadMember } from '../../../shared/mail/mail.ts'
import { THREAD_MEMBER_LIMIT } from '../../jmap/protocol.ts'

/** What is read of the other messages of a conversation: enough to know where they are and how they are marked. */
export const MEMBER_PROPERTIES = ['id', 'threadId', 'mailboxIds', 'keywords', 'receivedAt']

export interface Conversations {
  /** The distinct messages of each conversation that could be read, by thread id. */
  threads: Map<string, string[]>
  /** Those messages; when there are too many, the first of them. */
  members: ThreadMember[]
}

/** Gives each row of a folder page what its conversation holds in that folder. */
export function withThreads<Row extends ConversationRow>(
  page: Row[],
  { threads, members }: Conversations,
  mailboxId: string,
  excludeMailboxId?: string,
): (Row & ConversationContents)[] {
  const read = new Map(members.map((member) => [member.id, member]))
  const cut = [...threads.values()].flat().length > THREAD_MEMBER_LIMIT
  const inView = ({ mailboxIds }: ThreadMember) =>
    mailboxIds?.[mailboxId] === true && !(excludeMailboxId && mailboxIds[excludeMailboxId] === true)
  return page.map((summary) => {
    const ids = threads.get(summary.threadId)
    if (!ids) return summary
    const others = ids.filter((id) => id !== summary.id)
    const shown = others.flatMap((id) => read.get(id) ?? []).filter(inView)
    return {
      ...summary,
      threadSize: Math.max(ids.length, 1),
      threadMembers: shown.filter(({ threadId }) => threadId === summary.threadId).sort(newestFirst),
      ...(cut && others.some((id) => !read.has(id)) && { threadMembersIncomplete: true }),
    }
  })
}

function newestFirst(a: ThreadMember, b: ThreadMember): number {
  return received(b) - received(a)
}

function received({ receivedAt }: ThreadMember): number {
  return Date.parse(receivedAt) || 0
}
