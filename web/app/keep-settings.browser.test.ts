/*
 * Stores one record of each kind under a mailbox's old user name, runs the renaming once, and
 * reads everything back under the new name. The records differ in where the name sits: in the
 * storage key, inside a stored JSON value, or in a separately computed push scope.
 */
import { expect, test } from 'vitest'
import type { PublicSession } from '../../shared/accounts/session.ts'
import { draftScope } from '../api/draft-scope.ts'
import { readUndoSendSeconds } from '../compose/undo-send.ts'
import { keepSettings } from './keep-settings.ts'
import { readKnownMailboxes, storeKnownMailboxes } from './known-mailboxes.ts'
import { notificationPrefsKey, pushScope } from './notifications/preferences.ts'
import { readStartupMailbox, saveStartupMailbox } from './startup-mailbox.ts'

test('keeps the settings of a mailbox whose user gets another name', async () => {
  // The renamed session below keeps this `connectionVersion`, which is how `keepSettings` finds
  // the stored mailbox despite its different name.
  const mira = { connectionId: 'default', connectionVersion: 'v1', serverId: 'home', username: 'mira' } as PublicSession
  const scope = (username: string) => draftScope('home', username, 'a')
  const imageSender = (username: string) => JSON.stringify([scope(username), 'ann@example.org'])
  storeKnownMailboxes([mira])
  saveStartupMailbox({ connectionId: 'default', serverId: 'home', username: 'mira', accountId: 'a' })
  localStorage.setItem(`tavro.tags.v1:${scope('mira')}`, '[]')
  // Here the scope is a property name inside the value, so copying whole storage entries by key
  // would not be enough.
  localStorage.setItem('tavro.undo-send.v1', JSON.stringify({ [scope('mira')]: 10 }))
  localStorage.setItem('tavro.remote-images.v1', JSON.stringify([imageSender('mira')]))
  localStorage.setItem(notificationPrefsKey(await pushScope('home', 'mira')), '{}')

  await keepSettings([{ ...mira, username: 'mira.berg' }])
  expect(localStorage.getItem(`tavro.tags.v1:${scope('mira.berg')}`)).toBe('[]')
  expect(readUndoSendSeconds(scope('mira.berg'))).toBe(10)
  // Each sender is itself a JSON string within a JSON array, so its quotes are escaped twice in
  // storage and the expected text has to be stringified again.
  expect(localStorage.getItem('tavro.remote-images.v1')).toContain(JSON.stringify(imageSender('mira.berg')))
  expect(localStorage.getItem(notificationPrefsKey(await pushScope('home', 'mira.berg')))).toBe('{}')
  expect(readStartupMailbox()?.username).toBe('mira.berg')
  // Otherwise, the user would be asked to sign in again under the previous name.
  expect(readKnownMailboxes()).toMatchObject([{ username: 'mira.berg' }])
})
