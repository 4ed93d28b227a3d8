/*
 * Runs sign-in scenarios end to end: clients send HTTP requests to a Tavro server, which in turn
 * talks to a simulated mail server. Each test gets a new mail server in `mail`, and its
 * misbehaviour is set through `mail.faults`, usually right before the request that should meet it.
 * Most tests run Tavro inside the test process through `start`, which records it in `running` for
 * the cleanup. Tests about signals, exit codes and start errors run it as a child process instead,
 * for which they must write `config.json` first.
 */
import { type ChildProcess, spawn } from 'node:child_process'
import { once } from 'node:events'
import { mkdirSync, mkdtempSync, rmSync, writeFileSync } from 'node:fs'
import { createServer } from 'node:http'
import type { AddressInfo } from 'node:net'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { afterEach, beforeEach, expect, onTestFinished, test, vi } from 'vitest'
import { type MailServer, startMailServer } from '../mailserver/server.ts'
import type { PublicSession } from '../shared/accounts/session.ts'
import { freePorts } from './daemon.ts'
import { registerClient, signInByOAuth, submitPassword } from './oauth.ts'
import { Client, startTavro, type Tavro, testServer } from './tavro.ts'

/**
 * The password is the same for each user, so tests can write `'secret'` instead of looking it up.
 */
const users = ['ada', 'ben', 'cleo'].map((name) => ({
  login: `${name}@tavro.test`,
  password: 'secret',
  displayName: name,
}))
/**
 * The cast to a tuple with one element gives `ada` a type without `undefined`. Other users are
 * read by index with `!`.
 */
const [ada] = users as [(typeof users)[0]]

let mail: MailServer
/**
 * Servers that `afterEach` has to close. Child processes are not in here; `spawnServer` registers
 * their end itself.
 */
const running: Tavro[] = []

beforeEach(async () => {
  mail = await startMailServer({ accounts: users })
})

afterEach(async () => {
  // `splice(0)` empties the list while handing over its servers, so the next test doesn't close
  // them again. They close before the mail server because they may still be talking to it.
  await Promise.all(running.splice(0).map((tavro) => tavro.close()))
  await mail.close()
})

/**
 * Each call creates another directory. A test that restarts a server must keep the path, or the
 * second server would find nothing that the first one stored.
 */
const directory = () => mkdtempSync(join(tmpdir(), 'tavro-test-'))

async function start(...args: Parameters<typeof startTavro>): Promise<Tavro> {
  const tavro = await startTavro(...args)
  running.push(tavro)
  return tavro
}

test('keeps only saved sign-ins after a restart', async () => {
  const servers = [testServer(`${mail.url}/jmap/session`)]
  const sessionDirectory = directory()
  // Started without `start`, since this test closes the server itself and `afterEach` should not
  // close it a second time.
  const first = await startTavro(servers, { sessionDirectory })
  const remembering = new Client(first.url)
  const passing = new Client(first.url)
  const before = await remembering.signIn(ada.login, ada.password, { remember: true })
  await passing.signIn(ada.login, ada.password)
  // While the server shuts down, it must not report a sign-out: the sign-in would still exist after the restart.
  first.application.close()
  expect(await remembering.post('api/logout', {})).toMatchObject({ status: 503 })
  await first.close()

  // The port has to be the same as before because both clients keep sending their requests to
  // `first.url`.
  await start(servers, { sessionDirectory, port: Number(new URL(first.url).port) })
  const after = await remembering.get<PublicSession>('api/session')
  expect(after.status).toBe(200)
  expect(after.body).toMatchObject({
    connectionId: before.connectionId,
    csrf: before.csrf,
    connectionVersion: before.connectionVersion,
  })
  // This client signed in without `remember`, so its sign-in lasted only as long as the first
  // server.
  expect(await passing.get('api/session')).toMatchObject({ status: 401, body: { code: 'SESSION_EXPIRED' } })
})

test('keeps OAuth sign-ins whose tokens are being renewed when the server restarts', async () => {
  const oauth = await registerClient(mail)
  // Every request renews the access token, and each refresh token can be used only once.
  Object.assign(mail.faults.switches, { accessTokenSeconds: 20, refreshTokens: 'rotated' })
  const folder = directory()
  // The port must be known before the start, as `publicUrl` in the configuration contains it.
  const [port] = (await freePorts(1)) as [number]
  const url = `http://127.0.0.1:${port}/`
  const servers = [testServer(`${mail.url}/jmap/session`, { oauth })]
  writeFileSync(join(folder, 'config.json'), JSON.stringify({ publicUrl: url, development: true, servers }))

  const first = await startProcess(folder, port)
  const clients = users.map(() => new Client(url))
  for (const [index, client] of clients.entries()) {
    await signInByOAuth(client, users[index]!.login, 'secret')
    expect((await client.get('api/session')).status).toBe(200)
  }
  // One client disconnects before its token is renewed, the other one waits.
  mail.faults.add({ at: 'token', effect: 'delay', milliseconds: 700 })
  // The client gives up after 200 ms, but the token response takes 700 ms. The renewal goes on
  // without anyone waiting for it, and its result must still be stored, because the old refresh
  // token is already used up.
  const request = clients[1]!.request('api/session?refresh=1', { signal: AbortSignal.timeout(200) })
  await expect(request).rejects.toThrow('timeout')
  mail.faults.add({ at: 'token', effect: 'delay', milliseconds: 200 })
  const waiting = clients[0]!.get('api/mailboxes', { accountId: mail.account(ada.login).id })
  // After 100 ms, both renewals are still under way: the second one takes at least 200 ms, and the
  // first one has used only about 300 of its 700 ms. The signal therefore arrives in the middle of
  // both.
  await new Promise((resolve) => setTimeout(resolve, 100))
  first.kill('SIGTERM')
  // Code 0 and no signal mean that the process handled SIGTERM and exited by itself. If the signal
  // had ended it, this would be `[null, 'SIGTERM']`.
  expect(await once(first, 'exit')).toEqual([0, null])
  expect((await waiting).status).toBe(200)

  const second = await startProcess(folder, port)
  // Another renewal succeeds only with the latest refresh token, so this fails for a client whose
  // last renewal was not saved before the exit. The third client had no renewal in progress at the
  // shutdown.
  for (const client of clients) expect((await client.get('api/session', { refresh: '1' })).status).toBe(200)
  second.kill('SIGTERM')
  await once(second, 'exit')
})

test('does not start a second server with the same directory, unless the first one was killed', async () => {
  const folder = directory()
  // The second server gets a port of its own. Otherwise it could fail because the port is taken,
  // which would say nothing about the directory.
  const [port, other] = (await freePorts(2)) as [number, number]
  const servers = [testServer(`${mail.url}/jmap/session`)]
  writeFileSync(
    join(folder, 'config.json'),
    JSON.stringify({ publicUrl: `http://127.0.0.1:${port}/`, development: true, servers }),
  )
  const first = await startProcess(folder, port)
  expect(await startError(folder, other)).toContain('Another Tavro server is using')
  // SIGKILL can't be handled, so the first server has no chance to give up the directory. The next
  // start must notice by itself that the owner is gone.
  first.kill('SIGKILL')
  await once(first, 'exit')
  // There is no `expect` here because `startProcess` checks the line that a listening server
  // prints.
  await startProcess(folder, port)
})

test('prints why the server cannot start if it cannot read a stored file', async () => {
  const folder = directory()
  writeFileSync(join(folder, 'config.json'), '{ "publicUrl": "https://mail.example.com/", "servers": [] }')
  // Tests may run as root, who can read every file, but not a directory.
  const unreadable = join(folder, 'sessions/sign-ins', `${'0'.repeat(64)}.${'0'.repeat(64)}`)
  // Puts a directory where the server expects the file of a saved sign-in. Reading it as a file
  // fails with EISDIR, whoever runs the test.
  mkdirSync(unreadable, { recursive: true })
  writeFileSync(join(folder, 'sessions/key'), '0'.repeat(32))
  expect(await startError(folder, 0)).toContain('EISDIR')
})

test('signs nobody out when the clock is wrong during a single request', async () => {
  // Milliseconds by which the server's clock is ahead. The server calls `now` again and again, so
  // changing this variable takes effect without a restart.
  let ahead = 0
  const tavro = await start([testServer(`${mail.url}/jmap/session`)], { now: () => Date.now() + ahead })
  const client = new Client(tavro.url)
  await client.signIn(ada.login, ada.password)
  const status = async (time: number) => {
    ahead = time
    return (await client.get('api/connections')).status
  }
  const year = 31_536_000_000
  // The array's elements are awaited one after another, so the order counts. A single request a
  // year ahead is tolerated, and the one with the right time in between makes the next jump count
  // as the first again. Only the second late request in a row ends the sign-in.
  expect([await status(year), await status(0), await status(year), await status(year)]).toEqual([200, 200, 200, 401])
})

test('renews an expiring token only once for ten requests, and signs out if that is rejected', async () => {
  const oauth = await registerClient(mail)
  const tavro = await start([testServer(`${mail.url}/jmap/session`, { oauth })])
  const client = new Client(tavro.url)
  mail.faults.switches.accessTokenSeconds = 20
  await signInByOAuth(client, ada.login, ada.password)
  // Only the token from the sign-in is short-lived. The renewed one lasts an hour, so none of the
  // ten requests has a reason to renew it again.
  mail.faults.switches.accessTokenSeconds = 3600

  const tokenRequests = () => mail.seen.filter(({ at }) => at === 'token').length
  // Signing in has already caused token requests, so only the difference counts.
  const before = tokenRequests()
  const accountId = mail.account(ada.login).id
  const responses = await Promise.all(Array.from({ length: 10 }, () => client.get('api/mailboxes', { accountId })))
  expect(responses.map(({ status }) => status)).toEqual(Array(10).fill(200))
  // The ten requests were sent at once, so those that found a renewal in progress must have waited
  // for its result. With rotated refresh tokens, a second renewal with the same token would fail.
  expect(tokenRequests() - before).toBe(1)

  mail.faults.switches.accessTokenSeconds = 20
  const unlucky = new Client(tavro.url)
  await signInByOAuth(unlucky, ada.login, ada.password)
  // Set after the sign-in, so that the failure hits the renewal and not the sign-in itself.
  mail.faults.switches.refreshTokens = 'refused'
  expect(await unlucky.get('api/mailboxes', { accountId })).toMatchObject({
    status: 401,
    body: { code: 'OAUTH_EXPIRED' },
  })
  // The error response must also delete the cookie, or the browser would keep sending one that no
  // longer works.
  expect(unlucky.cookies.size).toBe(0)
})

test('sends no credentials when a mail server refers to another one', async () => {
  const visited: string[] = []
  // Stands for the foreign server. It records each request, so even one without credentials would
  // make the test fail.
  const elsewhere = createServer((request, response) => {
    visited.push(request.url ?? '')
    response.end('{}')
  })
  const redirecting = createServer((_, response) => {
    response.writeHead(302, { location: `http://127.0.0.1:${port(elsewhere)}/session` }).end()
  })
  // Responds with a usable JMAP session, except that its `apiUrl` has another port and thus
  // another origin. Unlike the redirect, this can only be noticed by checking the content.
  const pointing = createServer((_, response) => {
    const apiUrl = `http://127.0.0.1:${port(elsewhere)}/jmap`
    const mailCapability = { 'urn:ietf:params:jmap:mail': {} }
    response.setHeader('content-type', 'application/json').end(
      JSON.stringify({
        capabilities: { 'urn:ietf:params:jmap:core': {}, ...mailCapability },
        accounts: { a: { name: 'a', accountCapabilities: mailCapability } },
        apiUrl,
      }),
    )
  })
  const servers = [elsewhere, redirecting, pointing]
  // With port 0, the system chooses a free port. `port` can read it only once the server is
  // listening, so this must come before the URLs are built.
  for (const server of servers) await new Promise<void>((resolve) => server.listen(0, '127.0.0.1', resolve))
  const tavro = await start([
    testServer(`http://127.0.0.1:${port(redirecting)}/`, { id: 'redirecting' }),
    testServer(`http://127.0.0.1:${port(pointing)}/`, { id: 'pointing' }),
  ])
  const client = new Client(tavro.url)
  for (const serverId of ['redirecting', 'pointing'])
    expect(await client.post('api/login', { serverId, username: 'a', password: 'b' })).toMatchObject({
      status: 502,
      body: { code: 'UNTRUSTED_ENDPOINT' },
    })
  expect(visited).toEqual([])
  for (const server of servers) server.close()
})

test('rejects an OAuth response without the issuer if the server has announced that it sends one', async () => {
  const oauth = await registerClient(mail)
  const tavro = await start([testServer(`${mail.url}/jmap/session`, { oauth })])
  // Removes `iss` from each requested URL and keeps the separator before it:
  // `?code=1&iss=x&state=2` becomes `?code=1&&state=2`. The empty parameter does no harm when the
  // query is parsed.
  const withoutIssuer = new (class extends Client {
    override request<T>(path: string, init?: RequestInit) {
      return super.request<T>(path.replace(/([?&])iss=[^&]*/, '$1'), init)
    }
  })(tavro.url)
  await expect(signInByOAuth(withoutIssuer, ada.login, 'secret')).rejects.toThrow('400 {"code":"OAUTH_ISSUER"')
})

test('opens the mailbox if the browser returns from the OAuth page twice', async () => {
  const { url } = await start([testServer(`${mail.url}/jmap/session`, { oauth: await registerClient(mail) })])
  const [client, unanswered, other] = [new Client(url), new Client(url), new Client(url)]
  const page = (await client.post<{ url: string }>('api/oauth/start', { serverId: 'mail' })).body.url
  // With the same cookies, `unanswered` acts as the same browser, but what `client` receives later
  // doesn't reach it. `other` gets no cookies and stands for a different browser.
  for (const [name, value] of client.cookies) unanswered.cookies.set(name, value)
  // Submitting the same page twice yields two return addresses that belong to one started sign-in.
  const [first, second] = [
    await submitPassword(page, ada.login, 'secret'),
    await submitPassword(page, ada.login, 'secret'),
  ]
  const responses = await Promise.all([unanswered.request(first), client.request(second)])
  expect(responses.map(({ status }) => status)).toEqual([303, 303])
  expect((await unanswered.request(first)).headers.get('location')).toBe(`${url}?connectionId=default`)
  expect((await client.request(first)).headers.get('location')).toBe(`${url}?connectionId=default`)
  // The address alone is not enough: without the cookies of the browser that started the sign-in,
  // it is rejected.
  expect((await other.request(second)).body).toMatchObject({ code: 'OAUTH_STATE' })
})

// `MAIL` in the messages is replaced by the mail server's URL, which is not known yet when this
// table is evaluated. The values in the second column are appended to that URL.
test.each([
  ['both OAuth issuers', { issuer: '/' }, 'issuer "MAIL", but the settings have "MAIL/"'],
  ['a wrong metadataUrl', { metadataUrl: '/login' }, 'The metadataUrl of server "mail", MAIL/login, '],
])('logs %s if people can’t sign in on the mail server’s page', async (_, wrong, message) => {
  const log = vi.spyOn(console, 'error').mockImplementation(() => {})
  onTestFinished(() => log.mockRestore())
  const settings = Object.entries(wrong).map(([name, path]) => [name, mail.url + path])
  // The wrong setting comes last, so it overrides the correct one from `registerClient`.
  const oauth = { ...(await registerClient(mail)), ...Object.fromEntries(settings) }
  const client = new Client((await start([testServer(`${mail.url}/jmap/session`, { oauth })])).url)
  expect((await client.post('api/oauth/start', { serverId: 'mail' })).status).toBe(502)
  expect(log.mock.lastCall?.[0]).toContain(message.replaceAll('MAIL', mail.url))
})

test('accepts an address with a dictated period', async () => {
  const client = new Client((await start([testServer(`${mail.url}/jmap/session`)])).url)
  // `signIn` throws if the server refuses, so no `expect` is needed.
  await client.signIn(`${ada.login}.`, ada.password)
})

test('does not lock out other users behind the same proxy when a client guesses passwords', async () => {
  const tavro = await start([testServer(`${mail.url}/jmap/session`)])
  const attempt = async (from: string, username: string, password: string) => {
    // A client can send this header with any content, and the proxy appends the address it sees.
    // Both groups of attempts share the first address, so they are told apart only if the server
    // goes by the last one.
    const headers = { 'x-forwarded-for': `192.0.2.1, ${from}` }
    return (await new Client(tavro.url).post('api/login', { serverId: 'mail', username, password }, headers)).status
  }
  const guesses = await Promise.all(Array.from({ length: 8 }, () => attempt('203.0.113.9', ada.login, 'guess')))
  expect(guesses.filter((status) => status === 401)).toHaveLength(5)
  // Even the right password is refused now; otherwise a guesser would learn that it was right.
  expect(await attempt('203.0.113.9', ada.login, ada.password)).toBe(429)
  // Ada can still sign in from another address. Seven times is more than the five failures allowed
  // above, so successful attempts don't use up that limit.
  for (let time = 0; time < 7; time++) expect(await attempt('198.51.100.1', ada.login, ada.password)).toBe(200)
  // Attempts with different user names are limited as well.
  const madeUp = await Promise.all(Array.from({ length: 120 }, (_, n) => attempt('203.0.113.9', `x${n}`, 'guess')))
  // The 5 guesses for Ada and these 95 make 100 failed attempts from one address, however many
  // user names they are spread over.
  expect(madeUp.filter((status) => status === 401)).toHaveLength(95)
})

test('does not count attempts while the mail server is unavailable', async () => {
  const { url } = await start([testServer(`${mail.url}/jmap/session`)])
  const client = new Client(url)
  mail.faults.add({ at: 'session', effect: 'status', status: 503, times: 8 })
  // Eight failures are more than the five wrong passwords that lead to a lockout, so the last
  // sign-in would be refused if they counted. Each try uses up one of the eight faults.
  for (let tries = 0; tries < 8; tries++) await expect(client.signIn(ada.login, ada.password)).rejects.toThrow(' 502 ')
  await client.signIn(ada.login, ada.password)
})

test("ends only a user's own unused sign-ins when there are too many", async () => {
  const tavro = await start([testServer(`${mail.url}/jmap/session`)])
  const ben = new Client(tavro.url)
  await ben.signIn(users[1]!.login, 'secret')
  const clients = Array.from({ length: 102 }, () => new Client(tavro.url))
  const [phone] = clients
  for (const client of clients) {
    await client.signIn(ada.login, ada.password)
    // Using the oldest sign-in after each new one keeps it from being the one that was unused for
    // longest.
    await phone!.get('api/session')
  }
  const responses = await Promise.all([ben, ...clients].map((client) => client.get('api/session')))
  // Ben and the phone stay signed in. Of Ada's 102 sign-ins, 100 remain, so the two that follow
  // the phone's are ended: they were unused for longest, as the phone's was used all the time.
  expect(responses.map(({ status }) => status)).toEqual([200, 200, 401, 401, ...Array(99).fill(200)])
})

test('signs in even if the sign-in cannot be saved', async () => {
  const sessionDirectory = directory()
  const tavro = await start([testServer(`${mail.url}/jmap/session`)], { sessionDirectory })
  const client = new Client(tavro.url)
  expect((await client.signIn(ada.login, ada.password, { remember: true })).notRemembered).toBeUndefined()
  // Removed while the server is running, so that the next attempt to save a sign-in fails.
  rmSync(join(sessionDirectory, 'sign-ins'), { recursive: true })
  const reply = await client.post('api/login', {
    serverId: 'mail',
    username: ada.login,
    password: 'secret',
    remember: true,
  })
  expect(reply).toMatchObject({ status: 200, body: { notRemembered: true } })
  // Without `Max-Age`, the browser drops the cookie when its session ends, which fits a sign-in
  // that won't survive a restart.
  expect(reply.headers.getSetCookie().join()).not.toContain('Max-Age')
  expect((await client.get('api/session')).status).toBe(200)
})

test('allows ten connections, each with its own cookie', async () => {
  const logins = Array.from({ length: 11 }, (_, index) => `user${index}@tavro.test`)
  // The shared mail server has only three accounts. This one is unknown to `afterEach`, so the
  // test closes it at the end.
  const many = await startMailServer({
    accounts: logins.map((login) => ({ login, password: 'secret', displayName: login })),
  })
  // The clock advances by a minute before each sign-in because of the rate limit.
  let now = Date.now()
  const tavro = await start([testServer(`${many.url}/jmap/session`)], { now: () => now })
  const client = new Client(tavro.url)
  await client.signIn(logins[0]!, 'secret')
  const add = (login: string) => {
    now += 60_000
    return client.post('api/login', { serverId: 'mail', username: login, password: 'secret', addConnection: true })
  }
  for (const login of logins.slice(1, 10)) expect((await add(login)).status).toBe(200)
  expect(await add(logins[10]!)).toMatchObject({ status: 400, body: { code: 'CONNECTION_LIMIT' } })
  // This user is already connected, so signing in again replaces the connection instead of adding
  // an eleventh.
  expect((await add(logins[4]!)).status).toBe(200)
  const { body } = await client.get<{ items: PublicSession[] }>('api/connections')
  expect(body.items.map(({ username }) => username).sort()).toEqual(logins.slice(0, 10).sort())
  expect(new Set(body.items.map(({ connectionId }) => connectionId)).size).toBe(10)

  // Ten added connections leave no room for a new default one, either.
  const { connectionId, csrf } = body.items.find((item) => item.connectionId !== 'default')!
  // Ends the default connection, which leaves the nine added ones. The next sign-in adds a tenth,
  // and then the default one is refused although its place is free.
  expect((await client.post('api/logout', {})).status).toBe(200)
  const signIn = (query: string, username: string, more = {}) => {
    now += 60_000
    const credentials = { serverId: 'mail', username, password: 'secret', ...more }
    return client.post(`api/login${query}`, credentials, { 'x-tavro-csrf': csrf })
  }
  expect((await signIn(`?connectionId=${connectionId}`, logins[0]!, { addConnection: true })).status).toBe(200)
  expect(await signIn('', logins[10]!)).toMatchObject({ status: 400, body: { code: 'CONNECTION_LIMIT' } })
  await many.close()
})

/**
 * Works only while the server is listening on a TCP port; before that, `address()` returns null.
 * Some tests have a local `port` that hides this function.
 */
function port(server: ReturnType<typeof createServer>): number {
  return (server.address() as AddressInfo).port
}

async function startProcess(folder: string, at: number): Promise<ChildProcess> {
  const child = spawnServer(folder, at, 'inherit')
  const [line] = await once(child.stdout!, 'data')
  expect(String(line)).toBe(`Tavro server listening on 127.0.0.1:${at}\n`)
  return child
}

/** Returns what a server prints that doesn't start. */
async function startError(folder: string, at: number): Promise<string> {
  const child = spawnServer(folder, at, 'pipe')
  // Collecting starts before the wait for the exit, so that no output is missed.
  const errorOutput = child.stderr!.toArray()
  expect((await once(child, 'exit'))[0]).toBe(1)
  return String(await errorOutput)
}

function spawnServer(folder: string, at: number, errors: 'inherit' | 'pipe'): ChildProcess {
  // The server needs a page, but `web/dist` may not exist yet.
  writeFileSync(join(folder, 'index.html'), '')
  const child = spawn(process.execPath, [join(import.meta.dirname, '../server/main.ts')], {
    env: {
      ...process.env,
      TAVRO_CONFIG: join(folder, 'config.json'),
      TAVRO_SESSION_DIR: join(folder, 'sessions'),
      TAVRO_STATIC: folder,
      PORT: String(at),
    },
    stdio: ['ignore', 'pipe', errors],
  })
  // Also ends the process if the test fails halfway. For one that has already exited, `kill` just
  // returns false.
  onTestFinished(() => void child.kill())
  return child
}

test('keeps templates and subscribed calendars when the user gets another name on the mail server', async () => {
  const servers = [testServer(`${mail.url}/jmap/session`, { oauth: await registerClient(mail) })]
  const { url } = await start(servers, { sessionDirectory: directory() })
  const [client, other] = [new Client(url), new Client(url)]
  for (const each of [client, other]) await signInByOAuth(each, ada.login, 'secret')
  const account = mail.account(ada.login)
  const accountId = account.id
  const save = { kind: 'save', id: crypto.randomUUID(), expectedRevision: null }
  const template = { title: 'Offer', category: '', favorite: false, subject: '', body: 'Hello' }
  const feed = { name: 'Tides', url: 'https://tides.test/a.ics', color: '#336699', visible: true, refreshMinutes: 60 }
  client.session = (await client.get<PublicSession>('api/session')).body
  await client.post('api/mail-templates', { accountId, action: { ...save, template } })
  await client.post('api/calendar-feeds', { accountId, action: { ...save, feed } })

  // Renames the user in the mail server's own data while the account keeps its id. Tavro learns of
  // it with the refresh below.
  Object.assign(account, { login: 'ada.lovelace@tavro.test' })
  expect((await client.get('api/session', { refresh: '1' })).body).toMatchObject({
    username: 'ada.lovelace@tavro.test',
  })
  // Only the first client has refreshed its session, but both must find the template, so it can't
  // be stored under the login name.
  for (const each of [client, other])
    expect((await each.get('api/mail-templates', { accountId })).body).toMatchObject({ items: [{ title: 'Offer' }] })
  expect((await client.get('api/calendar-feeds', { accountId })).body).toMatchObject({ items: [{ name: 'Tides' }] })
})
