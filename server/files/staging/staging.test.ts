import { mkdtempSync, readdirSync, readFileSync, rmSync, statSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { afterEach, beforeEach, expect, test } from 'vitest'
import type { Fault } from '../../../mailserver/faults.ts'
import type { MailServer } from '../../../mailserver/server.ts'
import { FILE_CHUNK_SIZE, type StagedFile } from '../../../shared/files/file-uploads.ts'
import { fileRevision } from '../file-node.ts'
import { ANN, BOB, fileServer, filesOf } from '../testing.ts'
import { FileStaging } from './file-staging.ts'
import { FileStagingService } from './file-staging-service.ts'

const HOUR = 60 * 60_000
const FILM = Buffer.alloc(FILE_CHUNK_SIZE + 5, 'film')

let server: MailServer
let directory: string
let now: number
beforeEach(async () => {
  server = await fileServer([{ path: 'Films/there.mp4', content: 'x' }])
  directory = mkdtempSync(join(tmpdir(), 'tavro-staging-'))
  now = Date.now()
})
afterEach(async () => {
  rmSync(directory, { recursive: true, force: true })
  await server.close()
})

/** As after a restart: nothing is known but what lies on the disk. */
async function uploads(user = ANN, options = {}): Promise<FileStagingService> {
  const staging = new FileStaging(directory, Buffer.alloc(32, 1), { now: () => now, ...options })
  return new FileStagingService(await filesOf(server, user), staging)
}

const stored = () => server.account(ANN.login).files
const named = (name: string) =>
  stored()
    .nodes.all()
    .filter((node) => node.name === name)
const film = (changes: Partial<StagedFile> = {}): StagedFile => ({
  name: 'film.mp4',
  mediaType: 'video/mp4',
  size: FILM.length,
  parentId: stored().find('Films')!.id,
  lastModified: Date.UTC(2019, 4, 6),
  ...changes,
})

async function stage(service: FileStagingService, file = film(), bytes = FILM): Promise<string> {
  const id = crypto.randomUUID()
  await service.create(id, file)
  for (let offset = 0; offset < file.size; offset += FILE_CHUNK_SIZE)
    await service.append(id, offset, async (size) => bytes.subarray(offset, offset + size))
  return id
}

const onDisk = () => {
  const files = readdirSync(directory, { recursive: true, withFileTypes: true }).filter((entry) => entry.isFile())
  return files.map(({ parentPath, name }) => join(parentPath, name))
}

test('an upload goes on after a restart, is saved once, and leaves only a receipt', async () => {
  const id = crypto.randomUUID()
  await (await uploads()).create(id, film())
  await (await uploads()).append(id, 0, async (size) => FILM.subarray(0, size))
  await expect((await uploads()).publish(id)).rejects.toMatchObject({ code: 'FILE_STAGE_CHANGED' })
  // Its answer was lost, so it comes again.
  await (await uploads()).append(id, 0, async (size) => FILM.subarray(0, size))
  expect((await uploads()).evidence(id).chunks).toHaveLength(1)
  const later = FILM.subarray(FILE_CHUNK_SIZE)
  expect(await (await uploads()).append(id, FILE_CHUNK_SIZE, async () => later)).toMatchObject({ complete: true })
  expect(
    onDisk()
      .map((file) => file + readFileSync(file, 'latin1'))
      .join(),
  ).not.toMatch(/film(film|\.mp4)/)

  const service = await uploads()
  const [first, second] = await Promise.all([service.publish(id), service.publish(id)])
  expect(second).toEqual(first)
  expect(named('film.mp4').map((node) => stored().contentOf(node)?.equals(FILM))).toEqual([true])
  expect(await (await uploads()).publish(id)).toEqual({ ...first, unchanged: true })
  expect(await service.create(id, film())).toMatchObject({ phase: 'saved', result: first })
  await expect.poll(() => onDisk().map((file) => statSync(file).size < 2000)).toEqual([true])
  expect(named('film.mp4')).toMatchObject([{ modified: Date.UTC(2019, 4, 6) }])
})

test.each<[string, Fault]>([
  ['the upload breaks off', { at: 'upload', effect: 'drop' }],
  ['the upload has no answer', { at: 'upload', effect: 'apply-then-drop' }],
  ['the write never arrives', { at: 'FileNode/set', effect: 'drop' }],
  ['the write has no answer', { at: 'FileNode/set', effect: 'apply-then-drop' }],
  ['the hour is used up', { at: 'upload', effect: 'status', status: 429 }],
])('when %s, another try saves it once', async (_, fault) => {
  const id = await stage(await uploads())
  server.faults.add(fault)
  await expect((await uploads()).publish(id)).rejects.toThrow()
  now += 23 * HOUR
  await (await uploads()).publish(id)
  expect(named('film.mp4').map((node) => stored().contentOf(node)?.equals(FILM))).toEqual([true])
})

test('a taken name is told before the first byte, and one that was taken meanwhile can be changed', async () => {
  const service = await uploads()
  await expect(service.create(crypto.randomUUID(), film({ name: 'there.mp4' }))).rejects.toMatchObject({
    code: 'FILE_EXISTS',
  })
  const id = await stage(service)
  const another = await stage(service)
  await service.publish(another)
  await expect(service.publish(id)).rejects.toMatchObject({ code: 'FILE_EXISTS' })
  const open = async () => (await uploads()).list().find((upload) => upload.id === id)
  expect(await open()).toMatchObject({ complete: true, error: { code: 'FILE_EXISTS' } })
  await service.rename(id, 'film-2.mp4')
  await service.publish(id)
  expect(named('film-2.mp4')).toHaveLength(1)
})

test('a file gets new contents unless somebody else has changed it', async () => {
  const service = await uploads()
  const files = await filesOf(server)
  const { id } = stored().find('Films/there.mp4')!
  const { tree } = await files.get([id])
  const replacement = { id, revision: fileRevision(tree.find(id)!) }
  const upload = await stage(service, film({ name: 'there.mp4', replacement }))
  stored().setContent(stored().find('Films/there.mp4')!, { source: Buffer.from('theirs') })
  await expect(service.publish(upload)).rejects.toMatchObject({ code: 'FILES_CHANGED' })
  expect(stored().contentOf(stored().find('Films/there.mp4')!)?.toString()).toBe('theirs')
  await service.rename(upload, 'mine.mp4')
  await service.publish(upload)
  expect(stored().contentOf(stored().find('Films/mine.mp4')!)?.equals(FILM)).toBe(true)
})

test('what one person leaves stops nobody, and what is saved counts no more', async () => {
  const small = (name: string) => film({ name, size: 1, parentId: null })
  const service = await uploads(ANN, { most: 2 })
  for (const name of ['1', '2', '3']) await service.publish(await stage(service, small(name)))
  const [left] = [await stage(service, small('4')), await stage(service, small('5'))]
  await expect(stage(service, small('6'))).rejects.toMatchObject({ status: 429, code: 'FILE_STAGE_LIMIT' })
  await service.discard(left)
  await stage(service, small('6'))
  // The disk is everybody's.
  const crowded = await uploads(ANN, { free: () => 1.9 * FILM.length })
  await expect(stage(crowded, film({ name: 'large' }))).rejects.toMatchObject({ code: 'FILE_STAGE_LIMIT' })

  server
    .account(ANN.login)
    .files.find('Films')!
    .shareWith.set(server.account(BOB.login).id, {
      ...{ mayRead: true, mayAddChildren: true, mayRename: true },
      ...{ mayDelete: true, mayModifyContent: true, mayShare: false },
    })
  const his = await uploads(BOB, { most: 2 })
  await his.publish(await stage(his, film({ name: 'his' })))
  expect(named('his')).toHaveLength(1)
})

test('a damaged upload stops no other one, and is put aside', async () => {
  const service = await uploads()
  const id = await stage(service)
  writeFileSync(onDisk().find((file) => !file.includes('.parts'))!, 'damaged')
  const other = await stage(service, film({ name: 'other.mp4' }))
  expect(service.list()).toMatchObject([{ id: other }])
  await new FileStaging(directory, Buffer.alloc(32, 1)).prune()
  await service.create(id, film())
  await service.publish(other)
  expect(onDisk().filter((file) => file.includes('.damaged'))).toHaveLength(3)
})

test('what nobody goes on with is gone after a day', async () => {
  await stage(await uploads())
  now += 25 * HOUR
  expect((await uploads()).list()).toEqual([])
  await new FileStaging(directory, Buffer.alloc(32, 1), { now: () => now }).prune()
  await expect.poll(onDisk).toEqual([])
})

test('whoever has nothing to finish is told of a full disk in other words, and so is its owner', async () => {
  const staging = new FileStaging(directory, Buffer.alloc(32), { free: () => 300 * 1024 ** 2 })
  const creating = staging.create(['server', 'ann', 'a'], crypto.randomUUID(), film({ size: 200 * 1024 ** 2 }))
  await expect(creating).rejects.toMatchObject({
    code: 'FILE_STAGE_STORAGE',
    logMessage: `An upload was refused, as only 300 MB are free on the disk of ${directory}.`,
  })
})
