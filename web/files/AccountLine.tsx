import { useFilesSource } from './use-files.ts'

/** Shows the account of a dialog if the user has several. */
export function AccountLine({ accountId }: { accountId: string }) {
  const { accounts } = useFilesSource()
  if (accounts.length < 2) return null
  return <p className="note">{accounts.find(({ id }) => id === accountId)?.name}</p>
}
