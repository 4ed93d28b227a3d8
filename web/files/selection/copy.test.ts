/*
 * Runs reviews and copies against a test mail server that each test starts with its own files. A
 * review lists the rows, and applying it returns the same review with updated rows, so a paused
 * copy can be applied again to continue. The tests then compare row outcomes and the files stored
 * on the server.
 */
import { afterEach, expect, test } from 'vitest'
import type { SeedFile } from '../../../mailserver/seed.ts'
import { applyCopy, type CopyReview, reviewCopy } from './copy.ts'
import { applyToRows, context, TestFiles } from './testing.ts'

let files: TestFiles
afterEach(() => files.server.close())

const review = (paths: string[], to: string | null, duplicate = false) =>
  reviewCopy(files.account, files.select(...paths), to && files.id(to), duplicate, context)
const apply = async (reviewed: CopyReview) => ({
  ...reviewed,
  rows: await applyToRows(reviewed.rows, (context) => applyCopy(files.account, reviewed, context)),
})
const outcomes = ({ rows }: CopyReview) => rows.map(({ path, status }) => [path, status])
const file = (path: string): SeedFile => ({ path, content: path })

// The list has 300 rows: 290 files, the folders N1 to N8, "Empty" and the root. Decomposed accents
// in the names show that copies get composed ones.
test('duplicates a folder from a Mac completely, in spite of a lost response and simultaneous changes', async () => {
  const paths = Array.from(
    { length: 290 },
    (_, index) => `E\u0301te\u0301/${index % 9 ? `N${index % 9}/` : ''}e\u0301${index}`,
  )
  files = await TestFiles.start([...paths.map(file), { path: 'E\u0301te\u0301/Empty' }])
  const saved = files.stored.find(paths[100]!)!
  // Keeps changing one original so that its copy can meet conflicts. The changes have to end,
  // since `applyCopy` gives up on a row at its fifth conflict.
  files.beforeRequest = () => {
    if (files.batchSizes.length < 6) files.stored.change(saved, { modified: files.batchSizes.length })
  }
  files.lostResponses = 1
  // At first only the root has a known parent, so the lost response leaves just that row
  // unconfirmed.
  const paused = await apply(await review(['E\u0301te\u0301'], null, true))
  expect(paused.rows[0]!.status).toBe('unconfirmed')
  const { rows } = await apply(paused)
  expect(rows.filter(({ status }) => status !== 'done')).toEqual([])
  expect(files.batchSizes.length).toBeLessThan(12)
  const { contents } = files
  expect(Object.keys(contents)).toHaveLength(2 * rows.length)
  for (const path of paths) expect(contents[path.normalize().replace('Été', 'Été (copy)')]).toBe(path)
})

test('finds unused names, and copies the contents of a folder only once', async () => {
  files = await TestFiles.start(['A/notes.md', 'A/B/b', 'To/NOTES.MD', 'To/x', 'C/notes.md'].map(file))
  // "A/B/b" is selected together with its folder, so it is no root of its own and gets one row
  // from the contents of "A/B".
  const reviewed = await review(['A/notes.md', 'A/B', 'A/B/b', 'C/notes.md'], 'To')
  expect(outcomes(reviewed)).toEqual([
    ['notes (copy).md', 'ready'],
    ['B', 'ready'],
    ['B/b', 'ready'],
    ['notes (copy 2).md', 'ready'],
  ])
  await expect(review(['A'], 'A/B')).rejects.toThrow('inside itself')
  files.stored.add({ ...files.stored.find('A/B')!, parentId: files.id('To') })
  // Somebody has just created a folder with the same name, so nothing is copied into it.
  expect(outcomes(await apply(reviewed))).toEqual([
    ['notes (copy).md', 'done'],
    ['B', 'blocked'],
    ['B/b', 'blocked'],
    ['notes (copy 2).md', 'done'],
  ])
})

test('rejects too many items', async () => {
  // The folder counts as well, so 1,000 files make 1,001 items.
  files = await TestFiles.start(Array.from({ length: 1000 }, (_, index) => file(`A/${index}`)))
  await expect(review(['A'], null)).rejects.toThrow('Copy up to 1,000 items')
})
