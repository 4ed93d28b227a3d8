import { expect, test } from 'vitest'
import type { PublicSession } from '../../shared/accounts/session.ts'
import {
  connectionList,
  initialState,
  isExpired,
  leftAll,
  listed,
  noticed,
  opened,
  signedOut,
} from './connection-state.ts'

const session = (connectionId: string, username: string, connectionVersion = `${connectionId}-1`) =>
  ({
    ...{ connectionId, connectionVersion, serverId: 'home', username, primaryAccountId: 'a' },
    accounts: [{ id: 'a', name: username }],
  }) as PublicSession
const mira = session('default', 'mira')
const jonas = session('second', 'jonas')
const signedIn = opened(opened(initialState(null, []), jonas), mira)
const expiryOf = ({ connectionId, connectionVersion }: PublicSession) => ({ connectionId, connectionVersion })

test('an expired sign-in is asked for again when its mail was shown, and stays listed', () => {
  const other = noticed(signedIn, expiryOf(jonas))
  expect(other.active).toBe(mira)
  expect(isExpired(other, jonas)).toBe(true)

  const own = noticed(signedIn, expiryOf(mira))
  expect(own).toMatchObject({ active: null, dialogOpen: true, form: { serverId: 'home', username: 'mira' } })
  const refreshed = listed(noticed(own, { ...expiryOf(mira), status: 'ready' }), [jonas])
  expect(refreshed.sessions).toEqual([jonas, mira])
  expect(isExpired(refreshed, mira)).toBe(true)
})

test('unsaved work waits for its mailbox and account, until somebody signs in or everybody out', () => {
  const inShared = { ...signedIn, accountId: 'shared' }
  const ended = noticed(inShared, expiryOf(mira), true)
  expect(ended.waiting).toEqual({ session: mira, accountId: 'shared' })
  const again = session('default', 'mira', 'default-2')
  expect(opened(ended, again)).toMatchObject({ active: again, accountId: 'shared', waiting: null })
  expect(opened(ended, jonas)).toMatchObject({ accountId: 'a', waiting: null })
  expect(leftAll(ended).waiting).toBeNull()
  expect(signedOut(ended, mira).waiting).toBeNull()
  expect(noticed(inShared, expiryOf(mira)).waiting).toBeNull()
})

test('a late refusal of the sign-in before changes nothing', () => {
  const renewed = opened(signedIn, session('default', 'mira', 'default-2'))
  expect(noticed(renewed, expiryOf(mira))).toBe(renewed)
})

test('a list that says nothing new keeps the records, so that no mail loads again', () => {
  const refreshed = listed(signedIn, structuredClone([mira, jonas]))
  expect(refreshed.active).toBe(mira)
  expect(connectionList(refreshed)).toEqual([jonas, mira])
  expect(connectionList(refreshed)[1]).toBe(mira)
})

test('an account that is shared no longer is left, but not while something is written there', () => {
  const shared = { ...mira, accounts: [...mira.accounts, { id: 'shared' }] } as PublicSession
  const inShared = opened(signedIn, shared, 'shared')
  expect(listed(inShared, [structuredClone(shared), jonas]).accountId).toBe('shared')
  expect(listed(inShared, [mira, jonas], true).accountId).toBe('shared')
  expect(listed(inShared, [mira, jonas]).accountId).toBe('a')
})

test('another mailbox that took the place of the shown one does not slip in', () => {
  const stranger = session('default', 'astrid', 'default-9')
  expect(listed(signedIn, [stranger, jonas]).active).toBe(mira)
})

test('leaving hides everything and keeps what the server has to confirm, without secrets', () => {
  const left = leftAll(signedIn)
  expect(left).toMatchObject({ active: null, sessions: [] })
  expect(left.pendingSignOuts).toEqual([expiryOf(jonas), expiryOf(mira)])
  // The shown mailbox was signed out in another tab: what this one keeps of it goes, too.
  const unlisted = listed(signedIn, [jonas])
  expect(leftAll(unlisted).pendingSignOuts).toEqual(left.pendingSignOuts)
})
