import type { PublicSession } from '../../shared/accounts/session.ts'

/** Returns the ids of the accounts that belong to the user's groups. Only their members may create address books. */
export function groupAccounts({ contactAccounts, primaryContactAccountId }: PublicSession): string[] {
  return contactAccounts
    .filter(({ id, mayCreateAddressBook }) => mayCreateAddressBook && id !== primaryContactAccountId)
    .map(({ id }) => id)
}
