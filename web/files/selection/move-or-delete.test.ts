/*
 * Runs reviews of moves and deletions against a test mail server, which each test fills with its
 * own files. Applying a review returns it with updated rows, and these can be applied again after
 * a pause. Besides the row outcomes, the tests compare the sizes of the batches that reached the
 * server, which reveal repeated or needless requests, and the files that are stored in the end.
 */
import { afterEach, expect, test } from 'vitest'
import type { SeedFile } from '../../../mailserver/seed.ts'
import { applyMoveOrDelete, type MoveDeleteReview, reviewMoveOrDelete } from './move-or-delete.ts'
import { applyToRows, context, TestFiles } from './testing.ts'

let files: TestFiles
afterEach(() => files.server.close())

/**
 * Without `to` the items are deleted, and null would mean the top level, so both are passed on
 * unchanged.
 */
const review = (paths: string[], to?: string | null) =>
  reviewMoveOrDelete(files.account, files.select(...paths), to ? files.id(to) : to, context)
const apply = async (reviewed: MoveDeleteReview) => ({
  ...reviewed,
  rows: await applyToRows(reviewed.rows, (context) => applyMoveOrDelete(files.account, reviewed, context)),
})
const outcomes = ({ rows }: MoveDeleteReview) => rows.map(({ name, status, error }) => [name, status, error])
const file = (path: string): SeedFile => ({ path, content: path })

test('moves 200 files with a few requests, in spite of a lost response and simultaneous changes', async () => {
  const paths = Array.from({ length: 200 }, (_, index) => `From/${index}.txt`)
  files = await TestFiles.start([...paths.map(file), { path: 'To' }, file('busy')])
  // Changes a file that isn't selected every 20 ms, so that the account keeps changing while the
  // moves run. Those changes must not make the moves fail.
  const saving = setInterval(() => files.stored.change(files.stored.find('busy')!, { modified: Date.now() }), 20)
  const reviewed = await review(paths, 'To')
  files.lostResponses = 1
  const paused = await apply(reviewed)
  // Only the first batch of 50 was sent. Nothing else may follow until its result is known.
  expect(paused.rows.map(({ status }) => status)).toEqual([
    ...Array(50).fill('unconfirmed'),
    ...Array(150).fill('ready'),
  ])
  const finished = await apply(paused)
  clearInterval(saving)
  expect(finished.rows.every(({ status }) => status === 'done')).toBe(true)
  // Four batches would be enough for 200 files. The fifth is the first one again, whose response
  // was lost.
  expect(files.batchSizes).toEqual([50, 50, 50, 50, 50])
  const moved = paths.map((path) => [path.replace('From', 'To'), path])
  // Each file still contains its old path, which proves that the right file arrived under each
  // name.
  expect(files.contents).toEqual({ From: '', To: '', busy: 'busy', ...Object.fromEntries(moved) })
})

test('reports items that cannot be moved before the move, and moves folders with their contents', async () => {
  // The two names in C and D look the same but use different code points, so they only clash after
  // normalization.
  files = await TestFiles.start(['A/a', 'A/B/b', 'C/E\u0301', 'D/\u00c9', 'To/taken', 'taken', 'To/there'].map(file))
  const reviewed = await review(['A', 'A/a', 'A/B/b', 'C/E\u0301', 'D/\u00c9', 'taken', 'To/there', 'To'], 'To')
  const duplicateError = 'Selected items share this name. Rename one or move them separately.'
  expect(outcomes(reviewed)).toEqual([
    ['A', 'ready', undefined],
    ['a', 'ready', 'Moves with A.'],
    ['b', 'ready', 'Moves with A.'],
    ['E\u0301', 'blocked', duplicateError],
    ['\u00c9', 'blocked', duplicateError],
    ['taken', 'blocked', expect.stringContaining('already exists')],
    ['there', 'blocked', 'Already in this destination.'],
    ['To', 'blocked', 'A folder cannot be moved inside itself or its children.'],
  ])
  expect(outcomes(await apply(reviewed)).slice(0, 3)).toEqual([
    ['A', 'done', undefined],
    ['a', 'done', 'Moved with A.'],
    ['b', 'done', 'Moved with A.'],
  ])
  // The two items inside A are never sent, because the server moves them with their folder.
  expect(files.batchSizes).toEqual([1])
  expect(files.contents).toHaveProperty('To/A/B/b', 'A/B/b')
})

test('skips a changed folder with its contents, and moves the others', async () => {
  files = await TestFiles.start([...['A/a', 'b'].map(file), { path: 'To' }])
  const reviewed = await review(['A', 'A/a', 'b'], 'To')
  // The new name makes the reviewed revision outdated. The folder isn't in the destination either,
  // so the rejection can't be taken for a completed move.
  files.stored.change(files.stored.find('A')!, { name: 'New' })
  expect(outcomes(await apply(reviewed))).toEqual([
    ['A', 'blocked', expect.stringContaining('Files changed.')],
    ['a', 'blocked', 'Not moved because A could not be moved.'],
    ['b', 'done', undefined],
  ])
})

test('moves nothing if the destination was moved', async () => {
  files = await TestFiles.start([file('a'), { path: 'To' }, { path: 'Shared' }])
  const reviewed = await review(['a'], 'To')
  files.stored.change(files.stored.find('To')!, { parentId: files.id('Shared') })
  await expect(apply(reviewed)).rejects.toThrow('The destination or its permissions changed.')
  expect(files.batchSizes).toEqual([])
  // A deleted destination passes the check for moved folders, so this time the batch is sent and
  // the server's rejection ends up in the row.
  files.stored.remove(files.stored.find('Shared/To')!)
  expect((await apply(reviewed)).rows).toMatchObject([
    { status: 'blocked', error: expect.stringContaining('no longer') },
  ])
})

// Covers a move and a deletion, because a completed move is recognized by the parent folder and a
// completed deletion by the missing item.
test.each(['To', undefined])(
  'recognizes changes that were made before signing in again, destination: %s',
  async (to) => {
    files = await TestFiles.start([...['a', 'b'].map(file), { path: 'To' }])
    files.lostResponses = 1
    const paused = await apply(await review(['a', 'b'], to))
    await files.signInAgain()
    expect(outcomes(await apply(paused))).toEqual([
      ['a', 'done', undefined],
      ['b', 'done', undefined],
    ])
  },
)

test('waits if the mail server reaches its rate limit', async () => {
  files = await TestFiles.start([...['a', 'b'].map(file), { path: 'To' }])
  const reviewed = await review(['a', 'b'], 'To')
  files.server.faults.add({ at: 'FileNode/set', effect: 'status', status: 429 })
  expect((await apply(reviewed)).rows.map(({ status }) => status)).toEqual(['done', 'done'])
  // The rejected request counts too, so the same two rows appear twice.
  expect(files.batchSizes).toEqual([2, 2])
})

test('deletes files and empty folders, but no others', async () => {
  files = await TestFiles.start([...['a', 'Full/b'].map(file), { path: 'Empty' }, { path: 'Filled' }])
  const reviewed = await review(['a', 'Full', 'Empty', 'Filled'])
  expect(reviewed.rows.map(({ status }) => status)).toEqual(['ready', 'blocked', 'ready', 'ready'])
  // "Filled" was empty during the review, so its row is ready. The file added now makes the server
  // reject the deletion, while "Full" was already blocked by the review.
  files.stored.add({ ...files.stored.find('a')!, parentId: files.id('Filled'), name: 'new' })
  const { rows } = await apply(reviewed)
  expect(rows.map(({ status }) => status)).toEqual(['done', 'blocked', 'done', 'blocked'])
  expect(Object.keys(files.contents).sort()).toEqual(['Filled', 'Filled/new', 'Full', 'Full/b'])
})
