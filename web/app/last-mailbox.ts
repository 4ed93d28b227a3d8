import type { PublicSession } from '../../shared/accounts/session.ts'
import { connectionKey } from '../api/draft-scope.ts'
import { readInTab, writeInTab } from '../lib/browser-storage.ts'
import { openNavigationMemory } from '../ui/navigation-memory.ts'

const CONNECTION_KEY = 'tavro:active-connection'
const ACCOUNT_KEY = 'tavro:active-account'

/** Returns the ids of the connection and the account that this tab has shown last, also before a reload. */
export function readLastMailbox() {
  return { connectionId: readInTab(CONNECTION_KEY), accountId: readInTab(ACCOUNT_KEY) }
}

export function saveLastConnection({ connectionId }: PublicSession): void {
  writeInTab(CONNECTION_KEY, connectionId)
}

export function saveLastAccount(session: PublicSession, accountId: string): void {
  accountMemory(session).save({ accountId })
  writeInTab(ACCOUNT_KEY, accountId)
}

/** Returns the account of a connection that was shown last. Undefined after a reload. */
export function lastAccountOf(session: PublicSession): string | undefined {
  return accountMemory(session).saved?.accountId
}

function accountMemory(session: PublicSession) {
  return openNavigationMemory<{ accountId: string }>(connectionKey(session), 'connection')
}
