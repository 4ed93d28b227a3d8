import { isConnectionId } from './startup-mailbox.ts'

/** A sign-out that the server has not confirmed. A later sign-in of the connection has another version and is not meant. */
export interface PendingSignOut {
  connectionId: string
  connectionVersion: string
}

const KEY = 'tavro:pending-sign-outs'

/** They outlive the page: a reload must not bring back mail that the user signed out of. */
export function readPendingSignOuts(): PendingSignOut[] {
  try {
    const stored: unknown = JSON.parse(localStorage.getItem(KEY) ?? '[]')
    return Array.isArray(stored) ? stored.filter(isPendingSignOut) : []
  } catch {
    return []
  }
}

export function keepPendingSignOuts(pending: PendingSignOut[]): void {
  try {
    if (pending.length) localStorage.setItem(KEY, JSON.stringify(pending))
    else localStorage.removeItem(KEY)
  } catch {
    // They are still repeated while this page is open.
  }
}

function isPendingSignOut(value: Partial<PendingSignOut> | null): value is PendingSignOut {
  return isConnectionId(value?.connectionId) && typeof value?.connectionVersion === 'string'
}
