import type { JsonObject } from '../shared/lib/json.ts'
import type { Offer } from './capabilities.ts'
import { isOpenTo } from './protocol/context.ts'
import type { Account } from './store/account.ts'
import { encodeId } from './store/ids.ts'
import type { Store } from './store/store.ts'

/** The session resource; without a user it says what the server can do, and nothing of its accounts. */
export function sessionResource(base: string, offer: Offer, store: Store, user: Account | undefined): JsonObject {
  const open = user ? store.accounts().filter((account) => isOpenTo(account, user)) : []
  const accounts = open.map((account) => [
    account.id,
    {
      name: account.login,
      isPersonal: account === user,
      isReadOnly: false,
      accountCapabilities: offer.account(account, user!),
    },
  ])
  const primary = user ? Object.keys(offer.account(user, user)).map((name) => [name, user.id]) : []
  return {
    capabilities: offer.session(),
    accounts: Object.fromEntries(accounts),
    primaryAccounts: Object.fromEntries(primary),
    username: user?.login ?? '',
    apiUrl: `${base}/jmap/`,
    downloadUrl: `${base}/jmap/download/{accountId}/{blobId}/{name}?accept={type}`,
    uploadUrl: `${base}/jmap/upload/{accountId}/`,
    eventSourceUrl: `${base}/jmap/eventsource/?types={types}&closeafter={closeafter}&ping={ping}`,
    state: user ? sessionState(open) : '0',
  }
}

/** Moves when an account opens or closes to the user. */
function sessionState(open: readonly Account[]): string {
  const sum = open.reduce((total, account) => (total * 31 + account.id.charCodeAt(0) + account.id.length) % 2 ** 31, 7)
  return encodeId(sum)
}
