import { useId, useState } from 'react'
import type { PublicSession } from '../../../../shared/accounts/session.ts'
import { initialAccount } from '../../../api/initial-account.ts'
import { AccountSelect } from '../../../ui/AccountSelect.tsx'
import { SharingUpdatesPanel } from './SharingUpdatesPanel.tsx'

interface SharingUpdatesSectionProps {
  session: PublicSession
  /** The accounts that tell none. */
  untold: ReadonlySet<string>
  expired: boolean
}

/** What others shared with the user of a connection, changed or withdrew. */
export function SharingUpdatesSection({ session, untold, expired }: SharingUpdatesSectionProps) {
  const { sharingAccounts, primaryAccountId } = session
  // Some servers list the accounts of those who shared something too, and tell nobody else's updates.
  const own = initialAccount({ accounts: sharingAccounts }, primaryAccountId)
  const [chosen, setChosen] = useState(own?.id)
  const titleId = useId()
  if (!chosen) return null
  return (
    <section className="sharing-updates" aria-labelledby={titleId}>
      <h3 id={titleId}>Sharing updates</h3>
      <p className="note">
        Review access granted, changed or removed by other people. Dismissing an update removes the notice across
        clients. It does not change access.
      </p>
      <AccountSelect
        label="Sharing account"
        accounts={sharingAccounts.filter(({ id }) => id === chosen || !untold.has(id))}
        value={chosen}
        disabled={expired}
        onChange={setChosen}
      />
      <SharingUpdatesPanel key={chosen} session={session} accountId={chosen} expired={expired} />
    </section>
  )
}
