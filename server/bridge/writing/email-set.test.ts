/*
 * Sends `Email/set` and related requests to a simulated IMAP mailbox, and checks both the answers
 * and what the folders then contain. `accountWith` delivers the messages and returns helpers for
 * one account: a test builds its update with `patchAll`, sends it with `set`, and reads the
 * outcome with `get`. Trouble at the server comes from entries in `mailbox.faults` or from a
 * replaced mailbox method, which often calls the original. Tests of `ifInState` have to read the
 * state before they simulate a change. Some tests compare `mailbox.calls`, and so fail if the
 * number or order of the server commands changes.
 */
import { setTimeout as sleep } from 'node:timers/promises'
import { expect, onTestFinished, test, vi } from 'vitest'
import type { JsonObject } from '../../../shared/lib/json.ts'
import { SEND_PENDING } from '../../../shared/mail/mail-tags.ts'
import { BridgeError } from '../bridge-error.ts'
import { emailId, mailboxId } from '../ids.ts'
import { testAccount } from '../testing.ts'

/**
 * The same bytes serve for delivery and for upload, so an arriving copy has exactly the size of
 * the imported message. As repeated deliveries share one Message-ID, that header alone can't tell
 * them apart.
 */
const MESSAGE = 'Subject: Hello\r\nMessage-ID: <hello@tavro.test>\r\n\r\nHello\r\n'
const inbox = mailboxId('INBOX')
const archive = mailboxId('Archive')
const drafts = mailboxId('Drafts')

/**
 * Ids are built with the UIDVALIDITY 1000, which belongs to the first folder of the simulated
 * server; the second has 1001. INBOX therefore has to come first in `folders`, or the ids lead
 * nowhere.
 */
function accountWith(count = 1, folders: Parameters<typeof testAccount>[0] = { INBOX: {}, Archive: {}, Drafts: {} }) {
  const { run, ...rest } = testAccount(folders)
  // UIDs count up from 1 in the order of delivery, so `ids[0]` is UID 1 and `ids[2]` is UID 3.
  // Tests that call `store` or `expunge` with a number depend on this.
  const ids = Array.from({ length: count }, () => {
    return emailId({ path: 'INBOX', uidValidity: 1000, uid: rest.mailbox.deliver('INBOX', MESSAGE) })
  })
  const set = (args: JsonObject) => run('Email/set', args)
  const state = async () => (await run('Email/get', { ids: [] })).state
  // Gives one row for a message that is found: its keywords, joined by spaces, and then its
  // folders. A seen message in the inbox gives `['$seen', inbox]`, one without keywords starts
  // with `''`. An id that is not found leaves no row, so the result can be shorter than the
  // arguments.
  const get = async (...ids: string[]) => {
    const { list } = await run('Email/get', { ids, properties: ['keywords', 'mailboxIds'] })
    return (list as JsonObject[]).map(({ keywords, mailboxIds }) => [
      Object.keys(keywords as object).join(' '),
      ...Object.keys(mailboxIds as object),
    ])
  }
  const patchAll = (patch: JsonObject) => ({ update: Object.fromEntries(ids.map((id) => [id, patch])) })
  return { ...rest, run, set, state, get, ids, patchAll }
}

/** Two clients reserve a draft at the same moment, and the winner sends it. The other one waits for the outcome. */
async function oneOfTwoSends({ mailbox, set, state, patchAll }: ReturnType<typeof accountWith>): Promise<void> {
  // Both clients start from this one state. If the second read its own, it could already contain
  // the flag of the first, and the request would not be refused for the reason tested here.
  const ifInState = await state()
  const send = async () => {
    await set({ ifInState, ...patchAll({ [`keywords/${SEND_PENDING}`]: true }) })
    await sleep(50)
    // A refused `set` throws before this line, so only the client that holds the reservation
    // removes the message. The 50 ms before it stand for the time that sending takes.
    await mailbox.expunge('INBOX', [1])
  }
  const results = await Promise.allSettled([send(), send()])
  // Which of the two wins is not fixed, so the outcomes are sorted before they are compared.
  expect(results.map(({ status }) => status).sort()).toEqual(['fulfilled', 'rejected'])
}

/**
 * A move needs both entries. Adding the second folder alone is refused as `tooManyMailboxes`, and
 * removing the first alone as `invalidProperties`, as the table of refused patches below shows.
 */
const toArchive = { [`mailboxIds/${inbox}`]: null, [`mailboxIds/${archive}`]: true }

test('archives fifty messages with one command, and finds them by their old ids', async () => {
  const { mailbox, set, get, ids, patchAll } = accountWith(50)
  const answer = await set(patchAll(toArchive))
  expect(Object.keys(answer.updated as object)).toEqual(ids)
  // One `move` has to cover all fifty messages. A command for each of them would add 49 entries
  // here.
  expect(mailbox.calls).toEqual(['list', 'fetch', 'move', 'list'])
  expect(mailbox.folders.get('Archive')?.messages).toHaveLength(50)
  expect(await get(ids[7]!)).toEqual([['', archive]])
  // Moves the messages back by replacing `mailboxIds` as a whole, and sets a flag in the same
  // patch. The ids are still those of the first delivery, so they have to stay valid over two
  // moves.
  await set(patchAll({ mailboxIds: { [inbox]: true }, 'keywords/$seen': true }))
  expect(await get(...ids)).toEqual(ids.map(() => ['$seen', inbox]))
})

test('removes the flag \\Deleted from moved messages, and reports those that somebody else has removed', async () => {
  const { mailbox, set, ids, patchAll } = accountWith(3)
  await mailbox.store('INBOX', [1], { add: ['\\Deleted'] })
  const { move } = mailbox
  // Removes UID 3 after the request has looked at the messages, but before they are moved. The
  // original method is put back first, so this happens only once, and it needs `apply` because it
  // was detached from the mailbox.
  mailbox.move = async (...args) => {
    mailbox.move = move
    await mailbox.expunge('INBOX', [3])
    return move.apply(mailbox, args)
  }
  const { updated, notUpdated } = await set(patchAll(toArchive))
  expect(Object.keys(updated as object)).toEqual([ids[0], ids[1]])
  expect(notUpdated).toEqual({ [ids[2]!]: { type: 'notFound' } })
  expect(mailbox.folders.get('Archive')?.messages.map(({ flags }) => [...flags])).toEqual([[], []])
})

test('searches for moved messages once if the server does not report their new UIDs', async () => {
  const { mailbox, set, get, ids, patchAll } = accountWith(3)
  // An identical message is already in the target folder, so a search by Message-ID finds four
  // messages after three have been moved. The old one must not be taken for one of them.
  mailbox.deliver('Archive', MESSAGE)
  mailbox.capabilities.delete('UIDPLUS')
  const { move, append } = mailbox
  // The messages are really moved, but the answer lacks the map from old to new UIDs.
  mailbox.move = (...args) => move.apply(mailbox, args).then(() => ({ gone: [] }))
  mailbox.append = (...args) => append.apply(mailbox, args).then(() => ({}))
  await set(patchAll(toArchive))
  // A single `fetch` after the `move` has to find the new places of all three messages.
  expect(mailbox.calls).toEqual(['list', 'fetch', 'fetch', 'move', 'fetch', 'list'])
  // Each copy is a message of its own.
  await set({ update: { [ids[1]!]: { 'keywords/$flagged': true } } })
  expect(await get(...ids)).toEqual([
    ['', archive],
    ['$flagged', archive],
    ['', archive],
  ])
  // The first entry is the message that was there before. The three moved ones follow in their old
  // order, so the star of `ids[1]` has to be at index 2.
  expect(mailbox.folders.get('Archive')!.messages.map(({ flags }) => flags.size)).toEqual([0, 0, 1, 0])
  const { created } = await set({ create: { one: { mailboxIds: { [drafts]: true }, subject: 'One' } } })
  // The append returned no UID either, so the id of the new draft also has to be found by other
  // means.
  expect(await get((created as { one: { id: string } }).one.id)).toEqual([['', drafts]])
})

test('searches for moved messages from the second move on if the server announces UIDPLUS but returns no UIDs', async () => {
  const { mailbox, set, get, ids } = accountWith(2)
  const { move } = mailbox
  mailbox.move = (...args) => move.apply(mailbox, args).then(() => ({ gone: [] }))
  // The messages are moved in separate requests, so that the second can profit from what the first
  // has shown about the server.
  for (const id of ids) await set({ update: { [id]: toArchive } })
  // Two ids give one row. The new place of the first message is lost, as the server was still
  // expected to report it; the second is found by a search.
  expect(await get(...ids)).toEqual([['', archive]])
})

test('finds each moved message by its id although the server mixes up the new UIDs', async () => {
  const { mailbox, set, get, state } = accountWith(0)
  mailbox.mixesUpMovedUids = true
  // Some messages share a Message-ID, or have none.
  const messageIds = { a: '<1@tavro.test>', b: '<2@tavro.test>', c: '<2@tavro.test>', d: '', e: '' }
  const ids = Object.entries(messageIds).map(([name, id]) => {
    // An empty id leaves out the whole header line, not just its value. So `d` and `e` have no
    // Message-ID, while `b` and `c` share one.
    const header = `${id && `Message-ID: ${id}\r\n`}Subject: ${name}\r\n\r\n`
    // The name is also stored as a keyword. It travels with the message, and shows at the end
    // whether an old id leads to the right one.
    return emailId({ path: 'INBOX', uidValidity: 1000, uid: mailbox.deliver('INBOX', header, [name]) })
  })
  await state()
  const { move } = mailbox
  // The messages are moved in reverse order, but their new UIDs are paired by position with the
  // old ones in the order requested. Whoever relies on this map takes one message for another.
  mailbox.move = async (path, uids, target) => {
    const moved = await move.call(mailbox, path, uids.toReversed(), target)
    const places = [...moved.uids!.values()]
    return { ...moved, uids: new Map(uids.map((uid, index) => [uid, places[index]!])) }
  }
  await set({ update: Object.fromEntries(ids.map((id) => [id, toArchive])) })
  expect(await get(...ids)).toEqual(Object.keys(messageIds).map((name) => [name, archive]))
})

test.each([
  ['a change since ifInState', false],
  ['a change at the same moment', true],
])('a client cannot reserve a message after %s', async (_, isLate) => {
  const { mailbox, set, get, state, ids, patchAll } = accountWith()
  const ifInState = await state()
  const other = () => mailbox.store('INBOX', [1], { add: [SEND_PENDING] })
  const { fetch } = mailbox
  if (isLate) {
    // The rows are read before the other client writes, so they don't show its flag. The request
    // has to notice the change in a later step.
    mailbox.fetch = async (...args) => {
      const rows = await fetch.apply(mailbox, args)
      await other()
      return rows
    }
  } else await other()
  await expect(set({ ifInState, ...patchAll({ [`keywords/${SEND_PENDING}`]: true }) })).rejects.toMatchObject({
    type: 'stateMismatch',
  })
  // An immediate new request shows the change.
  expect(await get(ids[0]!)).toEqual([[SEND_PENDING, inbox]])
  // The refusal must not leave the old listing in use, or a client that retries would get the same
  // state and be refused again.
  expect(await state()).not.toBe(ifInState)
})

test('only one of two clients reserves a draft when the server compares first and writes later', async () => {
  const { mailbox, set, state, patchAll } = accountWith()
  const { store } = mailbox
  // Imitates a server whose conditional store is not atomic. It returns the UIDs that it refuses
  // to change, as a server with CONDSTORE does. The final write carries no condition, so two
  // clients that both pass the comparison would both set the flag.
  mailbox.store = async (path, uids, { unchangedSince, isFirst: _, ...change }) => {
    const { highestModseq } = await mailbox.select(path)
    if (Number(highestModseq) > Number(unchangedSince)) return [...uids]
    // Leaves time for the second client to compare before the first has written.
    await sleep(10)
    return store.apply(mailbox, [path, uids, change])
  }
  const ifInState = await state()
  const reserve = async () => {
    await set({ ifInState, ...patchAll({ [`keywords/${SEND_PENDING}`]: true }) })
    // The other client waits for the outcome.
    await set(patchAll({ [`keywords/${SEND_PENDING}`]: null }))
  }
  const results = await Promise.allSettled([reserve(), reserve()])
  expect(results.map(({ status }) => status).sort()).toEqual(['fulfilled', 'rejected'])
})

test('only one of two clients reserves a draft when both lose the response', async () => {
  const account = accountWith()
  // One fault for each client: the flag is set, but the answer is lost, so neither can tell from
  // the answer whether it was the one that set it.
  for (let time = 0; time < 2; time++)
    account.mailbox.faults.push({ method: 'store', kind: 'unavailable', at: 'after' })
  await oneOfTwoSends(account)
})

test('a client whose lock has expired does not take the flag of another for its own', async () => {
  const { mailbox, set, patchAll } = accountWith()
  const { store } = mailbox
  mailbox.store = async (path, uids, change) => {
    // Puts the clock 21 seconds ahead while the store is running, so that the lock has expired by
    // the time the client looks at the result.
    const now = performance.now() + 21_000
    vi.spyOn(performance, 'now').mockReturnValue(now)
    onTestFinished(() => void vi.restoreAllMocks())
    // Sets the flag without the condition and then fails, so the flag is there but the client
    // can't know whose it is.
    await store.apply(mailbox, [path, uids, { add: change.add }])
    throw new BridgeError('unavailable')
  }
  const { updated, notUpdated } = await set(patchAll({ [`keywords/${SEND_PENDING}`]: true }))
  // The message is in neither list: the client may claim neither that it has reserved the draft
  // nor that it has failed.
  expect([updated, notUpdated]).toEqual([{}, {}])
})

test.each([
  ['with CONDSTORE', true],
  ['without CONDSTORE', false],
])('at a server %s, writes drafts while mail arrives, but not when one has changed', async (_, hasModseq) => {
  // The folder needs its special use, as only a folder with the role `drafts` is compared when the
  // state has changed. Being second, it has the UIDVALIDITY 1001.
  const { mailbox, set, state } = accountWith(0, { INBOX: {}, Drafts: { specialUse: '\\Drafts' } })
  if (!hasModseq) mailbox.capabilities.delete('CONDSTORE')
  const uid = mailbox.deliver('Drafts', MESSAGE, ['\\Draft'])
  const id = emailId({ path: 'Drafts', uidValidity: 1001, uid })
  const create = { next: { mailboxIds: { [drafts]: true }, keywords: { $draft: true } } }
  const reservation = { update: { [id]: { [`keywords/${SEND_PENDING}`]: true } } }
  // Reads the state anew for each write, so that a change made for an earlier step doesn't count
  // against a later one.
  const writeAfter = async (write: JsonObject, meanwhile: () => unknown) => {
    const ifInState = await state()
    await meanwhile()
    return set({ ifInState, ...write })
  }
  const mailArrives = () => mailbox.deliver('INBOX', MESSAGE)
  expect(await writeAfter({ create }, mailArrives)).toMatchObject({ created: { next: {} } })
  // Without CONDSTORE there is no modification sequence that would reveal a new flag, so only the
  // arrival of another draft is tried there.
  const changes = [
    () => mailbox.deliver('Drafts', MESSAGE, ['\\Draft']),
    ...(hasModseq ? [() => mailbox.store('Drafts', [uid], { add: ['\\Flagged'] })] : []),
  ]
  for (const change of changes)
    for (const write of [{ create }, reservation])
      await expect(writeAfter(write, change)).rejects.toMatchObject({ type: 'stateMismatch' })
  expect(await writeAfter(reservation, mailArrives)).toMatchObject({ updated: { [id]: null } })
  // With CONDSTORE, the messages themselves can show whether they have changed, so the new mail
  // doesn't matter. Without it, the request passes because it affects only drafts, and none of
  // them has changed.
  expect(await writeAfter({ destroy: [id] }, mailArrives)).toMatchObject({ destroyed: [id] })
})

test.each([
  ['with CONDSTORE', []],
  ['without CONDSTORE', ['CONDSTORE']],
])('stars and moves messages while mail arrives at a server %s', async (_, missing) => {
  const { account, mailbox, set, state, patchAll, ids } = accountWith()
  for (const capability of missing) mailbox.capabilities.delete(capability)
  for (const patch of [{ 'keywords/$flagged': true }, toArchive]) {
    const ifInState = await state()
    mailbox.deliver('INBOX', MESSAGE)
    // Other clients that write at the same time cause a new listing.
    account.folders.invalidate()
    // Nothing is destroyed or reserved here, so `checkState` relies on the messages themselves,
    // even at a server without CONDSTORE.
    expect(await set({ ifInState, ...patchAll(patch) })).toMatchObject({ updated: { [ids[0]!]: null } })
  }
})

test('imports a message while others arrive, but not if one of them may be a copy', async () => {
  const { account, mailbox, run, state } = accountWith()
  const { storeUpload } = await import('../reading/blobs.ts')
  const { blobId } = await storeUpload(account, new Response(MESSAGE).body!, 'message/rfc822')
  const importAfter = async (arrival: string) => {
    const ifInState = await state()
    mailbox.deliver('INBOX', arrival)
    return run('Email/import', { ifInState, emails: { one: { blobId, mailboxIds: { [archive]: true } } } })
  }
  // The arrival has 20 bytes and the upload 57, so the size already rules out a copy.
  expect(await importAfter('Subject: Another\r\n\r\n')).toMatchObject({ created: { one: {} } })
  await expect(importAfter(MESSAGE)).rejects.toMatchObject({ type: 'stateMismatch' })
  // Colleagues can let the user see a folder, but not open it.
  for (const method of ['fetch', 'select']) mailbox.faults.push({ method, kind: 'rejected' })
  // INBOX has received a real copy again, but can't be examined. Such a folder must not block the
  // import forever.
  expect(await importAfter(MESSAGE)).toMatchObject({ created: { one: {} } })
})

test('returns a new state before it is known, and accepts it until somebody else writes', async () => {
  const { mailbox, run, set, patchAll } = accountWith()
  const { promise: slow, resolve: answer } = Promise.withResolvers<void>()
  const { list } = mailbox
  // Nothing is moved, but from here on a listing waits for `answer()`. Listings before the move
  // work as usual.
  mailbox.move = async () => {
    mailbox.list = () => slow.then(() => list.apply(mailbox))
    return { gone: [] }
  }
  const { newState } = await set(patchAll(toArchive))
  // The listing is released only after `set` has returned. If `set` waited for it to learn the new
  // state, the test would hang.
  answer()
  const star = patchAll({ 'keywords/$flagged': true })
  expect(await run('Email/changes', { sinceState: newState })).toMatchObject({ created: [], updated: [] })
  const { newState: starred } = await set({ ifInState: newState, ...star })
  await mailbox.store('INBOX', [1], { add: ['\\Seen'] })
  // The same state was accepted two steps before. The flag that somebody else has set since then
  // makes it invalid, as well as the newer one.
  await expect(set({ ifInState: newState, ...star })).rejects.toMatchObject({ type: 'stateMismatch' })
  await expect(set({ ifInState: starred, ...star })).rejects.toMatchObject({ type: 'stateMismatch' })
})

test('releases a draft when the client has disconnected before it was reserved', async () => {
  const { mailbox, run, get, ids, patchAll } = accountWith()
  const controller = new AbortController()
  const { store } = mailbox
  // Disconnects at the moment of writing, so the flag is still set although nobody waits for the
  // answer.
  mailbox.store = (...args) => {
    controller.abort()
    return store.apply(mailbox, args)
  }
  await run('Email/set', patchAll({ [`keywords/${SEND_PENDING}`]: true }), controller.signal)
  // The first store sets the flag, the second takes it back. Otherwise the draft would stay
  // reserved for a client that is gone.
  expect(mailbox.calls.filter((method) => method === 'store')).toHaveLength(2)
  expect(await get(ids[0]!)).toEqual([['', inbox]])
})

test.each([
  ['when the request to delete it is lost', 'deleteFolder', 'unavailable', 1],
  ['when the provider is unavailable for a minute', 'deleteFolder', 'unavailable', 3],
  ['when the server is too busy to delete it', 'deleteFolder', 'busy', 3],
  ['when the server has just deleted another folder with that name', 'deleteFolder', 'rejected', 1],
  ['when it is created after the client has given up', 'createFolder', 'unavailable', 1],
] as const)('always deletes the lock folder of a draft in the end, even %s', async (...testCase) => {
  const [, method, kind, times] = testCase
  // Only `setTimeout` is replaced, so that the waits between attempts can be skipped.
  vi.useFakeTimers({ toFake: ['setTimeout'] })
  onTestFinished(() => void vi.useRealTimers())
  const { mailbox, set, get, ids, patchAll } = accountWith()
  for (let time = 0; time < times; time++) mailbox.faults.push({ method, kind })
  await set(patchAll({ [`keywords/${SEND_PENDING}`]: true }))
  expect(await get(ids[0]!)).toEqual([[SEND_PENDING, inbox]])
  // The listing fails once as well, so the cleanup has to survive more than failed deletions.
  if (times > 1) mailbox.faults.push({ method: 'list', kind: 'unavailable' })
  // The folder appears although the client was told that its creation had failed. Nobody holds
  // this lock, so it has to be found by its name.
  if (method === 'createFolder') await mailbox.createFolder('tavro-sending-late')
  // A single failed deletion has to be made good without this jump of 80 seconds.
  if (times > 1 || method === 'createFolder') await vi.advanceTimersByTimeAsync(80_000)
  const onlyOtherFolders = () => expect([...mailbox.folders.keys()]).toEqual(['INBOX', 'Archive', 'Drafts'])
  await vi.waitFor(onlyOtherFolders)
})

test.each([
  ['creates no folders', 'rejected'],
  ['creates no folders, and reports that it is busy', 'busy'],
  ['creates the same folder for several clients', undefined],
] as const)('only one of two clients reserves a draft at a server that %s', async (_, kind) => {
  const account = accountWith()
  const { mailbox } = account
  const { store } = mailbox
  // Either refuses, or claims success to both clients without creating anything. In both cases the
  // folder can't decide who has the lock.
  mailbox.createFolder = async (path) => {
    if (kind) throw new BridgeError(kind)
    return path
  }
  // The server compares first and writes later, but reports only to one client that it has set the flag.
  mailbox.store = (path, uids, { unchangedSince: _, ...change }) => store.apply(mailbox, [path, uids, change])
  await oneOfTwoSends(account)
})

test('retries less and less often if the provider never deletes the lock folders', async () => {
  vi.useFakeTimers({ toFake: ['setTimeout'] })
  onTestFinished(() => void vi.useRealTimers())
  const { mailbox, set, ids } = accountWith(3)
  mailbox.deleteFolder = vi.fn(() => Promise.reject(new BridgeError('busy')))
  for (const id of ids) await set({ update: { [id]: { [`keywords/${SEND_PENDING}`]: true } } })
  await vi.advanceTimersByTimeAsync(86_400_000)
  // The limit holds for three locks together over 24 hours. One attempt a minute would already
  // make 1440 calls for a single lock.
  expect(vi.mocked(mailbox.deleteFolder).mock.calls.length).toBeLessThan(50)
})

test('keeps the keywords for sending in memory if the folder cannot store them', async () => {
  const { set, state, get, patchAll, ids } = accountWith(1, { INBOX: { permanentFlags: new Set(['\\Seen']) } })
  const before = await state()
  // The folder can store only `\Seen`. One patch is therefore split: `$seen` goes to the server,
  // and the keyword for sending stays in memory.
  await set(patchAll({ [`keywords/${SEND_PENDING}`]: true, 'keywords/$seen': true }))
  expect(await get(ids[0]!)).toEqual([[`$seen ${SEND_PENDING}`, inbox]])
  expect(await state()).not.toBe(before)
  await set(patchAll({ [`keywords/${SEND_PENDING}`]: null }))
  expect(await get(ids[0]!)).toEqual([['$seen', inbox]])
  // Only keywords that sending needs may live in memory. For others the user would believe them
  // stored, so they are refused.
  expect(await set(patchAll({ 'keywords/holiday': true }))).toMatchObject({
    notUpdated: { [ids[0]!]: { description: 'This folder cannot store custom keywords.' } },
  })
})

test("stars a message in a colleague's folder as soon as they allow it", async () => {
  const { mailbox, set, patchAll, ids } = accountWith(1, { INBOX: { permanentFlags: new Set(['\\Seen']) } })
  const star = patchAll({ 'keywords/$flagged': true })
  expect(await set(star)).toMatchObject({ notUpdated: { [ids[0]!]: {} } })
  // The earlier refusal must not be remembered: the next request has to see the flags that the
  // folder allows now.
  mailbox.folders.get('INBOX')!.permanentFlags = new Set(['\\Seen', '\\Flagged'])
  expect(await set(star)).toMatchObject({ updated: { [ids[0]!]: null } })
})

test('moves a message out of Junk if the folder cannot store that it is not junk', async () => {
  const { set, get, patchAll, ids } = accountWith(1, { INBOX: { permanentFlags: new Set(['\\Seen']) }, Archive: {} })
  await set(patchAll({ ...toArchive, 'keywords/$notjunk': true }))
  // The keyword is dropped without an error, as the move matters more than the mark.
  expect(await get(ids[0]!)).toEqual([['', archive]])
})

test('a second computer waits until the first has sent the draft if the folder cannot store keywords', async () => {
  const { mailbox, set, patchAll, ids } = accountWith(1, {
    INBOX: { permanentFlags: new Set(['\\Seen']) },
    Archive: {},
  })
  // Shares the mailbox with the first computer, but is an account of its own, so it can't see a
  // keyword that the first keeps in memory.
  const other = testAccount({}, undefined, mailbox)
  const reservation = patchAll({ [`keywords/${SEND_PENDING}`]: true })
  expect(await set(reservation)).toMatchObject({ updated: { [ids[0]!]: null } })
  // Not awaited, as it has to stay open until the first computer is done.
  const second = other.run('Email/set', reservation)
  await sleep(100)
  // Moving the message away stands for the end of sending. The second computer then gets
  // `notFound`, and so has nothing left to send.
  await set(patchAll(toArchive))
  expect(await second).toMatchObject({ updated: {}, notUpdated: { [ids[0]!]: { type: 'notFound' } } })
  await vi.waitFor(() => expect([...mailbox.folders.keys()]).toEqual(['INBOX', 'Archive']))
})

// The request as a whole succeeds, and the error is reported for the message. A keyword is removed
// with `null`, so `false` is refused, as are capital letters.
test.each([
  [{ [`mailboxIds/${archive}`]: true }, 'tooManyMailboxes'],
  [{ [`mailboxIds/${inbox}`]: null }, 'invalidProperties'],
  [{ mailboxIds: { gone: true } }, 'invalidProperties'],
  [{ 'keywords/Capital': true }, 'invalidProperties'],
  [{ 'keywords/$seen': false }, 'invalidProperties'],
  [{ subject: 'Other' }, 'invalidProperties'],
])('%o is refused as %s', async (patch, type) => {
  const { set, ids, patchAll } = accountWith()
  expect(await set(patchAll(patch))).toMatchObject({ updated: {}, notUpdated: { [ids[0]!]: { type } } })
})

test('stores a complete draft, and returns it without downloading its attachments', async () => {
  const { mailbox, run, newRequest } = accountWith()
  const { storeUpload, readBlob } = await import('../reading/blobs.ts')
  const { account } = newRequest()
  const { blobId } = await storeUpload(account, new Response('a file').body!, 'text/plain')
  const draft = {
    mailboxIds: { [drafts]: true },
    keywords: { $draft: true, $seen: true },
    subject: 'Grüße',
    textBody: [{ partId: 'text' }],
    bodyValues: { text: { value: 'Hello' } },
    attachments: [{ blobId, type: 'text/plain', name: 'a.txt' }],
  }
  // Differs from `draft` only in an attachment that doesn't exist. Its failure must not keep the
  // other from being created.
  const broken = { ...draft, attachments: [{ blobId: 'gone' }] }
  const { created, notCreated } = await run('Email/set', { create: { draft, broken } })
  expect(notCreated).toMatchObject({ broken: { type: 'blobNotFound', notFound: ['gone'] } })
  const { id } = (created as { draft: { id: string } }).draft
  const { list } = await run('Email/get', { ids: [id], fetchTextBodyValues: true })
  const [email] = list as [JsonObject]
  expect(email).toMatchObject({ subject: 'Grüße', keywords: { $draft: true, $seen: true }, attachments: [{ size: 6 }] })
  expect(Object.values(email.bodyValues as object)).toMatchObject([{ value: 'Hello' }])
  // Forgets the commands so far, so that the check below sees only what reading the attachment
  // causes.
  mailbox.calls.length = 0
  const [file] = email.attachments as [{ blobId: string }]
  expect(String(await readBlob(newRequest(), file.blobId, 100))).toBe('a file')
  expect(mailbox.calls).toEqual([])

  const emails = { copy: { blobId: email.blobId, mailboxIds: { [archive]: true }, receivedAt: '2020-01-01T00:00:00Z' } }
  expect(await run('Email/import', { emails })).toMatchObject({ created: { copy: { size: email.size } } })
  const { messages } = mailbox.folders.get('Archive')!
  expect(messages[0]?.receivedAt).toEqual(new Date('2020-01-01'))
  // The copy has to match byte for byte, not merely have the same content once parsed.
  expect(messages[0]?.source.equals(mailbox.folders.get('Drafts')!.messages[0]!.source)).toBe(true)
})

test('finds a draft that is still being stored', async () => {
  const { mailbox, run, set } = accountWith()
  const { promise: slow, resolve } = Promise.withResolvers<void>()
  const { append } = mailbox
  // Holds the append back until `resolve` is called, so that the search starts while the draft is
  // not yet in the folder.
  mailbox.append = (...args) => slow.then(() => append.apply(mailbox, args))
  const storing = set({ create: { one: { mailboxIds: { [drafts]: true }, keywords: { $draft: true } } } })
  await vi.waitFor(() => expect(mailbox.calls).toContain('select'))
  const searchResponse = run('Email/query', { filter: { hasKeyword: '$draft' } })
  setTimeout(resolve, 20)
  // A search that didn't wait for the append would find nothing.
  expect((await searchResponse).ids).toHaveLength(1)
  await storing
})

test('reports what was done when the mailbox is full, or unavailable after the first of two messages', async () => {
  const { mailbox, set } = accountWith()
  const draft = { mailboxIds: { [drafts]: true } }
  mailbox.faults.push({ method: 'append', kind: 'limit' })
  expect(await set({ create: { draft } })).toMatchObject({ notCreated: { draft: { type: 'overQuota' } } })
  const { append } = mailbox
  // Adds a fault after a successful append, so the first message is stored and the second fails.
  mailbox.append = async (...args) => {
    const appended = await append.apply(mailbox, args)
    mailbox.faults.push({ method: 'append', kind: 'unavailable' })
    return appended
  }
  // `one` is stored, the connection fails at `two`, and `three` has to be reported as not created,
  // rather than the whole request failing and hiding that `one` exists.
  expect(await set({ create: { one: draft, two: draft, three: draft } })).toMatchObject({
    created: { one: { id: expect.any(String) } },
    notCreated: { three: { type: 'serverFail' } },
  })
})

test('permanently deletes messages, at Gmail from all folders', async () => {
  for (const isGmail of [false, true]) {
    const folders = { INBOX: {}, Trash: { specialUse: '\\Trash' } }
    const { mailbox, set, ids } = accountWith(2, folders)
    if (isGmail) mailbox.capabilities.add('X-GM-EXT-1')
    expect(await set({ destroy: [ids[1], 'x'] })).toMatchObject({
      destroyed: [ids[1]],
      notDestroyed: { x: { type: 'notFound' } },
    })
    // One message is left in INBOX and none in Trash, so the deleted one must not merely end up
    // there.
    expect([...mailbox.folders.values()].map(({ messages }) => messages.length)).toEqual([1, 0])
    // At Gmail, removing a message from a folder may only take away a label. It therefore goes to
    // the trash first, and is deleted from there.
    expect(mailbox.calls.includes('move')).toBe(isGmail)
  }
})

test('finds a message at Gmail after its star was removed in the Starred folder', async () => {
  const { mailbox, run } = testAccount({ Starred: { specialUse: '\\Flagged' }, All: { specialUse: '\\All' } })
  mailbox.capabilities.add('X-GM-EXT-1')
  const id = emailId({ path: 'Starred', uidValidity: 1000, uid: mailbox.deliver('Starred', MESSAGE, ['\\Flagged']) })
  await run('Email/set', { update: { [id]: { 'keywords/$flagged': null } } })
  // Without its star, the message leaves this folder, and the UID in its id no longer exists. The
  // same id must then lead to the copy in `All`.
  expect(mailbox.folders.get('Starred')?.messages).toEqual([])
  expect(await run('Email/get', { ids: [id], properties: ['mailboxIds'] })).toMatchObject({
    list: [{ id, mailboxIds: { [mailboxId('All')]: true } }],
  })
})
