import type { PublicSession } from '../../shared/accounts/session.ts'
import { isNonEmptyLine } from '../../shared/lib/json.ts'
import { readStoredObject, writeStored } from '../lib/browser-storage.ts'

/** The mailbox that the user wants to see first, on this device. */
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

/** False when the browser refused to store it. */
export function saveStartupMailbox(mailbox: StartupMailbox | null): boolean {
  return writeStored(KEY, mailbox && JSON.stringify(mailbox))
}

export function sameMailboxIdentity(one: Identity, other: Identity): boolean {
  return one.serverId === other.serverId && one.username === other.username
}

/** The account to open in the session, when it is the wanted one and still has that account. */
export function startupAccountFor(mailbox: StartupMailbox | null, session: PublicSession): string | undefined {
  if (mailbox?.connectionId !== session.connectionId || !sameMailboxIdentity(mailbox, session)) return undefined
  return session.accounts.find(({ id }) => id === mailbox.accountId)?.id
}

function isName(value: unknown): value is string {
  return isNonEmptyLine(value, 512)
}
