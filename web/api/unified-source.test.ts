/*
 * Tests the combined mailbox through the source object that `twoAccounts` builds on test servers.
 * A test steers a server by changing `messages` or by setting a `beforeResponse` hook, which runs
 * before the server answers and can reject, abort or add mail. Pages depend on each other: a next
 * page needs the position and `queryState` of an earlier one, and `readAll` follows that chain to
 * its end. Each test builds its own accounts, so no hook or message carries over to the next.
 */
import { expect, test } from 'vitest'
import type { MembershipAction, MessageActionResult } from '../../shared/mail/organizing.ts'
import type { MeetingMembers } from './meetings.ts'
import type { MailMessage } from './message.ts'
import { listedMessageCrashId } from './message-display-error.ts'
import { ApiError } from './request.ts'
import type { LiveSource, MailPage, MailQuery } from './source.ts'
import { minutesAgo, twoAccounts } from './test-accounts.ts'
import type { TestServer } from './test-server.ts'
import { UNIFIED_INBOX_ID, unifiedId } from './unified-accounts.ts'

/**
 * Has neither a position nor a `queryState`, so it starts a new list.
 */
const ALL: MailQuery = { mailboxId: UNIFIED_INBOX_ID, query: '', search: {}, filter: 'all', reverse: false }

/**
 * Collects the rows of all pages in the order they arrive. It also returns the last page, whose
 * `total` and `sourceErrors` describe the list once everything has been read.
 */
async function readAll(source: LiveSource, query = ALL): Promise<{ rows: MailMessage[]; last: MailPage }> {
  const rows: MailMessage[] = []
  // The first round spreads an empty object, so it requests the query as given. Only a null
  // `nextPosition` ends the loop.
  for (let next: Partial<MailQuery> = {}; ; ) {
    const last = await source.page({ ...query, ...next })
    rows.push(...last.items)
    if (last.nextPosition === null) return { rows, last }
    next = { position: last.nextPosition, queryState: last.queryState }
  }
}

test('merges two inboxes of 120 messages into one of 240, newest first', async () => {
  const { source } = twoAccounts()
  const { rows, last } = await readAll(source)
  // One message per minute is expected, from 0 to 239, so a gap, a repeated row or a wrong merge
  // order fails here.
  expect(rows.map(({ receivedAt }) => receivedAt)).toEqual(Array.from({ length: 240 }, (_, index) => minutesAgo(index)))
  expect(new Set(rows.map(({ id }) => id)).size).toBe(240)
  expect(last).toMatchObject({ total: 240, sourceErrors: [] })
})

test("a canceled page can be requested again, a loaded one can't", async () => {
  const { source, work } = twoAccounts()
  const first = await source.page(ALL)
  // Positions count rows of the merged list. With pages of 50, the third page starts at 100, and
  // its first row is 100 minutes old.
  const second = { ...ALL, position: 50, queryState: first.queryState }
  const third = { ...second, position: 100 }
  await source.page(second)

  const leave = new AbortController()
  // Aborts while the third page is already being loaded, not before the request starts.
  work.beforeResponse.page = () => leave.abort()
  await expect(source.page(third, leave.signal)).rejects.toThrow(leave.signal.reason)
  work.beforeResponse.page = () => {}
  expect((await source.page(third)).items[0]?.receivedAt).toBe(minutesAgo(100))
  // The retry above has delivered this page, so the list has moved on and the same position is
  // refused.
  await expect(source.page(third)).rejects.toMatchObject({ status: 409, code: 'UNIFIED_PAGE_CHANGED' })
})

test.each([
  ['that cannot be reached', new ApiError(503, 'CONNECTION_FAILED', 'No way.')],
  ['signed in again elsewhere', new ApiError(409, 'CONNECTION_CHANGED', 'Signed in elsewhere.')],
])('reports an account %s, and lists the others', async (_, error) => {
  const { source, work } = twoAccounts()
  const fail = () => Promise.reject(error)
  work.beforeResponse.page = fail
  const { rows, last } = await readAll(source)
  expect(rows).toHaveLength(120)
  // 120 rows were read, but `total` is null rather than 120, because the messages of the failing
  // account could not be counted.
  expect(last).toMatchObject({ total: null, sourceErrors: [{ name: 'Work', message: error.message }] })
  // A folder of the failing account has no other account to show instead, so here the error
  // rejects the page.
  await expect(source.page({ ...ALL, mailboxId: unifiedId('Work', 'inbox') })).rejects.toThrow(error.message)

  // The `mailboxes` hook is not set yet, so the folders load once. After that, a failed reload
  // must keep them in the list.
  const folders = await source.mailboxes()
  work.beforeResponse.mailboxes = fail
  expect(await source.mailboxes()).toEqual(folders)
  expect(source.unified?.folderAccounts()[1]).toMatchObject({ canManage: false, error: error.message })
  expect((await readAll(source)).last.sourceErrors).toEqual([{ name: 'Work', message: error.message }])
})

test('writes new messages in the default account or, if its sign-in has ended, in another one', async () => {
  const { source, home, peers } = twoAccounts()
  home.beforeResponse.mailboxes = () => Promise.reject(new ApiError(401, 'NOT_SIGNED_IN', 'Sign in.'))
  await source.mailboxes()
  // `peers[0]` is the default account, so the choice falls on the other one until the default
  // account loads again.
  expect(source.unified?.newMessageAccount()?.source).toBe(peers[1]?.source)
  home.beforeResponse.mailboxes = () => {}
  await source.mailboxes()
  expect(source.unified?.newMessageAccount()?.source).toBe(peers[0]?.source)
})

test.each(['PERMISSION_DENIED', 'INVALID_ACCOUNT'])(
  'leaves out an account that is no longer shared (%s)',
  async (code) => {
    const { source, work } = twoAccounts()
    const folders = await source.mailboxes()
    const fail = () => Promise.reject(new ApiError(403, code, 'No.'))
    Object.assign(work.beforeResponse, { page: fail, mailboxes: fail })
    // Unlike an account that can't be reached, this one loses its folders.
    expect((await source.mailboxes()).length).toBeLessThan(folders.length)
    // `total` is a number again and no error is listed, because the account no longer counts as
    // part of the list.
    expect((await readAll(source)).last).toMatchObject({ total: 120, sourceErrors: [] })
  },
)

test('continues a list while new mail arrives', async () => {
  const { source, work } = twoAccounts()
  const messageCount = work.messages.length
  // Each page request to this account first adds a message at the top, which shifts its older
  // messages by one place.
  work.beforeResponse.page = () => arriveAt(work, 1)
  const { rows } = await readAll(source)
  expect(work.messages.length).toBeGreaterThan(messageCount)
  // The late messages are dated in the future, so this keeps the 240 original ones. They must
  // still come without gaps or repeats.
  const old = rows.filter(({ receivedAt }) => receivedAt <= minutesAgo(0))
  expect(old.map(({ receivedAt }) => receivedAt)).toEqual(Array.from({ length: 240 }, (_, index) => minutesAgo(index)))
})

test('rejects the next page of a list that has changed a lot', async () => {
  const { source, work } = twoAccounts()
  const first = await source.page(ALL)
  const next = { ...ALL, position: 50, queryState: first.queryState }
  const second = await source.page(next)
  // 100 arrivals are two whole pages, unlike the single ones in the test above, so the old
  // position can't be continued.
  arriveAt(work, 100)
  await expect(source.page({ ...next, position: second.nextPosition! })).rejects.toMatchObject({ status: 409 })
})

/** Adds messages that are newer than all others. */
function arriveAt(server: TestServer, count: number): void {
  // Numbering from the current length keeps ids unique over several calls. With 120 messages, the
  // first call adds `late 120`, dated 120 minutes ahead, and the next one adds `late 121`, which
  // is newer still.
  const { length } = server.messages
  const [any] = server.messages
  const late = Array.from({ length: count }, (_, index) => length + index)
  server.change((messages) => [
    ...late.map((number) => ({
      ...any!,
      id: `late ${number}`,
      threadId: `late ${number}`,
      receivedAt: minutesAgo(-number),
    })),
    ...messages,
  ])
}

test('opens a message while another mailbox does not respond', async () => {
  const { source, peers } = twoAccounts(3)
  const message = (await source.page(ALL)).items.find(({ origin }) => origin?.key === 'Home')!
  // Resolves once the second account has been asked for its folders. The promise that account gets
  // back never settles.
  const requested = new Promise<void>((resolve) => {
    peers[1]!.source.mailboxes = () => new Promise(() => resolve())
  })
  // Not awaited, because this call can't finish. The message below has to open while it is
  // pending.
  source.mailboxes()
  await requested
  await expect(source.message!(message.id)).resolves.toMatchObject({ id: message.id })
})

test('returns a message with the ids that it has in its own account', async () => {
  const { source, peers } = twoAccounts(3)
  const message = (await source.page(ALL)).items.find(({ origin }) => origin?.key === 'Home')!
  // Splits the combined id into the source of its account and the id used there.
  const { id } = source.unified!.owner(message.id)
  expect(source.unified!.ownMessage(message)).toMatchObject(await peers[0]!.source.message(id))
})

test('changes a message in its account', async () => {
  const { source, work } = twoAccounts(3)
  const folders = await source.mailboxes()
  const folderOf = (account: string, role: string) =>
    folders.find((box) => box.originKey === account && box.role === role)!.id
  const message = (await source.page(ALL)).items.find(({ origin }) => origin?.key === 'Work')!
  // Uses combined ids throughout: for the message, the folder it is expected in and the target.
  // The source has to translate them for the account.
  const restore = async (folderId: string) => {
    const expectedMailboxIds = [folderOf('Work', 'inbox')]
    const action = {
      kind: 'restore',
      id: message.id,
      expectedMailboxIds,
      targetIds: [folderId],
    } satisfies MembershipAction
    const [result] = await source.membership!([action])
    return result as MessageActionResult
  }

  // The target belongs to another account. The refusal must leave the message in its inbox, or
  // `expectedMailboxIds` would be wrong for the next call.
  await expect(restore(folderOf('Home', 'archive'))).rejects.toThrow('Choose a folder in this message’s mailbox.')
  const archived = folderOf('Work', 'archive')
  const result = await restore(archived)
  expect(result).toMatchObject({ id: message.id, mailboxIds: { [archived]: true } })
  // The server knows the folder by its own id, `archive`, while the result above names it by the
  // combined id.
  expect(work.messages.filter(({ mailboxIds }) => mailboxIds.archive)).toHaveLength(1)
  expect(source.unified?.inMailbox({ ...message, mailboxIds: result.mailboxIds }, UNIFIED_INBOX_ID)).toBe(false)
  expect((await readAll(source, { ...ALL, mailboxId: archived })).rows.map(({ id }) => id)).toEqual([message.id])
})

test('handles the meeting of a message through its account, with the id that it has there', async () => {
  const { source, peers } = twoAccounts(3)
  const [message] = (await source.page(ALL)).items.filter(({ origin }) => origin?.key === 'Work')
  const selection = { messageId: message!.id, partId: '', sourceRevision: 'r' }
  // The account has no `meetings` yet, so the call is refused before anything is forwarded.
  await expect(source.meetings!.updateCalendarMail('c', selection, [])).rejects.toThrow('Calendar mail is unavailable.')

  const requests: unknown[][] = []
  const record = async (...args: unknown[]) => requests.push(args)
  // Works after the source was created, because `meetings` is read from the account at each call.
  peers[1]!.source.meetings = { calendarMail: record, updateCalendarMail: record } as unknown as MeetingMembers
  await source.meetings!.calendarMail(message!.id, '', 'c')
  await source.meetings!.updateCalendarMail('c', selection, [])
  // A combined id is a JSON array that ends with the account's own id. That id must arrive both as
  // an argument and inside the selection, with the other values unchanged.
  const messageId = JSON.parse(message!.id).at(-1)
  expect(requests).toEqual([
    [messageId, '', 'c'],
    ['c', { ...selection, messageId }, []],
  ])
})

test('a message has the same crash id in the combined inbox and in its own', () => {
  const { source, peers } = twoAccounts()
  const [home] = peers as [(typeof peers)[0]]
  // No page or folder is loaded first, so the two crash ids must match on the basis of the ids
  // alone.
  expect(listedMessageCrashId(source, unifiedId(home.key, 'm1'), '2')).toBe(
    listedMessageCrashId(home.source, 'm1', '2'),
  )
})
