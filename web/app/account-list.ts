/*
 * Writes and reads the file that carries mailbox identities between installations. Both directions
 * share the same checks, as an export is parsed before it is returned. Any violation leads to the
 * same error message, whichever check found it.
 */
import type { PublicSession } from '../../shared/accounts/session.ts'
import { isNonEmptyLine } from '../../shared/lib/json.ts'

export interface ListedAccount {
  serverId: string
  serverLabel: string
  username: string
}

const ACCOUNT_LIST_LIMIT = 10
/**
 * Counted in UTF-8 bytes, not characters, so "é" counts as two.
 */
export const ACCOUNT_LIST_BYTES = 32_768

const INVALID_FILE =
  'Choose a Tavro account-list file containing up to 10 mailbox identities. Passwords and session data cannot be imported.'

/**
 * Returns the file that lists the signed-in mailboxes, from which another installation can offer to sign in to them.
 */
export function exportAccountList(sessions: Pick<PublicSession, keyof ListedAccount>[]): string {
  const accounts = new Map<string, ListedAccount>()
  for (const { serverId, serverLabel, username } of sessions) {
    const key = identityKey({ serverId, username })
    // The first session with an identity wins, including its label.
    if (!accounts.has(key)) accounts.set(key, { serverId, serverLabel, username })
  }
  const file = { format: 'tavro-account-list', version: 1, accounts: [...accounts.values()] }
  const text = JSON.stringify(file, null, 2)
  // Throws if the result couldn't be imported again, for example with no sessions or with eleven
  // different ones.
  parseAccountList(text)
  return text
}

/**
 * Returns the mailboxes listed in a file. A file with any other content is rejected, since it may contain credentials.
 */
export function parseAccountList(text: string): ListedAccount[] {
  // Comes before parsing, so an oversized text is never parsed.
  if (new TextEncoder().encode(text).length > ACCOUNT_LIST_BYTES) throw new Error(INVALID_FILE)
  const accounts = readAccounts(parseJson(text))
  // Duplicates collapse in the set: two entries with the same server and username give a size of
  // 1, which is less than 2. Labels are ignored.
  const identities = new Set(accounts.map(identityKey))
  if (!accounts.length || accounts.length > ACCOUNT_LIST_LIMIT || identities.size < accounts.length)
    throw new Error(INVALID_FILE)
  return accounts
}

function parseJson(text: string): unknown {
  try {
    return JSON.parse(text)
  } catch {
    throw new Error(INVALID_FILE)
  }
}

function readAccounts(file: unknown): ListedAccount[] {
  const { format, version, accounts } = requireKeys(file, ['format', 'version', 'accounts'])
  if (format !== 'tavro-account-list' || version !== 1 || !Array.isArray(accounts)) throw new Error(INVALID_FILE)
  return accounts.map((account) => {
    const { serverId, serverLabel, username } = requireKeys(account, ['serverId', 'serverLabel', 'username'])
    return { serverId: requireName(serverId), serverLabel: requireName(serverLabel), username: requireName(username) }
  })
}

function requireKeys<Key extends string>(value: unknown, keys: Key[]): Record<Key, unknown> {
  const isRecord = typeof value === 'object' && value !== null && !Array.isArray(value)
  // With an equal number of keys and each required one present, there can't be an extra key. A
  // fourth property such as a token already fails the count.
  if (!isRecord || Object.keys(value).length !== keys.length || !keys.every((key) => Object.hasOwn(value, key)))
    throw new Error(INVALID_FILE)
  return value as Record<Key, unknown>
}

function requireName(value: unknown): string {
  // A name of spaces is rejected, but spaces around other names are kept.
  if (!isNonEmptyLine(value, 512) || !value.trim()) throw new Error(INVALID_FILE)
  return value
}

function identityKey({ serverId, username }: Pick<ListedAccount, 'serverId' | 'username'>): string {
  // JSON keeps the two parts apart: "a" with "b,c" and "a,b" with "c" would be the same text if
  // joined by a comma.
  return JSON.stringify([serverId, username])
}
