import { useContactAccount } from './use-contacts.ts'

/** Shows the account that a dialog is about, if there are several with contacts. */
export function AccountLine() {
  return <AccountName {...useContactAccount()} />
}

export function AccountName({ source, accountId }: ReturnType<typeof useContactAccount>) {
  if (source.accounts.length < 2) return null
  return <p>{source.accounts.find(({ id }) => id === accountId)?.name}</p>
}
