import type { MailMessage } from '../../api/message.ts'
import { readMarkReadDelay } from '../reading-preferences.ts'
import { threadMembersOf } from '../threads.ts'
import { type ChangeOptions, type CreateRequest, changeMessages } from './change-queue.ts'
import { flagRequest } from './change-requests.ts'
import { withConversations } from './conversations.ts'
import type { StoreCore } from './core.ts'
import { mayFlag, organizationEnabled, ownerSource, prefScopeOf } from './rights.ts'

/** Marks an open message and those that it quotes as read, after the delay that the account is set to. */
export function markOpenedRead(core: StoreCore): void {
  /** Messages that were marked automatically. If the user marks one as unread, it stays that way. */
  const marked = new Set<string>()
  /** The id of the open message, if it has been read. */
  let read: string | undefined
  core.effect(
    () => {
      const { opened, state } = core
      const { mailboxes, grouped } = state
      const open = [isOpenedByUser(core), opened?.id, opened?.unread, grouped, state.preferenceChanges]
      const isComplete = !rowOf(core, opened)?.threadPending
      return [...open, core.list.state.outdated, isComplete, mailboxes, organizationEnabled(core)]
    },
    () => {
      const open = isOpenedByUser(core) ? core.opened : undefined
      if (open?.unread && open.id === read) marked.add(open.id)
      read = open?.unread ? undefined : open?.id
      // If only other messages of the conversation are unread, the user wants to read them later.
      if (!open?.unread || marked.has(open.id) || core.list.state.outdated) return
      const row = rowOf(core, open) ?? open
      const isShown = createShownCheck(open)
      const unreadIn = (conversation: MailMessage) =>
        unreadMembers(core, conversation).filter(
          (message) => message.id === open.id || (isShown(message) && !marked.has(message.id)),
        )
      const unread = unreadIn(row)
      const isNeeded = unread.length > 0 || row.threadPending
      const delay = readMarkReadDelay(prefScopeOf(ownerSource(core, open)))
      if (!isNeeded || delay < 0) return
      return core.page.clock.after(delay * 1000, () => {
        marked.add(open.id)
        const createRequest: CreateRequest = (message) => flagRequest(message, '$seen', true)
        const mark = ([loadedRow]: MailMessage[], options: ChangeOptions) =>
          changeMessages(core, row.threadPending ? unreadIn(loadedRow!) : unread, createRequest, options)
        // No error is shown, because the user didn't ask for this change.
        withConversations(core, [row], createRequest, mark, { keepsRow: true }).catch(() => marked.delete(open.id))
      })
    },
  )
}

/**
 * Returns a function that checks whether an open message also shows another one, because it quotes it or is a copy of it.
 * Other answers to the same message, for example to an invitation to many people, are only shown when they are opened.
 */
function createShownCheck(open: MailMessage): (message: MailMessage) => boolean {
  const shownIds = new Set([...open.messageIds, ...open.references, ...open.inReplyTo])
  return ({ messageIds }) => messageIds.some((id) => shownIds.has(id))
}

/** The first message of a list is shown without being opened, and people reply to it there. */
function isOpenedByUser({ isShown, opened, state }: StoreCore): boolean {
  return isShown && (state.mailOpen || opened?.id === state.respondedTo)
}

function rowOf({ rows }: StoreCore, message?: MailMessage): MailMessage | undefined {
  return message && rows.find(({ id }) => id === message.id)
}

/** The unread messages of a conversation, or the message itself. */
export function unreadMembers(core: StoreCore, row: MailMessage): MailMessage[] {
  const { opened } = core
  return threadMembersOf(row).filter((member) => {
    // The open message is more up to date than its row.
    const { unread } = member.id === opened?.id ? opened : member
    return unread && mayFlag(core, member, '$seen')
  })
}
