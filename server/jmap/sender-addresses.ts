import { isObject } from '../../shared/lib/json.ts'
import { ExpiringCache } from '../lib/expiring-cache.ts'
import { MAIL, SUBMISSION } from './capabilities.ts'
import type { JmapConnection } from './connection.ts'
import { perSignIn } from './per-sign-in.ts'
import { type ReadRules, readCall } from './read-call.ts'

const READ_RULES: ReadRules = {
  methods: { 'Identity/get': [MAIL, SUBMISSION] },
  readOnly: [405, 'READ_ONLY', 'This operation only reads senders.'],
  errors: {},
  failed: [502, 'SENDERS_UNAVAILABLE', 'The senders could not load.'],
}
const LIFETIME_MS = 5 * 60_000

/** By account. They are needed each time that events are read. */
const addressesOf = perSignIn(() => new ExpiringCache<string[]>({ lifetimeMs: LIFETIME_MS }))

/**
 * Returns the addresses of an account to which the user has access, in lower case. A group can have several, such as the
 * one that it had before it was renamed. Returns none for a person, since only they can read their senders.
 */
export async function senderAddresses(connection: JmapConnection, accountId: string): Promise<string[]> {
  const cache = addressesOf(connection.session)
  const known = cache.get(accountId)
  if (known) return known
  const call = readCall(connection, accountId, READ_RULES)
  const response = await call('Identity/get', { properties: ['email'] }).catch(() => undefined)
  // Not cached, because the mail server may only be busy.
  if (!Array.isArray(response?.list)) return []
  const addresses = response.list.filter(isObject).map(({ email }) => String(email).toLowerCase())
  cache.set(accountId, addresses)
  return addresses
}
