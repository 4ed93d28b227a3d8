/*
 * Runs an ImportStore against an in-memory server and a clock that moves only when a test advances
 * it. A helper creates the store, waits for its first request and adds files; the tests then
 * replace single API functions to imitate failures, and call the review and import methods. They
 * check the notice, the rows and the names of the uploaded files. Since waiting depends on the
 * test clock, a test has to advance it before an import can continue by itself.
 */
import { expect, onTestFinished, test } from 'vitest'
import type { ImportReceipt } from '../../../shared/mail/mail-transfer.ts'
import type { MailImportMembers } from '../../api/mail-import.ts'
import { ApiError } from '../../api/request.ts'
import type { LiveSource } from '../../api/source.ts'
import { flushPromises, TestClock } from '../../lib/test-clock.ts'
import { ImportStore } from './import-store.ts'

/**
 * Template for the server's answers. Tests spread it and replace the id, and the phase where it
 * matters.
 */
const receipt: ImportReceipt = {
  id: '',
  revision: '',
  phase: 'prepared',
  name: '',
  size: 1,
  mailboxId: 'a',
  seen: true,
  receivedAt: null,
  createdAt: 0,
  updatedAt: 0,
}
/**
 * Its id is the mailboxId of the template receipt.
 */
const folder = { id: 'a', name: 'Inbox', role: 'inbox', parentId: null, maySetSeen: true, maySetKeywords: true }

/** A store with three selected files. The server responds to the uploads with `errors`, one after the other. */
async function createStore(errors: (ApiError | undefined)[], count = 3) {
  const uploaded: string[] = []
  const api = {
    // The prepared receipt "one" lets the test with identical messages find its receipt in the
    // history after a failed import.
    options: async () => ({ enabled: true, uploadBytes: 1000, folders: [folder], items: [{ ...receipt, id: 'one' }] }),
    release: async () => ({ ok: true as const }),
    async upload({ name, size }: File) {
      // Each upload attempt takes one entry, so a repeated upload gets the next one. Undefined
      // means success, as does an empty list.
      const error = errors.shift()
      if (error) throw error
      // Reached only without an error, so the list holds successful uploads, including repeated
      // ones.
      uploaded.push(name)
      return { uploadId: name, name, size, subject: name, from: '', to: '', sentAt: null, hasAttachment: false }
    },
    async review({ uploadId }: { uploadId: string }) {
      // The file name serves as upload id and receipt id, so tests can refer to a message by its
      // name.
      return { item: { ...receipt, id: uploadId, name: uploadId }, duplicate: false }
    },
  } as Partial<MailImportMembers> as MailImportMembers
  const clock = new TestClock()
  const store = new ImportStore({ mailImport: api } as LiveSource & { mailImport: MailImportMembers }, () => {}, clock)
  // Starts the store at once and registers the returned function to stop it after the test.
  onTestFinished(store.start())
  // Lets the request sent by start finish before files are added.
  await flushPromises()
  // One byte and the .eml extension are enough to pass the check for importable files, whose limit
  // is 1000 bytes here.
  await store.add(Array.from({ length: count }, (_, index) => new File(['x'], `${index + 1}.eml`)))
  return { store, clock, uploaded, api }
}

test('waits while the mail server limits uploads, and does not upload reviewed messages again', async () => {
  const full = new ApiError(429, 'FILE_UPLOAD_LIMIT', 'The server is limiting uploads.')
  // In seconds. The test advances to 2900 seconds, where nothing may happen, and then to 3100,
  // where the upload continues.
  full.retryAfter = 3000
  const { store, clock, uploaded } = await createStore([undefined, full])
  await store.review()
  expect([uploaded, store.task.state.busy, store.reviewed()]).toMatchObject([['1.eml'], false, [{ id: '1.eml' }]])
  await clock.advance(2_900_000)
  expect(uploaded).toHaveLength(1)
  await clock.advance(200_000)
  // The clock only triggers the continuation; its requests finish later, so the result is polled.
  await expect.poll(() => store.reviewed().length).toBe(3)
  expect(uploaded).toEqual(['1.eml', '2.eml', '3.eml'])
})

test('imports all selected messages after one confirmation, in spite of temporary errors', async () => {
  const busy = new ApiError(429, 'FILE_TRANSFER_BUSY', 'Busy.')
  const bad = new ApiError(400, 'INVALID_IMPORT_MIME', 'No email.')
  const connectionError = new ApiError(503, 'CONNECTION_FAILED', 'No connection.')
  const restarting = new ApiError(503, 'CAPACITY', 'Try later.')
  const first = Array.from({ length: 120 }, () => undefined)
  // The first 120 attempts succeed and the next four fail. Only the bad file is a permanent error
  // and ends up as not imported.
  const errors = [...first, busy, bad, connectionError, restarting]
  const { store, clock, uploaded, api } = await createStore(errors, 250)
  const finished = async () => {
    // Longer than the 10 seconds after a temporary error and than all three status checks
    // together, which take 18.5 seconds. Each poll can therefore get past one wait.
    await clock.advance(20_000)
    return store.state.notice
  }
  // The history on the server. The store finds out from it what has become of a message after an
  // error.
  const phases = new Map<string, ImportReceipt>()
  const sent: string[] = []
  api.options = async () => ({ enabled: true, uploadBytes: 1000, folders: [folder], items: [...phases.values()] })
  api.renew = async ({ id }) => ({ item: { ...receipt, id }, duplicate: false })
  api.execute = async ({ id }) => {
    sent.push(id)
    if (id === '50.eml' && sent.filter((each) => each === id).length === 1) {
      // The receipt has to be in the history as prepared, because only then does the store treat
      // the row as expired and not as unconfirmed.
      phases.set(id, { ...receipt, id })
      throw new ApiError(409, 'IMPORT_UPLOAD_EXPIRED', 'Expired.')
    }
    // The response to one import is lost, and another import stays pending.
    const phase = id === '7.eml' ? 'pending' : 'imported'
    // Saved before the error below is thrown, so the history shows 205.eml as imported although
    // its response is lost.
    phases.set(id, { ...receipt, id, phase })
    if (id === '205.eml' && sent.filter((each) => each === id).length === 1) throw connectionError
    return phases.get(id)!
  }
  // Resolves the pending 7.eml, which becomes the one message already present.
  api.check = async (id) => ({ ...receipt, id, phase: 'present' })
  await store.review()
  // The review covers the first 100 messages only, while all 250 remain to be imported.
  expect([uploaded.length, store.remaining()]).toEqual([100, 250])
  // Not awaited, because the status check of 7.eml waits for the clock, which advances only in the
  // poll below.
  void store.importAll()
  await expect.poll(finished).toContain('imported')
  expect(store.state.notice).toBe('248 imported, 1 already present, 1 not imported, see above.')
  // Every message except the bad one was sent, and that one still remains.
  expect([new Set(sent).size, store.state.waiting.length, store.remaining()]).toEqual([249, 0, 1])
})

test('continues an import when the mail server is available again', async () => {
  const upstreamError = new ApiError(502, 'UPSTREAM_ERROR', 'The mail server could not complete the request.')
  const { store, clock, api } = await createStore([undefined, undefined, upstreamError])
  // Kept so that the server can recover later in the test.
  const { options } = api
  const sent: string[] = []
  // While the history fails as well, the store regards the server as unavailable. Otherwise this
  // error code wouldn't count as temporary.
  api.options = async () => {
    throw upstreamError
  }
  api.execute = async ({ id }) => {
    sent.push(id)
    if (sent.length === 1) throw upstreamError
    return { ...receipt, id, phase: 'imported' }
  }
  await store.importAll()
  // Just over the delay of 10 seconds after a temporary error.
  await clock.advance(11_000)
  await expect.poll(() => sent).toEqual(['1.eml', '1.eml', '2.eml'])
  // The failed upload leaves no error on its row, because it will be tried again.
  expect(store.state.rows[2]).toMatchObject({ state: 'selected', error: undefined })
  api.options = options
  await clock.advance(11_000)
  await expect.poll(() => store.state.notice).toBe('3 imported.')
})

test('each import reports its own numbers, even after it was paused', async () => {
  const { store, api } = await createStore([], 150)
  const phases = new Map<string, ImportReceipt>()
  api.options = async () => ({ enabled: true, uploadBytes: 1000, folders: [folder], items: [...phases.values()] })
  api.execute = async ({ id }) => {
    phases.set(id, { ...receipt, id, phase: 'imported' })
    // Pauses during the 120th import, which still completes and is counted.
    if (phases.size === 120) store.task.pause()
    return phases.get(id)!
  }
  await store.review()
  await store.importAll()
  expect([phases.size, store.state.notice]).toEqual([120, ''])
  await store.importAll()
  // Includes the 120 messages from before the pause, since both calls belong to the same
  // selection.
  expect(store.state.notice).toBe('150 imported.')

  await store.add(Array.from({ length: 110 }, (_, index) => new File(['x'], `more ${index}.eml`)))
  // The finished rows have made way for the new files, so the next notice counts only these.
  expect([store.state.rows.length, store.remaining()]).toEqual([100, 110])
  await store.review()
  await store.importAll()
  expect(store.state.notice).toBe('110 imported.')
})

test('messages that did not fit into a full mailbox are imported after the user has made room', async () => {
  const { store, uploaded, api } = await createStore([], 110)
  // Read on each call, so changing it later affects the next attempts.
  let isFull = true
  api.execute = async ({ id }) => ({
    ...{ ...receipt, id },
    ...(isFull ? { phase: 'rejected', reason: 'overQuota' } : { phase: 'imported' }),
  })
  await store.importAll()
  expect(store.state.rows[0]).toMatchObject({ state: 'rejected', error: expect.stringContaining('mailbox is full') })
  // Rejected messages lose their receipt and count as remaining, which makes the second import
  // possible.
  expect(store.remaining()).toBe(110)
  isFull = false
  await store.importAll()
  expect([store.state.notice, uploaded.length]).toEqual(['110 imported.', 210])
})

test('importing the reviewed messages reports how many were imported', async () => {
  const { store, api } = await createStore([])
  api.execute = async ({ id }) => ({ ...receipt, id, phase: 'imported' })
  await store.review()
  await store.importReviewed()
  expect(store.state.notice).toBe('3 imported.')
})

test('after a restart of the server, one refresh is enough for all reviewed messages', async () => {
  const { store, api } = await createStore([])
  // Listed as prepared, so the first expired upload marks all reviewed rows as expired, not just
  // its own.
  const items = ['1.eml', '2.eml', '3.eml'].map((id) => ({ ...receipt, id }))
  api.options = async () => ({ enabled: true, uploadBytes: 1000, folders: [folder], items })
  // Filled by renew; until then, the server refuses to import the message.
  const uploadedAgain = new Set<string>()
  api.execute = async ({ id }) => {
    if (!uploadedAgain.has(id)) throw new ApiError(409, 'IMPORT_UPLOAD_EXPIRED', 'Expired.')
    return { ...receipt, id, phase: 'imported' }
  }
  api.renew = async ({ id }) => {
    uploadedAgain.add(id)
    return { item: { ...receipt, id }, duplicate: false }
  }
  await store.review()
  await store.importReviewed()
  await store.review('expired')
  await store.importReviewed()
  expect(store.state.notice).toBe('3 imported.')
})

test('one new upload is enough for all rows with the same message', async () => {
  const { store, uploaded, api } = await createStore([])
  // The same receipt id for every file makes the three rows share one receipt.
  api.review = async () => ({ item: { ...receipt, id: 'one' }, duplicate: false })
  api.execute = async () => {
    throw new ApiError(409, 'IMPORT_UPLOAD_EXPIRED', 'Expired.')
  }
  api.renew = async () => ({ item: { ...receipt, id: 'one' }, duplicate: false })
  await store.review()
  await store.importReviewed()
  expect(store.state.rows.map(({ state }) => state)).toEqual(['expired', 'expired', 'expired'])
  await store.review('expired')
  await store.review('expired')
  // Three first uploads and one for the shared receipt. The second refresh finds nothing left to
  // upload.
  expect(uploaded).toHaveLength(4)
})

// The last value is the number of uploads that succeed after the refusal. Later attempts would all
// succeed, so 0 proves that the review stopped.
test.each([
  ['an expired session', new ApiError(401, 'AUTH_REQUIRED', 'Sign in again.'), 0],
  ['another transfer', new ApiError(429, 'FILE_TRANSFER_BUSY', 'Busy.'), 0],
  ['a full history', new ApiError(409, 'IMPORT_HISTORY_FULL', 'Clear it.'), 0],
  ['one bad file', new ApiError(400, 'INVALID_IMPORT_MIME', 'No email.'), 2],
])('after %s, the review stops or continues with the other files', async (_, refusal, further) => {
  const { store, uploaded } = await createStore([refusal])
  await store.review()
  // No automatic continuation even for a busy server, because that is reserved for importing all
  // messages.
  expect([uploaded.length, store.state.resumeTime]).toEqual([further, undefined])
  expect(store.state.rows[0]).toMatchObject({ state: 'error', error: refusal.message })
})
