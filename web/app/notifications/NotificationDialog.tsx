/*
 * Shows the notifications of one selected connection in a dialog, either its sharing updates or
 * its delivery settings. The selection comes from useSelectedNotifier, and the picker changes it.
 * The part below the picker is keyed by connection, so choosing another mailbox mounts it anew
 * instead of carrying over its local state.
 */
import { useState } from 'react'
import { connectionHealthKey } from '../../api/connection-health.ts'
import { useStore } from '../../lib/use-store.ts'
import { Dialog } from '../../ui/Dialog.tsx'
import { SegmentedControl } from '../../ui/SegmentedControl.tsx'
import { ConnectionPicker } from './ConnectionPicker.tsx'
import type { ConnectionNotifier } from './connection-notifier.ts'
import { DeliverySettings } from './DeliverySettings.tsx'
import { useSelectedNotifier } from './notifiers-context.ts'
import { SignInExpiredAlert } from './SignInExpiredAlert.tsx'
import { SharingUpdatesSection } from './sharing/SharingUpdatesSection.tsx'
import './notification-dialog.css'

/** The dialog with sharing updates and notification settings. */
export function NotificationDialog({ onClose }: { onClose(): void }) {
  const { notifier, select } = useSelectedNotifier()
  // Kept above the keyed ConnectionViews, so the chosen view survives a switch to another mailbox.
  const [view, setView] = useState<View>('sharing')
  if (!notifier) return null
  return (
    <Dialog title="Notifications" closeLabel="Close notifications" className="notifications" onClose={onClose}>
      <ConnectionPicker selected={notifier} onChoose={select} />
      <SignInExpiredAlert notifier={notifier} />
      <ConnectionViews
        key={connectionHealthKey(notifier.state.session)}
        notifier={notifier}
        view={view}
        onView={setView}
      />
    </Dialog>
  )
}

type View = 'sharing' | 'delivery'

const VIEWS: { value: View; label: string }[] = [
  { value: 'sharing', label: 'Sharing updates' },
  { value: 'delivery', label: 'Delivery settings' },
]

interface ConnectionViewsProps {
  notifier: ConnectionNotifier
  view: View
  onView(view: View): void
}

function ConnectionViews({ notifier, view, onView }: ConnectionViewsProps) {
  const session = useStore(notifier, (state) => state.session)
  const expired = useStore(notifier, (state) => state.expired)
  const accountsWithoutUpdates = useStore(notifier, (state) => state.accountsWithoutUpdates)
  // Without sharing accounts there is nothing to switch between, so the settings appear even while
  // the view is 'sharing'. The view itself stays unchanged and applies again once a mailbox with
  // sharing accounts is selected.
  if (session.sharingAccounts.length === 0) return <DeliverySettings notifier={notifier} />
  return (
    <>
      <SegmentedControl label="Notification view" options={VIEWS} value={view} onChange={onView} />
      {view === 'sharing' ? (
        <SharingUpdatesSection session={session} accountsWithoutUpdates={accountsWithoutUpdates} expired={expired} />
      ) : (
        <DeliverySettings notifier={notifier} />
      )}
    </>
  )
}
