/*
 * Tests folder uploads against a test mail server, with the journal and the staged files in a
 * temporary directory. `restart` builds all services anew from that directory, and `upload` takes
 * the part of the page, so most tests also show that progress survives on disk. Faults added to
 * the server simulate lost or refused requests. The tests of limits and of invalid plans call the
 * journal or `folderPlan` directly.
 */
import { mkdtempSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { afterEach, beforeEach, expect, test } from 'vitest'
import type { Fault } from '../../../mailserver/faults.ts'
import type { MailServer } from '../../../mailserver/server.ts'
import type { FolderPlanEntry } from '../../../shared/files/folder-uploads.ts'
import { FileStaging } from '../staging/file-staging.ts'
import { FileStagingService } from '../staging/file-staging-service.ts'
import { ANN, fileServer, filesOf } from '../testing.ts'
import { FileFolderJournal } from './file-folder-journal.ts'
import { FileFolderService } from './file-folder-service.ts'
import { folderPlan } from './folder-plan.ts'

let server: MailServer
let directory: string
/**
 * Shared by the tests, which is possible because each starts with an empty directory.
 */
const id = crypto.randomUUID()
beforeEach(async () => {
  // The file `x` is on the server from the start and is included in every count of files below.
  server = await fileServer([{ path: 'There/x', content: 'x' }])
  directory = mkdtempSync(join(tmpdir(), 'tavro-folders-'))
})
afterEach(async () => {
  rmSync(directory, { recursive: true, force: true })
  await server.close()
})

/** Creates new services, which only know what is stored on the disk. */
async function restart() {
  // The key has to be the same each time, or the new services couldn't read what the previous ones
  // have stored.
  const key = Buffer.alloc(32, 1)
  const files = await filesOf(server)
  const staging = new FileStaging(join(directory, 'staging'), key)
  const folders = new FileFolderService(
    files,
    new FileFolderJournal(join(directory, 'folders'), key, Date.now),
    staging,
  )
  return { folders, stages: new FileStagingService(files, staging) }
}

/**
 * A function, because `server` is replaced before each test.
 */
const stored = () => server.account(ANN.login).files
const folder = (path: string): FolderPlanEntry => ({ id: crypto.randomUUID(), path, kind: 'folder' })
/**
 * The default size is that of the path in UTF-8, since `upload` sends the path as the content:
 * `Tour/b` has 6 bytes.
 */
const file = (path: string, size = Buffer.byteLength(path)): FolderPlanEntry => {
  return { id: crypto.randomUUID(), path, kind: 'file', size, mediaType: 'text/plain', lastModified: 1 }
}

/** Uploads an entry like the page does. Each file contains its own path. */
async function upload(entry: FolderPlanEntry): Promise<string | undefined> {
  // Saves a folder at once. For a file whose chunks are missing, it only opens the stage.
  const { stage, progress } = await (await restart()).folders.advance(id, entry.id)
  if (progress.phase === 'saved') return 'saved'
  if (stage?.received === 0) {
    const { stages } = await restart()
    await stages.append(entry.id, 0, async () => Buffer.from(entry.path))
  }
  // Publishes without the folder service, as if the server had stopped before the journal received
  // the result. The next `advance` must find that result instead of saving a second file.
  await (await restart()).stages.publish(entry.id)
  return (await (await restart()).folders.advance(id, entry.id)).progress.phase
}

const fileContents = () => {
  const files = stored()
    .nodes.all()
    .filter(({ kind }) => kind === 'file')
  return files.map((node) => [node.name, stored().contentOf(node)?.toString()]).sort()
}

test('uploads a folder with its contents, even with a restart before every step', async () => {
  const entries = [
    folder('Tour'),
    folder('Tour/E\u0301te\u0301'),
    file('Tour/E\u0301te\u0301/a.txt'),
    file('Tour/none', 0),
  ]
  const plan = { parentId: stored().find('There')!.id, entries }
  await (await restart()).folders.create(id, plan)
  // The folder of this file hasn't been created yet.
  await expect(upload(entries[2]!)).rejects.toMatchObject({ code: 'FOLDER_PARENT_PENDING' })
  for (const entry of entries) expect(await upload(entry)).toBe('saved')
  // Repeats every finished entry, which must not create anything again.
  for (const entry of entries) expect(await upload(entry)).toBe('saved')
  // The plan was sent with separate accents, but the folder is found under the composed name
  // because `folderPlan` normalizes paths. The content keeps the original form.
  expect(stored().contentOf(stored().find('There/Tour/Été/a.txt')!)?.toString()).toBe(entries[2]!.path)
  // `x`, `a.txt` and `none`, so the repeated requests left no copies.
  expect(fileContents()).toHaveLength(3)
  // The page may not have received the first response.
  const { folders, stages } = await restart()
  // Returns the stored upload, although the name `Tour` is now taken in the destination.
  const { revision } = await folders.create(id, plan)
  expect(stages.list()).toEqual([])
  await folders.discard(id, revision)
  expect(await folders.list()).toEqual([])
})

// The columns are the end of the test name, the fault, the error code of the first attempt and the
// outcome of the second.
test.each<[string, Fault, string, string]>([
  ['never arrives', { at: 'FileNode/set', effect: 'drop' }, 'FILE_SAVE_UNCERTAIN', 'saved'],
  [
    'succeeds, but cannot be checked',
    { at: 'FileNode/get', skip: 1, effect: 'status', status: 500 },
    'FILE_SAVE_UNCERTAIN',
    'saved',
  ],
  ['gets no response', { at: 'FileNode/set', effect: 'apply-then-drop' }, 'FILE_SAVE_UNCERTAIN', 'saved'],
  ['exceeds the rate limit', { at: 'FileNode/set', effect: 'status', status: 429 }, 'RATE_LIMITED', 'saved'],
])('creates a folder only once if the first request %s', async (_, fault, first, second) => {
  const root = folder('Tour')
  await (await restart()).folders.create(id, { parentId: null, entries: [root] })
  const { folders } = await restart()
  // Added after the services were created, so that it can only affect the requests of `advance`.
  server.faults.add(fault)
  await expect(folders.advance(id, root.id)).rejects.toMatchObject({ code: first })
  server.faults.clear()
  // Turns a failure into its code, so that the last column could hold either a phase or an error
  // code.
  expect(await upload(root).catch(({ code }) => code)).toBe(second)
  expect(
    stored()
      .nodes.all()
      .filter(({ name }) => name === 'Tour'),
  ).toHaveLength(1)
})

test("saves nothing in a folder that may be somebody else's", async () => {
  const root = folder('Tour')
  const { folders } = await restart()
  await folders.create(id, { parentId: null, entries: [root] })
  // The request never arrives, so no folder is created, but the service can't know that and keeps
  // the entry pending.
  server.faults.add({ at: 'FileNode/set', effect: 'drop' })
  await expect(folders.advance(id, root.id)).rejects.toMatchObject({ code: 'FILE_SAVE_UNCERTAIN' })
  // Gives the older folder the name and place of the missing one. It still contains `x` and
  // existed before the upload, so recovery must not accept it.
  const otherFolder = { ...stored().find('There')!, name: 'Tour' }
  stored().change(stored().find('There')!, otherFolder)
  await expect(upload(root)).rejects.toMatchObject({ code: 'FOLDER_CREATE_UNCERTAIN' })
})

test('saves nothing in a folder that was renamed', async () => {
  const entries = [folder('Tour'), folder('Tour/Inner'), file('Tour/Inner/a')]
  await (await restart()).folders.create(id, { parentId: null, entries })
  await upload(entries[0]!)
  await upload(entries[1]!)
  // Renames the folder above the direct parent, which is only noticed because `#findParent` checks
  // all folders up to the root.
  stored().change(stored().find('Tour')!, { name: 'Renamed' })
  await expect(upload(entries[2]!)).rejects.toMatchObject({ code: 'FOLDER_PLAN_CHANGED' })
  expect(fileContents()).toHaveLength(1)
})

test('skips entries', async () => {
  const entries = [folder('Tour'), folder('Tour/Inner'), file('Tour/Inner/a'), file('Tour/b')]
  const { folders, stages } = await restart()
  await folders.create(id, { parentId: null, entries })
  await upload(entries[0]!)
  // Opens a stage without sending any content, so the file is pending.
  await folders.advance(id, entries[3]!.id)
  const item = folders.get(id)
  // The pending file prevents the whole upload from being discarded.
  await expect(folders.discard(id, item.revision)).rejects.toMatchObject({ code: 'FOLDER_PLAN_CHANGED' })
  const { revision } = await folders.skip(id, entries[3]!.id, item.revision)
  expect(stages.list()).toEqual([])
  // The revision is the one from before the previous skip, so it is outdated.
  await expect(folders.skip(id, entries[1]!.id, item.revision)).rejects.toMatchObject({ code: 'FOLDER_PLAN_CHANGED' })
  const skipped = await folders.skip(id, entries[1]!.id, revision)
  // Skipping `Inner` included the file in it, while the root keeps its result.
  expect(entries.map((entry) => skipped.progress[entry.id]?.phase)).toEqual(['saved', 'skipped', 'skipped', 'skipped'])
})

test('deletes the oldest finished uploads when there are too many', async () => {
  // The clock advances with every call, so no two uploads have the same time and their order is
  // certain.
  let now = 0
  const journal = new FileFolderJournal(join(directory, 'many'), Buffer.alloc(32), () => ++now)
  const scope = ['server', 'ann', 'a'] as const
  const ids = Array.from({ length: 60 }, () => crypto.randomUUID())
  for (const each of ids) {
    const entry = folder('Tour')
    journal.create(scope, each, { parentId: null, entries: [entry] })
    journal.saveProgress(scope, each, { [entry.id]: { phase: 'skipped' } })
  }
  const remaining = await journal.list(scope)
  // `create` deletes before it writes: of 51 finished uploads it keeps the newest 50, then adds
  // the new one.
  expect(remaining).toHaveLength(51)
  expect(remaining.some((upload) => upload.id === ids[0])).toBe(false)
})

test('rejects a folder whose name exists', async () => {
  const { folders } = await restart()
  const plan = { parentId: null, entries: [folder('There')] }
  await expect(folders.create(id, plan)).rejects.toMatchObject({ code: 'FILE_EXISTS' })
})

// The plan accepts all of these names, as they could exist on a device. The long one has 200
// characters, within the limit of 255, but takes 400 bytes in UTF-8. Each is only refused when its
// turn comes.
test('uploads all other entries if the mail server rejects some names', async () => {
  const entries = [
    folder('Tour'),
    folder('Tour/Why?'),
    file('Tour/9:30.txt'),
    file(`Tour/${'é'.repeat(200)}`),
    file('Tour/a'),
  ]
  await (await restart()).folders.create(id, { parentId: null, entries })
  expect(await upload(entries[0]!)).toBe('saved')
  for (const entry of entries.slice(1, 4))
    await expect(upload(entry)).rejects.toMatchObject({ code: 'INVALID_FILE_NAME' })
  expect(await upload(entries[4]!)).toBe('saved')
})

// Names such as `..` or an empty one, and the path with 33 levels, already fail the check of
// single paths. The wrong order, the second root and the duplicate only show when the entries are
// compared with those before them.
test.each<[string, FolderPlanEntry[]]>([
  ['an empty list', []],
  ['a file alone', [file('a')]],
  ['a file before its folder', [folder('A'), file('A/B/c'), folder('A/B')]],
  ['two roots', [folder('A'), folder('B')]],
  ['a path outside the folder', [folder('A'), file('A/../b')]],
  ['a nameless file', [folder('A'), file('A/')]],
  ['two forms of the same name', [folder('A'), file('A/\u00e9'), file('A/e\u0301')]],
  [
    '33 levels',
    Array.from({ length: 33 }, (_, depth) =>
      folder(
        Array(depth + 1)
          .fill('a')
          .join('/'),
      ),
    ),
  ],
])('rejects %s as a plan', (_, entries) => {
  expect(() => folderPlan({ parentId: null, entries })).toThrow('Review the folder tree')
})

test('limits the total size of the plans of a user, and deletes finished ones to make room', async () => {
  const journal = new FileFolderJournal(join(directory, 'journal'), Buffer.alloc(32, 1), Date.now)
  const scope = ['url', ANN.login, 'account'] as const
  // The journal doesn't check names, so a single long path is enough to make a plan of about 1.5
  // million characters.
  const largePlan = { parentId: null, entries: [folder('x'.repeat(1_500_000))] }
  const [first, second, third] = [crypto.randomUUID(), crypto.randomUUID(), crypto.randomUUID()]
  journal.create(scope, first, largePlan)
  journal.create(scope, second, largePlan)
  // Three such plans would have about 4.5 million characters, above the limit of 4,194,304, and
  // neither of the first two is finished.
  expect(() => journal.create(scope, third, largePlan)).toThrow('Clear completed folder uploads')
  journal.saveProgress(scope, first, { [largePlan.entries[0]!.id]: { phase: 'skipped' } })
  // Next to the second and third plan, about 1.2 million characters remain. That is too little for
  // the finished first one, so it is deleted.
  journal.create(scope, third, largePlan)
  expect(new Set((await journal.list(scope)).map((upload) => upload.id))).toEqual(new Set([second, third]))
})
