import { foundIds, invalidAnswer } from '../../jmap/answers.ts'
import { isState } from '../../jmap/changes.ts'
import type { JmapConnection } from '../../jmap/connection.ts'
import { perSignIn } from '../../jmap/sign-in-memory.ts'
import { ReadOnlyJmap } from './read-only-jmap.ts'

/** Milliseconds for which a busy mail server may lag behind with its sorted lists. */
const LAG = 300_000
const MOST_NEWEST = 10
/** What came earlier need not be sorted for it. More than an hour apart no two clocks should be. */
const RECENT = 3_600_000
const UNAVAILABLE = 'Mail updates are temporarily unavailable.'

interface Watch {
  states: string
  changed: number
  /** From when on the newest mail is looked at: the same time as long as changes follow one another. */
  since: number
  newest: string[]
}

/** What each sign-in has seen last, by account. */
const watches = perSignIn(() => new Map<string, Watch>())

/**
 * Names how an account's mail and folders stand: the text is another one after each change. Mail servers tell of new
 * mail before their sorted lists have it, and say nothing when they do; so for some minutes the newest mail counts too.
 * IMAP servers sort what they count, and would have to be asked about each folder.
 */
export async function mailState(connection: JmapConnection, accountId: unknown, now: number) {
  const mail = new ReadOnlyJmap(connection, accountId)
  const seen = watches(connection.session)
  const before = seen.get(mail.account.id) ?? { states: '', changed: now, since: now - RECENT, newest: [] }
  const isPaused = now - before.changed >= LAG
  const since = isPaused ? now - RECENT : before.since
  const none = { ids: [], properties: ['id'] }
  const [emails, folders, newest] = await Promise.all([
    mail.call('Email/get', none),
    mail.call('Mailbox/get', none),
    connection.server.kind === 'imap' ? [] : newestSince(mail, since),
  ])
  if (!isState(emails.state) || !isState(folders.state)) throw invalidAnswer(UNAVAILABLE)
  const states = JSON.stringify([emails.state, folders.state])
  const isNew = states !== before.states
  const watch = isPaused && !isNew ? before : { states, changed: isNew ? now : before.changed, since, newest }
  seen.set(mail.account.id, watch)
  return { state: JSON.stringify([states, watch.newest]), folders: folders.state }
}

async function newestSince(mail: ReadOnlyJmap, since: number): Promise<string[]> {
  const after = new Date(since).toISOString().replace(/\.\d+/, '')
  const sort = [{ property: 'receivedAt', isAscending: false }]
  return foundIds(await mail.call('Email/query', { filter: { after }, sort, limit: MOST_NEWEST }), UNAVAILABLE)
}
