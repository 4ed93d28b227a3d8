/*
 * Checks staged uploads from the first chunk to the saved file, against a test mail server and a
 * real temporary directory. Services made by `restart` share nothing but that directory, the
 * server and the clock `now`, so whatever a later one knows about an upload must have been stored.
 * `uploadChunks` creates an upload and appends its chunks, after which a test publishes, renames,
 * discards or damages it. Server and directory are new for each test.
 */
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
/**
 * Five bytes more than a chunk, so the film takes two appends: a full one at offset 0 and one of 5
 * bytes at `FILE_CHUNK_SIZE`.
 */
const FILM = Buffer.alloc(FILE_CHUNK_SIZE + 5, 'film')

let server: MailServer
let directory: string
let now: number
beforeEach(async () => {
  server = await fileServer([{ path: 'Films/there.mp4', content: 'x' }])
  directory = mkdtempSync(join(tmpdir(), 'tavro-staging-'))
  // The clock stands still unless a test moves it. `restart` passes a function that reads this
  // variable, so services made earlier see the move too.
  now = Date.now()
})
afterEach(async () => {
  rmSync(directory, { recursive: true, force: true })
  await server.close()
})

/** Creates a new service, which only knows what is stored on the disk. */
async function restart(user = ANN, options = {}): Promise<FileStagingService> {
  // `options` come last, so a test can replace even the clock.
  const staging = new FileStaging(directory, Buffer.alloc(32, 1), { now: () => now, ...options })
  return new FileStagingService(await filesOf(server, user), staging)
}

const stored = () => server.account(ANN.login).files
const findByName = (name: string) =>
  stored()
    .nodes.all()
    .filter((node) => node.name === name)
const filmFile = (changes: Partial<StagedFile> = {}): StagedFile => ({
  name: 'film.mp4',
  mediaType: 'video/mp4',
  size: FILM.length,
  parentId: stored().find('Films')!.id,
  lastModified: Date.UTC(2019, 4, 6),
  ...changes,
})

/**
 * Leaves the upload complete but unpublished. The size in `file` sets the number of appends, not
 * the length of `bytes`: a size of 1 gives one append with the first byte of the film.
 */
async function uploadChunks(service: FileStagingService, file = filmFile(), bytes = FILM): Promise<string> {
  const id = crypto.randomUUID()
  await service.create(id, file)
  for (let offset = 0; offset < file.size; offset += FILE_CHUNK_SIZE)
    await service.append(id, offset, async (size) => bytes.subarray(offset, offset + size))
  return id
}

const filesOnDisk = () => {
  const files = readdirSync(directory, { recursive: true, withFileTypes: true }).filter((entry) => entry.isFile())
  return files.map(({ parentPath, name }) => join(parentPath, name))
}

test('resumes an upload after a restart, saves it once, and only keeps a receipt', async () => {
  const id = crypto.randomUUID()
  await (await restart()).create(id, filmFile())
  await (await restart()).append(id, 0, async (size) => FILM.subarray(0, size))
  // The last 5 bytes are still missing, so nothing may be published yet.
  await expect((await restart()).publish(id)).rejects.toMatchObject({ code: 'FILE_STAGE_CHANGED' })
  // The client sends it again, since it has not received the response.
  await (await restart()).append(id, 0, async (size) => FILM.subarray(0, size))
  expect((await restart()).evidence(id).chunks).toHaveLength(1)
  const lastChunk = FILM.subarray(FILE_CHUNK_SIZE)
  expect(await (await restart()).append(id, FILE_CHUNK_SIZE, async () => lastChunk)).toMatchObject({ complete: true })
  // Looks through paths and contents at once. Latin-1 turns each byte into one character, so the
  // pattern would find the name or the film's repeated text in the raw bytes.
  expect(
    filesOnDisk()
      .map((file) => file + readFileSync(file, 'latin1'))
      .join(),
  ).not.toMatch(/film(film|\.mp4)/)

  const service = await restart()
  // Two requests at once must share one save and get the same result.
  const [first, second] = await Promise.all([service.publish(id), service.publish(id)])
  expect(second).toEqual(first)
  expect(findByName('film.mp4').map((node) => stored().contentOf(node)?.equals(FILM))).toEqual([true])
  expect(await (await restart()).publish(id)).toEqual({ ...first, unchanged: true })
  expect(await service.create(id, filmFile())).toMatchObject({ phase: 'saved', result: first })
  // Polled, since the chunks may be deleted after `publish` has answered. The one file left, below
  // 2000 bytes, is the receipt.
  await expect.poll(() => filesOnDisk().map((file) => statSync(file).size < 2000)).toEqual([true])
  expect(findByName('film.mp4')).toMatchObject([{ modified: Date.UTC(2019, 4, 6) }])
})

// With `apply-then-drop` the server has done the work, but the caller only sees a failure. After a
// lost answer to `FileNode/set` the file is already there, so the second try must recognize it as
// its own instead of reporting an existing name.
test.each<[string, Fault]>([
  ['the upload is interrupted', { at: 'upload', effect: 'drop' }],
  ['the upload gets no response', { at: 'upload', effect: 'apply-then-drop' }],
  ['the write never arrives', { at: 'FileNode/set', effect: 'drop' }],
  ['the write gets no response', { at: 'FileNode/set', effect: 'apply-then-drop' }],
  ['the rate limit is reached', { at: 'upload', effect: 'status', status: 429 }],
])('saves a file once if %s and the request is repeated', async (_, fault) => {
  const id = await uploadChunks(await restart())
  server.faults.add(fault)
  await expect((await restart()).publish(id)).rejects.toThrow()
  // Still within the day for which an unfinished upload is kept.
  now += 23 * HOUR
  await (await restart()).publish(id)
  expect(findByName('film.mp4').map((node) => stored().contentOf(node)?.equals(FILM))).toEqual([true])
})

test('rejects an existing name before the upload, and lets the user change one that was used meanwhile', async () => {
  const service = await restart()
  await expect(service.create(crypto.randomUUID(), filmFile({ name: 'there.mp4' }))).rejects.toMatchObject({
    code: 'FILE_EXISTS',
  })
  const id = await uploadChunks(service)
  // Both uploads may have the same name while neither is saved; the conflict arises when the
  // second is published.
  const another = await uploadChunks(service)
  await service.publish(another)
  await expect(service.publish(id)).rejects.toMatchObject({ code: 'FILE_EXISTS' })
  // Asks a new service, so the error must have been stored with the upload and not just thrown.
  const open = async () => (await restart()).list().find((upload) => upload.id === id)
  expect(await open()).toMatchObject({ complete: true, error: { code: 'FILE_EXISTS' } })
  await service.rename(id, 'film-2.mp4')
  await service.publish(id)
  expect(findByName('film-2.mp4')).toHaveLength(1)
})

test('replaces a file unless somebody else has changed it', async () => {
  const service = await restart()
  const files = await filesOf(server)
  const { id } = stored().find('Films/there.mp4')!
  const { tree } = await files.get([id])
  // This revision belongs to the content before `setContent` below, so it is outdated by the time
  // of publishing.
  const replacement = { id, revision: fileRevision(tree.find(id)!) }
  const upload = await uploadChunks(service, filmFile({ name: 'there.mp4', replacement }))
  stored().setContent(stored().find('Films/there.mp4')!, { source: Buffer.from('theirs') })
  await expect(service.publish(upload)).rejects.toMatchObject({ code: 'FILES_CHANGED' })
  expect(stored().contentOf(stored().find('Films/there.mp4')!)?.toString()).toBe('theirs')
  await service.rename(upload, 'mine.mp4')
  await service.publish(upload)
  expect(stored().contentOf(stored().find('Films/mine.mp4')!)?.equals(FILM)).toBe(true)
})

test('limits the unfinished uploads of each user, but not the saved ones', async () => {
  const smallFile = (name: string) => filmFile({ name, size: 1, parentId: null })
  const service = await restart(ANN, { maxUnfinished: 2 })
  // Each is published before the next begins, so three pass a limit of two.
  for (const name of ['1', '2', '3']) await service.publish(await uploadChunks(service, smallFile(name)))
  // These two stay unfinished and fill the limit, until discarding `4` makes room for `6`.
  const [discarded] = [await uploadChunks(service, smallFile('4')), await uploadChunks(service, smallFile('5'))]
  await expect(uploadChunks(service, smallFile('6'))).rejects.toMatchObject({ status: 429, code: 'FILE_STAGE_LIMIT' })
  await service.discard(discarded)
  await uploadChunks(service, smallFile('6'))
  // All users share the disk.
  const serviceOnFullDisk = await restart(ANN, { getFreeBytes: () => 1.9 * FILM.length })
  await expect(uploadChunks(serviceOnFullDisk, filmFile({ name: 'large' }))).rejects.toMatchObject({
    code: 'FILE_STAGE_LIMIT',
  })

  server
    .account(ANN.login)
    .files.find('Films')!
    .shareWith.set(server.account(BOB.login).id, {
      ...{ mayRead: true, mayAddChildren: true, mayRename: true },
      ...{ mayDelete: true, mayModifyContent: true, mayShare: false },
    })
  // Ann's two unfinished uploads lie in the same directory, but do not count towards Bob's limit
  // of two.
  const bobsService = await restart(BOB, { maxUnfinished: 2 })
  await bobsService.publish(await uploadChunks(bobsService, filmFile({ name: 'his' })))
  expect(findByName('his')).toHaveLength(1)
})

test('renames a damaged upload, which does not affect others', async () => {
  const service = await restart()
  const id = await uploadChunks(service)
  writeFileSync(filesOnDisk().find((file) => !file.includes('.parts'))!, 'damaged')
  const other = await uploadChunks(service, filmFile({ name: 'other.mp4' }))
  expect(service.list()).toMatchObject([{ id: other }])
  // After pruning, the damaged upload no longer occupies its id, so `create` can use that again.
  await new FileStaging(directory, Buffer.alloc(32, 1)).prune()
  await service.create(id, filmFile())
  await service.publish(other)
  // The overwritten file and the film's two chunks make three; they are set aside, not deleted.
  expect(filesOnDisk().filter((file) => file.includes('.damaged'))).toHaveLength(3)
})

test('deletes an upload that was not continued for a day', async () => {
  await uploadChunks(await restart())
  now += 25 * HOUR
  expect((await restart()).list()).toEqual([])
  // Needs the moved clock: by the real one the upload is only moments old and would stay.
  await new FileStaging(directory, Buffer.alloc(32, 1), { now: () => now }).prune()
  await expect.poll(filesOnDisk).toEqual([])
})

test('reports and logs a full disk, also to users without other uploads', async () => {
  // No chunk is sent, so the declared size decides: 200 MB would fit into 300 MB once, but are
  // refused. This user has nothing else staged and gets `FILE_STAGE_STORAGE`, where Ann got
  // `FILE_STAGE_LIMIT` above.
  const staging = new FileStaging(directory, Buffer.alloc(32), { getFreeBytes: () => 300 * 1024 ** 2 })
  const creating = staging.create(['server', 'ann', 'a'], crypto.randomUUID(), filmFile({ size: 200 * 1024 ** 2 }))
  await expect(creating).rejects.toMatchObject({
    code: 'FILE_STAGE_STORAGE',
    logMessage: `An upload was rejected, since the disk with ${directory} has only 300 MB of free space.`,
  })
})
