interface Accounts<Account> {
  accounts: Account[]
  primaryAccountId?: string | null
}

/** The account to begin with: the wanted one while it is there, else the user's own. */
export function initialAccount<Account extends { id: string }>(
  { accounts, primaryAccountId }: Accounts<Account> = { accounts: [] },
  wanted?: string | null,
): Account | undefined {
  const byId = (id?: string | null) => accounts.find((account) => account.id === id)
  return byId(wanted) ?? byId(primaryAccountId) ?? accounts[0]
}
