import type { PublicSession } from '../../shared/accounts/session.ts'
import { type ConnectionHealth, connectionHealthKey } from '../api/connection-health.ts'
import type { ConnectionState } from './connection-state.ts'
import { IDLE_SIGNOUT_CHOICES, idleChoiceLabel } from './idle-sign-out.ts'
import { type StartupMailbox, startupAccountFor } from './startup-mailbox.ts'

interface HealthLabels {
  state: ConnectionHealth | 'signed-in'
  text: string
  /** The status together with the action of the connection's button. */
  actionLabel: string
}

const HEALTH_LABELS: Record<HealthLabels['state'], Omit<HealthLabels, 'state'>> = {
  expired: { text: 'Sign-in expired', actionLabel: 'Sign-in expired · Reconnect' },
  unavailable: { text: 'Temporarily unavailable', actionLabel: 'Temporarily unavailable · Retry' },
  ready: { text: 'Connected', actionLabel: 'Connected' },
  'signed-in': { text: 'Signed in', actionLabel: 'Signed in' },
}

export const IDLE_OPTIONS = IDLE_SIGNOUT_CHOICES.map((minutes) => ({ value: minutes, label: idleChoiceLabel(minutes) }))

export function healthLabels({ health }: ConnectionState, session: PublicSession): HealthLabels {
  const state = health.get(connectionHealthKey(session)) ?? 'signed-in'
  return { state, ...HEALTH_LABELS[state] }
}

export function serverLabel({ config }: ConnectionState, session: PublicSession): string {
  return config?.servers.find(({ id }) => id === session.serverId)?.label || session.serverLabel || session.serverId
}

/** Describes what the user can do in the mailbox. `details` is added where there is room for it. */
export function capabilityNote({ mailActionsAvailable, draftsAvailable }: PublicSession, details = ''): string {
  if (mailActionsAvailable) return `Move and label actions are available where your account permits them.${details}`
  const note = draftsAvailable
    ? `Draft saving is available where your account permits it.${details}`
    : 'Read-only preview. Sending and editing are not enabled.'
  return `${note} Opening mail leaves its read status unchanged.`
}

/** Joins the names of an account and its user. On many mail servers both are the same, which is then shown once. */
export function joinNames(one: string, other: string): string {
  return one === other ? one : `${one} · ${other}`
}

/**
 * The name of an account among those of all `sessions`. While people move to another mail server, they have the same
 * address at both, so the user's own account is called after its server.
 */
export function distinctName(accountName: string, session: PublicSession, sessions: PublicSession[]): string {
  const { username, serverId, serverLabel } = session
  const isMoving = sessions.some((other) => other.username === username && other.serverId !== serverId)
  return isMoving && accountName === username ? serverLabel : accountName
}

/** The options for the startup mailbox. `parseStartupValue` reads their values. */
export function startupOptions({ sessions, startupMailbox }: ConnectionState): { value: string; label: string }[] {
  const isMissing = startupMailbox && !sessions.some((session) => startupAccountFor(startupMailbox, session))
  return [
    { value: '', label: 'Last used mailbox' },
    ...(isMissing ? [{ value: startupValue(startupMailbox), label: 'Saved mailbox unavailable' }] : []),
    ...sessions.flatMap((session) => {
      const { connectionId, serverId, username, accounts } = session
      return accounts.map(({ id, name }) => ({
        value: startupValue({ connectionId, serverId, username, accountId: id }),
        label: joinNames(username, distinctName(name, session, sessions)),
      }))
    }),
  ]
}

export function startupValue(mailbox: StartupMailbox | null): string {
  if (!mailbox) return ''
  const { connectionId, serverId, username, accountId } = mailbox
  return JSON.stringify({ connectionId, serverId, username, accountId })
}

export function parseStartupValue(value: string): StartupMailbox | null {
  return value ? JSON.parse(value) : null
}
