import { senderAddresses } from '../../jmap/sender-addresses.ts'
import type { ReadOnlyJmap } from '../reading/read-only-jmap.ts'

/** Returns the addresses of the user's groups in lower case. Stalwart lists them among the senders of each member. */
export async function groupAddresses({ connection, account }: ReadOnlyJmap): Promise<Set<string>> {
  const { accounts, primaryAccountId } = connection.session
  const others = account.id === primaryAccountId ? accounts.filter(({ id }) => id !== account.id) : []
  const senders = connection.isStalwart ? others.map(({ id }) => senderAddresses(connection, id)) : []
  return new Set([...others.map(({ name }) => name.toLowerCase()), ...(await Promise.all(senders)).flat()])
}
