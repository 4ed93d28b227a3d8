import type { PublicSession } from '../../shared/accounts/session.ts'
import { clearPrefetched } from '../api/prefetch.ts'
import { ApiError } from '../api/request.ts'
import { retryUntilAborted } from '../lib/clock.ts'
import { isSecurePage, removeUrlParameter, urlParameter } from '../lib/page-url.ts'
import { readSession } from './connection-requests.ts'
import { EMPTY_FORM } from './connection-state.ts'
import type { Connections } from './connections.ts'
import { readLastMailbox } from './last-mailbox.ts'
import { loadAllInboxes } from './live-sources.ts'
import { closeSignInTab, SESSION_NOT_SAVED } from './sign-in.ts'
import { finishSignOuts, SIGNED_OUT } from './sign-out.ts'
import { isConnectionId, startupAccountFor } from './startup-mailbox.ts'

const FALLBACK_OPENED =
  'The requested mailbox could not open. Another signed-in mailbox is available. Choose a connection below to retry.'
const OPEN_FAILED = 'Your mailbox could not open. Check your connection or sign in again.'

/** Opens the mailbox given by the URL, the startup setting or the last visit. */
export async function openFirstMailbox(connections: Connections): Promise<void> {
  const signal = connections.lifetime
  if (connections.state.pendingSignOuts.length) {
    connections.set({ idleNotice: SIGNED_OUT })
    // The page may have requested the session before it is signed out.
    clearPrefetched()
  }
  const allInboxes = connections.state.allInboxes && loadAllInboxes().catch(() => {})
  // After signing out, no mail may appear again, even if the server missed the sign-out.
  if (await finishSignOuts(connections)) await openFirst(connections, signal)
  else connections.openFirstLater = () => openFirst(connections, signal)
  await allInboxes
  if (signal.aborted) return
  applyProviderParameter(connections)
  connections.set({ starting: false })
}

async function openFirst(connections: Connections, signal: AbortSignal): Promise<void> {
  connections.openFirstLater = undefined
  const last = readLastMailbox()
  const urlConnectionId = urlParameter('connectionId')
  const startup = urlConnectionId === null ? connections.state.startupMailbox : null
  const preferredId = urlConnectionId ?? startup?.connectionId ?? last.connectionId
  const isRequested = urlConnectionId !== null || startup !== null
  let openedSession: PublicSession | null = null
  // If the user signs in to another mailbox in the meantime, that one stays open.
  const isSuperseded = () => signal.aborted || connections.state.active !== openedSession
  try {
    const { session, isFallback } = await readPreferredSession(
      isConnectionId(preferredId) ? preferredId : undefined,
      signal,
    )
    if (isSuperseded()) return
    // Somebody else's account, if the user was viewing one that is shared with them.
    const lastAccount = session.accounts.find(({ id }) => id === last.accountId)
    const isLast = !isRequested && session.connectionId === preferredId
    connections.activateSession(session, isLast ? lastAccount?.id : startupAccountFor(startup, session))
    openedSession = connections.state.active
    if (urlConnectionId !== null) closeSignInTab(session)
    const warning = urlConnectionId !== null && session.notRemembered ? SESSION_NOT_SAVED : ''
    const connectionError = isFallback && isRequested ? FALLBACK_OPENED : warning
    connections.set({ connectionError, dialogOpen: connectionError !== '' })
    if (connections.state.allInboxes) {
      await connections.refreshConnections(signal)
      connections.refreshOtherAccounts()
      return
    }
    // The first mailbox is usable while the list of the others is still loading.
    const listOthers = async () => (isSuperseded() ? undefined : connections.refreshConnections(signal))
    retryUntilAborted(listOthers, signal).catch(() => {})
  } catch (error) {
    if (isSuperseded()) return
    const isConnecting = urlParameter('connect') === '1'
    const { status, code } = error instanceof ApiError ? error : {}
    const isSignedOut = status === 401 || (code === 'NOT_CONFIGURED' && !isConnecting)
    if (isSignedOut && !isRequested) {
      if (connections.state.starting && isSecurePage()) await connections.loadFirstConfig()
      return connections.set({ dialogOpen: isConnecting })
    }
    if (!isSignedOut && !connections.state.active) connections.openFirstLater = () => openFirst(connections, signal)
    const { serverId, username } = startup ?? EMPTY_FORM
    connections.set({ connectionError: OPEN_FAILED, dialogOpen: true, form: { serverId, username } })
  }
}

/** Opens the sign-in form for the provider given in the URL, if any. */
function applyProviderParameter(connections: Connections): void {
  const serverId = urlParameter('provider')
  if (!serverId) return
  removeUrlParameter('provider')
  if (connections.state.active) connections.add('connections', { serverId, username: '' })
  else if (!connections.state.form.serverId) connections.set({ form: { serverId, username: '' } })
}

/**
 * Loads the session of the given connection. If that isn't available, loads another one, so that the user isn't left
 * without mail.
 */
async function readPreferredSession(connectionId: string | undefined, signal: AbortSignal) {
  try {
    return { session: await readSession(connectionId, signal), isFallback: false }
  } catch (error) {
    if (!connectionId || !(error instanceof ApiError) || ![401, 502, 503, 504].includes(error.status)) throw error
    return { session: await readSession(undefined, signal), isFallback: true }
  }
}
