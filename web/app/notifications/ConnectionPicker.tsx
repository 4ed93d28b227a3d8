import { connectionHealthKey } from '../../api/connection-health.ts'
import { AccountSelect } from '../../ui/AccountSelect.tsx'
import { useAlertsOfPage } from './alerts-context.ts'
import type { ConnectionAlerts } from './connection-alerts.ts'

interface ConnectionPickerProps {
  chosen: ConnectionAlerts
  onChoose(key: string): void
}

/** Asks whose notifications are meant, where there are several mailboxes. */
export function ConnectionPicker({ chosen, onChoose }: ConnectionPickerProps) {
  const { all, waiting } = useAlertsOfPage()
  if (all.length < 2) return null
  const connections = all.map(({ state: { session } }) => {
    const key = connectionHealthKey(session)
    const mark = waiting.has(key) ? ' (sharing updates)' : ''
    return { id: key, name: `${session.username} · ${session.serverId}${mark}` }
  })
  return (
    <div className="notification-connection">
      <AccountSelect
        label="Notification connection"
        accounts={connections}
        value={connectionHealthKey(chosen.state.session)}
        onChange={onChoose}
      />
      <small>Each connection has its own choices. Enabled connections keep watching when you switch mailboxes.</small>
    </div>
  )
}
