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
  const before = seen.get(mail.account.id) ?? { states: '', changed: 0, newest: [] }
  const none = { ids: [], properties: ['id'] }
  const mayLag = connection.server.kind !== 'imap' && now - before.changed < LAG
  const after = new Date(before.changed - RECENT).toISOString().replace(/\.\d+/, '')
  const newest = { filter: { after }, sort: [{ property: 'receivedAt', isAscending: false }], limit: MOST_NEWEST }
  const answers = await Promise.all([
    mail.call('Email/get', none),
    mail.call('Mailbox/get', none),
    mayLag ? mail.call('Email/query', newest) : undefined,
  ])
  const [emails, folders, list] = answers
  if (!isState(emails.state) || !isState(folders.state)) throw invalidAnswer(UNAVAILABLE)
  const states = JSON.stringify([emails.state, folders.state])
  const watch = {
    states,
    changed: states === before.states ? before.changed : now,
    newest: list ? foundIds(list, UNAVAILABLE) : before.newest,
  }
  seen.set(mail.account.id, watch)
  return { state: JSON.stringify([states, watch.newest]), folders: folders.state }
}
