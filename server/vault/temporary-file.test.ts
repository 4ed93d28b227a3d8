/*
 * Checks `TemporaryFile` on the real disk: encryption, reading back, deletion after garbage
 * collection, and the limit for outsiders. Folder and outsider total are module state that lasts
 * from one test to the next. The first test must therefore be the first to create a file, since
 * only making a folder removes leftovers.
 */
import { existsSync, mkdirSync, readdirSync, readFileSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { setFlagsFromString } from 'node:v8'
import { runInNewContext } from 'node:vm'
import { expect, test } from 'vitest'
import { TemporaryFile } from './temporary-file.ts'

setFlagsFromString('--expose-gc')
const collectGarbage: () => void = runInNewContext('gc')
/**
 * Collects again on each try, since a finalizer runs some time after the collection that found its
 * object unreachable, and the deletion it starts is asynchronous.
 */
const afterCollection = <T>(read: () => T) =>
  expect.poll(() => {
    collectGarbage()
    return read()
  })

test('content is encrypted on disk, and deleted when it is no longer used', async () => {
  // No process has the first id. The second one belonged to an earlier process, as in a container.
  const leftovers = [4194999, process.pid].map((processId) => join(tmpdir(), `tavro-mail-${processId}-aaaaaa`))
  for (const leftover of leftovers) mkdirSync(leftover, { recursive: true })
  const before = process.memoryUsage().arrayBuffers
  // The 9 bytes shift the large buffer off the chunk borders: the first chunk takes them and
  // 1,048,567 bytes of the next buffer.
  let file: TemporaryFile | undefined = await TemporaryFile.create([
    Buffer.alloc(9),
    Buffer.alloc(100_000_000, 'secret'),
  ])
  await afterCollection(() => process.memoryUsage().arrayBuffers - before).toBeLessThan(10_000_000)
  await expect.poll(() => leftovers.filter(existsSync)).toEqual([])

  const name = readdirSync(tmpdir()).find((each) => each.startsWith(`tavro-mail-${process.pid}-`))!
  const files = () => readdirSync(join(tmpdir(), name)).map((file) => join(tmpdir(), name, file))
  expect(readFileSync(files()[0]!).includes('secretsecret')).toBe(false)
  expect((await file.readAll()).subarray(9).equals(Buffer.alloc(100_000_000, 'secret'))).toBe(true)
  // The registry holds only path, size and a flag, so without this reference the object can be
  // collected.
  file = undefined
  await afterCollection(files).toEqual([])
})

test('creates a new folder after the system has deleted the old one', async () => {
  await TemporaryFile.create([Buffer.alloc(1)])
  for (const name of readdirSync(tmpdir()))
    if (name.startsWith(`tavro-mail-${process.pid}-`)) rmSync(join(tmpdir(), name), { recursive: true })
  expect((await (await TemporaryFile.create([Buffer.from('here')])).readAll()).toString()).toBe('here')
})

test('outsiders leave half of the disk to everybody else', async () => {
  const free = () => 1000
  const outsider = { isOutsider: true, free }
  let file: TemporaryFile | undefined = await TemporaryFile.create([Buffer.alloc(1000)], outsider)
  await expect(TemporaryFile.create([Buffer.alloc(1)], outsider)).rejects.toMatchObject({ code: 'NO_ROOM' })
  // Without `isOutsider` the limit is skipped. Using `file.size` here also keeps the first file
  // reachable until the refusal above was checked.
  expect((await TemporaryFile.create([Buffer.alloc(1)], { free })).size + file.size).toBe(1001)
  file = undefined
  // Succeeds once the finalizer has taken the 1000 bytes off the total, as 0 >= 1000 is false
  // again.
  await afterCollection(() =>
    TemporaryFile.create([Buffer.alloc(1)], outsider).then(
      () => true,
      () => false,
    ),
  ).toBe(true)
})
