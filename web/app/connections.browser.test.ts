/*
 * Runs the whole Connections object in a browser, with only the server replaced by a stubbed
 * fetch. Each stub answers the list of connections and the single session from variables that the
 * test changes midway, which is how sign-ins end or accounts come and go on the server. Closing
 * and reopening the app is played by stopping one Connections and starting another in the same
 * page. Most results arrive asynchronously, so the tests poll the state with vi.waitFor before
 * they go on.
 */
import { afterEach, expect, test, vi } from 'vitest'
import type { PublicSession } from '../../shared/accounts/session.ts'
import { reportExpired } from '../api/request.ts'
import { addUnsavedWork, keepMailboxOpen } from '../lib/unsaved-work.ts'
import { forgetNavigationMemory } from '../ui/navigation-memory.ts'
import { Connections } from './connections.ts'
import { openNotice } from './notifications/show-notice.ts'
import { signOut } from './sign-out.ts'

/**
 * The version contains the username, so another user under the same connection ID also has another
 * version.
 */
const session = (connectionId: string, username: string) =>
  ({
    ...{
      connectionId,
      connectionVersion: `${connectionId}-${username}`,
      serverId: 'home',
      username,
      primaryAccountId: 'a',
      remember: true,
    },
    accounts: [{ id: 'a', name: username }],
  }) as PublicSession
const mira = session('default', 'mira')
const jonas = session('j'.repeat(22), 'jonas')

// The tests share one page, so whatever one of them stores would otherwise be there for the next.
afterEach(() => {
  vi.unstubAllGlobals()
  localStorage.clear()
})

test.each([
  ['keeps the mailbox with unsaved work', true, undefined],
  ['opens the mailbox of the notification if there is no unsaved work', false, 'jonas'],
])(
  'when a notification of another mailbox is clicked after the session has expired, %s',
  async (_, hasUnsavedWork, username) => {
    vi.stubGlobal('fetch', async (url: string) =>
      Response.json(url.includes('/connections') ? { items: [mira, jonas] } : mira),
    )
    const connections = new Connections()
    const stop = connections.start()
    await vi.waitFor(() => expect(connections.state).toMatchObject({ starting: false, active: mira }))
    // The empty function lets both cases end with the same release() call.
    const release = hasUnsavedWork ? addUnsavedWork() : () => {}
    // The expiry has to come before the click, so that no mailbox is active when the notification
    // is opened.
    reportExpired(mira)
    openNotice(connections, jonas, { scope: 's', accountId: 'a', id: 'message' })
    // Gives the page time to open the mailbox.
    await new Promise((resolve) => setTimeout(resolve))
    // With unsaved work, active is null and the username therefore undefined: the suspended
    // mailbox must not give way to jonas.
    expect(connections.state.active?.username).toBe(username)
    expect(connections.state.suspended?.session).toEqual(hasUnsavedWork ? mira : undefined)
    release()
    stop()
  },
)

test('updates the shared accounts once there is no unsaved work', async () => {
  let accounts = mira.accounts
  vi.stubGlobal('fetch', async (url: string) => {
    const current = { ...mira, accounts }
    // Reads the variable at the time of the request, so the assignment below changes what the
    // server answers from then on.
    return Response.json(url.includes('/connections') ? { items: [current] } : current)
  })
  const connections = new Connections()
  const end = connections.start()
  await vi.waitFor(() => expect(connections.state).toMatchObject({ starting: false, active: mira }))
  await connections.showAllInboxes()
  accounts = [...accounts, { ...accounts[0]!, id: 'shared' }]
  const release = addUnsavedWork()
  // Not awaited yet, because the refresh only finishes after the unsaved work is released.
  // Awaiting it here would block the test.
  const refresh = connections.refreshAccounts(mira)
  // Leaves enough time for a refresh that doesn't wait to show up as a second account.
  await new Promise((resolve) => setTimeout(resolve, 50))
  expect(connections.state.active?.accounts).toHaveLength(1)
  release()
  await refresh
  expect(connections.state.active?.accounts).toHaveLength(2)
  // The user was viewing a single mailbox and still is.
  expect(connections.state.allInboxes).toBe(false)
  end()
})

test('leaves an account that the user has lost only after closing what was opened there in the meantime', async () => {
  let accounts = [...mira.accounts, { ...mira.accounts[0]!, id: 'shared' }]
  const onList = vi.fn()
  vi.stubGlobal('fetch', async (url: string) => {
    const current = { ...mira, accounts }
    if (!url.includes('/connections')) return Response.json(current)
    onList()
    return Response.json({ items: [current] })
  })
  const connections = new Connections()
  const end = connections.start()
  await vi.waitFor(() => expect(connections.state.sessions).toHaveLength(1))
  await connections.chooseAccount('shared')
  accounts = mira.accounts
  let close = () => {}
  // Opens something during the list request, when the refresh is already under way, so a check
  // made only at its start would miss it.
  onList.mockImplementationOnce(() => {
    close = keepMailboxOpen()
  })
  // This refresh settles while the mailbox is still held open and leaves the old accounts in
  // place. The change follows after close(), so it has to be polled for.
  await connections.refreshAccounts(mira)
  expect(connections.state).toMatchObject({ accountId: 'shared', active: { accounts: { length: 2 } } })
  close()
  await vi.waitFor(() => expect(connections.state).toMatchObject({ accountId: 'a', active: { accounts } }))
  end()
})

test('all inboxes include a group that was joined with another mailbox than the active one', async () => {
  const group = { ...jonas.accounts[0]!, id: 'group' }
  let items = [mira, jonas]
  vi.stubGlobal('fetch', async (url: string) => {
    if (url.includes('/connections')) return Response.json({ items })
    // The server only reads the accounts again for this mailbox.
    if (url.includes(jonas.connectionId)) items = [mira, { ...jonas, accounts: [...jonas.accounts, group] }]
    return Response.json(items.find(({ connectionId }) => url.includes(connectionId)) ?? mira)
  })
  const connections = new Connections()
  const end = connections.start()
  await vi.waitFor(() => expect(connections.state).toMatchObject({ active: mira, sessions: { length: 2 } }))
  await connections.showAllInboxes()
  // Sessions keep the order of the server's list, so index 1 is jonas.
  await vi.waitFor(() => expect(connections.state.sessions[1]?.accounts).toContainEqual(group))
  end()
})

test('a reload opens the account that was viewed last', async () => {
  const current = { ...mira, accounts: [...mira.accounts, { ...mira.accounts[0]!, id: 'shared' }] }
  vi.stubGlobal('fetch', async (url: string) =>
    Response.json(url.includes('/connections') ? { items: [current] } : current),
  )
  const open = async () => {
    const connections = new Connections()
    const stop = connections.start()
    await vi.waitFor(() => expect(connections.state.active).toEqual(current))
    return { connections, stop }
  }
  // The first instance stores the choice. Without it, the second would start with the primary
  // account 'a'.
  const { connections, stop } = await open()
  await connections.chooseAccount('shared')
  stop()
  // Only lasts until the page is closed.
  forgetNavigationMemory(mira.serverId, mira.username)
  const reloaded = await open()
  expect(reloaded.connections.state.accountId).toBe('shared')
  reloaded.stop()
})

test('asks for a sign-in that ended while Tavro was closed, unless the user has signed out', async () => {
  let items = [mira, jonas]
  const servers = [{ id: 'home' }]
  vi.stubGlobal('fetch', async (url: string) => {
    if (url.includes('/config')) return Response.json({ servers })
    return Response.json(url.includes('/connections') ? { items } : items[0])
  })
  // Each call stands for one visit. What a visit remembers carries over to the next, so the cases
  // below depend on their order and begin by listing and opening the mailboxes they need.
  const open = async () => {
    const connections = new Connections()
    const stop = connections.start()
    await vi.waitFor(() => expect(connections.state).toMatchObject({ starting: false, sessions: items }))
    await connections.refresh()
    stop()
    return connections
  }
  await open()
  items = [mira]
  const asking = await open()
  const { state } = asking
  expect(state).toMatchObject({ dialogOpen: true, form: { serverId: 'home', username: 'jonas' } })
  expect(state.connectionError).toBe('Sign in again to see the mail of jonas.')
  await asking.refresh()
  // Compares identity, so an equal but newly loaded configuration would fail.
  expect(asking.state.config, 'the form keeps the password that is being typed').toBe(state.config)
  const again = await open()
  expect(again.state.dialogOpen, 'another sign-in ended before this one was renewed').toBe(true)
  // Closing the dialog counts as an answer, so the next visit doesn't ask again.
  again.closeDialog()
  expect((await open()).state.dialogOpen).toBe(false)

  items = [mira, jonas]
  await open()
  // Jonas now has the connection ID that mira had. The mailbox that is asked for is still mira, so
  // a reused ID must not pass for the old sign-in.
  items = [session('default', 'jonas')]
  expect((await open()).state.connectionError).toBe('Sign in again to see the mail of mira.')

  items = [mira, jonas]
  const connections = await open()
  expect(connections.state.dialogOpen).toBe(false)
  await signOut(connections)
  // Mira is missing from the list as in the cases above, but this time the user signed out.
  items = [jonas]
  expect((await open()).state.dialogOpen).toBe(false)

  items = [mira, jonas]
  await open()
  // Neither of the known users is listed any more, unlike above, where one of the two remained.
  items = [session('default', 'tom')]
  expect((await open()).state.dialogOpen, 'somebody else uses this browser').toBe(false)

  items = [mira, { ...jonas, remember: false }]
  await open()
  items = [mira]
  expect((await open()).state.dialogOpen, 'Jonas did not want to stay signed in').toBe(false)

  // The configuration only offers the server 'home', so a sign-in to 'old' couldn't be renewed.
  items = [mira, { ...jonas, serverId: 'old' }]
  await open()
  items = [mira]
  expect((await open()).state.dialogOpen, 'the mail server was removed').toBe(false)
})
