interface Accounts<Account> {
  accounts: Account[]
  primaryAccountId?: string | null
}

/** Returns the account to show first: the preferred one if it still exists, otherwise the user's own. */
export function initialAccount<Account extends { id: string }>(
  { accounts, primaryAccountId }: Accounts<Account> = { accounts: [] },
  preferredId?: string | null,
): Account | undefined {
  const byId = (id?: string | null) => accounts.find((account) => account.id === id)
  return byId(preferredId) ?? byId(primaryAccountId) ?? accounts[0]
}
