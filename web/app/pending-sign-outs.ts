import { isObject } from '../../shared/lib/json.ts'
import { readStoredList, writeStored } from '../lib/browser-storage.ts'
import { isConnectionId } from './startup-mailbox.ts'

/**
 * A sign-out that the server hasn't confirmed. The version identifies the sign-in, so that a later one under the same
 * connection isn't affected.
 */
export interface PendingSignOut {
  connectionId: string
  connectionVersion: string
}

const KEY = 'tavro:pending-sign-outs'

export function isSameConnection(one: PendingSignOut, other: PendingSignOut): boolean {
  return one.connectionId === other.connectionId && one.connectionVersion === other.connectionVersion
}

/** They are stored, so that mail doesn't appear again after a reload. */
export function readPendingSignOuts(): PendingSignOut[] {
  return readStoredList(KEY).filter(isPendingSignOut)
}

/** Keeps the ones stored by other tabs. */
export function storePendingSignOuts(pending: PendingSignOut[]): void {
  writePending([...pending, ...otherPendingSignOuts(pending)])
}

export function removePendingSignOut(confirmed: PendingSignOut): void {
  writePending(otherPendingSignOuts([confirmed]))
}

/** Returns the pending sign-outs stored by other tabs, which may have been closed before the server confirmed them. */
export function otherPendingSignOuts(excluded: PendingSignOut[]): PendingSignOut[] {
  return readPendingSignOuts().filter((one) => !excluded.some((other) => isSameConnection(one, other)))
}

/** If the browser can't store them, they are still retried while this page is open. */
function writePending(pending: PendingSignOut[]): void {
  writeStored(KEY, pending.length ? JSON.stringify(pending) : null)
}

function isPendingSignOut(value: unknown): value is PendingSignOut {
  return isObject(value) && isConnectionId(value.connectionId) && typeof value.connectionVersion === 'string'
}
