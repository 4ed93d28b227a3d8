/*
 * Exercises the encrypted record store against real files in a temporary directory that is created
 * before each test and deleted after it. Each call to the helper builds a new store over that
 * directory, so whatever one call writes reaches the next only through the disk. The tests
 * therefore also cover reopening, and can open the same files with a different key.
 */
import { copyFileSync, mkdtempSync, readdirSync, readFileSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { afterEach, beforeEach, expect, test } from 'vitest'
import { EncryptedRecords } from './encrypted-records.ts'

let directory: string
beforeEach(() => {
  directory = mkdtempSync(join(tmpdir(), 'tavro-records-'))
})
afterEach(() => rmSync(directory, { recursive: true, force: true }))

function records(key = 1) {
  return new EncryptedRecords<{ text: string }>(directory, Buffer.alloc(32, key), {
    label: 'notes-1',
    maxBytes: 100,
    parse: (content) => content as { text: string },
    failed: () => new Error('no storage'),
  })
}

const ada = { owner: ['mail.test', 'ada'], id: 'first' }
const ben = { owner: ['mail.test', 'ben'], id: 'first' }

test('owners only find their own records, and the files reveal nothing', () => {
  records().write(ada, { text: 'secret' })
  records().write({ ...ada, id: 'second' }, { text: 'more' })
  records().write(ben, { text: 'other' })
  expect(records().read(ben)?.content).toEqual({ text: 'other' })
  expect(records().list(ada.owner).records).toHaveLength(2)
  expect(records().list().records).toHaveLength(3)
  records().delete(ada)
  expect(records().read(ada)).toBeUndefined()
  const files = readdirSync(directory).map((name) => name + readFileSync(join(directory, name)))
  expect(files.join()).not.toMatch(/ada|ben|first|secret|other/)
})

test('unreadable records are reported, and never deleted', () => {
  records().write(ada, { text: 'kept' })
  const [file] = readdirSync(directory)
  // Changing the first hex digit keeps the name valid for a record, but the binding contains the
  // file name, so the copy fails to decrypt.
  copyFileSync(
    join(directory, file!),
    join(
      directory,
      file!.replace(/^./, (digit) => (digit === '0' ? '1' : '0')),
    ),
  )
  expect(records().list()).toMatchObject({ records: [{}], unreadable: 1 })
  expect(() => records(2).read(ada)).toThrow('no storage')
  // With the wrong key both files are unreadable, so neither is removed even though the callback
  // calls everything expired.
  expect(records(2).prune(() => true)).toEqual({ removed: 0, unreadable: 2 })
  expect(records().prune(() => true)).toEqual({ removed: 1, unreadable: 1 })
  // The JSON adds 11 bytes around the 100 characters, and 111 exceeds `maxBytes`.
  expect(() => records().write(ada, { text: 'x'.repeat(100) })).toThrow('no storage')
})

test('parts are deleted together with their record', async () => {
  records().write(ada, { text: 'a file' })
  const bytes = Buffer.alloc(4 * 1024 * 1024, 'part')
  await records().writePart(ada, 4194304, bytes)
  expect(bytes.equals(await records().readPart(ada, 4194304))).toBe(true)
  await expect(records().readPart(ada, 0)).rejects.toThrow('no storage')
  records().delete(ada)
  // A new record with the same name doesn't have the old parts.
  records().write(ada, { text: 'another file' })
  await expect(records().readPart(ada, 4194304)).rejects.toThrow('no storage')
  // Old parts are renamed at once but deleted in the background, so this polls until only the new
  // record is left.
  await expect.poll(() => readdirSync(directory)).toHaveLength(1)
  await records().writePart(ben, 0, bytes)
  // The server crashed while it was writing a record.
  writeFileSync(join(directory, `${readdirSync(directory)[0]}.tmp`), 'half')
  // Nothing expires here, but ben's parts have no record, so they are removed as leftovers.
  records().prune(() => false)
  await expect.poll(() => readdirSync(directory)).toHaveLength(1)
})
