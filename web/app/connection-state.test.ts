/*
 * Checks the functions that compute the next ConnectionState from the current one, without a page
 * or a server. The tests share one starting state, in which jonas signed in first and mira second,
 * so mira is active. They derive new states from it instead of changing it. Where a session or a
 * state is compared with toBe, the identity of the object matters, not just its content.
 */
import { expect, test } from 'vitest'
import type { PublicSession } from '../../shared/accounts/session.ts'
import {
  connectionList,
  initialState,
  isExpired,
  withHealthNotice,
  withListedSessions,
  withOpenedSession,
  withoutAllSessions,
  withoutSession,
} from './connection-state.ts'

/**
 * A later sign-in to the same mailbox can keep its connection ID but has another version:
 * 'default-1' by default, 'default-2' where a test passes it.
 */
const session = (connectionId: string, username: string, connectionVersion = `${connectionId}-1`) =>
  ({
    ...{ connectionId, connectionVersion, serverId: 'home', username, primaryAccountId: 'a' },
    accounts: [{ id: 'a', name: username }],
  }) as PublicSession
const mira = session('default', 'mira')
const jonas = session('second', 'jonas')
/**
 * The session opened last becomes active and is appended, so sessions is [jonas, mira] and
 * accountId is 'a'.
 */
const initial = withOpenedSession(withOpenedSession(initialState(null, []), jonas), mira)
/**
 * Without a status, the notice reports an expiry.
 */
const expiryNotice = ({ connectionId, connectionVersion }: PublicSession) => ({ connectionId, connectionVersion })

test('asks to sign in again when the visible mailbox expires, and keeps expired ones in the list', () => {
  const afterOther = withHealthNotice(initial, expiryNotice(jonas))
  expect(afterOther.active).toBe(mira)
  expect(isExpired(afterOther, jonas)).toBe(true)

  const afterOwn = withHealthNotice(initial, expiryNotice(mira))
  expect(afterOwn).toMatchObject({ active: null, dialogOpen: true, form: { serverId: 'home', username: 'mira' } })
  // A 'ready' that arrives after the expiry must not revive the session. The server lists only
  // jonas, so mira is put back at its old index 1.
  const refreshed = withListedSessions(withHealthNotice(afterOwn, { ...expiryNotice(mira), status: 'ready' }), [jonas])
  expect(refreshed.sessions).toEqual([jonas, mira])
  expect(isExpired(refreshed, mira)).toBe(true)
})

test('asks to sign in again to all inboxes only once none of them is left, or if work cannot be saved', () => {
  const inAllInboxes = { ...initial, allInboxes: true }
  const afterOwn = withHealthNotice(inAllInboxes, expiryNotice(mira))
  expect(afterOwn.active).toBe(mira)
  // The user may be writing in the other mailbox.
  expect(withHealthNotice(inAllInboxes, expiryNotice(mira), true).active).toBe(mira)
  for (const state of [inAllInboxes, afterOwn]) {
    // If a write fails while the mailbox is busy, only the active session counts, so mira is
    // suspended although jonas is still signed in. The second state covers a mailbox that had
    // expired before the write.
    const afterSaving = withHealthNotice(state, { ...expiryNotice(mira), isWrite: true }, true)
    expect(afterSaving.suspended?.session).toBe(mira)
  }
  const afterBoth = withHealthNotice(afterOwn, expiryNotice(jonas))
  expect(afterBoth).toMatchObject({ active: null, dialogOpen: true, form: { username: 'mira' }, allInboxes: true })
  // Only its own sign-in brings an open message back.
  const whileWriting = withHealthNotice(afterOwn, expiryNotice(jonas), false, (one) => one === jonas)
  expect(whileWriting.form.username).toBe('jonas')
})

test('keeps the mailbox and account with unsaved work until the next sign-in or sign-out', () => {
  // Differs from the primary account 'a', which shows whether the account was restored or merely
  // reset.
  const inShared = { ...initial, accountId: 'shared' }
  const expired = withHealthNotice(inShared, expiryNotice(mira), true)
  expect(expired.suspended).toEqual({ session: mira, accountId: 'shared' })
  const newSession = session('default', 'mira', 'default-2')
  expect(withOpenedSession(expired, newSession)).toMatchObject({
    active: newSession,
    accountId: 'shared',
    suspended: null,
  })
  expect(withOpenedSession(expired, jonas)).toMatchObject({ accountId: 'a', suspended: null })
  expect(withoutAllSessions(expired).suspended).toBeNull()
  expect(withoutSession(expired, mira).suspended).toBeNull()
  expect(withHealthNotice(inShared, expiryNotice(mira)).suspended).toBeNull()
})

test('ignores an expiry notice for a previous sign-in', () => {
  const renewed = withOpenedSession(initial, session('default', 'mira', 'default-2'))
  // The notice names 'default-1', but the active session is 'default-2'. Not even a copy of the
  // state may be made.
  expect(withHealthNotice(renewed, expiryNotice(mira))).toBe(renewed)
})

test('keeps the session objects if nothing has changed, so that mail is not loaded again', () => {
  // The clones have equal content but are other objects, so the existing sessions are found by
  // their JSON text.
  const refreshed = withListedSessions(initial, structuredClone([mira, jonas]))
  expect(refreshed.active).toBe(mira)
  expect(connectionList(refreshed)).toEqual([jonas, mira])
  expect(connectionList(refreshed)[1]).toBe(mira)
})

test('leaves an account that is no longer shared', () => {
  const shared = { ...mira, accounts: [...mira.accounts, { id: 'shared' }] } as PublicSession
  const inShared = withOpenedSession(initial, shared, 'shared')
  expect(withListedSessions(inShared, [structuredClone(shared), jonas]).accountId).toBe('shared')
  expect(withListedSessions(inShared, [mira, jonas]).accountId).toBe('a')
})

test('lists a mailbox once if another tab has signed in to it again', () => {
  const renewed = session('third', 'mira')
  // Mira has expired but stays active, because jonas is still available. The new connection has
  // the same server and username, so it takes over as the active one and the expired one isn't
  // kept beside it.
  const refreshed = withListedSessions(withHealthNotice({ ...initial, allInboxes: true }, expiryNotice(mira)), [
    renewed,
    jonas,
  ])
  expect(connectionList(refreshed)).toEqual([jonas, renewed])
})

test('does not switch to another mailbox that was signed in under the same connection', () => {
  const stranger = session('default', 'astrid', 'default-9')
  expect(withListedSessions(initial, [stranger, jonas]).active).toBe(mira)
})

test('signing out removes all mailboxes and keeps the unconfirmed sign-outs, without secrets', () => {
  const signedOut = withoutAllSessions(initial)
  expect(signedOut).toMatchObject({ active: null, sessions: [] })
  // An exact comparison: any further field of the session would fail here.
  expect(signedOut.pendingSignOuts).toEqual([expiryNotice(jonas), expiryNotice(mira)])
  // If the visible mailbox was signed out in another tab, it is signed out here as well.
  const unlisted = withListedSessions(initial, [jonas])
  // Here sessions is only [jonas] while mira is still active, so allSessions appends it and the
  // order stays the same.
  expect(withoutAllSessions(unlisted).pendingSignOuts).toEqual(signedOut.pendingSignOuts)
})
