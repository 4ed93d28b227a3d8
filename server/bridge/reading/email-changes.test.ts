import { expect, test } from 'vitest'
import { emailId, mailboxId, nativeThreadId, threadId } from '../ids.ts'
import { testAccount } from '../testing.ts'

const letter = 'Subject: Hello\r\n\r\nHello\r\n'
const id = (uid: number) => emailId({ path: 'INBOX', uidValidity: 1000, uid })

type Mailbox = ReturnType<typeof testAccount>['mailbox']

test.each<[string, (mailbox: Mailbox) => unknown, object, object]>([
  ['nothing', () => {}, { created: [], updated: [] }, { created: [], updated: [] }],
  ['new mail', (mailbox) => mailbox.deliver('INBOX', letter), { created: [id(3)] }, { created: [id(3)], updated: [] }],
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
])('%s is told as far as the counters prove it', async (_, change, counted, uncounted) => {
  for (const [hasCounters, expected] of [
    [true, counted],
    [false, uncounted],
  ] as const) {
    const { mailbox, run, advanceTime } = testAccount({ INBOX: {} })
    if (!hasCounters) mailbox.capabilities.delete('CONDSTORE')
    mailbox.deliver('INBOX', letter)
    mailbox.deliver('INBOX', letter)
    const { state: sinceState } = await run('Email/get', { ids: [] })
    await change(mailbox)
    advanceTime(5000)
    const { state: newState } = await run('Email/get', { ids: [] })
    // What comes in after the folders were read belongs to the next state.
    mailbox.deliver('INBOX', letter)
    const answer = await run('Email/changes', { sinceState }).catch((error: unknown) => error)
    expect(answer).toMatchObject('type' in expected ? expected : { ...expected, newState, destroyed: [] })
  }
})

test.each([true, false])(
  'new mail is told though other mail has gone meanwhile (with counters: %s)',
  async (counts) => {
    const { mailbox, run, advanceTime } = testAccount({ INBOX: {}, Archive: {} })
    if (!counts) mailbox.capabilities.delete('CONDSTORE')
    for (const _ of [1, 2]) mailbox.deliver('INBOX', letter)
    const { state } = await run('Email/get', { ids: [] })
    await mailbox.expunge('INBOX', [1])
    await run('Email/set', { update: { [id(2)]: { mailboxIds: { [mailboxId('Archive')]: true } } } })
    mailbox.deliver('INBOX', letter)
    advanceTime(5000)
    const first = await run('Email/changes', { sinceState: state, maxChanges: 1 })
    expect(first).toMatchObject({ created: [id(3)], updated: [], hasMoreChanges: true })
    await expect(run('Email/changes', { sinceState: first.newState })).rejects.toMatchObject({
      type: 'cannotCalculateChanges',
    })
    mailbox.deliver('INBOX', letter)
    advanceTime(5000)
    expect(await run('Email/changes', { sinceState: first.newState })).toMatchObject({ created: [id(4)] })
  },
)

test('more changes than wanted, or since a state that nobody knows, are not told', async () => {
  const { mailbox, run, advanceTime } = testAccount({ INBOX: {} })
  const { state: sinceState } = await run('Email/get', { ids: [] })
  for (const _ of [1, 2, 3]) mailbox.deliver('INBOX', letter)
  advanceTime(5000)
  const expected = { type: 'cannotCalculateChanges' }
  await expect(run('Email/changes', { sinceState, maxChanges: 2 })).rejects.toMatchObject(expected)
  await expect(run('Email/changes', { sinceState: 'x' })).rejects.toMatchObject(expected)
})

test('a message is a conversation of its own, but for Gmail', async () => {
  const { mailbox, run } = testAccount({ INBOX: {} })
  for (const minutes of [2, 1]) mailbox.deliver('INBOX', `X-Thread: 7\r\n${letter}`, [], new Date(minutes * 60_000))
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

  // A page of conversations takes no longer than one, also where they have to be looked for one by one.
  mailbox.deliver('INBOX', `X-Thread: 8\r\n${letter}`)
  const other = nativeThreadId('INBOX', '8')
  for (const refused of [false, true]) {
    if (refused) mailbox.faults.push({ method: 'search', kind: 'rejected' })
    mailbox.asked.length = 0
    expect(await run('Thread/get', { ids: [thread, other] })).toMatchObject({
      list: [{ emailIds: [id(2), id(1)] }, { id: other, emailIds: [id(3)] }],
    })
    expect(mailbox.asked.filter((method) => method === 'search')).toHaveLength(refused ? 3 : 1)
  }
})
