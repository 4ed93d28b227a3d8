import type { MailMessage } from '../../api/message.ts'
import { readMarkReadDelay } from '../reading-preferences.ts'
import { threadMembersOf } from '../threads.ts'
import { type Circumstances, changeMessages, type Wish } from './change-queue.ts'
import { flagRequest } from './change-requests.ts'
import { withConversations } from './conversations.ts'
import type { StoreCore } from './core.ts'
import { mayFlag, organizationEnabled, ownerSource, prefScopeOf } from './rights.ts'

/** Marks an opened message read once it was open for as long as the account says. */
export function keepMarkingRead(core: StoreCore): void {
  /** Each only once: who then marks it unread means it. */
  const marked = new Set<string>()
  /** The open message, once it is read. */
  let read: string | undefined
  core.effect(
    () => {
      const { opened, state } = core
      const { mailOpen, mailboxes, grouped } = state
      const open = [core.isShown, mailOpen, opened?.id, opened?.unread, grouped, state.preferenceChanges]
      const isKnown = !rowOf(core, opened)?.threadAwaited
      return [...open, core.list.state.outdated, isKnown, mailboxes, organizationEnabled(core)]
    },
    () => {
      const open = core.isShown && core.state.mailOpen ? core.opened : undefined
      if (open?.unread && open.id === read) marked.add(open.id)
      read = open?.unread ? undefined : open?.id
      if (!open || marked.has(open.id) || core.list.state.outdated) return undefined
      const row = rowOf(core, open) ?? open
      const unread = unreadMembers(core, row)
      const isNeeded = unread.length > 0 || row.threadAwaited
      const delay = readMarkReadDelay(prefScopeOf(ownerSource(core, open)))
      if (!isNeeded || delay < 0) return undefined
      return core.page.clock.after(delay * 1000, () => {
        marked.add(open.id)
        const wish: Wish = (now) => flagRequest(now, '$seen', true)
        const mark = ([known]: MailMessage[], asked: Circumstances) =>
          changeMessages(core, row.threadAwaited ? unreadMembers(core, known!) : unread, wish, asked)
        // What fails stays unread; nobody asked for the change.
        withConversations(core, [row], wish, mark, { automatic: true }).catch(() => marked.delete(open.id))
      })
    },
  )
}

function rowOf({ rows }: StoreCore, message?: MailMessage): MailMessage | undefined {
  return message && rows.find(({ id }) => id === message.id)
}

/** What is unread of a message or, where its row stands for one, of a conversation. */
export function unreadMembers(core: StoreCore, row: MailMessage): MailMessage[] {
  const { opened } = core
  return threadMembersOf(row).filter((member) => {
    // The open message is known better than its row.
    const { unread } = member.id === opened?.id ? opened : member
    return unread && mayFlag(core, member, '$seen')
  })
}
