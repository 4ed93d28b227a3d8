import { afterEach, describe, expect, test } from 'vitest'
import type { SeedFile } from '../../../mailserver/seed.ts'
import type { MailServer } from '../../../mailserver/server.ts'
import type { ShareRights } from '../../../shared/accounts/sharing.ts'
import { inspectFile } from '../browsing/chosen-files.ts'
import { filePage } from '../browsing/file-page.ts'
import { ANN, BOB, blobStatus, busyFilesOf, fileServer, filesOf, READ } from '../testing.ts'
import { FileActions } from '../writing/file-actions.ts'
import { FileSharing } from './file-sharing.ts'

const DATE = new Date('2020-01-01T00:00:00Z')
const WRITE = { ...READ, mayRename: true, mayModifyContent: true }

let server: MailServer
let sharing: FileSharing
afterEach(() => server.close())

async function start(seeds: SeedFile[], isNewer = false): Promise<void> {
  server = await fileServer(
    seeds.map((seed) => ({ ...seed, modified: DATE })),
    isNewer,
  )
  sharing = new FileSharing(await filesOf(server))
}
const stored = () => server.account(ANN.login).files
const held = (path: string) => stored().find(path)!
const bob = () => server.account(BOB.login).id
const writes = () => server.seen.filter(({ at }) => at === 'FileNode/set').length

async function shareAction(path: string, rights: ShareRights | null) {
  const { id, revision } = await sharing.detail(held(path).id)
  return { id, revision, principalId: bob(), rights }
}
const share = async (path: string, rights: ShareRights | null) => sharing.save(await shareAction(path, rights))
const opens = async (...paths: string[]) =>
  Promise.all(paths.map(async (path) => (await blobStatus(server, BOB, held(path).blobId)) === 200))

describe.each([false, true])('in the newer form: %s', (isNewer) => {
  test('a shared folder is open with all that lies in it, until its access is taken back', async () => {
    await start(
      [
        { path: 'F/top.txt', content: '1' },
        { path: 'F/a/b/deep.txt', content: '2' },
        { path: 'other.txt', content: '3' },
      ],
      isNewer,
    )
    expect(await share('F', READ)).toEqual({ id: held('F').id })
    expect(await opens('F/top.txt', 'F/a/b/deep.txt', 'other.txt')).toEqual([true, true, false])
    const seen = await filePage(await filesOf(server, BOB), { parentId: held('F/a/b').id })
    expect(seen.items).toMatchObject([{ name: 'deep.txt', downloadable: true, replaceable: false }])
    // What is made meanwhile is as open, and has to close as well.
    stored().add({ ...held('F/a'), parentId: held('F/a').id, name: 'later', shareWith: new Map(held('F/a').shareWith) })

    const { inherited } = await sharing.detail(held('F/a').id)
    expect(inherited).toEqual(isNewer ? [{ id: held('F').id, name: 'F' }] : [])
    await share('F', null)
    expect(await opens('F/top.txt', 'F/a/b/deep.txt')).toEqual([false, false])
    await expect(filesOf(server, BOB)).rejects.toMatchObject({ code: 'FILES_UNAVAILABLE' })
    expect(
      stored()
        .nodes.all()
        .filter(({ shareWith }) => shareWith.size > 0),
    ).toEqual([])
    expect(
      new Set(
        stored()
          .nodes.all()
          .map(({ modified }) => modified),
      ),
    ).toEqual(new Set([DATE.getTime()]))
  })
})

test('reading is given by folders alone; more rights, and less of them, reach every file', async () => {
  const many = Array.from({ length: 1200 }, (_, index) => ({ path: `F/${index % 12}/${index}.txt`, content: 'x' }))
  await start([...many, { path: 'F/own.txt', content: 'x', shareWith: { [BOB.login]: WRITE } }])
  await share('F', READ)
  const named = () =>
    stored()
      .nodes.all()
      .filter(({ shareWith }) => shareWith.has(bob()))
  expect([named().length, writes()]).toEqual([14, 2])
  // What was given on a single file before stays.
  expect(held('F/own.txt').shareWith.get(bob())).toEqual(WRITE)

  await share('F', WRITE)
  expect(named()).toHaveLength(1214)
  expect(held('F/3/3.txt').shareWith.get(bob())).toEqual(WRITE)
  await share('F', READ)
  expect(named().filter(({ shareWith }) => shareWith.get(bob())!.mayRename)).toEqual([])
})

test('who was taken off something in a shared folder stays off, whatever happens to the folders above', async () => {
  await start([
    { path: 'Team/HR/Pay/all.txt', content: 'x' },
    { path: 'Team/HR/Pay/Old/old.txt', content: 'x' },
    { path: 'Team/HR/plan.txt', content: 'x' },
    { path: 'Team/Archive' },
    { path: 'Office' },
  ])
  await share('Team', READ)
  await share('Office', WRITE)
  await share('Team/HR/Pay', null)
  const actions = new FileActions(await filesOf(server))
  const put = async (kind: 'update' | 'copy', path: string, to: string) => {
    const { id, revision, name } = (await inspectFile(await filesOf(server), held(path).id)).node
    await actions.save({ kind, operationId: crypto.randomUUID(), id, revision, name, parentId: held(to).id })
  }
  const opensIn = (folder: string) =>
    opens(...['plan.txt', 'Pay/all.txt', 'Pay/Old/old.txt'].map((path) => `${folder}/${path}`))
  expect(await opensIn('Team/HR')).toEqual([true, false, false])
  const inherited = async (path: string) => (await sharing.detail(held(path).id)).inherited.map(({ name }) => name)
  expect([await inherited('Team/HR/Pay'), await inherited('Team/HR/plan.txt')]).toEqual([[], ['HR']])
  const closedTo = async (path: string) => (await sharing.detail(held(path).id)).closedTo
  expect(await closedTo('Team/HR/Pay')).toMatchObject([{ id: bob(), rights: READ, person: { name: BOB.login } }])
  expect([await closedTo('Team/HR'), await closedTo('Team/HR/Pay/all.txt')]).toEqual([[], []])
  const seen = async (path: string) => filePage(await filesOf(server, BOB), { parentId: held(path).id })
  expect(await seen('Team/HR/Pay')).toMatchObject({ isClosed: true, items: [] })
  expect((await seen('Team/HR')).isClosed).toBeUndefined()
  await put('update', 'Team/HR', 'Team/Archive')
  expect(await opensIn('Team/Archive/HR')).toEqual([true, false, false])
  for (const rights of [WRITE, READ, WRITE]) await share('Team', rights)
  expect(await opensIn('Team/Archive/HR')).toEqual([true, false, false])
  expect(held('Team/Archive/HR/plan.txt').shareWith.get(bob())).toEqual(WRITE)
  await share('Team', READ)
  await put('update', 'Team/Archive/HR', 'Office')
  expect(await opensIn('Office/HR')).toEqual([true, false, false])
  expect(held('Office/HR/plan.txt').shareWith.get(bob())).toEqual(WRITE)
  await put('copy', 'Office/HR/Pay', 'Team')
  await put('copy', 'Office/HR/Pay/all.txt', 'Team/Pay')
  await put('copy', 'Office/HR/plan.txt', 'Team')
  expect(await opens('Team/Pay/all.txt', 'Team/plan.txt')).toEqual([false, true])
  // Who comes anew gets all.
  await share('Office', null)
  await share('Office', READ)
  expect(await opensIn('Office/HR')).toEqual([true, true, true])
})

test.each([0, 1, 2])(
  'access whose change broke off after %i writes is never hidden, and is finished by a repeat',
  async (skip) => {
    const seeds = Array.from({ length: 700 }, (_, index) => ({ path: `F/${index}.txt`, content: 'x' }))
    await start(seeds)
    for (const rights of [WRITE, null]) {
      const action = await shareAction('F', rights)
      server.faults.add({ at: 'FileNode/set', skip, effect: 'apply-then-drop' })
      await expect(sharing.save(action)).rejects.toMatchObject({ code: 'FILE_SAVE_UNCERTAIN' })
      const isOpen = (path: string) => held(path).shareWith.has(bob())
      const below = seeds.filter(({ path }) => isOpen(path)).length
      expect(below === 0 || isOpen('F')).toBe(true)
      await sharing.save(action)
      expect([isOpen('F'), seeds.filter(({ path }) => isOpen(path)).length]).toEqual([
        rights !== null,
        rights ? 700 : 0,
      ])
    }
  },
)

test('sharing goes on while somebody else saves, and stops when the access has changed', async () => {
  await start([
    { path: 'F/a/a.txt', content: 'x' },
    { path: 'busy.txt', content: 'x' },
  ])
  sharing = new FileSharing(await busyFilesOf(server, 'busy.txt'))
  await share('F', READ)
  expect(writes()).toBeGreaterThan(2)
  expect(await opens('F/a/a.txt')).toEqual([true])
  const action = await shareAction('F', WRITE)
  held('F').shareWith.set(server.account('cleo@example.org').id, READ)
  await expect(sharing.save(action)).rejects.toMatchObject({ code: 'FILES_CHANGED' })
})

test('of several files that got one name at one moment, none stays open and all are seen again', async () => {
  await start([
    { path: 'F/notes.txt', content: 'x' },
    { path: 'F/Plans/a.txt', content: 'x' },
  ])
  await share('F', WRITE)
  for (const path of ['F/notes.txt', 'F/notes.txt', 'F/Plans']) {
    const { id: _, ...twin } = held(path)
    stored().add({ ...twin, shareWith: new Map(twin.shareWith) })
  }
  await share('F', null)
  const nodes = stored().nodes.all()
  expect(nodes.filter(({ shareWith }) => shareWith.size > 0)).toEqual([])
  const { items } = await filePage(await filesOf(server), { parentId: held('F').id })
  expect(items.map(({ name }) => name)).toEqual(['Plans', 'Plans (2)', 'notes (2).txt', 'notes (3).txt', 'notes.txt'])
})

test('what another program was just saving when access ended stays open to nobody', async () => {
  await start([{ path: 'F/a.txt', content: 'x' }])
  await share('F', WRITE)
  const late = { ...held('F/a.txt'), name: 'late.txt', shareWith: new Map(held('F/a.txt').shareWith) }
  server.faults.meanwhile = () => {
    if (held('F').shareWith.has(bob())) return
    server.faults.meanwhile = undefined
    setTimeout(() => stored().add(late), 50)
  }
  await share('F', null)
  expect([held('F/late.txt').shareWith.size, await opens('F/late.txt')]).toEqual([0, [false]])
})

test('what moves into a folder while its access ends stays open to nobody', async () => {
  const names = Array.from({ length: 10 }, (_, index) => `${index}`)
  await start(['F', ...names].map((name) => ({ path: `${name}/in/a.txt`, content: 'x' })))
  await share('F', WRITE)
  const actions = new FileActions(await filesOf(server))
  const moves = names.map(async (name) => {
    const { id, revision } = (await inspectFile(await filesOf(server), held(name).id)).node
    const action = { kind: 'update', operationId: crypto.randomUUID(), id, revision, name, parentId: held('F').id }
    return actions.save(action)
  })
  await Promise.all([share('F', null), ...moves])
  expect(
    stored()
      .nodes.all()
      .filter(({ shareWith }) => shareWith.size > 0),
  ).toEqual([])
})

test('somebody added to a folder without any right keeps a file that was shared with them', async () => {
  await start([{ path: 'F/a.txt', content: 'x' }])
  await share('F/a.txt', READ)
  expect(await share('F', { mayRead: false })).toEqual({ id: held('F').id, unchanged: true })
  expect(await opens('F/a.txt')).toEqual([true])
})

test('people are found, but neither the owner nor who shares; what cannot be granted is told', async () => {
  await start([{ path: 'a.txt', content: 'x' }])
  expect((await sharing.search('bob')).items).toMatchObject([{ id: bob(), name: BOB.login }])
  expect((await sharing.search('ann')).items).toEqual([])
  await expect(share('a.txt', { ...READ, mayModifyContent: true })).rejects.toThrow('also requires Rename')
  await expect(share('a.txt', { maySetMetadata: true })).rejects.toThrow('does not support one of these')
  const viewer = new FileSharing(await filesOf(server, ANN))
  await share('a.txt', READ)
  expect((await viewer.detail(held('a.txt').id)).entries).toMatchObject([{ id: bob(), person: { name: BOB.login } }])
  const asBob = new FileSharing(await filesOf(server, BOB))
  await expect(asBob.detail(held('a.txt').id)).rejects.toMatchObject({ code: 'FILE_PERMISSION' })
})

test('a colleague who takes somebody off a folder is told that a part of it is not his to share', async () => {
  const [cleo, all] = ['cleo@example.org', { ...WRITE, mayShare: true }]
  await start([
    ...['F', 'F/a'].map((path) => ({ path, shareWith: { [BOB.login]: all, [cleo]: READ } })),
    { path: 'F/Pay/all.txt', content: 'x' },
    // Without the right to rename, that to share does nothing.
    { path: 'F/Pay', shareWith: { [BOB.login]: { ...READ, mayShare: true }, [cleo]: READ } },
  ])
  const asBob = new FileSharing(await filesOf(server, BOB))
  const { id, revision } = await asBob.detail(held('F').id)
  const action = { id, revision, principalId: server.account(cleo).id, rights: null }
  await expect(asBob.save(action)).rejects.toThrow('not yours to share')
  const open = ['F', 'F/a', 'F/Pay'].map((path) => held(path).shareWith.has(action.principalId))
  expect(open).toEqual([false, false, true])
})

test('who shares an item with more people than the mail server allows is told how many those are', async () => {
  await start([{ path: 'F/a.txt', content: 'x' }])
  for (let count = 0; count < 10; count++) held('F').shareWith.set(`guest${count}`, READ)
  await expect(share('F', READ)).rejects.toThrow('shared with 10 people at most')
})
