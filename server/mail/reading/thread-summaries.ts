import type { MessageSummary } from '../../../shared/mail.ts'

export interface ThreadView {
  /** The distinct messages of each conversation that could be read, by thread id. */
  threads: Map<string, string[]>
  /** The members outside the page that were read. */
  members: MessageSummary[]
  /** Those that were not, because there are too many. */
  skipped: Set<string>
  mailboxId: string
  excludeMailboxId?: string
}

/** The messages of the conversations that are not themselves rows of the page. */
export function threadMembers(threads: Map<string, string[]>, page: MessageSummary[]): string[] {
  const rows = new Set(page.map(({ id }) => id))
  return [...new Set([...threads.values()].flat())].filter((id) => !rows.has(id))
}

/** Gives each row of a folder page what its conversation holds in that folder. */
export function withThreads(page: MessageSummary[], view: ThreadView): MessageSummary[] {
  const inView = ({ mailboxIds }: MessageSummary) =>
    mailboxIds?.[view.mailboxId] === true && !(view.excludeMailboxId && mailboxIds[view.excludeMailboxId] === true)
  const members = new Map(view.members.filter(inView).map((member) => [member.id, member]))
  return page.map((summary) => {
    const ids = view.threads.get(summary.threadId)
    if (!ids) return summary
    const others = ids.flatMap((id) => (id === summary.id ? [] : (members.get(id) ?? [])))
    return {
      ...summary,
      threadSize: Math.max(ids.length, 1),
      threadMembers: others.filter(({ threadId }) => threadId === summary.threadId).sort(newestFirst),
      ...(ids.some((id) => view.skipped.has(id)) && { threadMembersIncomplete: true }),
    }
  })
}

function newestFirst(a: MessageSummary, b: MessageSummary): number {
  return received(b) - received(a)
}

function received({ receivedAt }: MessageSummary): number {
  return Date.parse(receivedAt) || 0
}
