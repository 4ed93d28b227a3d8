/*
 * Runs ShareNotifications against a local mail server with two accounts: Anna shares folders and
 * files through a plain JMAP client, and Ben's notices about them are listed and dismissed. The
 * server is shared by the whole file. Before each test the faults and Ben's notices are cleared,
 * but not the shares themselves, so several tests end by removing a share. Replies that the server
 * wouldn't give by itself are made by rewriting its responses in a custom fetcher.
 */
import { afterAll, beforeEach, expect, test } from 'vitest'
import { startMailServer } from '../../../mailserver/server.ts'
import { TestClient } from '../../../mailserver/test-client.ts'
import type { JsonObject } from '../../../shared/lib/json.ts'
import { FILES } from '../../jmap/capabilities.ts'
import type { Fetcher } from '../../jmap/protocol.ts'
import { connectionFor, withChanges } from '../../jmap/testing.ts'
import { ShareNotifications } from './share-notifications.ts'

/**
 * Anna's 400 files exceed one page of 25 many times over, so the grouping test has to read on
 * beyond the first page.
 */
const [anna, ben] = ['anna', 'ben'].map((name) => ({
  login: `${name}@tavro.test`,
  password: 'tavro',
  displayName: name,
  files: name === 'anna' ? Array.from({ length: 400 }, (_, number) => ({ path: `Films/${number}`, content: '' })) : [],
}))
/**
 * The tests share folders dozens of times in a row, which rate limits could interrupt.
 */
const mail = await startMailServer({ accounts: [anna!, ben!], rateLimits: false })
const [annaId, benId] = [mail.account(anna!.login).id, mail.account(ben!.login).id]
const owner = new TestClient(mail, anna!.login, 'tavro')
owner.using.push(FILES)
afterAll(() => mail.close())
// Without this, a fault or notice left by one test would change the counts in the next one.
beforeEach(() => {
  mail.faults.clear()
  const { shareNotifications } = mail.account(ben!.login)
  for (const { id } of shareNotifications.all()) shareNotifications.remove(id)
})

const folder = (path: string) => mail.account(anna!.login).mailboxAt(path).id
/**
 * The patch path touches only Ben's entry in `shareWith`. Rights of null remove the entry, which
 * creates a notice too.
 */
const share = (path: string, rights: JsonObject | null) =>
  owner.call('Mailbox/set', { update: { [folder(path)]: { [`shareWith/${benId}`]: rights } } })
/**
 * Connects anew on each call, so names cached for an earlier connection aren't available. The
 * first test relies on this.
 */
const notices = async () => new ShareNotifications(await connectionFor(mail, ben!), benId)

/** Returns Ben's service, with changed responses for one method. */
async function withResponses(
  method: string,
  change: (response: JsonObject) => JsonObject,
): Promise<ShareNotifications> {
  // The request really reaches the mail server, so its effects are real. Only what the service
  // gets to see is changed.
  const fetcher: Fetcher = async (url, options) => {
    const reply = await fetch(url, options)
    const body = (await reply.json()) as { methodResponses: [string, JsonObject, string][] }
    // One reply can hold the results of several batched calls. Those of other methods pass through
    // unchanged, with their call ids, so that they can still be matched.
    const methodResponses = body.methodResponses.map(([name, args, id]) => [
      name,
      name === method ? change(args) : args,
      id,
    ])
    return Response.json({ ...body, methodResponses })
  }
  return new ShareNotifications(withChanges(await connectionFor(mail, ben!), { fetcher }), benId)
}

// Follows one folder through its life: shared, listed, no longer shared, and dismissed with a
// wrong revision, a lost response and a retry.
test('lists a shared folder with its name, even after access was removed, and dismisses the notice once', async () => {
  expect(await (await notices()).status()).toEqual({ available: false })
  expect((await (await notices()).list(0, undefined)).items).toEqual([])
  await share('Recipes', { mayReadItems: true })
  // This connection is kept, unlike those from `notices`, so that the name read while the folder
  // was shared is still cached after access is gone.
  const connection = await connectionFor(mail, ben!)
  const updates = () => new ShareNotifications(connection, benId)
  expect(await updates().status()).toEqual({ available: true, newest: expect.any(String) })
  const page = await updates().list(0, undefined)
  expect(page).toMatchObject({
    items: [
      {
        displayName: 'Recipes',
        nameSource: 'current',
        objectAccountId: annaId,
        newRights: { mayReadItems: true },
        // The mail server returns the name of an internal account instead of the person's.
        changedBy: { name: '', email: null },
        accountName: anna!.login,
      },
    ],
    nextPosition: null,
    canDismiss: true,
  })

  // Removing the share adds a second notice about the same folder. Its name can't be read any
  // more.
  await share('Recipes', null)
  const names = (await updates().list(0, undefined)).items.map(({ displayName, nameSource }) => [
    displayName,
    nameSource,
  ])
  // Names are cached by object and not by notice, so one earlier read serves both the grant and
  // the removal.
  expect(names).toEqual(Array(2).fill(['Recipes', 'previous']))
  // A new connection has no cached name, so the label and the id of the folder stand in for it.
  expect((await (await notices()).list(0, undefined)).items[0]).toMatchObject({
    displayName: `Mail folder (${folder('Recipes')})`,
    nameSource: 'unavailable',
    accountName: anna!.login,
  })

  // This is the notice about the grant, from the page that was read before the removal.
  const { id, revision } = page.items[0]!
  const others: string[] = []
  // The revision has a valid form but doesn't match, so the result is a conflict rather than an
  // invalid request.
  await expect(updates().dismiss({ id, revision: 'f'.repeat(64), others })).rejects.toMatchObject({
    code: 'SHARE_NOTICES_CHANGED',
  })
  // The server deletes the notice but the response is lost, so the service can't tell whether it
  // worked.
  mail.faults.add({ at: 'ShareNotification/set', effect: 'apply-then-drop' })
  await expect(updates().dismiss({ id, revision, others })).rejects.toMatchObject({ code: 'SHARE_NOTICE_UNCERTAIN' })
  // The retry finds the notice gone and reports success without writing anything.
  expect(await updates().dismiss({ id, revision, others })).toEqual({ id, dismissed: true, unchanged: true })
  const { items } = await updates().list(0, undefined)
  expect(items).toHaveLength(1)
  // Only the notice about the removal is left. Since this dismissal really deletes it, `unchanged`
  // must be absent.
  expect(await updates().dismiss({ id: items[0]!.id, revision: items[0]!.revision, others })).not.toHaveProperty(
    'unchanged',
  )
})

test('reads a long list page by page, unless it changes', async () => {
  // Grants and removals alternate, since each must change something to create a notice. Count 24
  // is even, so the folder ends up shared.
  for (let count = 0; count < 25; count++) await share('Trips', count % 2 ? null : { mayReadItems: true })
  const updates = await notices()
  const first = await updates.list(0, undefined)
  expect(first.items).toHaveLength(25)
  // A page of exactly 25 counts as full, so a next position is returned although nothing follows.
  expect(first.nextPosition).toBe(25)
  // Stalwart returns position 0 after the end of the list.
  const last = await withResponses('ShareNotification/query', (response) => ({ ...response, position: 0 }))
  expect(await last.list(25, first.queryState)).toMatchObject({ items: [], nextPosition: null })
  // The new notice changes the query state, so the state from the first page no longer fits.
  await share('Trips', null)
  await expect(updates.list(25, first.queryState)).rejects.toMatchObject({ code: 'SHARE_NOTICES_CHANGED' })
  // Each row breaks one rule: a later page needs a state, the position has an upper limit, and it
  // must be whole.
  for (const [position, state] of [
    [25, undefined],
    [1_000_001, 's'],
    [0.5, 's'],
  ] as const)
    await expect(updates.list(position, state)).rejects.toMatchObject({ status: 400, code: 'INVALID_SHARE_NOTICE' })
})

// Of 28 notices, the newest 25 are missing from the first response. `list` must go on to position
// 25 by itself, where it finds the two that remain.
test('lists the other notices after the account of somebody who has shared a lot was deleted', async () => {
  for (let count = 0; count < 28; count++) await share('Trips', count % 2 ? null : { mayReadItems: true })
  const { shareNotifications } = mail.account(ben!.login)
  // Notices are stored oldest first, so indexes 0 and 2 are both beyond the first page of the
  // newest 25.
  const remainingIds = [0, 2].map((index) => shareNotifications.all()[index]!.id)
  // The other notices are dropped from `list` without being added to `notFound`.
  const updates = await withResponses('ShareNotification/get', ({ list, ...response }) => ({
    ...response,
    list: (list as { id: string }[]).filter(({ id }) => remainingIds.includes(id)),
  }))
  const { items, nextPosition } = await updates.list(0, undefined)
  expect(items.map(({ id }) => id)).toEqual(remainingIds.toReversed())
  expect(nextPosition).toBeNull()
})

test('groups a shared folder with all its files, and dismisses them together', async () => {
  const { files } = mail.account(anna!.login)
  const update = (nodes: { id: string }[]) =>
    owner.call('FileNode/set', {
      update: Object.fromEntries(nodes.map(({ id }) => [id, { [`shareWith/${benId}`]: { mayRead: true } }])),
    })
  await share('Letters', { mayReadItems: true })
  const films = files.find('Films')!
  await update([films])
  // The files are shared after their folder, so the folder's notice is the oldest of the group and
  // gives it its name.
  await update([...files.childrenOf(films.id)])
  await share('Letters', null)
  const updates = await notices()
  const { items, nextPosition, queryState } = await updates.list(0, undefined)
  // The newer mailbox notice and 24 file notices fill the first page. Reading on completes the
  // group: 401 file notices, of which 400 are `others`.
  expect(items.map(({ objectType, others }) => [objectType, others.length])).toEqual([
    ['Mailbox', 0],
    ['FileNode', 400],
  ])
  expect(items[1]!.displayName).toBe('Films')
  // The older notice about Letters was read along with the group but held back, so it must come
  // first on the next page.
  expect((await updates.list(nextPosition!, queryState)).items).toMatchObject([{ objectType: 'Mailbox', others: [] }])
  const { id, revision, others } = items[1]!
  await updates.dismiss({ id, revision, others })
  // Of 403 notices, the 401 in the group are deleted and the two about Letters stay.
  expect(mail.account(ben!.login).shareNotifications.all()).toHaveLength(2)
})

test('leaves out what the user has added to a shared folder', async () => {
  const films = mail.account(anna!.login).files.find('Films')!
  const rights = { mayRead: true, mayAddChildren: true }
  await owner.call('FileNode/set', { update: { [films.id]: { [`shareWith/${benId}`]: rights } } })
  const guest = new TestClient(mail, ben!.login, 'tavro')
  await guest.call('FileNode/set', { accountId: annaId, create: { new: { name: 'Ours', parentId: films.id } } })
  // One notice is about the share, the other about the file that Ben has just created himself.
  expect(mail.account(ben!.login).shareNotifications.all()).toHaveLength(2)
  const updates = await notices()
  const { items } = await updates.list(0, undefined)
  expect(items).toMatchObject([{ displayName: 'Films', others: [] }])
  // The status must skip Ben's own notice too, or it would announce an update that the list
  // doesn't show.
  expect(await updates.status()).toEqual({ available: true, newest: items[0]!.id })
})

// Each row spoils one part of an otherwise valid notice: a missing field, a right that isn't a
// boolean, and an id that wasn't requested.
test.each([
  ['without an email address', { changedBy: { name: 'Anna', principalId: null } }],
  ['with an invalid right', { newRights: { mayRead: 'yes' } }],
  ['with another id', { id: 'zz' }],
])('rejects a notice %s', async (_, change) => {
  await share('Letters', { mayReadItems: true })
  const updates = await withResponses('ShareNotification/get', ({ list, ...response }) => ({
    ...response,
    list: (list as JsonObject[]).map((notice) => ({ ...notice, ...change })),
  }))
  await expect(updates.list(0, undefined)).rejects.toMatchObject({ status: 502, code: 'SHARE_NOTICES_INVALID' })
  // Removes the share again, so that the grant in the next row is a change and creates a notice.
  await share('Letters', null)
})

test('cannot dismiss notices in a read-only account', async () => {
  const connection = await connectionFor(mail, ben!)
  // Changes the session of this connection only, in place, before the service looks up its
  // account.
  connection.session.principalAccounts.find(({ id }) => id === benId)!.readOnly = true
  const updates = new ShareNotifications(connection, benId)
  expect(await updates.list(0, undefined)).toMatchObject({ canDismiss: false })
  // An empty action is invalid as well, so the 403 shows that the read-only check comes first.
  await expect(updates.dismiss({})).rejects.toMatchObject({ status: 403, code: 'SHARE_NOTICES_READ_ONLY' })
})
