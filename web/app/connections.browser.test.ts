import { afterEach, expect, test, vi } from 'vitest'
import type { PublicSession } from '../../shared/accounts/session.ts'
import { reportExpired } from '../api/request.ts'
import { addUnsavedWork } from '../lib/unsaved-work.ts'
import { Connections } from './connections.ts'

const session = (connectionId: string, username: string) =>
  ({
    ...{ connectionId, connectionVersion: '1', serverId: 'home', username, primaryAccountId: 'a' },
    accounts: [{ id: 'a', name: username }],
  }) as PublicSession
const mira = session('default', 'mira')
const jonas = session('j'.repeat(22), 'jonas')

afterEach(() => vi.unstubAllGlobals())

test.each([
  ['unsaved work that waits for its mailbox stays', true, undefined],
  ['without any, the mailbox of the notification opens', false, 'jonas'],
])('a notification of another mailbox is clicked after the sign-in has ended: %s', async (_, isHeld, shown) => {
  vi.stubGlobal('fetch', async (url: string) =>
    Response.json(url.includes('/connections') ? { items: [mira, jonas] } : mira),
  )
  const connections = new Connections()
  const end = connections.start()
  await vi.waitFor(() => expect(connections.state).toMatchObject({ starting: false, active: mira }))
  const release = isHeld ? addUnsavedWork() : () => {}
  reportExpired(mira)
  connections.openNotice(jonas, { scope: 's', accountId: 'a', id: 'message' })
  // Whatever would open the mailbox has had its time.
  await new Promise((resolve) => setTimeout(resolve))
  expect(connections.state.active?.username).toBe(shown)
  expect(connections.state.waiting?.session).toEqual(isHeld ? mira : undefined)
  release()
  end()
})

test('what others share or take back is shown when nothing is being written any more', async () => {
  let accounts = mira.accounts
  vi.stubGlobal('fetch', async (url: string) => {
    const now = { ...mira, accounts }
    return Response.json(url.includes('/connections') ? { items: [now] } : now)
  })
  const connections = new Connections()
  const end = connections.start()
  await vi.waitFor(() => expect(connections.state).toMatchObject({ starting: false, active: mira }))
  await connections.showAllInboxes()
  accounts = [...accounts, { ...accounts[0]!, id: 'shared' }]
  const release = addUnsavedWork()
  const renewed = connections.renew(mira)
  await new Promise((resolve) => setTimeout(resolve, 50))
  expect(connections.state.active?.accounts).toHaveLength(1)
  release()
  await renewed
  expect(connections.state.active?.accounts).toHaveLength(2)
  // Who looked at one mailbox still does.
  expect(connections.state.allInboxes).toBe(false)
  end()
})
