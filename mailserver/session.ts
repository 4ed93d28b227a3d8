/*
 * Builds the JMAP session object, which tells a client the accounts it can reach and the URLs to
 * use. One list of accessible accounts feeds both the account map and the state, so the two agree.
 * Names in braces in the URLs are template variables for the client to fill in.
 */
import type { JsonObject } from '../shared/lib/json.ts'
import type { CapabilitySet } from './capabilities.ts'
import { isAccessibleTo } from './protocol/context.ts'
import type { Account } from './store/account.ts'
import { encodeId } from './store/ids.ts'
import type { Store } from './store/store.ts'

/** Returns the session resource. Without a user it has the server's capabilities, but no accounts. */
export function sessionResource(
  baseUrl: string,
  capabilities: CapabilitySet,
  store: Store,
  user: Account | undefined,
): JsonObject {
  // Without a user the list is empty, so the assertion on user in the callback below never meets
  // undefined.
  const accessible = user ? store.accounts().filter((account) => isAccessibleTo(account, user)) : []
  const accounts = accessible.map((account) => [
    account.id,
    {
      name: account.login,
      isPersonal: account === user,
      isReadOnly: false,
      accountCapabilities: capabilities.account(account, user!),
    },
  ])
  // Only the user's own account is primary, once for each capability it has.
  const primary = user ? Object.keys(capabilities.account(user, user)).map((name) => [name, user.id]) : []
  return {
    capabilities: capabilities.session(),
    accounts: Object.fromEntries(accounts),
    primaryAccounts: Object.fromEntries(primary),
    username: user?.login ?? '',
    apiUrl: `${baseUrl}/jmap/`,
    downloadUrl: `${baseUrl}/jmap/download/{accountId}/{blobId}/{name}?accept={type}`,
    uploadUrl: `${baseUrl}/jmap/upload/{accountId}/`,
    eventSourceUrl: `${baseUrl}/jmap/eventsource/?types={types}&closeafter={closeafter}&ping={ping}`,
    state: user ? sessionState(accessible) : '0',
  }
}

/** Changes when the user gains or loses access to an account. */
function sessionState(accessible: readonly Account[]): string {
  // The remainder keeps the total below 2 ** 31, so the sums stay exact integers. The order of the
  // accounts affects the result.
  const hash = accessible.reduce(
    (total, account) => (total * 31 + account.id.charCodeAt(0) + account.id.length) % 2 ** 31,
    7,
  )
  return encodeId(hash)
}
