import type { PublicSession } from '../../shared/accounts/session.ts'
import { isNonEmptyLine } from '../../shared/lib/json.ts'

export interface ListedAccount {
  serverId: string
  serverLabel: string
  username: string
}

interface ServerChoice {
  id: string
  label: string
}

const ACCOUNT_LIST_LIMIT = 10
export const ACCOUNT_LIST_BYTES = 32_768

const REFUSED =
  'Choose a Tavro account-list file containing up to 10 mailbox identities. Passwords and session data cannot be imported.'

/** The file that names the signed-in mailboxes, so that another installation can offer to sign in to them. */
export function exportAccountList(
  sessions: Pick<PublicSession, 'serverId' | 'username'>[],
  servers: ServerChoice[],
): string {
  const accounts = new Map<string, ListedAccount>()
  for (const { serverId, username } of sessions) {
    const serverLabel = servers.find(({ id }) => id === serverId)?.label || serverId
    const key = identity({ serverId, username })
    if (!accounts.has(key)) accounts.set(key, { serverId, serverLabel, username })
  }
  const file = { format: 'tavro-account-list', version: 1, accounts: [...accounts.values()] }
  const text = JSON.stringify(file, null, 2)
  parseAccountList(text)
  return text
}

/** The mailboxes that a file names. A file with anything else in it is refused: it may hold what must not travel. */
export function parseAccountList(text: string): ListedAccount[] {
  if (new TextEncoder().encode(text).length > ACCOUNT_LIST_BYTES) throw new Error(REFUSED)
  const accounts = accountsOf(parsed(text))
  const identities = new Set(accounts.map(identity))
  if (!accounts.length || accounts.length > ACCOUNT_LIST_LIMIT || identities.size < accounts.length)
    throw new Error(REFUSED)
  return accounts
}

function parsed(text: string): unknown {
  try {
    return JSON.parse(text)
  } catch {
    throw new Error(REFUSED)
  }
}

function accountsOf(file: unknown): ListedAccount[] {
  const { format, version, accounts } = exactly(file, ['format', 'version', 'accounts'])
  if (format !== 'tavro-account-list' || version !== 1 || !Array.isArray(accounts)) throw new Error(REFUSED)
  return accounts.map((account) => {
    const { serverId, serverLabel, username } = exactly(account, ['serverId', 'serverLabel', 'username'])
    return { serverId: name(serverId), serverLabel: name(serverLabel), username: name(username) }
  })
}

function exactly<Key extends string>(value: unknown, keys: Key[]): Record<Key, unknown> {
  const fits = typeof value === 'object' && value !== null && !Array.isArray(value)
  if (!fits || Object.keys(value).length !== keys.length || !keys.every((key) => Object.hasOwn(value, key)))
    throw new Error(REFUSED)
  return value as Record<Key, unknown>
}

function name(value: unknown): string {
  if (!isNonEmptyLine(value, 512) || !value.trim()) throw new Error(REFUSED)
  return value
}

function identity({ serverId, username }: Pick<ListedAccount, 'serverId' | 'username'>): string {
  return JSON.stringify([serverId, username])
}
