import { AccountListTransfer } from './AccountListTransfer.tsx'
import { connectionList } from './connection-state.ts'
import { type Connections, useConnections } from './connections.ts'

/** Exports and imports the account list. Selecting an imported mailbox opens the sign-in form. */
export function AccountTransfer({ connections }: { connections: Connections }) {
  const state = useConnections(connections)
  return (
    <AccountListTransfer
      sessions={connectionList(state)}
      choices={state.config?.servers ?? []}
      busy={state.busy}
      onConnect={(serverId, username) => connections.add('settings', { serverId, username })}
    />
  )
}
