/*
 * Keeps the list of remembered mailboxes in browser storage. Reading drops each malformed entry on
 * its own, so one bad record doesn't lose the others.
 */
import type { PublicSession } from '../../shared/accounts/session.ts'
import { isObject } from '../../shared/lib/json.ts'
import { readStoredList, writeStored } from '../lib/browser-storage.ts'
import { isConnectionId } from './startup-mailbox.ts'

/** A mailbox that the user wanted to stay signed in to on this device. */
export type KnownMailbox = Pick<PublicSession, 'connectionId' | 'serverId' | 'username'> &
  Partial<Pick<PublicSession, 'connectionVersion'>>

const KEY = 'tavro:known-mailboxes'

export function readKnownMailboxes(): KnownMailbox[] {
  return readStoredList(KEY).filter(isKnownMailbox)
}

export function storeKnownMailboxes(mailboxes: KnownMailbox[]): void {
  // Callers also pass whole sessions, so the fields are picked one by one to keep the rest, such
  // as the accounts, out of storage.
  const stored = mailboxes.map(({ connectionId, connectionVersion, serverId, username }) => ({
    connectionId,
    connectionVersion,
    serverId,
    username,
  }))
  writeStored(KEY, stored.length ? JSON.stringify(stored) : null)
}

function isKnownMailbox(value: unknown): value is KnownMailbox {
  if (!isObject(value)) return false
  // JSON leaves out an undefined version, so a missing one counts as valid text, while null is
  // rejected.
  const { connectionId, connectionVersion = '', serverId, username } = value
  return (
    isConnectionId(connectionId) && [connectionVersion, serverId, username].every((text) => typeof text === 'string')
  )
}
