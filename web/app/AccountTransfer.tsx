/*
 * Links the transfer controls to the shared connection state, which supplies the sessions and
 * servers, and passes a selected mailbox back to `connections.add`.
 */
import { AccountListTransfer } from './AccountListTransfer.tsx'
import { connectionList } from './connection-state.ts'
import { type Connections, useConnections } from './connections.ts'
import { OTHER_PROVIDER } from './sign-in-servers.ts'

/** Exports and imports the account list. Selecting an imported mailbox opens the sign-in form. */
export function AccountTransfer({ connections }: { connections: Connections }) {
  const state = useConnections(connections)
  // Until the config has loaded, both fallbacks apply and there are no servers to choose.
  const { servers = [], otherProvider } = state.config ?? {}
  return (
    <AccountListTransfer
      sessions={connectionList(state)}
      choices={otherProvider ? [...servers, OTHER_PROVIDER] : servers}
      busy={state.busy}
      onConnect={(serverId, username) => connections.add('settings', { serverId, username })}
    />
  )
}
