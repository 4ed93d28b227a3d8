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
const id = crypto.randomUUID()
beforeEach(async () => {
  server = await fileServer([{ path: 'There/x', content: 'x' }])
  directory = mkdtempSync(join(tmpdir(), 'tavro-folders-'))
})
afterEach(async () => {
  rmSync(directory, { recursive: true, force: true })
  await server.close()
})

/** As after a restart: nothing is known but what lies on the disk. */
async function services() {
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

const stored = () => server.account(ANN.login).files
const folder = (path: string): FolderPlanEntry => ({ id: crypto.randomUUID(), path, kind: 'folder' })
const file = (path: string, size = Buffer.byteLength(path)): FolderPlanEntry => {
  return { id: crypto.randomUUID(), path, kind: 'file', size, mediaType: 'text/plain', lastModified: 1 }
}

/** Does with an entry what the page does; each file contains its own path. */
async function upload(entry: FolderPlanEntry): Promise<string | undefined> {
  const { stage, progress } = await (await services()).folders.advance(id, entry.id)
  if (progress.phase === 'saved') return 'saved'
  if (stage?.received === 0) {
    const { stages } = await services()
    await stages.append(entry.id, 0, async () => Buffer.from(entry.path))
  }
  await (await services()).stages.publish(entry.id)
  return (await (await services()).folders.advance(id, entry.id)).progress.phase
}

const contents = () => {
  const files = stored()
    .nodes.all()
    .filter(({ kind }) => kind === 'file')
  return files.map((node) => [node.name, stored().contentOf(node)?.toString()]).sort()
}

test('a folder is uploaded with all that is in it, with a restart before every step', async () => {
  const entries = [
    folder('Tour'),
    folder('Tour/E\u0301te\u0301'),
    file('Tour/E\u0301te\u0301/a.txt'),
    file('Tour/none', 0),
  ]
  const plan = { parentId: stored().find('There')!.id, entries }
  await (await services()).folders.create(id, plan)
  await expect(upload(entries[2]!)).rejects.toMatchObject({ code: 'FOLDER_PARENT_PENDING' })
  for (const entry of entries) expect(await upload(entry)).toBe('saved')
  for (const entry of entries) expect(await upload(entry)).toBe('saved')
  expect(stored().contentOf(stored().find('There/Tour/Été/a.txt')!)?.toString()).toBe(entries[2]!.path)
  expect(contents()).toHaveLength(3)
  // The page may have missed the answer to its first request.
  const { folders, stages } = await services()
  const { revision } = await folders.create(id, plan)
  expect(stages.list()).toEqual([])
  await folders.discard(id, revision)
  expect(await folders.list()).toEqual([])
})

test.each<[string, Fault, string, string]>([
  ['never arrives', { at: 'FileNode/set', effect: 'drop' }, 'FILE_SAVE_UNCERTAIN', 'saved'],
  [
    'is done, and cannot be looked at',
    { at: 'FileNode/get', skip: 1, effect: 'status', status: 500 },
    'FILE_SAVE_UNCERTAIN',
    'saved',
  ],
  ['has no answer', { at: 'FileNode/set', effect: 'apply-then-drop' }, 'FILE_SAVE_UNCERTAIN', 'saved'],
  ['is refused for now', { at: 'FileNode/set', effect: 'status', status: 429 }, 'RATE_LIMITED', 'saved'],
])('when the creation of a folder %s, it is never made twice', async (_, fault, first, second) => {
  const root = folder('Tour')
  await (await services()).folders.create(id, { parentId: null, entries: [root] })
  const { folders } = await services()
  server.faults.add(fault)
  await expect(folders.advance(id, root.id)).rejects.toMatchObject({ code: first })
  server.faults.clear()
  expect(await upload(root).catch(({ code }) => code)).toBe(second)
  expect(
    stored()
      .nodes.all()
      .filter(({ name }) => name === 'Tour'),
  ).toHaveLength(1)
})

test("a folder that may be somebody else's takes nothing in", async () => {
  const root = folder('Tour')
  const { folders } = await services()
  await folders.create(id, { parentId: null, entries: [root] })
  server.faults.add({ at: 'FileNode/set', effect: 'drop' })
  await expect(folders.advance(id, root.id)).rejects.toMatchObject({ code: 'FILE_SAVE_UNCERTAIN' })
  const theirs = { ...stored().find('There')!, name: 'Tour' }
  stored().change(stored().find('There')!, theirs)
  await expect(upload(root)).rejects.toMatchObject({ code: 'FOLDER_CREATE_UNCERTAIN' })
})

test('nothing goes into a folder that is no longer the one that was made', async () => {
  const entries = [folder('Tour'), folder('Tour/Inner'), file('Tour/Inner/a')]
  await (await services()).folders.create(id, { parentId: null, entries })
  await upload(entries[0]!)
  await upload(entries[1]!)
  stored().change(stored().find('Tour')!, { name: 'Renamed' })
  await expect(upload(entries[2]!)).rejects.toMatchObject({ code: 'FOLDER_PLAN_CHANGED' })
  expect(contents()).toHaveLength(1)
})

test('what is not wanted any more is left out', async () => {
  const entries = [folder('Tour'), folder('Tour/Inner'), file('Tour/Inner/a'), file('Tour/b')]
  const { folders, stages } = await services()
  await folders.create(id, { parentId: null, entries })
  await upload(entries[0]!)
  await folders.advance(id, entries[3]!.id)
  const item = folders.get(id)
  await expect(folders.discard(id, item.revision)).rejects.toMatchObject({ code: 'FOLDER_PLAN_CHANGED' })
  const { revision } = await folders.skip(id, entries[3]!.id, item.revision)
  expect(stages.list()).toEqual([])
  await expect(folders.skip(id, entries[1]!.id, item.revision)).rejects.toMatchObject({ code: 'FOLDER_PLAN_CHANGED' })
  const left = await folders.skip(id, entries[1]!.id, revision)
  expect(entries.map((entry) => left.progress[entry.id]?.phase)).toEqual(['saved', 'skipped', 'skipped', 'skipped'])
})

test('the oldest finished uploads make room for others', async () => {
  let now = 0
  const journal = new FileFolderJournal(join(directory, 'many'), Buffer.alloc(32), () => ++now)
  const scope = ['server', 'ann', 'a'] as const
  const ids = Array.from({ length: 60 }, () => crypto.randomUUID())
  for (const each of ids) {
    const entry = folder('Tour')
    journal.create(scope, each, { parentId: null, entries: [entry] })
    journal.note(scope, each, { [entry.id]: { phase: 'skipped' } })
  }
  const left = await journal.list(scope)
  expect(left).toHaveLength(51)
  expect(left.some((upload) => upload.id === ids[0])).toBe(false)
})

test('a taken name is told before anything is planned', async () => {
  const { folders } = await services()
  const plan = { parentId: null, entries: [folder('There')] }
  await expect(folders.create(id, plan)).rejects.toMatchObject({ code: 'FILE_EXISTS' })
})

test('a name that the mail server forbids stops nothing but its own entry', async () => {
  const entries = [
    folder('Tour'),
    folder('Tour/Why?'),
    file('Tour/9:30.txt'),
    file(`Tour/${'é'.repeat(200)}`),
    file('Tour/a'),
  ]
  await (await services()).folders.create(id, { parentId: null, entries })
  expect(await upload(entries[0]!)).toBe('saved')
  for (const entry of entries.slice(1, 4))
    await expect(upload(entry)).rejects.toMatchObject({ code: 'INVALID_FILE_NAME' })
  expect(await upload(entries[4]!)).toBe('saved')
})

test.each<[string, FolderPlanEntry[]]>([
  ['nothing', []],
  ['a file alone', [file('a')]],
  ['a file before its folder', [folder('A'), file('A/B/c'), folder('A/B')]],
  ['two roots', [folder('A'), folder('B')]],
  ['a way out', [folder('A'), file('A/../b')]],
  ['a nameless file', [folder('A'), file('A/')]],
  ['the same name in other bytes', [folder('A'), file('A/\u00e9'), file('A/e\u0301')]],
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
])('%s is no folder to upload', (_, entries) => {
  expect(() => folderPlan({ parentId: null, entries })).toThrow('Review the folder tree')
})

test('the plans of one person have a size together, for which finished ones make room', async () => {
  const journal = new FileFolderJournal(join(directory, 'journal'), Buffer.alloc(32, 1), Date.now)
  const scope = ['url', ANN.login, 'account'] as const
  const large = { parentId: null, entries: [folder('x'.repeat(1_500_000))] }
  const [first, second, third] = [crypto.randomUUID(), crypto.randomUUID(), crypto.randomUUID()]
  journal.create(scope, first, large)
  journal.create(scope, second, large)
  expect(() => journal.create(scope, third, large)).toThrow('Clear completed folder uploads')
  journal.note(scope, first, { [large.entries[0]!.id]: { phase: 'skipped' } })
  journal.create(scope, third, large)
  expect(new Set((await journal.list(scope)).map((upload) => upload.id))).toEqual(new Set([second, third]))
})
