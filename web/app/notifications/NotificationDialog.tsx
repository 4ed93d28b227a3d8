import { useState } from 'react'
import { connectionHealthKey } from '../../api/connection-health.ts'
import { useStore } from '../../lib/use-store.ts'
import { Dialog } from '../../ui/Dialog.tsx'
import { SegmentedControl } from '../../ui/SegmentedControl.tsx'
import { useSelectedAlerts } from './alerts-context.ts'
import { ConnectionPicker } from './ConnectionPicker.tsx'
import type { ConnectionAlerts } from './connection-alerts.ts'
import { DeliverySettings } from './DeliverySettings.tsx'
import { SignInExpiredAlert } from './SignInExpiredAlert.tsx'
import { SharingUpdatesSection } from './sharing/SharingUpdatesSection.tsx'
import './notification-dialog.css'

/** The dialog with sharing updates and notification settings. */
export function NotificationDialog({ onClose }: { onClose(): void }) {
  const { alerts, select } = useSelectedAlerts()
  const [view, setView] = useState<View>('sharing')
  if (!alerts) return null
  return (
    <Dialog title="Notifications" closeLabel="Close notifications" className="notifications" onClose={onClose}>
      <ConnectionPicker selected={alerts} onChoose={select} />
      <SignInExpiredAlert alerts={alerts} />
      <ConnectionViews key={connectionHealthKey(alerts.state.session)} alerts={alerts} view={view} onView={setView} />
    </Dialog>
  )
}

type View = 'sharing' | 'delivery'

const VIEWS: { value: View; label: string }[] = [
  { value: 'sharing', label: 'Sharing updates' },
  { value: 'delivery', label: 'Delivery settings' },
]

interface ConnectionViewsProps {
  alerts: ConnectionAlerts
  view: View
  onView(view: View): void
}

function ConnectionViews({ alerts, view, onView }: ConnectionViewsProps) {
  const session = useStore(alerts, (state) => state.session)
  const expired = useStore(alerts, (state) => state.expired)
  const accountsWithoutUpdates = useStore(alerts, (state) => state.accountsWithoutUpdates)
  if (session.sharingAccounts.length === 0) return <DeliverySettings alerts={alerts} />
  return (
    <>
      <SegmentedControl label="Notification view" options={VIEWS} value={view} onChange={onView} />
      {view === 'sharing' ? (
        <SharingUpdatesSection session={session} accountsWithoutUpdates={accountsWithoutUpdates} expired={expired} />
      ) : (
        <DeliverySettings alerts={alerts} />
      )}
    </>
  )
}
