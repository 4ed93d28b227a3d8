import type { PublicSession } from '../../shared/accounts/session.ts'
import { connectionKey } from '../api/draft-scope.ts'
import { copyStored } from '../lib/browser-storage.ts'
import { readKnownMailboxes, storeKnownMailboxes } from './known-mailboxes.ts'
import { pushScope } from './notifications/preferences.ts'
import { readStartupMailbox, saveStartupMailbox } from './startup-mailbox.ts'

/**
 * Lets users keep what this browser stores for a mailbox, such as their tags, after their name on the mail server has
 * changed. The records of the previous name stay, since other tabs may still use them.
 */
export async function keepSettings(sessions: PublicSession[]): Promise<void> {
  const known = readKnownMailboxes()
  for (const { connectionVersion, serverId, username } of sessions) {
    const mailbox = known.find((one) => one.connectionVersion === connectionVersion)
    if (!mailbox || mailbox.username === username) continue
    const previousName = mailbox.username
    // The keys of the mailbox's accounts begin with its own, except for the bracket at the end.
    const keyStart = (name: string) => connectionKey({ serverId, username: name }).slice(0, -1)
    copyStored(keyStart(previousName), keyStart(username))
    mailbox.username = username
    storeKnownMailboxes(known)
    const startup = readStartupMailbox()
    if (startup?.serverId === serverId && startup.username === previousName)
      saveStartupMailbox({ ...startup, username })
    // Fails on pages without encryption, which can't show notifications.
    await Promise.all([pushScope(serverId, previousName), pushScope(serverId, username)]).then(
      ([from, to]) => copyStored(from, to),
      () => {},
    )
  }
}
