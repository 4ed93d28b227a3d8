/*
 * Lists the sessions as buttons, each with its server and health, and opens the one that is
 * pressed. It is used both on the sign-in page and in the connection settings.
 */
import { healthLabels, serverLabel } from './connection-labels.ts'
import { type Connections, useConnections } from './connections.ts'
import './saved-connections.css'

/** The list of signed-in mailboxes, for switching between them. */
export function SavedConnections({ connections }: { connections: Connections }) {
  const state = useConnections(connections)
  const { active, busy, sessions } = state
  // Without sessions the whole section is left out, so no empty landmark remains.
  if (!sessions.length) return null
  return (
    <section className="saved-connections" aria-label="Signed-in mailboxes">
      {sessions.map((session) => {
        // A session whose health isn't known yet is labelled as signed in. The label also names
        // what pressing the button does, such as reconnecting after the sign-in expired.
        const health = healthLabels(state, session)
        return (
          <button
            key={session.connectionId}
            type="button"
            disabled={busy}
            aria-pressed={session === active}
            onClick={() => connections.openConnection(session)}
          >
            <strong>{session.username}</strong>
            <span>{serverLabel(state, session)}</span>
            <span className="connection-health" data-state={health.state}>
              {health.actionLabel}
            </span>
            <span aria-hidden="true">{session === active ? '✓' : '→'}</span>
          </button>
        )
      })}
    </section>
  )
}
