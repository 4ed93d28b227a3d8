import type { MailMessage } from '../../api/message.ts'
import { readMarkReadDelay } from '../reading-preferences.ts'
import { threadMembersOf } from '../threads.ts'
import { applyChangeResult } from './change-result.ts'
import type { StoreCore } from './core.ts'
import { refreshMailboxes } from './loading.ts'
import { organizationEnabled, ownerSource, permittedFlag, prefScopeOf } from './rights.ts'

/** Marks an opened message read once it was open for as long as the account says. */
export function keepMarkingRead(core: StoreCore): void {
  /** Each only once: who then marks it unread means it. */
  const marked = new Set<string>()
  /** The open message, once it is read. */
  let read: string | undefined
  core.effect(
    () => {
      const { state } = core
      const { mailOpen, opened, loading, loadingMore, mailboxes, grouped } = state
      const open = [core.isShown, mailOpen, opened?.id, opened?.unread, grouped, state.preferenceChanges]
      return [...open, core.busy, loading, loadingMore, mailboxes, organizationEnabled(core)]
    },
    () => {
      const { mailOpen, opened } = core.state
      const open = core.isShown && mailOpen ? opened : undefined
      if (open?.unread && open.id === read) marked.add(open.id)
      read = open?.unread ? undefined : open?.id
      if (!open || core.busy || marked.has(open.id)) return undefined
      const unread = unreadMembers(core, core.state.rows.find(({ id }) => id === open.id) ?? open)
      const delay = readMarkReadDelay(prefScopeOf(ownerSource(core, open)))
      if (unread.length === 0 || delay < 0) return undefined
      return core.page.clock.after(delay * 1000, () => {
        marked.add(open.id)
        markRead(core, unread)
      })
    },
  )
}

/** What is unread of a message or, where its row stands for one, of a conversation. */
export function unreadMembers(core: StoreCore, row: MailMessage): MailMessage[] {
  const { opened } = core.state
  return threadMembersOf(row).filter((member) => {
    // The open message is known better than its row.
    const { unread } = member.id === opened?.id ? opened : member
    return unread && permittedFlag(core, member, '$seen')
  })
}

async function markRead(core: StoreCore, messages: MailMessage[]): Promise<void> {
  const { source } = core
  try {
    for (const message of messages) {
      const action = { id: message.id, keyword: '$seen', value: true, expectedValue: false }
      const result = await source.flag?.(action)
      if (!result || !core.running || source !== core.source) return
      applyChangeResult(core, message, result, { automatic: true })
    }
  } catch {
    // It stays unread; nobody asked for the change.
  }
  await refreshMailboxes(core)
}
