/*
 * Lets the user switch between the notifiers of the signed-in connections, using the health key of
 * each session both as the option's id and as the value passed to `onChoose`.
 */
import { connectionHealthKey } from '../../api/connection-health.ts'
import { AccountSelect } from '../../ui/AccountSelect.tsx'
import type { ConnectionNotifier } from './connection-notifier.ts'
import { useNotifiers } from './notifiers-context.ts'

interface ConnectionPickerProps {
  selected: ConnectionNotifier
  onChoose(key: string): void
}

/** Selects the mailbox whose notifications are shown. Hidden if there is only one. */
export function ConnectionPicker({ selected, onChoose }: ConnectionPickerProps) {
  const { all, connectionsWithUpdates } = useNotifiers()
  // Must stay below the hook, which has to run on every render.
  if (all.length < 2) return null
  const connections = all.map(({ state: { session } }) => {
    // The same key that `connectionsWithUpdates` contains. For 'ben' at 'home' with updates, the
    // option reads "ben · home (sharing updates)".
    const key = connectionHealthKey(session)
    const suffix = connectionsWithUpdates.has(key) ? ' (sharing updates)' : ''
    return { id: key, name: `${session.username} · ${session.serverId}${suffix}` }
  })
  return (
    <div className="notification-connection">
      <AccountSelect
        label="Notification connection"
        accounts={connections}
        value={connectionHealthKey(selected.state.session)}
        onChange={onChoose}
      />
      <small>Each connection has its own choices. Enabled connections keep watching when you switch mailboxes.</small>
    </div>
  )
}
