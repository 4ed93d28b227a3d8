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
  const none = { ids: [], properties: ['id'] }
  const sorts = connection.server.kind !== 'imap'
  const newestSince = async (since: number) => {
    const after = new Date(since).toISOString().replace(/\.\d+/, '')
    const sort = [{ property: 'receivedAt', isAscending: false }]
    return foundIds(await mail.call('Email/query', { filter: { after }, sort, limit: MOST_NEWEST }), UNAVAILABLE)
  }
  const mayLag = sorts && now - before.changed < LAG
  const [emails, folders, list = before.newest] = await Promise.all([
    mail.call('Email/get', none),
    mail.call('Mailbox/get', none),
    mayLag ? newestSince(before.since) : undefined,
  ])
  if (!isState(emails.state) || !isState(folders.state)) throw invalidAnswer(UNAVAILABLE)
  const states = JSON.stringify([emails.state, folders.state])
  const isNew = states !== before.states
  const since = isNew && !mayLag ? now - RECENT : before.since
  // The first change after a pause: what counts from now on counts already, or the next answer would seem a change.
  const newest = isNew && sorts && !mayLag ? await newestSince(since) : list
  seen.set(mail.account.id, { states, changed: isNew ? now : before.changed, since, newest })
  return { state: JSON.stringify([states, newest]), folders: folders.state }
}
