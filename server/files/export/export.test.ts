/*
 * Runs exports against a test mail server with seeded files and compares the unpacked ZIP with
 * what was stored. `prepare` turns ids into a manifest, `open` turns that into a stream, and
 * `unpack` reads the bytes with a separate ZIP library. Between these steps, tests change, remove
 * or share items directly in the server's store. The last test covers `archiveName` alone and
 * needs no server.
 */
import { buffer } from 'node:stream/consumers'
import { BlobReader, type Entry, TextWriter, ZipReader } from '@zip.js/zip.js'
import { afterEach, expect, onTestFinished, test } from 'vitest'
import type { SeedFile } from '../../../mailserver/seed.ts'
import type { MailServer } from '../../../mailserver/server.ts'
import { ANN, BOB, fileServer, filesOf, READ } from '../testing.ts'
import { archiveName } from './archive-name.ts'
import { FileExports } from './file-exports.ts'

let server: MailServer
afterEach(() => server?.close())

async function start(seeds: SeedFile[]): Promise<FileExports> {
  server = await fileServer(seeds)
  return new FileExports(await filesOf(server))
}
const stored = () => server.account(ANN.login).files
const ids = (...paths: string[]) => paths.map((path) => stored().find(path)!.id)

/**
 * A folder becomes a tuple with one element and a file one with two, so an empty file can't pass
 * for a folder.
 */
async function unpack(bytes: Buffer): Promise<[string, string?][]> {
  const entries: Entry[] = await new ZipReader(new BlobReader(new Blob([new Uint8Array(bytes)]))).getEntries()
  return Promise.all(
    entries.map(async (entry) =>
      entry.directory ? [entry.filename] : [entry.filename, await entry.getData(new TextWriter())],
    ),
  )
}

test('exports selected items with their contents, each file once, while others are saving', async () => {
  const large = 'large '.repeat(400_000)
  const exports = await start([
    { path: 'A/Inner/empty', content: '' },
    { path: 'A/a.txt', content: 'a' },
    { path: 'A/large', content: large },
    { path: 'B/a.txt', content: 'b' },
    { path: 'busy', content: 'x' },
  ])
  // Keeps saving a file that isn't selected, so that the account's state can move on while the
  // exported files keep their revisions. The export has to succeed anyway.
  const saving = setInterval(() => stored().change(stored().find('busy')!, { modified: Date.now() }), 3)
  onTestFinished(() => clearInterval(saving))
  // `A/a.txt` is already inside `A`, so it is exported once. That leaves four files and the
  // folders `A` and `A/Inner`, with 0 + 1 + 2,400,000 + 1 bytes.
  const manifest = await exports.prepare(ids('A', 'A/a.txt', 'B/a.txt'))
  expect(manifest).toMatchObject({ count: 4, folders: 2, renamed: 0, bytes: large.length + 2 })
  const { stream, size } = await exports.open(manifest)
  const bytes = await buffer(stream)
  expect(bytes).toHaveLength(size)
  expect(await unpack(bytes)).toEqual([
    ['A/'],
    ['A/Inner/'],
    ['A/Inner/empty', ''],
    ['A/a.txt', 'a'],
    ['A/large', large],
    ['a.txt', 'b'],
  ])
})

test('rejects or interrupts the download if a file has changed', async () => {
  const exports = await start([{ path: 'A/a.txt', content: 'a'.repeat(3_000_000) }])
  const manifest = await exports.prepare(ids('A'))
  const { stream } = await exports.open(manifest)
  // The name is part of the revision. The open stream notices the change in the check before its
  // last bytes, the second `open` in the check at its start.
  stored().change(stored().find('A/a.txt')!, { name: 'b.txt' })
  await expect(buffer(stream)).rejects.toMatchObject({ code: 'FILES_CHANGED' })
  await expect(exports.open(manifest)).rejects.toMatchObject({ code: 'FILES_CHANGED' })
})

test('reports a selected file whose folder was deleted', async () => {
  const exports = await start([
    { path: 'A/a.txt', content: 'a' },
    { path: 'b.txt', content: 'b' },
  ])
  const selected = ids('A/a.txt', 'b.txt')
  stored().remove(stored().find('A')!)
  await expect(exports.prepare(selected)).rejects.toMatchObject({ code: 'FILES_CHANGED' })
})

test.each([false, true])('lets a guest export shared items, current form: %s', async (isCurrentForm) => {
  server = await fileServer(
    [
      { path: 'A/a.txt', content: 'a' },
      { path: 'b.txt', content: 'b' },
    ],
    isCurrentForm,
  )
  stored().find('A')!.shareWith.set(server.account(BOB.login).id, READ)
  const exports = new FileExports(await filesOf(server, BOB))
  const { stream } = await exports.open(await exports.prepare(ids('A')))
  expect(await unpack(await buffer(stream))).toEqual([['A/'], ['A/a.txt', 'a']])
  // `b.txt` isn't shared, so the guest gets the same failure as for a deleted item.
  await expect(exports.prepare(ids('A', 'b.txt'))).rejects.toMatchObject({ code: 'FILES_CHANGED' })
})

test('rejects too many items', async () => {
  // The folder `A` counts as well, which makes 10,001 entries, one above the limit.
  const exports = await start(Array.from({ length: 10_000 }, (_, index) => ({ path: `A/${index}`, content: '' })))
  await expect(exports.prepare(ids('A'))).rejects.toMatchObject({ code: 'FILE_EXPORT_LIMIT' })
})

test.each([
  [
    ['Report.pdf', 'Report.pdf', 'report.PDF'],
    ['Report.pdf', 'Report (2).pdf', 'report (3).PDF'],
  ],
  [
    ['a (2)', 'a', 'a', 'a'],
    ['a (2)', 'a', 'a (3)', 'a (4)'],
  ],
  [
    ['.profile', '.profile'],
    ['.profile', '.profile (2)'],
  ],
  [
    ['../a/b:c', 'a\u202egpj.exe'],
    ['.._a_b_c', 'a_gpj.exe'],
  ],
  [
    ['. . ', 'aux.txt', 'E\u0301'],
    ['Unnamed', '_aux.txt', '\u00c9'],
  ],
])('changes the names %j to %j', (names, expected) => {
  // All names of a case share one map, since each result depends on those before it: after `a (2)`
  // and `a`, the next `a` becomes `a (3)`.
  const used = new Map()
  expect(names.map((name) => archiveName(name, used))).toEqual(expected)
})
