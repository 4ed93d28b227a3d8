/*
 * Drives a whole bridge through its `fetcher`, with a mailbox in memory in place of the provider.
 * `bridgeTo` builds a fresh bridge for a test, and its `ask` and `call` send requests as a
 * signed-in client would. Tests then look at the answers, at `signIns` (one entry for each mailbox
 * that was connected) and at `mailbox.calls` or `mailbox.folders`, which show what reached the
 * provider. An entry in `mailbox.faults` makes one later call of the named method fail, so faults
 * must be added just before the request that should meet them.
 */
import { expect, onTestFinished, test, vi } from 'vitest'
import type { JsonObject } from '../../shared/lib/json.ts'
import type { ServerEntry } from '../config-types.ts'
import { MAIL } from '../jmap/capabilities.ts'
import { basicAuthorization } from '../jmap/protocol.ts'
import { runForUser } from '../lib/concurrency.ts'
import { type Bridge, createBridge } from './bridge.ts'
import { emailId, mailboxId, messageBlobId } from './ids.ts'
import { TestMailbox } from './imap/test-mailbox.ts'
import { bridgedServer } from './providers/bridged-server.ts'

const entry = { id: 'mail', password: true, imap: { host: 'imap.test', port: 993 } }
const server = bridgedServer(entry, false)
/**
 * Shares the id and thus the origin of `server`, so requests to `server.sessionUrl` reach this
 * entry too. Tests that expect the bridge to create or delete folders by itself use this one.
 */
const writes = bridgedServer({ ...entry, drafts: true }, false)
/**
 * The password contains a colon on purpose: credentials must be split at the first one only, so
 * the sign-in test expects the password `a:b` to arrive complete.
 */
const ada = basicAuthorization('ada@tavro.test', 'a:b')

/** Creates a bridge to one mailbox in memory. */
function bridgeTo(mailbox = new TestMailbox(), { now = (): number => 0, entry = server } = {}) {
  const signIns: string[] = []
  // `connect` replaces the real provider connections, and the clock stands still at 0 unless a
  // test passes its own `now`. Tests about idle accounts therefore have to advance time
  // themselves.
  const bridge = createBridge(
    { servers: [entry as ServerEntry] },
    {
      now,
      fetcher: async (url) => Response.json({ outside: url }),
      connect: (_, { user, pass }) => {
        signIns.push(`${user} ${pass}`)
        return { mailbox }
      },
    },
  )
  // `init` is spread last, so an `init` with headers of its own would drop the authorization. A
  // test that needs another user passes the third argument instead.
  const ask = (path: string, init: RequestInit = {}, authorization = ada) =>
    bridge.fetcher(new URL(path, server.sessionUrl).href, { headers: { authorization }, ...init })
  // Shortens each answer to its arguments, or to the bare error type, so that expectations can
  // list both side by side. It needs a response with `methodResponses`; where a request is refused
  // as a whole, tests use `ask` and look at the status.
  const call = async (...methodCalls: unknown[]) => {
    const body = JSON.stringify({ using: [MAIL], methodCalls })
    const response = await ask('/api', { method: 'POST', body })
    const { methodResponses } = (await response.json()) as { methodResponses: [string, JsonObject, string][] }
    return methodResponses.map(([name, args]) => (name === 'error' ? args.type : args))
  }
  return { bridge, mailbox, signIns, ask, call }
}

/**
 * The id is read once through a bridge of its own and then used with all the others. This works
 * only because the account id follows from the server and the sign-in, not from the bridge
 * instance.
 */
const { accountId } = await (async () => {
  const session = (await (await bridgeTo().ask('/session')).json()) as { accounts: object }
  return { accountId: Object.keys(session.accounts)[0]! }
})()
const get = (args = {}, id = 'a') => ['Mailbox/get', { accountId, ...args }, id]
const set = (args = {}, id = 's') => ['Mailbox/set', { accountId, ...args }, id]

test('answers requests to its own servers, even to removed ones, and passes on all others', async () => {
  const { bridge } = bridgeTo()
  const ask = async (url: string) => (await bridge.fetcher(url, {})).status
  expect(await (await bridge.fetcher('https://elsewhere.test/x', {})).json()).toEqual({
    outside: 'https://elsewhere.test/x',
  })
  // No entry has this origin, but its host ends in the bridge's own suffix. It must be answered
  // here with 404, since passing it on would ask the network for a host that doesn't exist there.
  expect(await ask('https://gone.tavro-bridge.invalid/session')).toBe(404)
  expect(await ask(server.sessionUrl)).toBe(401)
})

test.each([
  ['no password', basicAuthorization('ada', '')],
  ['no name', basicAuthorization('', 'x')],
  ['a line break', basicAuthorization('ada', 'x\r\nLOGOUT')],
  ['a token', 'Bearer abc'],
])('does not send a sign-in with %s to the provider', async (_, authorization) => {
  const { ask, signIns } = bridgeTo()
  expect((await ask('/session', {}, authorization)).status).toBe(401)
  // `connect` was never called, so the credentials were turned down before any connection was
  // made. That matters most for the line break, which could otherwise end one command and begin
  // another.
  expect(signIns).toEqual([])
})

test('simultaneous requests share one sign-in, and a refused one is tried again', async () => {
  const { ask, mailbox, signIns } = bridgeTo()
  // One fault is enough for two refusals, because both requests wait for the same sign-in. The
  // failed attempt must not be kept: the second pair signs in anew, which makes two sign-ins for
  // four requests.
  mailbox.faults.push({ method: 'verify', kind: 'auth' })
  expect(await Promise.all([ask('/session'), ask('/session')]).then((all) => all.map(({ status }) => status))).toEqual([
    401, 401,
  ])
  expect(await Promise.all([ask('/session'), ask('/session')]).then((all) => all.map(({ status }) => status))).toEqual([
    200, 200,
  ])
  expect(signIns).toEqual(['ada@tavro.test a:b', 'ada@tavro.test a:b'])
})

test('creates folders that are missing, but none that exist in another language', async () => {
  const { mailbox, ask } = bridgeTo(new TestMailbox({ INBOX: {}, Gesendet: {} }), { entry: writes })
  // `Gesendet` already serves as the sent folder, so only Drafts and Trash are missing. The fault
  // hits the first creation, that of Drafts; Trash is still created and the session still answers
  // 200.
  mailbox.faults.push({ method: 'createFolder', kind: 'rejected' })
  expect((await ask('/session')).status).toBe(200)
  expect([...mailbox.folders.keys()]).toEqual(['INBOX', 'Gesendet', 'Trash'])
})

test('deletes the lock folders of crashed clients, but none that is in use', async () => {
  vi.useFakeTimers({ toFake: ['setTimeout'] })
  onTestFinished(() => void vi.useRealTimers())
  const { mailbox, ask } = bridgeTo(new TestMailbox({ INBOX: {}, 'tavro-sending-a': {}, 'tavro-sending-b': {} }), {
    entry: writes,
  })
  await ask('/session')
  // Deleting and creating the folder again stands for a client that is using the lock right now.
  // After 20 seconds `tavro-sending-a` is still the same folder as at the sign-in and is deleted,
  // whereas `tavro-sending-b` is a new one and stays.
  await mailbox.deleteFolder('tavro-sending-b')
  await mailbox.createFolder('tavro-sending-b')
  await vi.advanceTimersByTimeAsync(20_000)
  expect([...mailbox.folders.keys()]).toEqual(['INBOX', 'Drafts', 'Sent', 'Trash', 'tavro-sending-b'])
})

test('closes only accounts of users who are away when there are many', async () => {
  let time = 0
  const { ask, signIns, bridge } = bridgeTo(undefined, { now: () => time })
  const person = (index: number) => ask('/session', {}, basicAuthorization(`person${index}@tavro.test`, 'x'))
  for (let index = 0; index < 250; index++) await person(index)
  // All 250 were active at time 0, so person 0 still has an open mailbox and needs no new sign-in.
  await person(0)
  expect(signIns).toHaveLength(250)
  time = 300_000
  // This request makes person 1 the only one who was active recently. When person 250 arrives,
  // idle accounts are closed but person 1 is not: the count rises to 251 for person 250 and stays
  // there. Person 2 had been closed and brings it to 252.
  await person(1)
  await person(250)
  await person(1)
  expect(signIns).toHaveLength(251)
  await person(2)
  expect(signIns).toHaveLength(252)
  // Releasing closes the account although its user was just active, so the next request has to
  // sign in once more.
  bridge.release(server as ServerEntry, basicAuthorization('person1@tavro.test', 'x'))
  await person(1)
  expect(signIns).toHaveLength(253)
})

test.each<[string, (bridge: Bridge) => void]>([
  ['signing out', (bridge) => bridge.release(server as ServerEntry, ada)],
  ['shutting down', (bridge) => bridge.close()],
])('%s completes running requests first', async (_, end) => {
  vi.useFakeTimers({ toFake: ['setTimeout'] })
  onTestFinished(() => void vi.useRealTimers())
  const { bridge, ask, call, mailbox } = bridgeTo()
  // Signs in before `list` is replaced, so that only the request under test is held up and not the
  // sign-in.
  await ask('/session')
  const { promise: answer, resolve } = Promise.withResolvers<void>()
  const list = mailbox.list.bind(mailbox)
  // `list` is bound beforehand because `then` calls it without its object. Until `resolve` runs,
  // the method call hangs in the middle of its work, which is the moment at which `end` is called.
  mailbox.list = () => answer.then(list)
  const working = call(get())
  end(bridge)
  await vi.advanceTimersByTimeAsync(2000)
  expect(mailbox.calls).not.toContain('close')
  resolve()
  expect(await working).toMatchObject([{ notFound: [] }])
  await vi.advanceTimersByTimeAsync(2000)
  expect(mailbox.calls).toContain('close')
  expect(bridge.accounts()).toBe(0)
})

test('limits the simultaneous sign-ins at a provider', async () => {
  const { ask, mailbox } = bridgeTo()
  let [running, most] = [0, 0]
  const verify = mailbox.verify.bind(mailbox)
  mailbox.verify = async () => {
    most = Math.max(most, ++running)
    // Keeps every sign-in open for a moment so that they overlap. Without the pause the highest
    // count would say nothing about the limit.
    await new Promise((resolve) => setTimeout(resolve, 1))
    running--
    return verify()
  }
  const people = Array.from({ length: 120 }, (_, index) => basicAuthorization(`person${index}@tavro.test`, 'x'))
  const answers = await Promise.all(people.map((person) => ask('/session', {}, person)))
  expect(answers.every(({ status }) => status === 200)).toBe(true)
  // Exactly 50, not merely at most 50: with 120 people waiting, the limit has to be reached as
  // well as kept.
  expect(most).toBe(50)
})

test('users who are signed in do not wait for slow responses to wrong passwords', async () => {
  const { ask, mailbox } = bridgeTo()
  const verify = mailbox.verify.bind(mailbox)
  const { promise, resolve } = Promise.withResolvers<void>()
  mailbox.verify = () => promise
  const ofPerson = (name: string) => ask('/session', {}, basicAuthorization(`${name}@tavro.test`, 'x'))
  // 60 guesses are more than the 50 sign-ins that may run at once. Those that have called `verify`
  // by the time it is restored below hang until `resolve`, and keep their places occupied.
  const guesses = Array.from({ length: 60 }, (_, index) => ofPerson(`person${index}`))
  mailbox.verify = verify
  const anna = { server: { sessionUrl: 'server' }, jmap: { username: 'anna' } }
  // `runForUser` marks the request as coming from somebody with a session, which sets it apart
  // from the guesses. It has to finish while they are still hanging, hence before `resolve`.
  expect((await runForUser(anna, () => ofPerson('anna'))).status).toBe(200)
  resolve()
  await Promise.all(guesses)
})

test.each([
  ['auth', 401],
  ['busy', 429],
] as const)('a provider failure of kind %s results in status %i', async (kind, status) => {
  const { ask, mailbox } = bridgeTo()
  mailbox.faults.push({ method: 'list', kind })
  const body = JSON.stringify({ using: [MAIL], methodCalls: [get()] })
  // Nothing had been changed when the provider failed, so the failure becomes the status of the
  // whole response instead of an error for the single method.
  expect((await ask('/api', { method: 'POST', body })).status).toBe(status)
})

test('an unavailable provider fails the whole request, unless something has been changed', async () => {
  const { call, mailbox } = bridgeTo()
  mailbox.faults.push({ method: 'list', kind: 'unavailable' })
  await expect(call(get())).rejects.toThrow('unreachable')

  // The fault strikes after the rename was carried out, so the bridge can't tell whether it
  // happened. It remains unused while the two folders are created, as that doesn't call
  // `renameFolder`.
  mailbox.faults.push({ method: 'renameFolder', kind: 'unavailable', at: 'after' })
  const create = { one: { name: 'One' }, two: { name: 'Two' } }
  const [made] = (await call(set({ create }))) as [{ created: Record<string, { id: string }> }]
  const { one, two } = made.created
  const update = { [one!.id]: { name: 'Uno' }, [two!.id]: { name: 'Due' } }
  // Creating `three` succeeds first. From then on the request has changed something and must be
  // answered method by method, because a failure of the whole would suggest that nothing had
  // happened.
  const answers = await call(set({ create: { three: { name: 'Three' } }, update }), get({ ids: [] }))
  expect(answers[0]).toMatchObject({
    created: { three: {} },
    // The outcome of the first is unknown, and the second was not tried.
    updated: {},
    notUpdated: { [two!.id]: { type: 'serverFail' } },
  })
  // `toMatchObject` tolerates further keys, so the exact list is compared here: the folder with
  // the unknown outcome must not be reported as not updated.
  expect(Object.keys((answers[0] as { notUpdated: object }).notUpdated)).toEqual([two!.id])
})

test('resolves references to earlier results, and a failed call does not stop the others', async () => {
  const { call } = bridgeTo(new TestMailbox({ INBOX: {}, 'A/B': {} }))
  // The filter ignores case and matches parts of names: `b` finds both `Inbox` and `B`, but not
  // the parent `A`.
  const query = ['Mailbox/query', { accountId, filter: { name: 'b' } }, 'q']
  const reference = { resultOf: 'q', name: 'Mailbox/query', path: '/ids' }
  // The reference in the second call takes its ids from the query. Each call after that fails for
  // a different reason, and each still gets its own answer in the order of the request.
  const answers = await call(
    query,
    get({ '#ids': reference, properties: ['name'] }),
    ['Mailbox/changes', { accountId }, 'x'],
    get({ accountId: 'other' }),
    get({ '#ids': { ...reference, path: '/nothing' } }),
    get({ ids: Array(501).fill('x') }),
    ['Mailbox/query', { accountId, filter: { operator: 'AND', conditions: [] } }, 'f'],
    ['Mailbox/query', { accountId, sort: [{ property: 'totalEmails' }] }, 'o'],
  )
  expect(answers.slice(1)).toEqual([
    expect.objectContaining({
      list: [
        { id: expect.any(String), name: 'Inbox' },
        { id: expect.any(String), name: 'B' },
      ],
    }),
    'unknownMethod',
    'accountNotFound',
    'invalidResultReference',
    'requestTooLarge',
    'unsupportedFilter',
    'unsupportedSort',
  ])
})

// The sizes are one above what is allowed: 10 MiB are 10,485,760 bytes. That body isn't JSON
// either, so status 413 also shows that the size is checked before parsing.
test.each([
  ['no JSON', '{', 400, 'notJSON'],
  ['17 calls', { using: [], methodCalls: Array(17).fill(get()) }, 400, 'notRequest'],
  ['a capability that is not offered', { using: ['urn:x'], methodCalls: [] }, 400, 'unknownCapability'],
  ['a call without its id', { using: [MAIL], methodCalls: [get(), ['Mailbox/get', {}]] }, 400, 'notRequest'],
  ['more than 10 MiB', 'x'.repeat(10_485_761), 413, 'limit'],
])('rejects a request with %s as a whole', async (_, request, status, type) => {
  const { ask, mailbox } = bridgeTo()
  const body = typeof request === 'string' ? request : JSON.stringify(request)
  const response = await ask('/api', { method: 'POST', body })
  expect(await response.json()).toEqual({ type: `urn:ietf:params:jmap:error:${type}`, status })
  expect(response.status).toBe(status)
  // The sign-in is all that reached the mailbox. In the case of the call without its id, this
  // proves that the valid call before it didn't run either.
  expect(mailbox.calls).toEqual(['verify'])
})

test('rejects a file that is too large with status 413', async () => {
  const { ask } = bridgeTo()
  const upload = (length: number) => ask(`/upload/${accountId}/`, { method: 'POST', body: Buffer.alloc(length) })
  // 26 MiB are 27,262,976 bytes: exactly that many are accepted, one more is not.
  expect((await upload(27_262_976)).status).toBe(201)
  expect((await upload(27_262_977)).status).toBe(413)
})

test('reads the messages of a list only once, also if their conversations are requested', async () => {
  const { call, mailbox } = bridgeTo()
  const uid = mailbox.deliver('INBOX', 'Subject: Hello\r\nMessage-ID: <a@tavro.test>\r\n\r\n')
  // The id is built by hand from folder, UIDVALIDITY and UID, so 1000 has to be the value that the
  // test mailbox gives its folder.
  const ids = [emailId({ path: 'INBOX', uidValidity: 1000, uid })]
  const sameIds = { resultOf: 'g', name: 'Email/get', path: '/list/*/id' }
  const answers = await call(
    ['Email/get', { accountId, ids, properties: ['subject', 'messageId'] }, 'g'],
    ['Email/get', { accountId, '#ids': sameIds, properties: ['messageId', 'keywords'] }, 'h'],
  )
  expect(answers).toMatchObject([{ list: [{ subject: 'Hello' }] }, { list: [{ messageId: ['a@tavro.test'] }] }])
  // The second call asks for `keywords`, which the first did not, and must still be served from
  // what the first one fetched.
  expect(mailbox.calls.filter((method) => method === 'fetch')).toHaveLength(1)
})

test('reports a file as missing when its folder has just been deleted', async () => {
  const { ask, mailbox } = bridgeTo()
  const uid = mailbox.deliver('INBOX', 'Subject: Old\r\n\r\n')
  const download = () =>
    ask(`/download/${accountId}/${messageBlobId({ path: 'INBOX', uidValidity: 1000, uid })}/old.eml`)
  // The first download proves that the blob id is right, so the 404 below can only come from the
  // fault.
  expect((await download()).status).toBe(200)
  mailbox.faults.push({ method: 'fetch', kind: 'missing' })
  expect((await download()).status).toBe(404)
})

test('a message keeps its id when it is moved, its folder is renamed or its user was away', async () => {
  const entry = { ...writes, mailActions: true }
  const { bridge, call, mailbox } = bridgeTo(new TestMailbox({ INBOX: {}, Years: {}, 'Years/2026': {} }), { entry })
  const id = emailId({ path: 'INBOX', uidValidity: 1000, uid: mailbox.deliver('INBOX', 'Subject: Invoice\r\n\r\n') })
  const move = (path: string) =>
    call(['Email/set', { accountId, update: { [id]: { mailboxIds: { [mailboxId(path)]: true } } } }, 's'])
  // Ten round trips and one more move make 21 moves, each of which gives the message a new place.
  // The id from its first place has to lead through all of them.
  for (let times = 0; times < 10; times++) for (const path of ['Years/2026', 'INBOX']) await move(path)
  await move('Years/2026')
  await call(set({ update: { [mailboxId('Years')]: { name: 'Old' } } }))
  // Creates the old path again and puts another message there. What is remembered about
  // `Years/2026` must have followed the renamed folder, or the new message would be taken for the
  // old one.
  await call(set({ create: { years: { name: 'Years' } } }))
  await call(set({ create: { year: { name: '2026', parentId: mailboxId('Years') } } }))
  mailbox.deliver('Years/2026', 'Subject: Another\r\n\r\n')
  // Closes the account, so the next call signs in again. The id survives because the moves are
  // remembered by the bridge and not by the account.
  bridge.release(entry as ServerEntry, ada)
  const inFolder = (path: string) => ({ accountId, filter: { inMailbox: mailboxId(path) } })
  const ids = { resultOf: 'q', name: 'Email/query', path: '/ids' }
  const get = ['Email/get', { accountId, '#ids': ids, properties: ['subject', 'mailboxIds'] }, 'g']
  const list = async (path: string) => (await call(['Email/query', inFolder(path), 'q'], get))[1]
  expect(await list('Old/2026')).toMatchObject({
    list: [{ id, subject: 'Invoice', mailboxIds: { [mailboxId('Old/2026')]: true } }],
  })
  expect(await list('Years/2026')).toMatchObject({ list: [{ subject: 'Another' }] })
})

test('a message also keeps its id if somebody with a mail server of their own moves countless others', async () => {
  // Renaming `Year` moves 9000 subfolders with paths of 600 characters, far more than a user would
  // cause. `custom` marks this server as one that a user has specified, whose moves are remembered
  // apart from those of others.
  const names = Array.from({ length: 9000 }, (_, index) => `Year/${index}`.padEnd(600, 'x'))
  const mailboxes = new Map([
    ['mail', new TestMailbox({ Year: {} })],
    ['own', new TestMailbox(Object.fromEntries(['Year', ...names].map((name) => [name, {}])))],
  ])
  mailboxes.get('mail')!.deliver('Year', 'Subject: Invoice\r\n\r\n')
  const servers = [server, { ...bridgedServer({ ...entry, id: 'own' }, false), custom: true }] as ServerEntry[]
  const connect = ({ id }: ServerEntry) => ({ mailbox: mailboxes.get(id)! })
  const { fetcher } = createBridge({ servers }, { now: () => 0, fetcher: fetch, connect })
  const call = async ({ sessionUrl }: ServerEntry, method: string, args = {}) => {
    const ask = async (path: string, body?: object) => {
      const init = { headers: { authorization: ada }, ...(body && { method: 'POST', body: JSON.stringify(body) }) }
      return (await fetcher(new URL(path, sessionUrl).href, init)).json()
    }
    const [accountId] = Object.keys((await ask('/session')).accounts)
    const methodCalls = [[method, { accountId, ...args }, 'a']]
    return (await ask('/api', { using: [MAIL], methodCalls })).methodResponses[0][1]
  }
  const { ids } = await call(servers[0]!, 'Email/query')
  // The order matters: the move to be remembered comes first and the flood second, so a shared
  // memory that drops its oldest entries would lose it.
  for (const each of servers)
    expect(await call(each, 'Mailbox/set', { update: { [mailboxId('Year')]: { name: 'Old' } } })).toMatchObject({
      notUpdated: {},
    })
  expect((await call(servers[0]!, 'Email/query')).ids).toEqual(ids)
})

test('clients load their lists again after a restart, since moved messages have other ids then', async () => {
  const mailbox = new TestMailbox({ INBOX: {} })
  const readState = async () => {
    // Each call makes a new bridge for the same mailbox, as a restart would. The mailbox hasn't
    // changed, so a different state can only come from the bridge itself; empty `ids` suffice to
    // read it.
    const [emails] = await bridgeTo(mailbox).call(['Email/get', { accountId, ids: [] }, 'g'])
    return (emails as JsonObject).state
  }
  expect(await readState()).not.toBe(await readState())
})
