import { useContactAccount } from './use-contacts.ts'

/** Whose contacts a dialog is about, for those who have several accounts of them. */
export function AccountLine() {
  return <AccountName {...useContactAccount()} />
}

export function AccountName({ source, accountId }: ReturnType<typeof useContactAccount>) {
  if (source.accounts.length < 2) return null
  return <p>{source.accounts.find(({ id }) => id === accountId)?.name}</p>
}
