/*
 * Runs Email/changes against a simulated mailbox and checks when it lists changes, when it stops
 * at an intermediate state and when it fails with "cannotCalculateChanges". The tests take a state
 * from Email/get with an empty list of ids, change the mailbox directly or through a request, and
 * ask what happened since that state. Removing the CONDSTORE capability shows what can still be
 * proved from message counts and UIDs alone. The last test covers Thread/get instead, with and
 * without Gmail's conversations.
 */
import { expect, test } from 'vitest'
import { emailId, mailboxId, nativeThreadId, threadId } from '../ids.ts'
import { testAccount } from '../testing.ts'

const MESSAGE = 'Subject: Hello\r\n\r\nHello\r\n'
/**
 * UIDs count from 1 in the order of delivery, so after two deliveries the next message is `id(3)`.
 * The first folder of a test account has the uidValidity 1000.
 */
const id = (uid: number) => emailId({ path: 'INBOX', uidValidity: 1000, uid })

type Mailbox = ReturnType<typeof testAccount>['mailbox']

// Each row has a change, then the answer with CONDSTORE and the one without it. An object with a
// `type` is an expected error. Without CONDSTORE, reading message 2 lowers the unseen count from 2
// to 1. That proves a change, but not which message it was, so the request has to fail.
test.each<[string, (mailbox: Mailbox) => unknown, object, object]>([
  ['nothing', () => {}, { created: [], updated: [] }, { created: [], updated: [] }],
  ['new mail', (mailbox) => mailbox.deliver('INBOX', MESSAGE), { created: [id(3)] }, { created: [id(3)], updated: [] }],
  [
    'read mail',
    (mailbox) => mailbox.store('INBOX', [2], { add: ['\\Seen'] }),
    { created: [], updated: [id(2)] },
    { type: 'cannotCalculateChanges' },
  ],
  [
    'deleted mail',
    (mailbox) => mailbox.expunge('INBOX', [1]),
    { type: 'cannotCalculateChanges' },
    { type: 'cannotCalculateChanges' },
  ],
  [
    'another folder',
    (mailbox) => mailbox.createFolder('New'),
    { type: 'cannotCalculateChanges' },
    { type: 'cannotCalculateChanges' },
  ],
])('reports %s as far as the STATUS of the folders proves it', async (_, change, withModseq, withoutModseq) => {
  for (const [hasModseq, expected] of [
    [true, withModseq],
    [false, withoutModseq],
  ] as const) {
    const { mailbox, run, advanceTime } = testAccount({ INBOX: {} })
    if (!hasModseq) mailbox.capabilities.delete('CONDSTORE')
    mailbox.deliver('INBOX', MESSAGE)
    mailbox.deliver('INBOX', MESSAGE)
    const { state: sinceState } = await run('Email/get', { ids: [] })
    await change(mailbox)
    // The listing has to be read again after the change. No time passes between the next Email/get
    // and Email/changes, so both report the same state.
    advanceTime(5000)
    const { state: newState } = await run('Email/get', { ids: [] })
    // A message that arrives later belongs to the next state.
    mailbox.deliver('INBOX', MESSAGE)
    // A rejection becomes a normal value here, so that one assertion can check both answers and
    // errors.
    const answer = await run('Email/changes', { sinceState }).catch((error: unknown) => error)
    expect(answer).toMatchObject('type' in expected ? expected : { ...expected, newState, destroyed: [] })
  }
})

test.each([true, false])('reports new mail although other mail was deleted (CONDSTORE: %s)', async (counts) => {
  const { mailbox, run, advanceTime } = testAccount({ INBOX: {}, Archive: {} })
  if (!counts) mailbox.capabilities.delete('CONDSTORE')
  for (const _ of [1, 2]) mailbox.deliver('INBOX', MESSAGE)
  const { state } = await run('Email/get', { ids: [] })
  await mailbox.expunge('INBOX', [1])
  await run('Email/set', { update: { [id(2)]: { mailboxIds: { [mailboxId('Archive')]: true } } } })
  mailbox.deliver('INBOX', MESSAGE)
  advanceTime(5000)
  // The moved message isn't a created one and doesn't use up the limit. One new message is just
  // within `maxChanges: 1`.
  const first = await run('Email/changes', { sinceState: state, maxChanges: 1 })
  expect(first).toMatchObject({ created: [id(3)], updated: [], hasMoreChanges: true })
  // The intermediate state includes the new UID, but counts 2 + 1 = 3 messages in INBOX, where
  // only 1 is left. Without further new mail, there is nothing to return before that gap.
  await expect(run('Email/changes', { sinceState: first.newState })).rejects.toMatchObject({
    type: 'cannotCalculateChanges',
  })
  mailbox.deliver('INBOX', MESSAGE)
  advanceTime(5000)
  // The same state works again as soon as there is a new message to report.
  expect(await run('Email/changes', { sinceState: first.newState })).toMatchObject({ created: [id(4)] })
})

test('reports new mail in a renamed folder as new, with the id that lists return', async () => {
  const { run, advanceTime } = testAccount({ INBOX: {}, Year: {} })
  await run('Mailbox/set', { update: { [mailboxId('Year')]: { name: '2026' } } })
  // Taken after the renaming, so that only the creation of the message lies between the two
  // states.
  const { state: sinceState } = await run('Email/get', { ids: [] })
  const create = { a: { mailboxIds: { [mailboxId('2026')]: true }, subject: 'Invoice' } }
  const { created } = (await run('Email/set', { create })) as { created: { a: { id: string } } }
  advanceTime(5000)
  expect(await run('Email/changes', { sinceState })).toMatchObject({ created: [created.a.id], updated: [] })
  expect(await run('Email/query')).toMatchObject({ ids: [created.a.id] })
})

test('reports new mail although a folder that the user may not open has some, too', async () => {
  const { mailbox, run, advanceTime } = testAccount({ Theirs: {}, INBOX: {} })
  for (const folder of mailbox.folders.keys()) mailbox.deliver(folder, MESSAGE)
  const { state: sinceState } = await run('Email/get', { ids: [] })
  for (const folder of mailbox.folders.keys()) mailbox.deliver(folder, MESSAGE)
  advanceTime(5000)
  // One search and one select fail, so one of the two folders can't be read. The new message in
  // the other one must still be reported.
  for (const method of ['search', 'select']) mailbox.faults.push({ method, kind: 'rejected' })
  expect((await run('Email/changes', { sinceState })).created).toHaveLength(1)
})

test('refuses to return too many changes, or those since an unknown state', async () => {
  const { mailbox, run, advanceTime } = testAccount({ INBOX: {} })
  const { state: sinceState } = await run('Email/get', { ids: [] })
  for (const _ of [1, 2, 3]) mailbox.deliver('INBOX', MESSAGE)
  advanceTime(5000)
  const expected = { type: 'cannotCalculateChanges' }
  // An intermediate state is no way out here: it would have to list all 3 created messages, which
  // is more than 2.
  await expect(run('Email/changes', { sinceState, maxChanges: 2 })).rejects.toMatchObject(expected)
  await expect(run('Email/changes', { sinceState: 'x' })).rejects.toMatchObject(expected)
})

test('each message is a conversation of its own, except at Gmail', async () => {
  const { mailbox, run } = testAccount({ INBOX: {} })
  // The message with UID 1 gets the later date. The conversation at Gmail is therefore expected to
  // start with UID 2.
  for (const minutes of [2, 1]) mailbox.deliver('INBOX', `X-Thread: 7\r\n${MESSAGE}`, [], new Date(minutes * 60_000))
  // There is no message with UID 9, so its conversation must be in `notFound`.
  const single = [1, 2, 9].map((uid) => threadId({ path: 'INBOX', uidValidity: 1000, uid }))
  expect(await run('Thread/get', { ids: single })).toMatchObject({
    list: [
      { id: single[0], emailIds: [id(1)] },
      { id: single[1], emailIds: [id(2)] },
    ],
    notFound: [single[2]],
  })
  mailbox.capabilities.add('X-GM-EXT-1')
  const { list } = (await run('Email/get', { ids: [id(1)], properties: ['threadId'] })) as {
    list: [{ threadId: string }]
  }
  const [{ threadId: thread }] = list
  expect(await run('Thread/get', { ids: [thread] })).toMatchObject({ list: [{ id: thread, emailIds: [id(2), id(1)] }] })

  // A page of conversations needs one search, unless Gmail refuses to search for several with one command.
  mailbox.deliver('INBOX', `X-Thread: 8\r\n${MESSAGE}`)
  const other = nativeThreadId('INBOX', '8')
  for (const refused of [false, true]) {
    if (refused) mailbox.faults.push({ method: 'search', kind: 'rejected' })
    mailbox.calls.length = 0
    expect(await run('Thread/get', { ids: [thread, other] })).toMatchObject({
      list: [{ emailIds: [id(2), id(1)] }, { id: other, emailIds: [id(3)] }],
    })
    // The refused search counts, too: 1 for both conversations together, then 1 for each of them,
    // makes 3.
    expect(mailbox.calls.filter((method) => method === 'search')).toHaveLength(refused ? 3 : 1)
  }
})
