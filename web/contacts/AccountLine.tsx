import { useContactAccount } from './use-contacts.ts'

/** Whose contacts a dialog is about, for those who have several accounts of them. */
export function AccountLine() {
  const { source, accountId } = useContactAccount()
  if (source.accounts.length < 2) return null
  return <p>{source.accounts.find(({ id }) => id === accountId)?.name}</p>
}
