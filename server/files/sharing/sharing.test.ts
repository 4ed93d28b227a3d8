/*
 * Runs sharing changes against a simulated mail server and checks both what is stored and what Bob
 * can really open. Each test seeds Ann's files with `start`, changes access through `share`, and
 * then looks at the stored nodes, the downloads or the number of writes. Several tests disturb a
 * change with dropped requests, parallel moves or late uploads. Only the first group also runs on
 * a server of the current form. The others cover the legacy form, where the contents of a folder
 * need updates of their own.
 */
import { afterEach, describe, expect, test } from 'vitest'
import type { SeedFile } from '../../../mailserver/seed.ts'
import type { MailServer } from '../../../mailserver/server.ts'
import type { ShareRights } from '../../../shared/accounts/sharing.ts'
import { inspectFile } from '../browsing/file-collection.ts'
import { readFilePage } from '../browsing/file-page.ts'
import { ANN, BOB, blobStatus, busyFilesOf, fileServer, filesOf, READ } from '../testing.ts'
import { FileActions } from '../writing/file-actions.ts'
import { FileSharing } from './file-sharing.ts'

/**
 * All seeds get this old date, whatever they specify, so a change of access that touches the date
 * of an item can be noticed.
 */
const DATE = new Date('2020-01-01T00:00:00Z')
const WRITE = { ...READ, mayRename: true, mayModifyContent: true }

let server: MailServer
let sharing: FileSharing
// Every test has to call `start`, or this would close a server that is missing or already closed.
afterEach(() => server.close())

async function start(seeds: SeedFile[], isCurrentForm = false): Promise<void> {
  server = await fileServer(
    seeds.map((seed) => ({ ...seed, modified: DATE })),
    isCurrentForm,
  )
  sharing = new FileSharing(await filesOf(server))
}
/**
 * A function rather than a value, because `server` is replaced by each test.
 */
const stored = () => server.account(ANN.login).files
const findFile = (path: string) => stored().find(path)!
const bob = () => server.account(BOB.login).id
/**
 * Counts all write requests since the server was started, not the items changed by them.
 */
const writes = () => server.seen.filter(({ at }) => at === 'FileNode/set').length

/**
 * Reads the current revision first, as `save` refuses a change that is based on an outdated one.
 * Tests that repeat or delay a change keep the returned action and save it themselves.
 */
async function shareAction(path: string, rights: ShareRights | null) {
  const { id, revision } = await sharing.detail(findFile(path).id)
  return { id, revision, principalId: bob(), rights }
}
const share = async (path: string, rights: ShareRights | null) => sharing.save(await shareAction(path, rights))
const canBobOpen = async (...paths: string[]) =>
  Promise.all(paths.map(async (path) => (await blobStatus(server, BOB, findFile(path).blobId)) === 200))

describe.each([false, true])('current form: %s', (isCurrentForm) => {
  test('shares a folder with all its contents until the access is removed', async () => {
    await start(
      [
        { path: 'F/top.txt', content: '1' },
        { path: 'F/a/b/deep.txt', content: '2' },
        { path: 'other.txt', content: '3' },
      ],
      isCurrentForm,
    )
    expect(await share('F', READ)).toEqual({ id: findFile('F').id })
    expect(await canBobOpen('F/top.txt', 'F/a/b/deep.txt', 'other.txt')).toEqual([true, true, false])
    const listed = await readFilePage(await filesOf(server, BOB), { parentId: findFile('F/a/b').id })
    expect(listed.items).toMatchObject([{ name: 'deep.txt', downloadable: true, replaceable: false }])
    // An item that was created in the meantime is shared as well, and that has to end too.
    stored().add({
      ...findFile('F/a'),
      parentId: findFile('F/a').id,
      name: 'later',
      shareWith: new Map(findFile('F/a').shareWith),
    })

    // In the current form, F passes its access on to everything below it. On legacy servers each
    // folder has its own access list, so F/a doesn't inherit anything although Bob can open it.
    const { inherited } = await sharing.detail(findFile('F/a').id)
    expect(inherited).toEqual(isCurrentForm ? [{ id: findFile('F').id, name: 'F' }] : [])
    await share('F', null)
    expect(await canBobOpen('F/top.txt', 'F/a/b/deep.txt')).toEqual([false, false])
    // Nothing in Ann's account is shared with Bob any more, so he can't even open it.
    await expect(filesOf(server, BOB)).rejects.toMatchObject({ code: 'FILES_UNAVAILABLE' })
    expect(
      stored()
        .nodes.all()
        .filter(({ shareWith }) => shareWith.size > 0),
    ).toEqual([])
    // Sharing and unsharing must leave the date of every item as it was.
    expect(
      new Set(
        stored()
          .nodes.all()
          .map(({ modified }) => modified),
      ),
    ).toEqual(new Set([DATE.getTime()]))
  })
})

test('only changes folders to let somebody read, and every file for other rights', async () => {
  // The remainder spreads the files over 12 subfolders with 100 files each.
  const many = Array.from({ length: 1200 }, (_, index) => ({ path: `F/${index % 12}/${index}.txt`, content: 'x' }))
  await start([...many, { path: 'F/own.txt', content: 'x', shareWith: { [BOB.login]: WRITE } }])
  await share('F', READ)
  const sharedNodes = () =>
    stored()
      .nodes.all()
      .filter(({ shareWith }) => shareWith.has(bob()))
  // The 14 nodes are F, its 12 subfolders and own.txt. Reading needs no entry on the other 1200
  // files, since their folder already provides it. One write is for F and one for the subfolders.
  expect([sharedNodes().length, writes()]).toEqual([14, 2])
  // Rights to a single file remain.
  expect(findFile('F/own.txt').shareWith.get(bob())).toEqual(WRITE)

  await share('F', WRITE)
  // Other rights need an entry on each file: F, 12 subfolders, 1200 files and own.txt.
  expect(sharedNodes()).toHaveLength(1214)
  expect(findFile('F/3/3.txt').shareWith.get(bob())).toEqual(WRITE)
  await share('F', READ)
  // This includes own.txt, although its rights had been set separately.
  expect(sharedNodes().filter(({ shareWith }) => shareWith.get(bob())!.mayRename)).toEqual([])
})

test('keeps a subfolder private when the folders above it are shared, moved or copied', async () => {
  await start([
    { path: 'Team/HR/Pay/all.txt', content: 'x' },
    { path: 'Team/HR/Pay/Old/old.txt', content: 'x' },
    { path: 'Team/HR/plan.txt', content: 'x' },
    { path: 'Team/Archive' },
    { path: 'Office' },
  ])
  await share('Team', READ)
  await share('Office', WRITE)
  // Closes Pay for Bob, while HR above it stays open. The rest of the test checks that this
  // survives.
  await share('Team/HR/Pay', null)
  const actions = new FileActions(await filesOf(server))
  const moveOrCopy = async (kind: 'update' | 'copy', path: string, to: string) => {
    // Reads the item again each time, since earlier steps may have changed its revision.
    const { id, revision, name } = (await inspectFile(await filesOf(server), findFile(path).id)).node
    await actions.save({ kind, operationId: crypto.randomUUID(), id, revision, name, parentId: findFile(to).id })
  }
  const canBobOpenIn = (folder: string) =>
    canBobOpen(...['plan.txt', 'Pay/all.txt', 'Pay/Old/old.txt'].map((path) => `${folder}/${path}`))
  expect(await canBobOpenIn('Team/HR')).toEqual([true, false, false])
  const inherited = async (path: string) => (await sharing.detail(findFile(path).id)).inherited.map(({ name }) => name)
  // A folder inherits nothing here, and a file only from its direct parent, so Team isn't listed
  // for plan.txt.
  expect([await inherited('Team/HR/Pay'), await inherited('Team/HR/plan.txt')]).toEqual([[], ['HR']])
  const closedTo = async (path: string) => (await sharing.detail(findFile(path).id)).closedTo
  // Bob can read HR but not Pay, so he is listed with the rights he has for HR.
  expect(await closedTo('Team/HR/Pay')).toMatchObject([{ id: bob(), rights: READ, person: { name: BOB.login } }])
  expect([await closedTo('Team/HR'), await closedTo('Team/HR/Pay/all.txt')]).toEqual([[], []])
  const listAsBob = async (path: string) => readFilePage(await filesOf(server, BOB), { parentId: findFile(path).id })
  expect(await listAsBob('Team/HR/Pay')).toMatchObject({ isClosed: true, items: [] })
  expect((await listAsBob('Team/HR')).isClosed).toBeUndefined()
  await moveOrCopy('update', 'Team/HR', 'Team/Archive')
  expect(await canBobOpenIn('Team/Archive/HR')).toEqual([true, false, false])
  // Bob has some access to Team all the time, so changing his other rights must not open Pay
  // again.
  for (const rights of [WRITE, READ, WRITE]) await share('Team', rights)
  expect(await canBobOpenIn('Team/Archive/HR')).toEqual([true, false, false])
  expect(findFile('Team/Archive/HR/plan.txt').shareWith.get(bob())).toEqual(WRITE)
  await share('Team', READ)
  await moveOrCopy('update', 'Team/Archive/HR', 'Office')
  expect(await canBobOpenIn('Office/HR')).toEqual([true, false, false])
  // Team was back to reading only, so these rights come from Office, the new parent.
  expect(findFile('Office/HR/plan.txt').shareWith.get(bob())).toEqual(WRITE)
  await moveOrCopy('copy', 'Office/HR/Pay', 'Team')
  await moveOrCopy('copy', 'Office/HR/Pay/all.txt', 'Team/Pay')
  await moveOrCopy('copy', 'Office/HR/plan.txt', 'Team')
  expect(await canBobOpen('Team/Pay/all.txt', 'Team/plan.txt')).toEqual([false, true])
  // Sharing it again with a person gives access to everything.
  await share('Office', null)
  // Bob starts without any rights here, unlike in the loop above, so even Pay is opened.
  await share('Office', READ)
  expect(await canBobOpenIn('Office/HR')).toEqual([true, true, true])
})

// Saving takes at least three writes: one for F and several for its 700 files. When access is
// added, F is written first, so 0 interrupts the change at the folder. When it is removed, F comes
// last, so 0 interrupts it at the first files.
test.each([0, 1, 2])(
  'lists everybody with access after an interruption at write %i, and completes the change when it is repeated',
  async (skip) => {
    const seeds = Array.from({ length: 700 }, (_, index) => ({ path: `F/${index}.txt`, content: 'x' }))
    await start(seeds)
    for (const rights of [WRITE, null]) {
      const action = await shareAction('F', rights)
      server.faults.add({ at: 'FileNode/set', skip, effect: 'apply-then-drop' })
      await expect(sharing.save(action)).rejects.toMatchObject({ code: 'FILE_SAVE_UNCERTAIN' })
      const isOpen = (path: string) => findFile(path).shareWith.has(bob())
      const sharedCount = seeds.filter(({ path }) => isOpen(path)).length
      // If Bob can still use any of the files, he has to be listed for F, so that the owner can
      // see it.
      expect(sharedCount === 0 || isOpen('F')).toBe(true)
      // The action still has the old revision. If F was already written, `save` recognizes its own
      // change by the rights stored there, and only completes the contents.
      await sharing.save(action)
      expect([isOpen('F'), seeds.filter(({ path }) => isOpen(path)).length]).toEqual([
        rights !== null,
        rights ? 700 : 0,
      ])
    }
  },
)

test('shares a folder while another program is saving, but not if the access has changed', async () => {
  await start([
    { path: 'F/a/a.txt', content: 'x' },
    { path: 'busy.txt', content: 'x' },
  ])
  // Replaces the instance from `start`, as `share` uses this variable.
  sharing = new FileSharing(await busyFilesOf(server, 'busy.txt'))
  await share('F', READ)
  // Without any disturbance, two writes would do: one for F and one for F/a.
  expect(writes()).toBeGreaterThan(2)
  expect(await canBobOpen('F/a/a.txt')).toEqual([true])
  const action = await shareAction('F', WRITE)
  // The revision covers the whole access list, so an entry for somebody else makes the action
  // outdated too.
  findFile('F').shareWith.set(server.account('cleo@example.org').id, READ)
  await expect(sharing.save(action)).rejects.toMatchObject({ code: 'FILES_CHANGED' })
})

test('removes the access to files with the same name, and makes all of them visible', async () => {
  await start([
    { path: 'F/notes.txt', content: 'x' },
    { path: 'F/Plans/a.txt', content: 'x' },
  ])
  await share('F', WRITE)
  for (const path of ['F/notes.txt', 'F/notes.txt', 'F/Plans']) {
    const { id: _, ...duplicate } = findFile(path)
    // Copies the map as well, or removing Bob from one item would also remove him from its
    // duplicate.
    stored().add({ ...duplicate, shareWith: new Map(duplicate.shareWith) })
  }
  await share('F', null)
  const nodes = stored().nodes.all()
  expect(nodes.filter(({ shareWith }) => shareWith.size > 0)).toEqual([])
  const { items } = await readFilePage(await filesOf(server), { parentId: findFile('F').id })
  // Two copies of notes.txt and one of Plans were added. The update that removes the access also
  // lets the server rename them.
  expect(items.map(({ name }) => name)).toEqual(['notes (2).txt', 'notes (3).txt', 'notes.txt', 'Plans', 'Plans (2)'])
})

test('removes the access to a file that another program was just saving', async () => {
  await start([{ path: 'F/a.txt', content: 'x' }])
  await share('F', WRITE)
  // Taken before the removal, so it still has Bob's access.
  const late = { ...findFile('F/a.txt'), name: 'late.txt', shareWith: new Map(findFile('F/a.txt').shareWith) }
  // Waits until F itself has been changed, which happens after its contents were cleaned up. The
  // file then appears 50 ms later, within the 250 ms before the contents are checked again, so
  // only that second check can find it.
  server.faults.meanwhile = () => {
    if (findFile('F').shareWith.has(bob())) return
    server.faults.meanwhile = undefined
    setTimeout(() => stored().add(late), 50)
  }
  await share('F', null)
  expect([findFile('F/late.txt').shareWith.size, await canBobOpen('F/late.txt')]).toEqual([0, [false]])
})

test('removes the access to items that are just being moved into the folder', async () => {
  const names = Array.from({ length: 10 }, (_, index) => `${index}`)
  await start(['F', ...names].map((name) => ({ path: `${name}/in/a.txt`, content: 'x' })))
  await share('F', WRITE)
  const actions = new FileActions(await filesOf(server))
  // The moves start right here, not in `Promise.all`, so they overlap with the removal. In
  // whichever order they finish, no moved item may keep or receive Bob's access.
  const moves = names.map(async (name) => {
    const { id, revision } = (await inspectFile(await filesOf(server), findFile(name).id)).node
    const action = { kind: 'update', operationId: crypto.randomUUID(), id, revision, name, parentId: findFile('F').id }
    return actions.save(action)
  })
  await Promise.all([share('F', null), ...moves])
  expect(
    stored()
      .nodes.all()
      .filter(({ shareWith }) => shareWith.size > 0),
  ).toEqual([])
})

test('keeps the access to a shared file when its folder is shared without any rights', async () => {
  await start([{ path: 'F/a.txt', content: 'x' }])
  await share('F/a.txt', READ)
  // Without a single granted right, this equals removing somebody who isn't listed. It ends before
  // the contents are looked at, so the separate access to a.txt remains.
  expect(await share('F', { mayRead: false })).toEqual({ id: findFile('F').id, unchanged: true })
  expect(await canBobOpen('F/a.txt')).toEqual([true])
})

test('finds people except the owner, and rejects rights that the server does not support', async () => {
  await start([{ path: 'a.txt', content: 'x' }])
  expect((await sharing.search('bob garcia')).items).toMatchObject([{ id: bob(), name: BOB.login }])
  expect((await sharing.search('ann')).items).toEqual([])
  await expect(share('a.txt', { ...READ, mayModifyContent: true })).rejects.toThrow('also requires Rename')
  // `save` knows this right, but it is missing from the rights that the server reports for the
  // file.
  await expect(share('a.txt', { maySetMetadata: true })).rejects.toThrow('does not support one of these')
  const viewer = new FileSharing(await filesOf(server, ANN))
  await share('a.txt', READ)
  expect((await viewer.detail(findFile('a.txt').id)).entries).toMatchObject([
    { id: bob(), person: { name: BOB.login } },
  ])
  const asBob = new FileSharing(await filesOf(server, BOB))
  // Bob can read the file but not share it.
  await expect(asBob.detail(findFile('a.txt').id)).rejects.toMatchObject({ code: 'FILE_PERMISSION' })
})

test('reports contents that the user is not allowed to share', async () => {
  const [cleo, all] = ['cleo@example.org', { ...WRITE, mayShare: true }]
  await start([
    ...['F', 'F/a'].map((path) => ({ path, shareWith: { [BOB.login]: all, [cleo]: READ } })),
    { path: 'F/Pay/all.txt', content: 'x' },
    // Without the right to rename, the right to share has no effect.
    { path: 'F/Pay', shareWith: { [BOB.login]: { ...READ, mayShare: true }, [cleo]: READ } },
  ])
  const asBob = new FileSharing(await filesOf(server, BOB))
  const { id, revision } = await asBob.detail(findFile('F').id)
  const action = { id, revision, principalId: server.account(cleo).id, rights: null }
  // Thrown only after everything else has been updated, hence the check of the stored access
  // below.
  await expect(asBob.save(action)).rejects.toThrow('not allowed to share some of the items')
  const open = ['F', 'F/a', 'F/Pay'].map((path) => findFile(path).shareWith.has(action.principalId))
  expect(open).toEqual([false, false, true])
})

test('somebody who has left prevents neither new items in a folder nor changes of its access', async () => {
  await start([{ path: 'F/a.txt', content: 'x', shareWith: { [BOB.login]: WRITE } }, { path: 'G' }])
  const folder = findFile('F')
  folder.shareWith.set(bob(), { ...WRITE, mayAddChildren: true })
  // Stores an entry for an id that doesn't belong to any account.
  const leave = () => folder.shareWith.set('gone', WRITE)
  const create = async (user: typeof ANN, ...names: string[]) => {
    const place = (name: string) => ({ kind: 'folder', operationId: crypto.randomUUID(), name, parentId: folder.id })
    return new FileActions(await filesOf(server, user)).saveAll(names.map(place))
  }
  leave()
  // Bob may add items but not change the access of F, so he can't get rid of the outdated entry.
  // The failure is returned as the result of that item instead of being thrown.
  expect(await create(BOB, 'by Bob')).toMatchObject([{ message: expect.stringContaining('Ask its owner') }])
  await Promise.all([create(ANN, 'a', 'b'), create(ANN, 'c')])
  // New folders take over the access of F, except for the person who has left.
  for (const path of ['F/a', 'F/b', 'F/c']) expect([...findFile(path).shareWith.keys()]).toEqual([bob()])
  // Puts the entry in place again, so that the removal of Bob's access has to deal with it as
  // well.
  leave()
  await share('F', null)
  expect([...folder.shareWith.keys()]).toEqual([])
})

test('reports how many people an item can be shared with', async () => {
  await start([{ path: 'F/a.txt', content: 'x' }])
  // Written directly to the store, so the guests need no accounts. Bob would be the eleventh
  // person.
  for (let count = 0; count < 10; count++) findFile('F').shareWith.set(`guest${count}`, READ)
  await expect(share('F', READ)).rejects.toThrow('with up to 10 people')
})
