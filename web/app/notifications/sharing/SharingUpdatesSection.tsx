import { useId, useState } from 'react'
import type { PublicSession } from '../../../../shared/accounts/session.ts'
import { initialAccount } from '../../../api/initial-account.ts'
import { AccountSelect } from '../../../ui/AccountSelect.tsx'
import { SharingUpdatesPanel } from './SharingUpdatesPanel.tsx'

interface SharingUpdatesSectionProps {
  session: PublicSession
  /** Accounts for which the server doesn't provide sharing updates. */
  accountsWithoutUpdates: ReadonlySet<string>
  expired: boolean
}

/** The sharing updates of a connection: what others have shared with the user, changed or withdrawn. */
export function SharingUpdatesSection({ session, accountsWithoutUpdates, expired }: SharingUpdatesSectionProps) {
  const { sharingAccounts, primaryAccountId } = session
  // Some servers also list the accounts of other users, but don't provide updates for them.
  const initial = initialAccount({ accounts: sharingAccounts }, primaryAccountId)
  const [selectedId, setSelectedId] = useState(initial?.id)
  const titleId = useId()
  if (!selectedId) return null
  return (
    <section className="sharing-updates" aria-labelledby={titleId}>
      <h3 id={titleId}>Sharing updates</h3>
      <p className="note">
        Review access granted, changed or removed by other people. Dismissing an update removes the notice across
        clients. It does not change access.
      </p>
      <AccountSelect
        label="Sharing account"
        accounts={sharingAccounts.filter(({ id }) => id === selectedId || !accountsWithoutUpdates.has(id))}
        value={selectedId}
        disabled={expired}
        onChange={setSelectedId}
      />
      <SharingUpdatesPanel key={selectedId} session={session} accountId={selectedId} expired={expired} />
    </section>
  )
}
