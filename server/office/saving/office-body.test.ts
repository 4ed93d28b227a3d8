/*
 * Exercises receiving document uploads into encrypted temporary files, and the cleanup of folders
 * left over from earlier runs. Each test gets its own directory, so an empty listing afterwards
 * proves that an upload has removed its folder, whether it succeeded or failed.
 */
import { hash } from 'node:crypto'
import { mkdirSync, mkdtempSync, readdirSync, readFileSync, rmSync, symlinkSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { PassThrough, Readable } from 'node:stream'
import { afterEach, beforeEach, expect, test } from 'vitest'
import { FILE_CHUNK_SIZE } from '../../../shared/files/file-uploads.ts'
import { type OfficeBody, withOfficeBody } from './office-body.ts'
import { officeTemporaryDirectory } from './temporary-directory.ts'

let directory: string
beforeEach(() => {
  directory = mkdtempSync(join(tmpdir(), 'tavro-bodies-'))
})
afterEach(() => rmSync(directory, { recursive: true }))

/**
 * The given options come last, so a test can replace any default, such as the user or the limit.
 */
const receive = <T>(stream: Readable, use: (body: OfficeBody) => Promise<T>, options = {}) =>
  withOfficeBody(stream, { limit: 10_000_000, person: 'ann', assertActive: () => {}, directory, ...options }, use)

test('returns the contents in chunks, and stores them only temporarily and encrypted', async () => {
  // One byte more than a chunk forces a second chunk, which holds just that byte.
  const bytes = Buffer.alloc(FILE_CHUNK_SIZE + 1, 'secret')
  const pieces = Readable.from([bytes.subarray(0, 1000), bytes.subarray(1000)], { objectMode: false })
  await receive(pieces, async ({ size, hash: sha256, chunks, read }) => {
    expect([size, sha256]).toEqual([bytes.length, hash('sha256', bytes)])
    expect(chunks.map((chunk) => chunk.size)).toEqual([FILE_CHUNK_SIZE, 1])
    const [folder] = readdirSync(directory)
    const stored = readdirSync(join(directory, folder!)).map((name) => readFileSync(join(directory, folder!, name)))
    expect(stored.some((file) => file.includes('secretsecret'))).toBe(false)
    // Reads twice, since each call of `read` must start again at the first chunk. This has to
    // happen inside the callback, because the files and the key are gone once it ends.
    for (let time = 0; time < 2; time++) expect(Buffer.concat(await Array.fromAsync(read())).equals(bytes)).toBe(true)
  })
  expect(readdirSync(directory)).toEqual([])
  const empty = await receive(Readable.from([]), async (body) => body, { length: '0' })
  expect(empty).toMatchObject({ size: 0, chunks: [] })
})

test.each([
  ['more bytes than declared', '3', 'OFFICE_BODY_INVALID'],
  ['fewer bytes than declared', '5', 'OFFICE_BODY_INVALID'],
  ['an invalid length', '04', 'OFFICE_BODY_INVALID'],
  ['too many bytes', undefined, 'OFFICE_FILE_TOO_LARGE'],
])('rejects %s', async (_, length, code) => {
  // The body has 4 bytes. With a declared length the limit is 10, so only the length can fail;
  // without one, the limit of 3 is exceeded.
  const options = { length, limit: length ? 10 : 3 }
  await expect(receive(Readable.from([Buffer.from('text')]), async () => {}, options)).rejects.toMatchObject({ code })
  expect(readdirSync(directory)).toEqual([])
})

test('ends stalled uploads, and limits them per user', async () => {
  // Each call reserves its slot before it first waits, so all eight are taken when the ninth
  // upload starts.
  const stalled = Array.from({ length: 8 }, () => receive(new PassThrough(), async () => {}, { idleMs: 200 }))
  const outcomes = Promise.allSettled(stalled)
  await expect(receive(Readable.from([]), async () => {})).rejects.toMatchObject({ code: 'OFFICE_UPLOAD_BUSY' })
  await receive(Readable.from([]), async () => {}, { person: 'ben' })
  for (const outcome of await outcomes) expect(outcome).toMatchObject({ reason: { code: 'OFFICE_UPLOAD_TIMEOUT' } })
  expect(readdirSync(directory)).toEqual([])
})

test('deletes only folders that a stopped process has left', () => {
  const makeFolder = (name: string, ...files: string[]) => {
    mkdirSync(join(directory, name))
    for (const file of files) writeFileSync(join(directory, name, file), '')
  }
  // Only this folder goes. The others hold a foreign file, have five characters instead of six
  // after the prefix, or are a symbolic link.
  makeFolder('tavro-office-body-aB3dE6', '0.bin', '1.bin')
  makeFolder('tavro-office-body-aB3dE7', '0.bin', 'letter.txt')
  makeFolder('tavro-office-body-aB3dE', '0.bin')
  symlinkSync(join(directory, 'tavro-office-body-aB3dE'), join(directory, 'tavro-office-body-aB3dE8'))
  expect(officeTemporaryDirectory(directory)).toBe(directory)
  expect(readdirSync(directory).sort()).toEqual([
    'tavro-office-body-aB3dE',
    'tavro-office-body-aB3dE7',
    'tavro-office-body-aB3dE8',
  ])
  // The link leads to an existing directory, but is refused because `lstatSync` doesn't follow it.
  expect(() => officeTemporaryDirectory(join(directory, 'tavro-office-body-aB3dE8'))).toThrow('real directory')
})
