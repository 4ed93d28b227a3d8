/*
 * Runs `writeSequentially` against a small fake list and checks which actions are sent and which
 * status each row ends with. `createRun` supplies steps whose prepared actions are numbered, so
 * `sent` shows whether a row was prepared anew or its old action was sent again. The counter, the
 * error queue and the abort signal belong to one `createRun` call, so a second `run` continues
 * where the first one ended.
 */
import { expect, test } from 'vitest'
import { TestClock } from '../lib/test-clock.ts'
import { ApiError } from './request.ts'
import { hasErrorCode } from './unconfirmed-write.ts'
import { type ReviewedRow, type WriteSteps, writeSequentially } from './write-sequentially.ts'

interface Row extends ReviewedRow<string> {
  name: string
}

/**
 * Creates a list whose actions are prepared just before they are sent. Each error in `errors` fails the next write.
 */
function createRun(errors: (Error | undefined)[], more: Partial<WriteSteps<Row>> = {}) {
  const sent: string[] = []
  const stopping = new AbortController()
  let actionCount = 0
  const steps: WriteSteps<Row> = {
    status: ({ name }) => name,
    prepare: async ({ name }) => `${name}${++actionCount}`,
    async send(_, action) {
      sent.push(action)
      // An empty queue gives undefined, so writes succeed once the listed errors are used up.
      const error = errors.shift()
      if (error) throw error
    },
    fallbackError: 'Failed.',
    isRejection: hasErrorCode(['TAKEN']),
    stopsRun: (_, { status }) => status === 'unconfirmed',
    ...more,
  }
  const run = (rows: Row[]) =>
    writeSequentially(rows, steps, {
      stop: stopping.signal,
      clock: new TestClock(),
      setStatus: () => {},
      setRows: () => {},
    })
  return { sent, stopping, run }
}

/**
 * The tests can share these rows because a run copies the array and the rows instead of changing
 * them.
 */
const rows = ['a', 'b', 'c'].map((name): Row => ({ name, status: 'ready' }))
const statuses = (list: Row[]) => list.map(({ status }) => status)
const connectionError = new ApiError(503, 'CONNECTION_FAILED', 'Lost')
const nameTaken = new ApiError(409, 'TAKEN', 'Taken')

test('an unconfirmed action is sent again unchanged, a rejected one is not', async () => {
  const { sent, run } = createRun([nameTaken, connectionError, undefined])
  const first = await run(rows)
  expect(statuses(first)).toEqual(['blocked', 'unconfirmed', 'ready'])
  expect(statuses(await run(first))).toEqual(['blocked', 'done', 'done'])
  expect(sent).toEqual(['a1', 'b2', 'b2', 'c3'])
})

test('a rejected action can be prepared again instead', async () => {
  // The rejected row loses its action `a1`, so the second run prepares `a2`. The first run stops
  // there, which leaves `b3` and `c4` to the second.
  const { sent, run } = createRun([nameTaken], { rejectedStatus: 'ready', stopsRun: () => true })
  const first = await run(rows)
  expect(first[0]).toEqual({ name: 'a', status: 'ready', error: 'Taken' })
  await run(first)
  expect(sent).toEqual(['a1', 'a2', 'b3', 'c4'])
})

test('stopping leaves unsent rows unchanged and keeps the outcome of the sent one', async () => {
  const uploading = createRun([], {
    async prepare() {
      uploading.stopping.abort()
      throw new Error('Upload cancelled.')
    },
  })
  expect(await uploading.run(rows)).toEqual(rows)
  const saving = createRun([], {
    async send() {
      saving.stopping.abort()
      throw connectionError
    },
  })
  expect(statuses(await saving.run(rows))).toEqual(['unconfirmed', 'ready', 'ready'])
})
