/*
 * Checks how editors' locks, changes of files and changes of folders wait for or refuse each
 * other, and that unrelated work goes on meanwhile. Ann owns the files and Bob reaches the shared
 * part; `as` gives both the same `turns`, through which they notice each other. `lock` opens a
 * document directly in `turns.locks`, `renamed` makes a real change through a `FileWriter`, and
 * later tests call the turn functions with work that mainly logs or counts. Turns, clock and
 * server are new for each test.
 */
import { afterEach, beforeEach, expect, test } from 'vitest'
import type { MailServer } from '../../../mailserver/server.ts'
import type { Fetcher } from '../../jmap/protocol.ts'
import { withChanges, connectionFor } from '../../jmap/testing.ts'
import { runForUser } from '../../lib/concurrency.ts'
import type { FileChange } from '../file-change.ts'
import { fileRevision } from '../file-node.ts'
import { FilesJmap } from '../files-jmap.ts'
import { FileSharing } from '../sharing/file-sharing.ts'
import { ANN, BOB, fileServer, filesOf, READ } from '../testing.ts'
import { FileWriter } from '../writing/file-writer.ts'
import { FileTurns } from './file-turns.ts'
import { inFileTurn, inFolderTurn } from './in-turn.ts'

const all = { ...READ, mayAddChildren: true, mayRename: true, mayDelete: true, mayModifyContent: true, mayShare: true }

let server: MailServer
let turns: FileTurns
let now = 0

beforeEach(async () => {
  now = 0
  turns = new FileTurns(() => now)
  server = await fileServer([
    { path: 'Private/Deep/diary.odt', content: 'dear diary' },
    { path: 'Shared', shareWith: { [BOB.login]: all } },
    { path: 'Shared/Plans', shareWith: { [BOB.login]: all } },
    { path: 'Shared/Plans/plan.odt', content: 'plan', shareWith: { [BOB.login]: all } },
  ])
})
afterEach(() => server.close())

const at = (path: string) => server.account(ANN.login).files.find(path)!
async function as(user: typeof ANN): Promise<FilesJmap> {
  return new FilesJmap(await connectionFor(server, user), server.account(ANN.login).id, turns)
}

/** Opens a document in an editor, as the one who sees the given folders. */
async function lock(path: string, folders: string[] = []): Promise<void> {
  // The address holds the server and Ann's account, not who asks, so a lock set here is found
  // through Bob's files too.
  const { address } = await filesOf(server)
  turns.locks.lock(
    { ...address, nodeId: at(path).id },
    { person: 'x', folders: folders.map((each) => at(each).id) },
    'L',
  )
}

async function renamed(user: typeof ANN, path: string): Promise<unknown> {
  const files = await as(user)
  const { tree } = await files.get([at(path).id])
  const node = tree.find(at(path).id)!
  const place = { name: `${node.name}-2`, parentId: tree.placeOf(node) }
  return new FileWriter(files).save({ kind: 'update', id: node.id, revision: fileRevision(node), ...place })
}

const locked = { status: 409, code: 'OFFICE_LOCK_MISMATCH', lock: 'L' }

test('what an editor has open is not renamed, nor any folder above it', async () => {
  await lock('Shared/Plans/plan.odt')
  // The lock was given no folders, so the two above the document are found as its ancestors in the
  // tree that Ann sees.
  for (const path of ['Shared/Plans/plan.odt', 'Shared/Plans', 'Shared'])
    await expect(renamed(ANN, path)).rejects.toMatchObject(locked)
  await renamed(ANN, 'Private')
  // The lock was set at 0 and lasts 30 minutes, so at 31 it is gone.
  now = 31 * 60_000
  await renamed(ANN, 'Shared/Plans')
})

test('while a large file is read for a copy, and the copy to prove it, others reorganize the account', async () => {
  const paths = ['Private', 'Private-2']
  const fetcher: Fetcher = async (url, init) => {
    // The first download renames `Private` to `Private-2`, the second that to `Private-2-2`. Each
    // waits for its rename, which needs the account's folders alone: if the copy held a turn while
    // reading, both would wait for each other forever.
    if (String(url).includes('/download/')) await renamed(ANN, paths.shift()!)
    return fetch(url, init)
  }
  const { connection, account } = await as(BOB)
  const files = new FilesJmap(withChanges(connection, { fetcher }), account.id, turns)
  const { tree } = await files.get([at('Shared/Plans/plan.odt').id])
  const plan = tree.find(at('Shared/Plans/plan.odt').id)!
  const place = { name: 'copy.odt', parentId: at('Shared').id }
  await new FileWriter(files).save({ kind: 'copy', id: plan.id, revision: fileRevision(plan), ...place })
  expect(at('Private-2-2/Deep/diary.odt')).toBeDefined()
  expect(server.account(ANN.login).files.contentOf(at('Shared/copy.odt'))?.toString()).toBe('plan')
})

test('a copy that somebody changes at once is made all the same', async () => {
  let reads = 0
  const fetcher: Fetcher = async (url, init) => {
    // Only downloads are counted. The first reads the source; the second reads the new copy, which
    // gets other content just before the 404.
    if (String(url).includes('/download/') && ++reads === 2) {
      const { files } = server.account(ANN.login)
      files.change(at('Shared/copy.odt'), { blobId: files.find('Private/Deep/diary.odt')!.blobId })
      return new Response(null, { status: 404 })
    }
    return fetch(url, init)
  }
  const { connection, account } = await as(BOB)
  const files = new FilesJmap(withChanges(connection, { fetcher }), account.id, turns)
  const { id } = at('Shared/Plans/plan.odt')
  const revision = fileRevision((await files.get([id])).tree.find(id)!)
  const place = { name: 'copy.odt', parentId: at('Shared').id }
  const copy = await new FileWriter(files).save({ kind: 'copy', id, revision, ...place })
  expect(copy).toEqual({ id: at('Shared/copy.odt').id })
})

test('a private document that its owner edits stops nobody else in the account', async () => {
  // The lock brings along the folders that Ann sees above the document. Bob's rename goes through,
  // since it touches none of them.
  await lock('Private/Deep/diary.odt', ['Private', 'Private/Deep'])
  await renamed(BOB, 'Shared/Plans')
  await expect(renamed(ANN, 'Private')).rejects.toMatchObject(locked)
})

test('who edits a document keeps no access that is taken away', async () => {
  await lock('Shared/Plans/plan.odt')
  const sharing = new FileSharing(await as(ANN))
  const { id } = at('Shared')
  const { entries, revision } = await sharing.detail(id)
  const principalId = entries[0]!.id
  const cleo = server.account('cleo@example.org').id
  const giving = { id, revision, principalId: cleo, rights: { mayRead: true } }
  // Giving Cleo access is refused while the document is open, but the saves below, which only take
  // rights from Bob, go through.
  await expect(sharing.save(giving)).rejects.toMatchObject(locked)
  await sharing.save({ id, revision, principalId, rights: { mayRename: false, mayModifyContent: false } })
  expect((await sharing.detail(id)).entries).toMatchObject([{ rights: { mayRead: true, mayRename: false } }])
  await sharing.save({ id, revision: (await sharing.detail(id)).revision, principalId, rights: null })
  expect((await sharing.detail(id)).entries).toEqual([])
})

test('a name is given by one after the other, in whatever order and form they name several', async () => {
  const [ann, bob] = [await as(ANN), await as(BOB)]
  let running = 0
  const most: number[] = []
  const give = (files: FilesJmap, ...names: string[]) =>
    inFileTurn(
      files,
      names.map((name) => ({ kind: 'folder', name, parentId: at('Shared').id })),
      async () => {
        // Counts who is inside whenever work starts; the pause gives others time to overlap.
        most.push(++running)
        await new Promise((resolve) => setTimeout(resolve, 10))
        running--
      },
    )
  // The `e` with a combining accent equals `é` once normalized. `a` named twice is taken once, or
  // its holder would wait for himself. The first two calls name their items in opposite order,
  // which would risk a deadlock if the keys were not sorted.
  await Promise.all([give(ann, 'a', 'é', 'a'), give(bob, 'e\u0301', 'a'), give(ann, 'é')])
  expect(most).toEqual([1, 1, 1])
  // These share the parent folder and differ in the name, so the second starts while the first is
  // inside.
  await Promise.all([give(ann, 'a'), give(bob, 'b')])
  expect(most.at(-1)).toBe(2)
})

test('nothing is deleted while somebody else saves into it, also where documents have no editor', async () => {
  // These have no `turns`, so what keeps the two apart is the gate for single items in
  // `inItemTurn`.
  const [ann, bob] = [await filesOf(server), await filesOf(server, BOB)]
  const log: string[] = []
  const work = (step: string) => async () => {
    log.push(`${step}+`)
    await new Promise((resolve) => setTimeout(resolve, 10))
    log.push(`${step}-`)
  }
  const [file, folder] = [at('Shared/Plans/plan.odt').id, at('Shared/Plans').id]
  const content = { blobId: 'b', sha256: 'h', size: 1, mediaType: 'text/plain' }
  const place = { name: 'plan.odt', parentId: folder }
  // Replacing and deleting a file both need its id alone. An upload shares its folder with other
  // uploads, but deleting that folder needs it alone and so has to wait.
  const saved: [string, FileChange][] = [
    [file, { kind: 'replace', id: file, revision: 'r', ...place, content }],
    [folder, { kind: 'upload', ...place, content }],
  ]
  for (const [id, change] of saved)
    await Promise.all([
      inFileTurn(bob, [change], work(change.kind)),
      inFileTurn(ann, [{ kind: 'delete', id, revision: 'r' }], work('delete')),
    ])
  expect(log.join(' ')).toBe('replace+ replace- delete+ delete- upload+ upload- delete+ delete-')
})

test('however much one person asks for at once, others wait for one change of folders and are refused none', async () => {
  const [ann, bob] = [await as(ANN), await as(BOB)]
  const log: string[] = []
  const { promise: held, resolve } = Promise.withResolvers<void>()
  // No change of folders can end before all 202 calls are made, since `held` is resolved only
  // after them.
  const reorganize = (files: FilesJmap, name: string) =>
    runForUser({ server: files.connection.server, jmap: files.connection.session }, () =>
      inFolderTurn(files, async () => {
        log.push(name)
        await held
      }),
    )
  const add = (files: FilesJmap, name: string) =>
    inFileTurn(files, [{ kind: 'folder', name, parentId: null }], async () => name)
  // Straight at the account's gate, 200 calls would overrun its 64 waiting places. The limits in
  // `inFolderTurn` and `inFileTurn` let only a few through at a time, so none is refused.
  const many = Array.from({ length: 100 }, (_, index) => [reorganize(bob, 'bob'), add(bob, `${index}`)]).flat()
  const own = [reorganize(ann, 'ann'), add(ann, 'new')]
  resolve()
  await Promise.all([...many, ...own])
  // Bob's first change comes first, then Ann's, ahead of his other 99.
  expect(log.indexOf('ann')).toBe(1)
})

test('work on different documents runs side by side, a change of folders alone, each in its order', async () => {
  const account = { serverUrl: 's', accountId: 'a' }
  const log: string[] = []
  const work = (name: string, ms: number) => async () => {
    log.push(`${name}+`)
    await new Promise((resolve) => setTimeout(resolve, ms))
    log.push(`${name}-`)
  }
  // `yx` wants the same files as `xy` in the other order and waits for both at once. `tree` waits
  // for the three before it, and `w` queues behind `tree` although its file is free; otherwise a
  // steady flow of file work could keep folder changes waiting forever.
  await Promise.all([
    turns.withNodes(account, ['x', 'y'], work('xy', 30)),
    turns.withNodes(account, ['z'], work('z', 10)),
    turns.withNodes(account, ['y', 'x'], work('yx', 10)),
    turns.withTreeMutation(account, work('tree', 10)),
    turns.withNodes(account, ['w'], work('w', 1)),
    turns.withNodes({ ...account, accountId: 'b' }, ['w'], work('other', 1)),
  ])
  // `other` belongs to another account with a queue of its own, so its place in the log is left
  // open.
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

test('whoever asks too often is told so, and holds up nobody', async () => {
  const account = { serverUrl: 's', accountId: 'a' }
  const { promise, resolve } = Promise.withResolvers<void>()
  // One runs and 31 wait, which fills the 32 places in the line of `x`. The next call is refused
  // after it has entered the account, and has to leave that again.
  const running = Array.from({ length: 32 }, () => turns.withNodes(account, ['x'], () => promise))
  await expect(turns.withNodes(account, ['x'], async () => {})).rejects.toMatchObject({ code: 'OFFICE_FILE_BUSY' })
  await turns.withNodes(account, ['y'], async () => {})
  const tree = turns.withTreeMutation(account, async () => {})
  // Together with `tree`, which waits for the 32 to end, these 63 fill the account's 64 waiting
  // places, so `z` is refused although its own line is empty.
  const later = Array.from({ length: 63 }, () => turns.withNodes(account, ['y'], async () => {}))
  await expect(turns.withNodes(account, ['z'], async () => {})).rejects.toThrow('This account is busy')
  resolve()
  // Not `all`: the 63 are admitted together, but the line of `y` has 32 places, so some of them
  // may be refused.
  await Promise.allSettled([...running, tree, ...later])
  // Would hang if any finished or refused work had kept its place in the account.
  await turns.withTreeMutation(account, async () => {})
})
