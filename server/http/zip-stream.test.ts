/*
 * Reads archives from `zipStream` back with an independent strict reader, and compares their
 * length with what `zipSize` calculates. The archive of more than four gigabytes is checked by its
 * last bytes instead, as it is too large to collect.
 */
import { buffer } from 'node:stream/consumers'
import { BlobReader, TextWriter, ZipReader } from '@zip.js/zip.js'
import { expect, test } from 'vitest'
import { type ArchiveEntry, zipSize, zipStream } from './zip-stream.ts'

const strict = { strictness: 'strict', filenameValidation: 'strict', checkCrc32: true } as const

async function* bytes(...parts: string[]) {
  for (const part of parts) yield Buffer.from(part)
}

// With 65,535 files the count fills its 16-bit field, so the ZIP64 end record is needed although
// the archive is small.
test.each([0, 3, 2000, 65_535])(
  'an archive of %i files has the calculated size, and is valid for a strict reader',
  async (count) => {
    // The name has characters of several bytes in UTF-8, so counting characters instead of bytes
    // would give a wrong size.
    const entries = Array.from({ length: count }, (_, index) => ({ name: `${index} – Übersicht.eml`, size: 5 }))
    // Two chunks per file show that the checksum continues from one chunk to the next.
    const archive = await buffer(zipStream(entries, () => bytes('Fro', 'gs')))
    expect(archive.length).toBe(zipSize(entries))
    const reader = new ZipReader(new BlobReader(new Blob([archive])), { ...strict, useWebWorkers: false })
    const read = await reader.getEntries()
    expect(read).toHaveLength(count)
    const last = read.at(-1)
    if (last && !last.directory) {
      expect(last.filename).toBe(entries.at(-1)?.name)
      expect(await last.getData(new TextWriter())).toBe('Frogs')
    }
  },
)

test('preserves folders and modification times', async () => {
  const entries = [
    { name: 'Trip/', size: 0 },
    { name: 'Trip/plan.txt', size: 5, modified: '2019-05-06T07:08:09Z' },
  ]
  // The content function isn't called for the folder. Its five bytes would otherwise contradict
  // the size of 0.
  const archive = await buffer(zipStream(entries, () => bytes('Frogs')))
  const reader = new ZipReader(new BlobReader(new Blob([archive])), { ...strict, useWebWorkers: false })
  const read = await reader.getEntries()
  expect(read.map(({ directory, unixMode }) => [directory, unixMode])).toEqual([
    [true, 0o040700],
    [false, 0o100600],
  ])
  // MS-DOS times only have even seconds, so the 9 can only come from the extra field with the UTC
  // time.
  expect(read[1]!.lastModDate).toEqual(new Date('2019-05-06T07:08:09Z'))
})

test.each([
  ['fewer', 'Frog'],
  ['more', 'Frogs!'],
])('fails if a file has %s bytes than expected', async (_, text) => {
  await expect(buffer(zipStream([{ name: 'a', size: 5 }], () => bytes(text)))).rejects.toThrow('different size')
})

test('uses ZIP64 for more than four gigabytes', async () => {
  const size = 2 ** 32 + 10
  const entries: ArchiveEntry[] = [
    { name: 'large', size },
    { name: 'small', size: 2 },
  ]
  const zeros = Buffer.alloc(2 ** 24)
  async function* content(index: number): AsyncGenerator<Uint8Array> {
    if (index === 1) return yield Buffer.from('ok')
    for (let left = size; left > 0; left -= zeros.length) yield zeros.subarray(0, Math.min(left, zeros.length))
  }
  let length = 0
  let tail = Buffer.alloc(0)
  for await (const chunk of zipStream(entries, content)) {
    length += chunk.length
    // The central directory and end records take 274 bytes here, so the last 1000 contain them
    // completely.
    tail = Buffer.concat([tail, chunk]).subarray(-1000)
  }
  expect(length).toBe(zipSize(entries))
  const directory = tail.subarray(tail.indexOf('PK\x01\x02', 0, 'latin1'))
  // The 64-bit size follows the fixed header of 46 bytes, the name, and 4 bytes with the id and
  // length of the extra field.
  expect(directory.readBigUInt64LE(46 + 'large'.length + 4)).toBe(BigInt(size))
  expect(directory.includes('PK\x06\x06', 0, 'latin1')).toBe(true)
})
