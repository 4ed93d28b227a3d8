/*
 * Tests the mail store with two accounts combined into one inbox: refreshing, outages, paging,
 * searching and the choice of the sending account. Fake servers count their requests and can be
 * made to fail through beforeResponse. Time comes from a TestClock, so the periodic checks run
 * only when a test advances it.
 */
import { expect, test } from 'vitest'
import { ApiError } from '../../api/request.ts'
import type { LiveSource } from '../../api/source.ts'
import { twoAccounts } from '../../api/test-accounts.ts'
import { UNIFIED_INBOX_ID, unifiedId } from '../../api/unified-accounts.ts'
import { createUnifiedSource } from '../../api/unified-source.ts'
import { flushPromises, TestClock } from '../../lib/test-clock.ts'
import { openMailStore } from './test-mail-store.ts'

/**
 * Opens the store and waits for the first load to settle. Tests therefore start with loaded rows,
 * or with the error if the servers were made to fail before.
 */
async function openMailbox(source: LiveSource) {
  const clock = new TestClock()
  const { store, workspace } = openMailStore(source, clock)
  await flushPromises()
  return { store, clock, account: workspace.account }
}

test('lists are only reloaded when an account has changed', async () => {
  const { source, work, home } = twoAccounts()
  const { store, clock } = await openMailbox(source)
  // The number of list requests sent to each account, in the order work, home.
  const pages = () => [work, home].map(({ requests }) => requests.filter((request) => request === 'page').length)
  // Nothing changes for 30 seconds, so each account still has only the request from the start.
  await clock.advance(30_000)
  expect(pages()).toEqual([1, 1])
  work.arrive(500)
  await clock.advance(10_000)
  // One new message in Work reloads the lists of both accounts, and the total goes from 240 to
  // 241.
  expect([pages(), store.read().total]).toEqual([[2, 2], 241])
})

test('an unavailable account reappears automatically, both at startup and later', async () => {
  const { peers, work } = twoAccounts()
  const fail = () => Promise.reject(new ApiError(503, 'CONNECTION_FAILED', 'No connection.'))
  // Fails the state check as well as the folders and the list, so nothing of the account gets
  // through.
  const disconnect = () => Object.assign(work.beforeResponse, { mailState: fail, mailboxes: fail, page: fail })
  const reconnect = () => {
    work.beforeResponse = {}
  }
  disconnect()
  // Work is already unreachable when the store opens, which covers the startup case. The second
  // outage further down covers the later one.
  const { store, clock, account } = await openMailbox(createUnifiedSource(peers, 'Work'))
  const accounts = () => new Set(store.read().rows.map(({ origin }) => origin?.name))
  const canWrite = () => account.state.writingOptions?.draftsEnabled
  // The mail of Home is shown along with one error for Work. Drafts are disabled until Work is
  // back.
  expect([accounts(), store.read().sourceErrors.length, canWrite()]).toEqual([new Set(['Home']), 1, false])

  reconnect()
  await clock.advance(20_000)
  expect([accounts(), store.read().sourceErrors, canWrite()]).toEqual([new Set(['Home', 'Work']), [], true])
  // Loads more than the first page, so that the comparison below also covers rows the user has
  // scrolled to.
  while (store.read().rows.length < 200) await store.read().loadMore()
  const before = store.read().rows.map(({ id }) => id)
  disconnect()
  await clock.advance(10_000)
  expect(store.read().sourceErrors).toHaveLength(1)
  reconnect()
  await clock.advance(20_000)
  // The same ids in the same order: the outage must neither drop loaded rows nor move them.
  expect(store.read().rows.map(({ id }) => id)).toEqual(before)
})

test('after starting offline, mail loads automatically and can be replied to', async () => {
  const { source, work, home } = twoAccounts()
  const fail = () => Promise.reject(new ApiError(503, 'CONNECTION_FAILED', 'No connection.'))
  // Both accounts fail, unlike in the test above, so there are no rows at all and the store
  // reports a general error.
  for (const server of [work, home])
    Object.assign(server.beforeResponse, { mailState: fail, mailboxes: fail, page: fail })
  const { store, clock, account } = await openMailbox(source)
  expect([store.read().rows, store.read().error]).toEqual([[], expect.stringContaining('None')])
  for (const server of [work, home]) server.beforeResponse = {}
  // Nothing but time passes here. No reload is requested by the test.
  await clock.advance(30_000)
  expect(new Set(store.read().rows.map(({ origin }) => origin?.name))).toEqual(new Set(['Home', 'Work']))
  expect(account.state.writingOptions?.draftsEnabled).toBe(true)
})

test('an outage is shown while none of the accounts responds', async () => {
  // Only the state check fails in this test. Lists and folders would still respond.
  const { source, work, home } = twoAccounts(3)
  const { clock, account } = await openMailbox(source)
  const disconnect = ({ beforeResponse }: typeof work) => {
    beforeResponse.mailState = () => Promise.reject(new ApiError(503, 'CONNECTION_FAILED', 'No connection.'))
  }
  disconnect(work)
  await clock.advance(30_000)
  // Home still answers, so the workspace as a whole doesn't count as disconnected.
  expect(account.state.disconnectedSince).toBeNull()
  disconnect(home)
  await clock.advance(30_000)
  expect(account.state.disconnectedSince).not.toBeNull()
  home.beforeResponse = {}
  // One account answering again is enough to end the outage, although Work still fails.
  await clock.advance(10_000)
  expect(account.state.disconnectedSince).toBeNull()
})

test('after a single failed request, the mail of an account soon reappears, even without changes', async () => {
  const { source, work, home } = twoAccounts()
  const { store, clock } = await openMailbox(source)
  const before = store.read().rows
  // Fails exactly once: the handler removes itself before it throws, so the next request succeeds.
  work.beforeResponse.page = () => {
    work.beforeResponse = {}
    throw new ApiError(503, 'CONNECTION_FAILED', 'No connection.')
  }
  // Reports a change in Home without altering its messages. This triggers the reload in which the
  // request to Work fails.
  home.change((messages) => messages)
  await clock.advance(10_000)
  expect(store.read().sourceErrors).toMatchObject([{ name: 'Work' }])
  // Nothing has changed in either account since, so the rows can only return if the failed one is
  // tried again.
  await clock.advance(10_000)
  expect(store.read()).toMatchObject({ sourceErrors: [], rows: before })
})

test('a message starred in a search of all inboxes stays in the results', async () => {
  const { store } = await openMailbox(twoAccounts(3).source)
  store.read().applySearch('', { mailboxId: UNIFIED_INBOX_ID })
  await flushPromises()
  expect(store.read().searchLocation).toBe('All inboxes')
  // Stars the third of six results. The list must keep its length and order, with only that star
  // changed.
  await store.read().setFlag('$flagged', true, store.read().rows[2]!.id)
  expect(store.read().rows.map(({ star }) => star)).toEqual([false, false, true, false, false, false])
})

test('all mail can be scrolled through, even if more arrives in the meantime', async () => {
  const { source, home, work } = twoAccounts()
  const { store, clock } = await openMailbox(source)
  expect(store.read()).toMatchObject({ folderName: 'All inboxes', total: 240, loading: false })
  await store.read().loadMore()
  // A message arrives between two pages, which shifts the position of everything after it.
  work.arrive(500)
  await clock.advance(10_000)
  // A removal shifts the rest the other way. Paging by plain position could now skip messages or
  // repeat them.
  home.remove('m100')
  while (store.read().hasMore) await store.read().loadMore()
  const { rows } = store.read()
  // As many distinct ids as rows means that no message was loaded twice.
  expect(new Set(rows.map(({ id }) => id)).size).toBe(rows.length)
  expect(rows).toHaveLength(240)
})

test('the folders show new mail, even if the user opens another one right after it has arrived', async () => {
  const { source, work } = twoAccounts()
  const { store, clock } = await openMailbox(source)
  work.folders = work.folders.map((folder) => ({ ...folder, unreadEmails: 1 }))
  work.arrive(500)
  const { id } = store.read().mailboxes.at(-1)!
  // The folder changes before the clock moves, so the store hasn't checked for new mail yet. The
  // refresh must still update the folder counts.
  store.read().changeFolder(id)
  await clock.advance(10_000)
  expect(store.read().mailboxes.at(-1)).toMatchObject({ id, unreadEmails: 1 })
})

test('new messages are written in the account whose folder is open, or else in the default one', async () => {
  const { source, peers } = twoAccounts()
  const { store, workspace } = openMailStore(source, new TestClock())
  await flushPromises()
  // Opens a folder and a section, then returns the name of the account that a new message would be
  // written in.
  const accountFor = async (folder: string, section: 'mail' | 'contacts' = 'mail') => {
    store.read().changeFolder(folder)
    workspace.navigation.show(section)
    await flushPromises()
    const account = source.unified?.newMessageAccount(workspace.navigation.state.openAccount)
    return peers.find((peer) => peer.source === account?.source)?.name
  }
  expect(await accountFor(unifiedId('Work', 'inbox'))).toBe('Work')
  expect(await accountFor(unifiedId('Home', 'inbox'))).toBe('Home')
  // The combined inbox belongs to no single account, so the default one, Home, is used.
  expect(await accountFor(UNIFIED_INBOX_ID)).toBe('Home')
  // The open folder matters only in the mail section. From the contacts, the default account
  // applies even though a Work folder is still selected.
  expect(await accountFor(unifiedId('Work', 'inbox'), 'contacts')).toBe('Home')
})
