import { useState } from 'react'
import type { PublicSession } from '../../../shared/session.ts'
import { connectionHealthKey } from '../../api/connection-health.ts'
import { AccountSelect } from '../../ui/AccountSelect.tsx'
import { Dialog } from '../../ui/Dialog.tsx'
import { SharingUpdatesSection } from './SharingUpdatesSection.tsx'

interface NotificationDialogProps {
  sessions: PublicSession[]
  /** Whose updates are shown first. */
  active: PublicSession | null
  /** The connections that have sharing updates. */
  waiting: ReadonlySet<string>
  isExpired(session: PublicSession): boolean
  onClose(): void
}

export function NotificationDialog({ sessions, active, waiting, isExpired, onClose }: NotificationDialogProps) {
  const [chosen, setChosen] = useState(active?.connectionId)
  const session = sessions.find(({ connectionId }) => connectionId === chosen) ?? sessions[0]!
  const accounts = sessions.map((one) => {
    const mark = waiting.has(connectionHealthKey(one)) ? ' (sharing updates)' : ''
    return { id: one.connectionId, name: `${one.username} · ${one.serverId}${mark}` }
  })
  return (
    <Dialog title="Notifications" closeLabel="Close notifications" className="notifications" onClose={onClose}>
      <AccountSelect
        label="Notification connection"
        accounts={accounts}
        value={session.connectionId}
        onChange={setChosen}
      />
      <SharingUpdatesSection key={connectionHealthKey(session)} session={session} expired={isExpired(session)} />
    </Dialog>
  )
}
