/*
 * Checks which mail `currentSource` picks for a connection state, and when `workspaceKey` keeps
 * the user's unsaved writing in place. The tests feed fake sessions through the state functions,
 * spread flags such as `allInboxes` or `accountId` over the result, and read the source that comes
 * back. Object identity matters here: sources are cached for each session object, and the combined
 * source is reused while its parts and the count of expired sign-ins stay equal. A changed source
 * means that mail is loaded anew, while a changed key means that the workspace is recreated, so
 * several tests check the two separately.
 */
import { beforeAll, expect, test } from 'vitest'
import type { PublicSession } from '../../shared/accounts/session.ts'
import { startupOptions } from './connection-labels.ts'
import {
  initialState,
  withHealthNotice,
  withListedSessions,
  withOpenedSession,
  withSuspended,
} from './connection-state.ts'
import { currentSource, loadAllInboxes, workspaceKey } from './live-sources.ts'

// Until this has run, `currentSource` falls back to a single mailbox, and `unified` would be
// undefined in the tests below.
beforeAll(loadAllInboxes)

/** The first account belongs to the user. The others are shared with them. */
const session = (username: string, accountIds: string[]) => {
  // The first id becomes `primaryAccountId`, which is how an owner is told from a guest.
  const accounts = accountIds.map((id) => ({ id, name: id, readOnly: false, capabilities: [] }))
  // All sessions share one server by default, because a mailbox is only matched with its owner or
  // with other group members on the same `serverId`.
  const connection = { connectionId: username, connectionVersion: `${username}-1`, serverId: 'home' }
  const contactAccounts = accounts.map((account) => ({ ...account, mayCreateAddressBook: account.id === 'group' }))
  const offers = { contactAccounts, tagCatalogAccounts: [], imageTrustAccounts: [] }
  return { ...connection, ...offers, username, accounts, primaryAccountId: accountIds[0] } as unknown as PublicSession
}

// In the first case, 'ada' is the primary account of 'other', so the entry of 'ben' is dropped. In
// the third, both are members of 'group', and it stays with 'ben', whose name sorts before
// 'other'. In the last, 'dan' is no group, so both entries stay, as each user may see different
// folders.
test.each([
  ['once if its owner is signed in as well', ['ada'], ['ada', 'ben']],
  ['for the user it is shared with otherwise', ['cy'], ['ada', 'ben', 'cy']],
  ['once if it belongs to a group of both users', ['cy', 'group'], ['ada', 'ben', 'cy', 'group']],
  ['for each user if it is shared with both', ['cy', 'dan'], ['ada', 'ben', 'cy', 'dan', 'dan']],
])('in the combined inboxes, a shared mailbox is listed %s', (_, sharedAccounts, expected) => {
  // `slice(1)` leaves out the other user's own account, so only the additional ones are given to
  // both.
  const state = withOpenedSession(
    withOpenedSession(initialState(null, []), session('other', sharedAccounts)),
    session('ben', ['ben', 'ada', ...sharedAccounts.slice(1)]),
  )
  // The result doesn't depend on which account was viewed before.
  for (const accountId of ['ben', 'ada']) {
    // With 'ada' selected, the main source comes from her own session if she is signed in, and
    // otherwise from the primary account of 'ben'. The list must be the same either way.
    const source = currentSource({ ...state, allInboxes: true, accountId })
    expect(source?.unified?.sources.map((one) => one.accountId).sort()).toEqual(expected)
  }
})

test('in the combined inboxes, new messages are written from the own account, even if a shared one was viewed last', () => {
  // Nobody signed in has 'ada' as the primary account, so no owner is found and the active
  // session's primary account becomes the default.
  const state = withOpenedSession(initialState(null, []), session('ben', ['ben', 'ada']))
  const source = currentSource({ ...state, allInboxes: true, accountId: 'ada' })
  expect(source?.unified?.defaultSource.accountId).toBe('ben')
})

test.each([true, false])(
  'messages in a shared mailbox are answered from the own account (drafts: %s)',
  (draftsAvailable) => {
    // `sourceOf` sets `ownAccount` only if drafts are available and the account isn't the primary
    // one.
    const connected = { ...session('ben', ['ben', 'ada']), draftsAvailable }
    const state = { ...withOpenedSession(initialState(null, []), connected), accountId: 'ada' }
    expect(currentSource(state)?.ownAccount?.accountId).toBe(draftsAvailable ? 'ben' : undefined)
  },
)

test('adds a newly shared mailbox to the combined inboxes without recreating the workspace', () => {
  const keys = [['ada'], ['ada', 'cy']].map((others) => {
    const state = { ...withOpenedSession(initialState(null, []), session('ben', ['ben', ...others])), allInboxes: true }
    const source = currentSource(state)!
    // Two sources, then three: the mailbox really was added, so the equal keys don't come from
    // equal lists.
    expect(source.unified?.sources).toHaveLength(1 + others.length)
    return workspaceKey(state, source)
  })
  expect(keys[0]).toBe(keys[1])
})

test('if the sign-in to one of the combined inboxes ends, its mail is closed, but not what the user is writing', () => {
  const [cy, ben] = [session('cy', ['cy']), session('ben', ['ben'])]
  // 'ben' is opened last and is therefore active, so the default source stays the same when 'cy'
  // ends.
  const initial = { ...withOpenedSession(withOpenedSession(initialState(null, []), cy), ben), allInboxes: true }
  const source = currentSource(initial)!
  const expired = withHealthNotice(initial, { connectionId: 'cy' })
  // The notice alone must change neither the parts nor the expired count, or the combined source
  // would be rebuilt at once.
  expect(currentSource(expired)).toBe(source)
  // The list is only loaded when there is no unsaved work.
  const ended = withListedSessions(expired, [ben])
  const newSource = currentSource(ended)!
  expect(newSource).not.toBe(source)
  // The key includes the sign-ins, so 'cy' must still count as one after it is gone from the list.
  expect(workspaceKey(ended, newSource)).toBe(workspaceKey(initial, source))
})

test('keeps what the user is writing if another tab has signed in again to one of the combined inboxes', () => {
  const [cy, dan, ben] = [session('cy', ['cy']), session('dan', ['dan']), session('ben', ['ben'])]
  const initial = [cy, dan, ben].reduce((state, one) => withOpenedSession(state, one), initialState(null, []))
  // The renewed session has another connection id and moves from the first to the last place.
  // Neither may show in the key, which is why the sign-ins are sorted.
  const keys = [initial, withListedSessions(initial, [dan, ben, { ...cy, connectionId: 'renewed' }])].map((state) => {
    const inAllInboxes = { ...state, allInboxes: true }
    return workspaceKey(inAllInboxes, currentSource(inAllInboxes)!)
  })
  expect(keys[0]).toBe(keys[1])
})

test('if the sign-in to all inboxes ends, what the user is writing is kept until the next sign-in', () => {
  const ben = session('ben', ['ben', 'ada'])
  const initial = { ...withOpenedSession(initialState(null, []), ben), allInboxes: true }
  const key = workspaceKey(initial, currentSource(initial)!)
  const expired = withHealthNotice(initial, { connectionId: 'ben' }, true)
  // Without an active session there is no source at all, unlike in the test above, where another
  // sign-in remained.
  expect(currentSource(expired)).toBeUndefined()
  // A new session object gets new sources, so only the key can carry the unsaved writing over.
  const renewed = withOpenedSession(expired, { ...ben, connectionVersion: 'ben-2' })
  for (const state of [withSuspended(expired), renewed]) expect(workspaceKey(state, currentSource(state)!)).toBe(key)
})

test('tells mailboxes apart that have the same address at different mail servers', () => {
  // User name and account id are equal on purpose. Only the server tells the two apart.
  const [old, moved] = ['Old mail', 'New mail'].map((serverLabel) => {
    const server = { connectionId: serverLabel, serverId: serverLabel, serverLabel }
    return { ...session('ben', ['ben']), ...server } as PublicSession
  })
  const state = withOpenedSession(withOpenedSession(initialState(null, []), old!), moved!)
  expect(currentSource(state)?.peers?.map(({ name }) => name)).toEqual(['Old mail · ben', 'New mail · ben'])
  // `currentSource` writes this name onto the cached source while it lists the peers.
  expect(currentSource(state)?.accountName).toBe('New mail')
  expect(startupOptions(state).map(({ label }) => label)).toContain('ben · New mail')
})
