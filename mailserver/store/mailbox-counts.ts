import type { Account } from './account.ts'

interface MailboxCounts {
  totalEmails: number
  unreadEmails: number
  totalThreads: number
  unreadThreads: number
}

const cache = new WeakMap<Account, { state: string; counts: Map<string, MailboxCounts> }>()

/** Returns the message counts of a folder. They are calculated once for each state of the account's messages. */
export function getMailboxCounts(account: Account, mailboxId: string): MailboxCounts {
  const state = account.journal.state('Email')
  let cached = cache.get(account)
  if (cached?.state !== state) {
    cached = { state, counts: new Map() }
    cache.set(account, cached)
  }
  const counts = cached.counts.get(mailboxId) ?? countMessages(account, mailboxId)
  cached.counts.set(mailboxId, counts)
  return counts
}

/** A thread is unread if any of its messages is, even one in another folder. */
function countMessages({ messages }: Account, mailboxId: string): MailboxCounts {
  const isUnread = ({ keywords }: { keywords: Set<string> }) => !keywords.has('$seen') && !keywords.has('$draft')
  const inMailbox = messages.inOrder(mailboxId)
  const threadIds = new Set(inMailbox.map((message) => message.threadId))
  return {
    totalEmails: inMailbox.length,
    unreadEmails: inMailbox.filter(isUnread).length,
    totalThreads: threadIds.size,
    unreadThreads: [...threadIds].filter((id) => messages.thread(id).some(isUnread)).length,
  }
}
