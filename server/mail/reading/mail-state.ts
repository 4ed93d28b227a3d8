import { isState } from '../../jmap/changes.ts'
import type { JmapConnection } from '../../jmap/connection.ts'
import { isCyrus } from '../../jmap/discovery.ts'
import { invalidResponse } from '../../jmap/responses.ts'
import { ReadOnlyJmap } from './read-only-jmap.ts'

/** The maximum difference between the clocks of Tavro and the mail server. */
const MAX_CLOCK_DIFFERENCE_MS = 3_600_000
const UNAVAILABLE = 'Mail updates are temporarily unavailable.'

/**
 * Returns a text that changes with each change to the messages or folders of an account.
 * Many mail servers report new messages before their search index contains them, and don't report it when it does. So
 * the text also includes the number of today's messages in the index. Counting these is much faster than reading a
 * sorted list. IMAP servers and Cyrus don't need it, since their lists contain all messages that they have reported. It
 * would also be slow there: IMAP servers have to search each folder, and Cyrus counts all messages.
 */
export async function mailState(connection: JmapConnection, accountId: unknown, now: number) {
  const mail = new ReadOnlyJmap(connection, accountId)
  const onlyState = { ids: [], properties: ['id'] }
  const filter = { after: `${new Date(now - MAX_CLOCK_DIFFERENCE_MS).toISOString().slice(0, 10)}T00:00:00Z` }
  const { server, session } = connection
  const hasCurrentIndex = server.kind === 'imap' || isCyrus(session)
  const [emails, folders, recent] = await Promise.all([
    mail.call('Email/get', onlyState),
    mail.call('Mailbox/get', onlyState),
    hasCurrentIndex ? undefined : mail.call('Email/query', { filter, limit: 1, calculateTotal: true }),
  ])
  if (!isState(emails.state) || !isState(folders.state)) throw invalidResponse(UNAVAILABLE)
  return { state: JSON.stringify([emails.state, folders.state, recent?.total]), folders: folders.state }
}
