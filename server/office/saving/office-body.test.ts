import { hash } from 'node:crypto'
import { mkdirSync, mkdtempSync, readdirSync, readFileSync, rmSync, symlinkSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { PassThrough, Readable } from 'node:stream'
import { afterEach, beforeEach, expect, test } from 'vitest'
import { FILE_CHUNK_SIZE } from '../../../shared/files/file-uploads.ts'
import { officeTemporaryDirectory } from './body-folders.ts'
import { type OfficeBody, withOfficeBody } from './office-body.ts'

let directory: string
beforeEach(() => {
  directory = mkdtempSync(join(tmpdir(), 'tavro-bodies-'))
})
afterEach(() => rmSync(directory, { recursive: true }))

const receive = <T>(stream: Readable, use: (body: OfficeBody) => Promise<T>, more = {}) =>
  withOfficeBody(stream, { limit: 10_000_000, person: 'ann', assertActive: () => {}, directory, ...more }, use)

test('a document comes through in its pieces, and lies on the disk only sealed and for the time', async () => {
  const bytes = Buffer.alloc(FILE_CHUNK_SIZE + 1, 'secret')
  const pieces = Readable.from([bytes.subarray(0, 1000), bytes.subarray(1000)], { objectMode: false })
  await receive(pieces, async ({ size, hash: sha256, chunks, read }) => {
    expect([size, sha256]).toEqual([bytes.length, hash('sha256', bytes)])
    expect(chunks.map((chunk) => chunk.size)).toEqual([FILE_CHUNK_SIZE, 1])
    const [folder] = readdirSync(directory)
    const stored = readdirSync(join(directory, folder!)).map((name) => readFileSync(join(directory, folder!, name)))
    expect(stored.some((file) => file.includes('secretsecret'))).toBe(false)
    for (let time = 0; time < 2; time++) expect(Buffer.concat(await Array.fromAsync(read())).equals(bytes)).toBe(true)
  })
  expect(readdirSync(directory)).toEqual([])
  const empty = await receive(Readable.from([]), async (body) => body, { length: '0' })
  expect(empty).toMatchObject({ size: 0, chunks: [] })
})

test.each([
  ['more than declared', '3', 'OFFICE_BODY_INVALID'],
  ['less than declared', '5', 'OFFICE_BODY_INVALID'],
  ['a length that is none', '04', 'OFFICE_BODY_INVALID'],
  ['too much', undefined, 'OFFICE_FILE_TOO_LARGE'],
])('%s is refused', async (_, length, code) => {
  const given = { length, limit: length ? 10 : 3 }
  await expect(receive(Readable.from([Buffer.from('text')]), async () => {}, given)).rejects.toMatchObject({ code })
  expect(readdirSync(directory)).toEqual([])
})

test('whoever sends nothing more loses the place, and fills no place of others', async () => {
  const silent = Array.from({ length: 8 }, () => receive(new PassThrough(), async () => {}, { idleMs: 200 }))
  const outcomes = Promise.allSettled(silent)
  await expect(receive(Readable.from([]), async () => {})).rejects.toMatchObject({ code: 'OFFICE_UPLOAD_BUSY' })
  await receive(Readable.from([]), async () => {}, { person: 'ben' })
  for (const outcome of await outcomes) expect(outcome).toMatchObject({ reason: { code: 'OFFICE_UPLOAD_TIMEOUT' } })
  expect(readdirSync(directory)).toEqual([])
})

test('the start clears what a stopped process has left, and nothing else', () => {
  const make = (name: string, ...files: string[]) => {
    mkdirSync(join(directory, name))
    for (const file of files) writeFileSync(join(directory, name, file), '')
  }
  make('tavro-office-body-aB3dE6', '0.bin', '1.bin')
  make('tavro-office-body-aB3dE7', '0.bin', 'letter.txt')
  make('tavro-office-body-aB3dE', '0.bin')
  symlinkSync(join(directory, 'tavro-office-body-aB3dE'), join(directory, 'tavro-office-body-aB3dE8'))
  expect(officeTemporaryDirectory(directory)).toBe(directory)
  expect(readdirSync(directory).sort()).toEqual([
    'tavro-office-body-aB3dE',
    'tavro-office-body-aB3dE7',
    'tavro-office-body-aB3dE8',
  ])
  expect(() => officeTemporaryDirectory(join(directory, 'tavro-office-body-aB3dE8'))).toThrow('real directory')
})
