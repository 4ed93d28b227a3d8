/*
 * Checks reading, searching and saving the access list of a folder against a mail server that runs
 * inside the test process. Most tests follow the same path: they read the detail of a folder, take
 * its revision, save a grant or removal with that revision, and then look into the server's store
 * to see who really has access. The server and Anna's connection are shared by all tests, so each
 * test works on a folder of its own and a grant cannot leak into another test. Faults injected
 * into the server stand for lost responses and for other people's simultaneous changes.
 */
import { afterAll, beforeEach, describe, expect, test } from 'vitest'
import { startMailServer } from '../../../mailserver/server.ts'
import { MAILBOX_RIGHTS } from '../../../mailserver/store/account.ts'
import { allRights } from '../../../mailserver/store/sharing.ts'
import type { ShareDetail } from '../../../shared/accounts/sharing.ts'
import { connectionFor, withChanges } from '../../jmap/testing.ts'
import { ReadOnlyJmap } from '../reading/read-only-jmap.ts'
import { mailboxSharing } from './mailbox-sharing.ts'

const [anna, ben, cleo] = ['anna', 'ben', 'cleo'].map((name) => ({
  login: `${name}@tavro.test`,
  password: 'tavro',
  displayName: name,
}))
const mail = await startMailServer({ accounts: [anna!, ben!, cleo!], rateLimits: false })
// Anna therefore has two accounts, each of which lists the same directory.
mail.account(cleo!.login).mailboxAt('Club').shareWith.set(mail.account(anna!.login).id, allRights(MAILBOX_RIGHTS))
/**
 * Connected only after Cleo's folder is shared, so that Anna's session can already list both
 * accounts.
 */
const connection = await connectionFor(mail, anna!)
const accountId = mail.account(anna!.login).id
// Faults belong to the shared server, so one left over from a test would hit the requests of the
// next.
beforeEach(() => mail.faults.clear())
afterAll(() => mail.close())

/**
 * Builds a new object for each call, so that nothing is carried from one request to the next
 * except the revision that a test passes on itself.
 */
const sharing = () => mailboxSharing(connection, accountId)
/**
 * No setup creates the folders that the tests name. Asking for a path is enough to have one.
 */
const folder = (path: string) => mail.account(anna!.login).mailboxAt(path)
const principal = (user = ben!) => mail.account(user.login).id
/**
 * Reads the server's store instead of asking through the connection, so it shows the real state
 * even after a save that reported a failure.
 */
const readers = (path: string) => [...folder(path).shareWith].map(([id]) => id)

/** All rights of a folder, some of them granted. */
function rights(detail: ShareDetail, ...granted: string[]) {
  // Names each right of the folder, with false for those not granted, because a save with a
  // missing right is rejected. With only mayReadItems granted, that one is true and all others are
  // false.
  return Object.fromEntries(detail.rights.map((right) => [right, granted.includes(right)]))
}

test('shares a folder with exactly the granted rights, and removes them again', async () => {
  const { id } = folder('Recipes')
  // The spaces and the full stop around the address must not prevent the match.
  const { items } = await sharing().search(id, ` ${ben!.login}. `)
  expect(items).toEqual([{ id: principal(), name: ben!.login, email: ben!.login, type: 'individual' }])

  const emptyDetail = await sharing().detail(id)
  expect(emptyDetail).toMatchObject({ name: 'Recipes', entries: [], directoryNotice: '' })
  const grant = {
    id,
    revision: emptyDetail.revision,
    principalId: principal(),
    rights: rights(emptyDetail, 'mayReadItems'),
  }
  expect(await sharing().save(grant)).toEqual({ id })
  // The revision is outdated by now, but the list already is as requested, so the repetition
  // succeeds without a write.
  expect(await sharing().save(grant)).toEqual({ id, unchanged: true })
  // Ben opens Anna's account with his own connection and sees only the one folder that is shared
  // with him.
  const { items: sharedFolders } = await new ReadOnlyJmap(await connectionFor(mail, ben!), accountId).mailboxes()
  expect(sharedFolders).toMatchObject([{ name: 'Recipes', myRights: { mayReadItems: true, mayAddItems: false } }])

  const changedDetail = await sharing().detail(id)
  expect(changedDetail.entries).toMatchObject([{ id: principal(), person: { email: ben!.login } }])
  // Null takes the person off the list, which differs from a set of rights that are all false.
  const removal = { id, revision: changedDetail.revision, principalId: principal(), rights: null }
  // With the revision from before the grant, the removal would be a real change based on an
  // outdated list, so it is refused.
  await expect(sharing().save({ ...removal, revision: emptyDetail.revision })).rejects.toMatchObject({
    code: 'MAILBOX_SHARING_CHANGED',
  })
  await sharing().save(removal)
  expect(readers('Recipes')).toEqual([])
  expect(await sharing().save(removal)).toEqual({ id, unchanged: true })
})

test('reports that everyone who can add messages can also read all of them on Stalwart', async () => {
  const addersReadAll = async (legacyCalendarAlerts: boolean) => {
    // Only this session field differs between the two calls, so it alone decides the result.
    const changedConnection = withChanges(connection, { session: { ...connection.session, legacyCalendarAlerts } })
    return (await mailboxSharing(changedConnection, accountId).detail(folder('Club').id)).addersReadAll
  }
  // The field is absent rather than false when there is nothing to report.
  expect([await addersReadAll(true), await addersReadAll(false)]).toEqual([true, undefined])
})

test('changes the access of others although two of the people who had access have left', async () => {
  const { id, shareWith } = folder('Left')
  // These names belong to no account on the server, like entries of people who were deleted.
  for (const name of ['gone1', 'gone2']) shareWith.set(name, allRights(MAILBOX_RIGHTS))
  const detail = await sharing().detail(id)
  const grant = { id, revision: detail.revision, principalId: principal(), rights: rights(detail, 'mayReadItems') }
  expect(await sharing().save(grant)).toEqual({ id })
  // Saving also drops the two entries without an account. Only Ben remains.
  expect(readers('Left')).toEqual([principal()])
})

test('succeeds when repeated after a lost response', async () => {
  const { id } = folder('Trips')
  const detail = await sharing().detail(id)
  const grant = { id, revision: detail.revision, principalId: principal(), rights: rights(detail, 'mayReadItems') }
  // The server carries out the write but its response never arrives, so the client cannot know the
  // outcome.
  mail.faults.add({ at: 'Mailbox/set', effect: 'apply-then-drop' })
  await expect(sharing().save(grant)).rejects.toMatchObject({ code: 'MAILBOX_SHARING_UNCERTAIN' })
  // The same grant with the same old revision finds its own result in place and reports no change.
  expect(await sharing().save(grant)).toEqual({ id, unchanged: true })
  expect(readers('Trips')).toEqual([principal()])
})

test('keeps a removal that somebody else makes at the same time', async () => {
  const { id, shareWith } = folder('Plans')
  shareWith.set(principal(), allRights(MAILBOX_RIGHTS))
  const detail = await sharing().detail(id)
  // Ben's entry disappears when the write reaches the server, after the detail was read. Writing
  // back the whole list from that detail would give him access again.
  mail.faults.meanwhile = (method) => method === 'Mailbox/set' && shareWith.delete(principal())
  await sharing().save({
    id,
    revision: detail.revision,
    principalId: principal(cleo),
    rights: rights(detail, 'mayReadItems'),
  })
  expect(readers('Plans')).toEqual([principal(cleo)])
})

test('rejects invalid requests without a change', async () => {
  const { id } = folder('Private')
  const detail = await sharing().detail(id)
  // Splits off one right, so that the rest is a set with exactly one right missing. The valid
  // grant below puts both parts together again.
  const { mayReadItems, ...incomplete } = rights(detail, 'mayReadItems')
  const grant = { id, revision: detail.revision, principalId: principal(), rights: { mayReadItems, ...incomplete } }
  // Each change replaces or adds one field of a valid grant, so the code can only come from that
  // field. Among the cases are one half of a linked pair (maySetSeen without maySetKeywords),
  // undefined rights, which do not count as a removal, and sharing with the account's owner
  // herself.
  for (const [change, code] of [
    [{ rights: incomplete }, 'INVALID_MAILBOX_SHARING'],
    [{ rights: { ...grant.rights, mayFly: true } }, 'INVALID_MAILBOX_SHARING'],
    [{ rights: rights(detail, 'mayReadItems', 'maySetSeen') }, 'INVALID_MAILBOX_SHARING'],
    [{ rights: undefined }, 'INVALID_MAILBOX_SHARING'],
    [{ extra: 1 }, 'INVALID_MAILBOX_SHARING'],
    [{ principalId: accountId }, 'MAILBOX_SHARING_PERMISSION'],
    [{ principalId: 'nobody' }, 'MAILBOX_SHARING_PERMISSION'],
    [{ id: 'gone' }, 'MAILBOX_SHARING_CHANGED'],
  ] as const)
    await expect(sharing().save({ ...grant, ...change }), code).rejects.toMatchObject({ code })
  // Without its spaces, this query is a single letter, which is too short to search for.
  await expect(sharing().search(id, ' b ')).rejects.toMatchObject({ code: 'INVALID_MAILBOX_SHARING' })
  expect(readers('Private')).toEqual([])
})

describe('without a directory', () => {
  test('existing access can be changed, but nobody added', async () => {
    const { id } = folder('Old list')
    const open = await sharing().detail(id)
    const grant = { id, revision: open.revision, principalId: principal(), rights: rights(open, 'mayReadItems') }
    // Ben must be on the list before the directory is taken away, since nobody can be added
    // afterwards.
    await sharing().save(grant)

    // The same account on the same server, but with a session that names no account to look people
    // up in.
    const closed = mailboxSharing(
      withChanges(connection, { session: { ...connection.session, principalAccounts: [] } }),
      accountId,
    )
    const detail = await closed.detail(id)
    expect(detail.directoryNotice).toBe(
      'This connection does not provide a directory for sharing. Existing access can still be removed.',
    )
    // Without a directory, only the id is known, so the name is made from it and the address stays
    // empty.
    expect(detail.entries[0]?.person).toEqual({
      id: principal(),
      name: `Account ${principal()}`,
      email: '',
      type: 'unknown',
    })
    // Both requests below use the same current revision, so the refusal of Cleo is due to the
    // directory and not to an outdated list.
    const next = { ...grant, revision: detail.revision }
    await expect(closed.save({ ...next, principalId: principal(cleo) })).rejects.toMatchObject({
      code: 'MAILBOX_DIRECTORY_UNAVAILABLE',
    })
    expect(await closed.save({ ...next, rights: null })).toEqual({ id })
    expect(readers('Old list')).toEqual([])
  })
})
