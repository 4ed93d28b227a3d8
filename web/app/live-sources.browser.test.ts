import { beforeAll, expect, test } from 'vitest'
import type { PublicSession } from '../../shared/accounts/session.ts'
import { initialState, opened } from './connection-state.ts'
import { loadAllInboxes, shownSource, workspaceKey } from './live-sources.ts'

beforeAll(loadAllInboxes)

/** The first account is the user's own, the others are shared with them. */
const session = (username: string, accountIds: string[]) => {
  const accounts = accountIds.map((id) => ({ id, name: id, readOnly: false, capabilities: [] }))
  const connection = { connectionId: username, connectionVersion: `${username}-1`, serverId: 'home' }
  const offers = { tagCatalogAccounts: [], imageTrustAccounts: [] }
  return { ...connection, ...offers, username, accounts, primaryAccountId: accountIds[0] } as unknown as PublicSession
}

test.each([
  ['once, when its owner is signed in too', ['ada'], ['ada', 'ben']],
  ['where nobody else has it', ['cy'], ['ada', 'ben', 'cy']],
])('among all inboxes a shared mailbox is listed %s', (_, others, expected) => {
  const state = opened(opened(initialState(null, []), session('other', others)), session('ben', ['ben', 'ada']))
  // Also when it is the shared one that was looked at before.
  for (const accountId of ['ben', 'ada']) {
    const source = shownSource({ ...state, allInboxes: true, accountId })
    expect(source?.unified?.sources.map((one) => one.accountId).sort()).toEqual(expected)
  }
})

test('what somebody shares joins all inboxes without ending what is under way there', () => {
  const keys = [['ada'], ['ada', 'cy']].map((others) => {
    const state = { ...opened(initialState(null, []), session('ben', ['ben', ...others])), allInboxes: true }
    const source = shownSource(state)!
    expect(source.unified?.sources).toHaveLength(1 + others.length)
    return workspaceKey(state, source)
  })
  expect(keys[0]).toBe(keys[1])
})
