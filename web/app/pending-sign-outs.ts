import { object } from '../../shared/json.ts'
import { readStoredList, store } from '../lib/browser-storage.ts'
import { isConnectionId } from './startup-mailbox.ts'

/** A sign-out that the server has not confirmed. A later sign-in of the connection has another version and is not meant. */
export interface PendingSignOut {
  connectionId: string
  connectionVersion: string
}

const KEY = 'tavro:pending-sign-outs'

/** They outlive the page: a reload must not bring back mail that the user signed out of. */
export function readPendingSignOuts(): PendingSignOut[] {
  return readStoredList(KEY).filter(isPendingSignOut)
}

/** Where the browser refuses, they are still repeated while this page is open. */
export function keepPendingSignOuts(pending: PendingSignOut[]): void {
  store(KEY, pending.length ? JSON.stringify(pending) : null)
}

function isPendingSignOut(value: unknown): value is PendingSignOut {
  return object(value) && isConnectionId(value.connectionId) && typeof value.connectionVersion === 'string'
}
