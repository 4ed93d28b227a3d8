import type { PublicSession } from '../../shared/accounts/session.ts'
import { isNonEmptyLine } from '../../shared/lib/json.ts'
import { readStoredObject, writeStored } from '../lib/browser-storage.ts'

/** The mailbox to open when Tavro starts on this device. */
export interface StartupMailbox {
  connectionId: string
  serverId: string
  username: string
  accountId: string
}

interface Identity {
  serverId: string
  username: string
}

const KEY = 'tavro:startup-mailbox'

export function isConnectionId(value: unknown): value is string {
  return typeof value === 'string' && /^(?:default|[\w-]{22})$/.test(value)
}

export function readStartupMailbox(): StartupMailbox | null {
  const { connectionId, serverId, username, accountId } = readStoredObject(KEY)
  if (!isConnectionId(connectionId) || !isName(serverId) || !isName(username) || !isName(accountId)) return null
  return { connectionId, serverId, username, accountId }
}

/** Returns false if the browser can't store it. */
export function saveStartupMailbox(mailbox: StartupMailbox | null): boolean {
  return writeStored(KEY, mailbox && JSON.stringify(mailbox))
}

export function sameMailboxIdentity(one: Identity, other: Identity): boolean {
  return one.serverId === other.serverId && one.username === other.username
}

/** Returns the account to open if the session is for the startup mailbox and still has that account. */
export function startupAccountFor(mailbox: StartupMailbox | null, session: PublicSession): string | undefined {
  if (mailbox?.connectionId !== session.connectionId || !sameMailboxIdentity(mailbox, session)) return undefined
  return session.accounts.find(({ id }) => id === mailbox.accountId)?.id
}

function isName(value: unknown): value is string {
  return isNonEmptyLine(value, 512)
}
