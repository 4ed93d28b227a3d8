import type { PublicSession } from '../../shared/accounts/session.ts'
import { type ConnectionHealth, connectionHealthKey } from '../api/connection-health.ts'
import type { ConnectionState } from './connection-state.ts'
import { IDLE_SIGNOUT_CHOICES, idleChoiceLabel } from './idle-sign-out.ts'
import { type StartupMailbox, startupAccountFor } from './startup-mailbox.ts'

interface HealthWords {
  state: ConnectionHealth | 'signed-in'
  text: string
  /** With what a press on the connection does. */
  offer: string
}

const HEALTH: Record<HealthWords['state'], Omit<HealthWords, 'state'>> = {
  expired: { text: 'Sign-in expired', offer: 'Sign-in expired · Reconnect' },
  unavailable: { text: 'Temporarily unavailable', offer: 'Temporarily unavailable · Retry' },
  ready: { text: 'Connected', offer: 'Connected' },
  'signed-in': { text: 'Signed in', offer: 'Signed in' },
}

export const IDLE_OPTIONS = IDLE_SIGNOUT_CHOICES.map((minutes) => ({ value: minutes, label: idleChoiceLabel(minutes) }))

export function healthWords({ health }: ConnectionState, session: PublicSession): HealthWords {
  const state = health.get(connectionHealthKey(session)) ?? 'signed-in'
  return { state, ...HEALTH[state] }
}

export function serverLabel({ config }: ConnectionState, session: PublicSession): string {
  return config?.servers.find(({ id }) => id === session.serverId)?.label || session.serverLabel || session.serverId
}

/** What can be done in the mailbox; `more` where there is room to say why it may be less. */
export function capabilityNote({ mailActionsAvailable, draftsAvailable }: PublicSession, more = ''): string {
  if (mailActionsAvailable) return `Move and label actions are available where your account permits them.${more}`
  const note = draftsAvailable
    ? `Draft saving is available where your account permits it.${more}`
    : 'Read-only preview. Sending and editing are not enabled.'
  return `${note} Opening mail leaves its read status unchanged.`
}

/** Of an account and its user. Many mail servers name the one like the other: then once is enough. */
export function bothNames(one: string, other: string): string {
  return one === other ? one : `${one} · ${other}`
}

/** The mailboxes to start with, as the options of a select; their values are read back by `chosenStartup`. */
export function startupOptions({ sessions, startupMailbox }: ConnectionState): { value: string; label: string }[] {
  const missing = startupMailbox && !sessions.some((session) => startupAccountFor(startupMailbox, session))
  return [
    { value: '', label: 'Last used mailbox' },
    ...(missing ? [{ value: startupValue(startupMailbox), label: 'Saved mailbox unavailable' }] : []),
    ...sessions.flatMap(({ connectionId, serverId, username, accounts }) =>
      accounts.map(({ id, name }) => ({
        value: startupValue({ connectionId, serverId, username, accountId: id }),
        label: bothNames(username, name),
      })),
    ),
  ]
}

export function startupValue(mailbox: StartupMailbox | null): string {
  if (!mailbox) return ''
  const { connectionId, serverId, username, accountId } = mailbox
  return JSON.stringify({ connectionId, serverId, username, accountId })
}

export function chosenStartup(value: string): StartupMailbox | null {
  return value ? JSON.parse(value) : null
}
