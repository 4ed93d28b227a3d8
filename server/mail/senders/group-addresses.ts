import { objectsIn } from '../../jmap/responses.ts'
import { ReadOnlyJmap } from '../reading/read-only-jmap.ts'

/**
 * Returns the addresses of the user's groups in lower case, since Stalwart lists them among the senders of each member.
 * Besides the name of its account, a group can have aliases, such as the address that it had before.
 */
export async function groupAddresses({ connection, account }: ReadOnlyJmap): Promise<Set<string>> {
  const { accounts, primaryAccountId } = connection.session
  const others = account.id === primaryAccountId ? accounts.filter(({ id }) => id !== account.id) : []
  const senders = connection.isStalwart
    ? await Promise.all(others.map(({ id }) => senderAddresses(new ReadOnlyJmap(connection, id))))
    : []
  return new Set([...others.map(({ name }) => name), ...senders.flat()].map((address) => address.toLowerCase()))
}

/** Returns nothing for a person who only shares folders with the user, since their senders can't be read. */
async function senderAddresses(mail: ReadOnlyJmap): Promise<string[]> {
  const response = await mail.call('Identity/get', { properties: ['email'] }).catch(() => ({ list: [] }))
  return objectsIn<{ email: string }>(response, 'Invalid sender identity data.').map(({ email }) => email)
}
