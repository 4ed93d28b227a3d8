import { invalidResponse } from '../../jmap/responses.ts'
import { isState } from '../../jmap/changes.ts'
import type { JmapConnection } from '../../jmap/connection.ts'
import { ReadOnlyJmap } from './read-only-jmap.ts'

/** More than an hour apart no two clocks should be. */
const HOUR = 3_600_000
const CYRUS = 'https://cyrusimap.org/ns/jmap/'
const UNAVAILABLE = 'Mail updates are temporarily unavailable.'

/**
 * Names how an account's mail and folders stand: the text is another one after each change. Mail servers tell of new
 * mail before their lists by date have it, and say nothing when they do; so what these know of the day counts, too.
 * Counting costs far less than sorting. IMAP servers and Cyrus list what they tell: the one would have to be asked about
 * each folder, the other counts all mail each time.
 */
export async function mailState(connection: JmapConnection, accountId: unknown, now: number) {
  const mail = new ReadOnlyJmap(connection, accountId)
  const none = { ids: [], properties: ['id'] }
  const filter = { after: `${new Date(now - HOUR).toISOString().slice(0, 10)}T00:00:00Z` }
  const { server, session } = connection
  const isPrompt = server.kind === 'imap' || session.capabilities.some((name) => name.startsWith(CYRUS))
  const [emails, folders, listed] = await Promise.all([
    mail.call('Email/get', none),
    mail.call('Mailbox/get', none),
    isPrompt ? undefined : mail.call('Email/query', { filter, limit: 1, calculateTotal: true }),
  ])
  if (!isState(emails.state) || !isState(folders.state)) throw invalidResponse(UNAVAILABLE)
  return { state: JSON.stringify([emails.state, folders.state, listed?.total]), folders: folders.state }
}
