/*
 * Shows three columns for a connected user: the mailboxes, the settings of this device and the
 * transfer of the account list. The controls keep no state of their own. They show values from the
 * shared connection state or the idle setting, and report each change to `connections`, which
 * leads to the next render.
 */
import type { PublicSession } from '../../shared/accounts/session.ts'
import { AccountSelect } from '../ui/AccountSelect.tsx'
import { Alert } from '../ui/Alert.tsx'
import { Field } from '../ui/Field.tsx'
import { AccountTransfer } from './AccountTransfer.tsx'
import { capabilityNote, IDLE_OPTIONS, parseStartupValue, startupOptions, startupValue } from './connection-labels.ts'
import { MAX_CONNECTIONS } from './connection-state.ts'
import { type Connections, useConnections } from './connections.ts'
import { SavedConnections } from './SavedConnections.tsx'
import { SignOutButton } from './SignOutButton.tsx'
import { useIdleMinutes } from './use-idle-sign-out.ts'

interface ConnectionViewProps {
  connections: Connections
  /**
   * Passed in by the dialog, which has already checked that there is an active session. The same
   * property in the shared state can be null.
   */
  active: PublicSession
}

/** The signed-in mailboxes and their settings in the connection dialog. */
export function ConnectionView({ connections, active }: ConnectionViewProps) {
  const { accountId, busy, sessions } = useConnections(connections)
  // Closes the dialog after the switch, so the user gets straight to the chosen account.
  const chooseAccount = (id: string) => {
    connections.chooseAccount(id)
    connections.closeDialog()
  }
  return (
    <div className="connection-columns">
      <div className="connection-column">
        <SavedConnections connections={connections} />
        <strong>{active.username}</strong>
        <AccountSelect accounts={active.accounts} value={accountId} onChange={chooseAccount} />
        <p className="connection-note">
          {capabilityNote(active, ' Available actions depend on this server and your account.')}
        </p>
        <button
          type="button"
          className="primary"
          disabled={busy || sessions.length >= MAX_CONNECTIONS}
          onClick={() => connections.add('connections')}
        >
          Add another mailbox
        </button>
        <SignOutButton connections={connections} />
      </div>
      <div className="connection-column">
        <DeviceSettings connections={connections} />
      </div>
      <div className="connection-column">
        <AccountTransfer connections={connections} />
      </div>
    </div>
  )
}

/**
 * Options of a select can only hold strings, so both settings are converted on the way in and out.
 * A startup mailbox becomes JSON text and is parsed again on change; null becomes an empty string
 * and turns back into null, which stands for the last used mailbox. The idle time is a number, so
 * a choice of 15 would arrive as "15" and has to go through `Number`.
 */
function DeviceSettings({ connections }: { connections: Connections }) {
  const state = useConnections(connections)
  // The idle time has its own hook, as it isn't read from the connection state like the other
  // settings here.
  const idleMinutes = useIdleMinutes()
  return (
    <>
      <Field label="Open Tavro with">
        <select
          value={startupValue(state.startupMailbox)}
          disabled={state.busy}
          onChange={(event) => connections.chooseStartupMailbox(parseStartupValue(event.target.value))}
        >
          <Options options={startupOptions(state)} />
        </select>
      </Field>
      <p className="connection-note">
        Your startup choice applies on this device. New messages use the mailbox you are viewing; replies stay with the
        original account.
      </p>
      <Field label="Sign out when idle">
        <select
          value={idleMinutes}
          disabled={state.busy}
          onChange={(event) => connections.chooseIdleMinutes(Number(event.target.value))}
        >
          <Options options={IDLE_OPTIONS} />
        </select>
      </Field>
      <p className="connection-note">
        Signs out every mailbox on this device after no typing, clicking or scrolling in any Tavro tab. You get a
        one-minute warning first.
      </p>
      {state.startupError && <Alert className="connection-error">{state.startupError}</Alert>}
    </>
  )
}

/**
 * The value also serves as the React key, so the values within one list must differ, even after
 * conversion to strings.
 */
function Options({ options }: { options: { value: string | number; label: string }[] }) {
  return options.map(({ value, label }) => (
    <option key={value} value={value}>
      {label}
    </option>
  ))
}
