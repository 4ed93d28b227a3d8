/*
 * Runs file changes by two users against a mail server that is started anew for each test, and
 * checks which changes wait, which are refused and which overlap. The first tests save real files
 * and shares: every connection acts on Ann's account and shares one coordinator, so a lock set for
 * an editor affects what either user does next. The later ones pass callbacks that only log or
 * count, so that the order of steps can be compared directly. Lock expiry depends on a clock that
 * the tests move by hand.
 */
import { afterEach, beforeEach, expect, test } from 'vitest'
import type { MailServer } from '../../../mailserver/server.ts'
import type { Fetcher } from '../../jmap/protocol.ts'
import { connectionFor, withChanges } from '../../jmap/testing.ts'
import { runForUser } from '../../lib/concurrency.ts'
import type { FileChange } from '../file-change.ts'
import { fileRevision } from '../file-node.ts'
import { FilesJmap } from '../files-jmap.ts'
import { FileSharing } from '../sharing/file-sharing.ts'
import { ANN, BOB, fileServer, filesOf, READ } from '../testing.ts'
import { FileWriter } from '../writing/file-writer.ts'
import { FileCoordinator } from './file-coordinator.ts'
import { runFileChanges, runTreeChange } from './run-file-changes.ts'

const all = { ...READ, mayAddChildren: true, mayRename: true, mayDelete: true, mayModifyContent: true, mayShare: true }

let server: MailServer
let coordinator: FileCoordinator
/**
 * Milliseconds, read by the coordinator through a closure, so that a test can let locks expire
 * without waiting.
 */
let now = 0

beforeEach(async () => {
  now = 0
  coordinator = new FileCoordinator(() => now)
  server = await fileServer([
    { path: 'Private/Deep/diary.odt', content: 'dear diary' },
    { path: 'Shared', shareWith: { [BOB.login]: all } },
    { path: 'Shared/Plans', shareWith: { [BOB.login]: all } },
    { path: 'Shared/Plans/plan.odt', content: 'plan', shareWith: { [BOB.login]: all } },
  ])
})
afterEach(() => server.close())

const findFile = (path: string) => server.account(ANN.login).files.find(path)!
/**
 * Uses Ann's account even when Bob is signed in, since locks are stored by account and node, not
 * by user. Passing the shared coordinator is what makes the locks visible to these changes.
 */
async function filesOfUser(user: typeof ANN): Promise<FilesJmap> {
  return new FilesJmap(await connectionFor(server, user), server.account(ANN.login).id, coordinator)
}

/** Opens a document in an editor, as a user who can see the given folders. */
async function openInEditor(path: string, folders: string[] = []): Promise<void> {
  const { address } = await filesOf(server)
  coordinator.locks.lock(
    { ...address, nodeId: findFile(path).id },
    { person: 'x', folders: folders.map((each) => findFile(each).id) },
    'L',
  )
}

/**
 * Reads the node first, so that the revision is current. Each call appends "-2", so the old path
 * no longer finds the item afterwards.
 */
async function rename(user: typeof ANN, path: string): Promise<unknown> {
  const files = await filesOfUser(user)
  const { tree } = await files.get([findFile(path).id])
  const node = tree.find(findFile(path).id)!
  const place = { name: `${node.name}-2`, parentId: tree.parentIdOf(node) }
  return new FileWriter(files).save({ kind: 'update', id: node.id, revision: fileRevision(node), ...place })
}

const locked = { status: 409, code: 'OFFICE_LOCK_MISMATCH', lock: 'L' }

test('does not rename a document that is open in an editor, nor a folder above it', async () => {
  // No folders are given with the lock, so the two folders can only be refused because the
  // ancestors of the locked document are looked up.
  await openInEditor('Shared/Plans/plan.odt')
  for (const path of ['Shared/Plans/plan.odt', 'Shared/Plans', 'Shared'])
    await expect(rename(ANN, path)).rejects.toMatchObject(locked)
  await rename(ANN, 'Private')
  // A lock lasts 30 minutes, so after 31 it counts as expired and the same folder can be renamed.
  now = 31 * 60_000
  await rename(ANN, 'Shared/Plans')
})

test('lets others change folders while a large file is being copied', async () => {
  // Each download during the copy renames the folder once: Private becomes Private-2, then
  // Private-2-2. If the copy kept its hold on the account while downloading, the rename would wait
  // for the copy and the copy for the rename, and the test would hang.
  const paths = ['Private', 'Private-2']
  const fetcher: Fetcher = async (url, init) => {
    if (String(url).includes('/download/')) await rename(ANN, paths.shift()!)
    return fetch(url, init)
  }
  const { connection, account } = await filesOfUser(BOB)
  const files = new FilesJmap(withChanges(connection, { fetcher }), account.id, coordinator)
  const { tree } = await files.get([findFile('Shared/Plans/plan.odt').id])
  const plan = tree.find(findFile('Shared/Plans/plan.odt').id)!
  const place = { name: 'copy.odt', parentId: findFile('Shared').id }
  await new FileWriter(files).save({ kind: 'copy', id: plan.id, revision: fileRevision(plan), ...place })
  // This path exists only if exactly two downloads took place, each with a rename that finished in
  // the meantime.
  expect(findFile('Private-2-2/Deep/diary.odt')).toBeDefined()
  expect(server.account(ANN.login).files.contentOf(findFile('Shared/copy.odt'))?.toString()).toBe('plan')
})

test('copies a file even if somebody changes the copy immediately', async () => {
  let reads = 0
  const fetcher: Fetcher = async (url, init) => {
    // The second download happens when the copy already exists. Its content is replaced at that
    // moment and the download fails, but saving must still return the id of the copy.
    if (String(url).includes('/download/') && ++reads === 2) {
      const { files } = server.account(ANN.login)
      files.change(findFile('Shared/copy.odt'), { blobId: files.find('Private/Deep/diary.odt')!.blobId })
      return new Response(null, { status: 404 })
    }
    return fetch(url, init)
  }
  const { connection, account } = await filesOfUser(BOB)
  const files = new FilesJmap(withChanges(connection, { fetcher }), account.id, coordinator)
  const { id } = findFile('Shared/Plans/plan.odt')
  const revision = fileRevision((await files.get([id])).tree.find(id)!)
  const place = { name: 'copy.odt', parentId: findFile('Shared').id }
  const copy = await new FileWriter(files).save({ kind: 'copy', id, revision, ...place })
  expect(copy).toEqual({ id: findFile('Shared/copy.odt').id })
})

test('lets others change shared folders while the owner is editing a private document', async () => {
  // The lock records folders that Ann can see and Bob can't. Bob's change therefore isn't held up
  // by them, while Ann's rename of one of them is refused.
  await openInEditor('Private/Deep/diary.odt', ['Private', 'Private/Deep'])
  await rename(BOB, 'Shared/Plans')
  await expect(rename(ANN, 'Private')).rejects.toMatchObject(locked)
})

test('removes the access of somebody who is editing a document, but adds none', async () => {
  await openInEditor('Shared/Plans/plan.odt')
  const sharing = new FileSharing(await filesOfUser(ANN))
  const { id } = findFile('Shared')
  const { entries, revision } = await sharing.detail(id)
  const principalId = entries[0]!.id
  const cleo = server.account('cleo@example.org').id
  const giving = { id, revision, principalId: cleo, rights: { mayRead: true } }
  // Refused because it would give access to a new person. Nothing is written, so the same revision
  // is still valid for the next save.
  await expect(sharing.save(giving)).rejects.toMatchObject(locked)
  await sharing.save({ id, revision, principalId, rights: { mayRename: false, mayModifyContent: false } })
  expect((await sharing.detail(id)).entries).toMatchObject([{ rights: { mayRead: true, mayRename: false } }])
  // The previous save changed the sharing, so the revision has to be read again. Null rights
  // remove the entry altogether.
  await sharing.save({ id, revision: (await sharing.detail(id)).revision, principalId, rights: null })
  expect((await sharing.detail(id)).entries).toEqual([])
})

test('runs changes with the same names one after another, in whatever order and form they contain them', async () => {
  const [ann, bob] = [await filesOfUser(ANN), await filesOfUser(BOB)]
  let running = 0
  const runningTasks: number[] = []
  const createFolders = (files: FilesJmap, ...names: string[]) =>
    runFileChanges(
      files,
      names.map((name) => ({ kind: 'folder', name, parentId: findFile('Shared').id })),
      async () => {
        // Counts the tasks that are inside at the same moment. An overlap would record 2.
        runningTasks.push(++running)
        await new Promise((resolve) => setTimeout(resolve, 10))
        running--
      },
    )
  // Names are normalized before they are locked, so both forms of the accented letter share one
  // lock. The repeated name is locked once, as a second request by the same task would wait for
  // itself forever. Sorted keys keep the first two calls from blocking each other.
  await Promise.all([createFolders(ann, 'a', 'é', 'a'), createFolders(bob, 'e\u0301', 'a'), createFolders(ann, 'é')])
  expect(runningTasks).toEqual([1, 1, 1])
  // Different names in one folder share the folder's lock, so the second task starts while the
  // first is running and records 2.
  await Promise.all([createFolders(ann, 'a'), createFolders(bob, 'b')])
  expect(runningTasks.at(-1)).toBe(2)
})

test('does not delete an item while somebody else is saving it, even without a document editor', async () => {
  // These connections aren't given the test's coordinator. The order has to come from the item
  // locks, which belong to the module and apply to all connections.
  const [ann, bob] = [await filesOf(server), await filesOf(server, BOB)]
  const log: string[] = []
  const work = (step: string) => async () => {
    log.push(`${step}+`)
    await new Promise((resolve) => setTimeout(resolve, 10))
    log.push(`${step}-`)
  }
  const [file, folder] = [findFile('Shared/Plans/plan.odt').id, findFile('Shared/Plans').id]
  const content = { blobId: 'b', sha256: 'h', size: 1, mediaType: 'text/plain' }
  const place = { name: 'plan.odt', parentId: folder }
  // Pairs the item to be deleted with a change that affects it. Replacing locks the file itself
  // exclusively. Uploading only shares the lock of its parent folder, but deleting that folder
  // needs it exclusively and so has to wait.
  const saved: [string, FileChange][] = [
    [file, { kind: 'replace', id: file, revision: 'r', ...place, content }],
    [folder, { kind: 'upload', ...place, content }],
  ]
  for (const [id, change] of saved)
    await Promise.all([
      runFileChanges(bob, [change], work(change.kind)),
      runFileChanges(ann, [{ kind: 'delete', id, revision: 'r' }], work('delete')),
    ])
  expect(log.join(' ')).toBe('replace+ replace- delete+ delete- upload+ upload- delete+ delete-')
})

test('lets a user wait for only one folder change of somebody who has requested many', async () => {
  const [ann, bob] = [await filesOfUser(ANN), await filesOfUser(BOB)]
  const log: string[] = []
  // Keeps the first folder change from finishing until all others have been requested. Otherwise
  // the order would say nothing about turns.
  const { promise: blocker, resolve } = Promise.withResolvers<void>()
  const reorganize = (files: FilesJmap, name: string) =>
    runForUser({ server: files.connection.server, jmap: files.connection.session }, () =>
      runTreeChange(files, async () => {
        log.push(name)
        await blocker
      }),
    )
  const add = (files: FilesJmap, name: string) =>
    runFileChanges(files, [{ kind: 'folder', name, parentId: null }], async () => name)
  // A hundred additions exceed the 64 requests that may wait for an account. They succeed because
  // only 8 per user get that far at a time. A rejected one would fail the test.
  const bobsTasks = Array.from({ length: 100 }, (_, index) => [reorganize(bob, 'bob'), add(bob, `${index}`)]).flat()
  const annsTasks = [reorganize(ann, 'ann'), add(ann, 'new')]
  resolve()
  await Promise.all([...bobsTasks, ...annsTasks])
  // Bob's first change is already running, so Ann's comes second, ahead of the 99 he requested
  // before her.
  expect(log.indexOf('ann')).toBe(1)
})

test('runs tasks on different documents at the same time, and folder changes alone, in the order of requests', async () => {
  const account = { serverUrl: 's', accountId: 'a' }
  const log: string[] = []
  const work = (name: string, ms: number) => async () => {
    log.push(`${name}+`)
    await new Promise((resolve) => setTimeout(resolve, ms))
    log.push(`${name}-`)
  }
  // "xy" and "yx" name the same documents in opposite order, which must not make them wait for
  // each other. "w" uses a free document but still runs after "tree", because a waiting folder
  // change holds back later requests.
  await Promise.all([
    coordinator.withNodes(account, ['x', 'y'], work('xy', 30)),
    coordinator.withNodes(account, ['z'], work('z', 10)),
    coordinator.withNodes(account, ['y', 'x'], work('yx', 10)),
    coordinator.withTreeMutation(account, work('tree', 10)),
    coordinator.withNodes(account, ['w'], work('w', 1)),
    coordinator.withNodes({ ...account, accountId: 'b' }, ['w'], work('other', 1)),
  ])
  // The task in the other account waits for none of these, so its steps can fall anywhere and are
  // left out.
  expect(log.filter((step) => step !== 'other+' && step !== 'other-')).toEqual([
    'xy+',
    'z+',
    'z-',
    'xy-',
    'yx+',
    'yx-',
    'tree+',
    'tree-',
    'w+',
    'w-',
  ])
})

test('rejects too many requests without delaying others', async () => {
  const account = { serverUrl: 's', accountId: 'a' }
  const { promise, resolve } = Promise.withResolvers<void>()
  // One task runs and 31 wait, which fills the queue of "x". The next request for it fails at
  // once, while "y" has a queue of its own.
  const running = Array.from({ length: 32 }, () => coordinator.withNodes(account, ['x'], () => promise))
  await expect(coordinator.withNodes(account, ['x'], async () => {})).rejects.toMatchObject({
    code: 'OFFICE_FILE_BUSY',
  })
  await coordinator.withNodes(account, ['y'], async () => {})
  const tree = coordinator.withTreeMutation(account, async () => {})
  // Together with the folder change, which waits for the 32 running tasks, these make 64 waiting
  // requests, the most an account allows.
  const later = Array.from({ length: 63 }, () => coordinator.withNodes(account, ['y'], async () => {}))
  await expect(coordinator.withNodes(account, ['z'], async () => {})).rejects.toThrow('This account is busy')
  resolve()
  // The 63 tasks all start on "y" after the folder change, more than its queue of 32 takes, so
  // some may be rejected.
  await Promise.allSettled([...running, tree, ...later])
  // Needs the account exclusively, so it would hang if a finished or rejected task had kept its
  // share.
  await coordinator.withTreeMutation(account, async () => {})
})
