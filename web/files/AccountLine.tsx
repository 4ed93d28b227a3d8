import { useFilesSource } from './use-files.ts'

/** Whose files a dialog is about, for those who have several accounts of them. */
export function AccountLine({ accountId }: { accountId: string }) {
  const { accounts } = useFilesSource()
  if (accounts.length < 2) return null
  return <p className="note">{accounts.find(({ id }) => id === accountId)?.name}</p>
}
