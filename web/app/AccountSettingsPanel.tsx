/*
 * Builds the account settings from the shared `connections` object: mailboxes, startup and idle
 * sign-out, storage, account transfer and sign-out. The components read the state through
 * `useConnections` and send changes back by calling methods of `connections`, so they keep no copy
 * of their own. The panel needs an active session and shows nothing without one. Most controls are
 * disabled while the state is busy.
 */
import { useEffect } from 'react'
import type { PublicSession } from '../../shared/accounts/session.ts'
import { StorageSettingsBlock } from '../mail/StorageMeter.tsx'
import { Alert } from '../ui/Alert.tsx'
import { Avatar } from '../ui/Avatar.tsx'
import { SettingsBlock } from '../ui/SettingsBlock.tsx'
import { SettingsRow, SettingsSelectRow } from '../ui/SettingsRow.tsx'
import { AccountTransfer } from './AccountTransfer.tsx'
import {
  capabilityNote,
  healthLabels,
  IDLE_OPTIONS,
  parseStartupValue,
  serverLabel,
  startupOptions,
  startupValue,
} from './connection-labels.ts'
import { MAX_CONNECTIONS, showsAllInboxes } from './connection-state.ts'
import { type Connections, useConnections } from './connections.ts'
import { SignOutButton } from './SignOutButton.tsx'
import { useIdleMinutes } from './use-idle-sign-out.ts'
import './account-settings-panel.css'

interface AccountSettingsPanelProps {
  connections: Connections
}

/** The account section of the settings, while a user is signed in. */
export function AccountSettingsPanel({ connections }: AccountSettingsPanelProps) {
  // If both errors are set, only `startupError` is shown, in a single alert.
  const { active, signInError, startupError } = useConnections(connections)
  // Depends on `connections` alone, so a later state change doesn't request the config again, even
  // if it is still missing.
  useEffect(() => {
    // The server names are needed for the list, but may not have been loaded yet.
    if (!connections.state.config) connections.loadConfig()
  }, [connections])
  // Has to stay below the hooks, because React needs the same hooks in the same order on each
  // render. From here on `active` is a session, as `Mailboxes` requires.
  if (!active) return null
  return (
    <>
      <Mailboxes connections={connections} active={active} />
      <DeviceSettings connections={connections} />
      <StorageSettingsBlock />
      <SettingsBlock title="Moving to a new computer" scope="device" className="settings-transfer">
        <AccountTransfer connections={connections} />
      </SettingsBlock>
      {(startupError || signInError) && <Alert className="settings-error">{startupError || signInError}</Alert>}
      <SettingsBlock title="Session">
        <SettingsRow label={`Sign out of ${active.username}`} note="Other signed-in mailboxes stay signed in">
          <SignOutButton connections={connections} className="danger" />
        </SettingsRow>
      </SettingsBlock>
    </>
  )
}

/**
 * Lists one row per session, followed by the controls for the active one. The account choice
 * appears only if the active mailbox has at least two accounts, since there is nothing to choose
 * with one. Adding a mailbox is disabled when `sessions` has reached `MAX_CONNECTIONS`.
 */
function Mailboxes({ connections, active }: AccountSettingsPanelProps & { active: PublicSession }) {
  const { accountId, busy, sessions } = useConnections(connections)
  return (
    <SettingsBlock title="Signed-in mailboxes" scope="device">
      {sessions.map((session) => (
        <MailboxRow key={session.connectionId} connections={connections} session={session} />
      ))}
      {active.accounts.length > 1 && (
        <SettingsSelectRow
          label="Account"
          note="Which account of this mailbox you are viewing"
          value={accountId}
          options={active.accounts.map(({ id, name }) => ({ value: id, label: name }))}
          disabled={busy}
          onChange={(id) => connections.chooseAccount(id)}
        />
      )}
      <SettingsRow label="Add a mailbox" note="Your other mailboxes stay signed in">
        <button
          type="button"
          disabled={busy || sessions.length >= MAX_CONNECTIONS}
          onClick={() => connections.add('settings')}
        >
          Add mailbox
        </button>
      </SettingsRow>
      <p className="settings-note">{capabilityNote(active)}</p>
    </SettingsBlock>
  )
}

/**
 * Shows the "Current" tag instead of a button only if the session is active, hasn't expired and
 * the view isn't showing all inboxes. An active but expired mailbox therefore gets "Reconnect",
 * and in the view of all inboxes a healthy active one gets "Switch". Both buttons call
 * `openConnection`. The active session is found by object identity, so an equal copy of it would
 * not get the tag.
 */
function MailboxRow({ connections, session }: AccountSettingsPanelProps & { session: PublicSession }) {
  // Kept whole rather than destructured, because the label helpers take the full state.
  const state = useConnections(connections)
  // An empty username has no first character, so the avatar then gets no initial.
  const { username } = session
  const health = healthLabels(state, session)
  return (
    <div className="settings-mailbox">
      <Avatar name={username}>{username[0]?.toUpperCase()}</Avatar>
      <span className="settings-label">
        <strong>{username}</strong>
        <small>
          {serverLabel(state, session)} ·{' '}
          <span className="connection-health" data-state={health.state}>
            {health.text}
          </span>
        </small>
      </span>
      {session === state.active && health.state !== 'expired' && !showsAllInboxes(state) ? (
        <span className="settings-tag">Current</span>
      ) : (
        <button
          type="button"
          disabled={state.busy}
          aria-label={`Switch to ${username}`}
          onClick={() => connections.openConnection(session)}
        >
          {health.state === 'expired' ? 'Reconnect' : 'Switch'}
        </button>
      )}
    </div>
  )
}

/**
 * Select values are converted on the way in and out: `startupValue` turns the startup mailbox into
 * an option value and `parseStartupValue` turns the selected one back. The two must stay in step
 * with `startupOptions`. The idle time is converted with `Number` before it is stored.
 */
function DeviceSettings({ connections }: AccountSettingsPanelProps) {
  const state = useConnections(connections)
  // Read through a hook of its own rather than from `state`, although it is changed through
  // `connections`.
  const idleMinutes = useIdleMinutes()
  return (
    <SettingsBlock title="Startup and sign-out" scope="device">
      <SettingsSelectRow
        label="Open Tavro with"
        note="New messages use the mailbox you are viewing; replies stay with the original account"
        value={startupValue(state.startupMailbox)}
        options={startupOptions(state)}
        disabled={state.busy}
        onChange={(value) => connections.chooseStartupMailbox(parseStartupValue(value))}
      />
      <SettingsSelectRow
        label="Sign out when idle"
        note="Signs out every mailbox on this device after no activity in any Tavro tab, with a one-minute warning"
        value={idleMinutes}
        options={IDLE_OPTIONS}
        disabled={state.busy}
        onChange={(minutes) => connections.chooseIdleMinutes(Number(minutes))}
      />
    </SettingsBlock>
  )
}
