import { isObject } from '../../shared/lib/json.ts'
import { readStoredList, writeStored } from '../lib/browser-storage.ts'
import { isConnectionId } from './startup-mailbox.ts'

/** A sign-out that the server has not confirmed. A later sign-in of the connection has another version and is not meant. */
export interface PendingSignOut {
  connectionId: string
  connectionVersion: string
}

const KEY = 'tavro:pending-sign-outs'

export function isSignInOf(one: PendingSignOut, other: PendingSignOut): boolean {
  return one.connectionId === other.connectionId && one.connectionVersion === other.connectionVersion
}

/** They outlive the page: a reload must not bring back mail that the user signed out of. */
export function readPendingSignOuts(): PendingSignOut[] {
  return readStoredList(KEY).filter(isPendingSignOut)
}

/** Beside those of other tabs, which may know other mailboxes. */
export function keepPendingSignOuts(pending: PendingSignOut[]): void {
  write([...pending, ...othersThan(pending)])
}

export function dropPendingSignOut(done: PendingSignOut): void {
  write(othersThan([done]))
}

/** What only other tabs know of. One of them may have gone before the server confirmed its sign-outs. */
export function othersThan(known: PendingSignOut[]): PendingSignOut[] {
  return readPendingSignOuts().filter((one) => !known.some((other) => isSignInOf(one, other)))
}

/** Where the browser refuses, they are still repeated while this page is open. */
function write(pending: PendingSignOut[]): void {
  writeStored(KEY, pending.length ? JSON.stringify(pending) : null)
}

function isPendingSignOut(value: unknown): value is PendingSignOut {
  return isObject(value) && isConnectionId(value.connectionId) && typeof value.connectionVersion === 'string'
}
