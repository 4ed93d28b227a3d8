import type { MailMessage } from '../../api/message.ts'
import { readMarkReadDelay } from '../reading-preferences.ts'
import { threadMembersOf } from '../threads.ts'
import { showConfirmed } from './confirmed-change.ts'
import type { StoreCore } from './core.ts'
import { refreshFolders } from './loading.ts'
import { organizationEnabled, ownerSource, permittedFlag, preferenceScope } from './rights.ts'

/** Marks an opened message read once it was open for as long as the account says. */
export function keepMarkingRead(core: StoreCore): void {
  /** Each only once: who then marks it unread means it. */
  const marked = new Set<string>()
  core.effect(
    () => {
      const { state } = core
      const { section, mailOpen, opened, actionBusy, loading, loadingMore, mailboxes, grouped } = state
      const open = [section, mailOpen, opened?.id, opened?.unread, grouped, state.preferenceChanges]
      return [...open, actionBusy, loading, loadingMore, mailboxes, organizationEnabled(core)]
    },
    () => {
      const { section, mailOpen, opened, actionBusy } = core.state
      if (section !== 'mail' || !mailOpen || !opened || actionBusy || marked.has(opened.id)) return undefined
      const unread = unreadTargets(core, opened)
      const delay = readMarkReadDelay(preferenceScope(ownerSource(core, opened)))
      if (unread.length === 0 || delay < 0) return undefined
      return core.page.clock.after(delay * 1000, () => {
        marked.add(opened.id)
        markRead(core, unread)
      })
    },
  )
}

/** The open message, and where its row stands for a conversation all of that. */
function unreadTargets(core: StoreCore, opened: MailMessage): MailMessage[] {
  const row = core.state.grouped ? core.state.rows.find(({ id }) => id === opened.id) : undefined
  const members = row ? threadMembersOf(row) : [opened]
  return members.filter((member) => member.unread && permittedFlag(core, member, '$seen'))
}

async function markRead(core: StoreCore, messages: MailMessage[]): Promise<void> {
  const { source } = core
  try {
    for (const message of messages) {
      const action = { id: message.id, keyword: '$seen', value: true, expectedValue: false }
      const result = await source.flag?.(action)
      if (!result || !core.running || source !== core.source) return
      showConfirmed(core, message, result, { automatic: true })
    }
  } catch {
    // It stays unread; nobody asked for the change.
  }
  await refreshFolders(core)
}
