/*
 * Tests how Tavro copes with clients that send invalid requests, stall, or leave responses unread,
 * and whether it keeps serving others meanwhile. One mail server, one Tavro and one signed-in
 * client are started for the whole file, so each test must release its sockets and downloads
 * before the next. Client sends complete requests, while openSocket gives a plain connection on
 * which a request can be left unfinished. The tests typically bring one connection into a bad
 * state and then measure what another still gets.
 */
import { once } from 'node:events'
import { mkdtempSync, rmSync, writeFileSync } from 'node:fs'
import { connect, type Socket } from 'node:net'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { afterAll, beforeAll, expect, test } from 'vitest'
import { type MailServer, startMailServer } from '../mailserver/server.ts'
import { Client, startTavro, type Tavro, testServer } from './tavro.ts'

const user = { login: 'ada@tavro.test', password: 'secret', displayName: 'Ada' }
/**
 * Thirty more accounts, user0 to user29, with Ada's password and display name, for tests in which
 * several people act at once.
 */
const others = Array.from({ length: 30 }, (_, index) => ({
  ...user,
  login: `user${index}@tavro.test`,
}))
let mail: MailServer
let tavro: Tavro
let client: Client
/**
 * Created when the module loads, because beforeAll writes a file into it and passes it to Tavro.
 */
const staticDir = mkdtempSync(join(tmpdir(), 'tavro-'))

/** Opens a plain TCP connection to the server. */
function openSocket(): Socket {
  // Tavro's port is known only once it has started, so this works only after beforeAll.
  const { hostname, port } = new URL(tavro.url)
  return connect(Number(port), hostname)
}

beforeAll(async () => {
  mail = await startMailServer({ accounts: [user, ...others] })
  writeFileSync(join(staticDir, 'large.js'), Buffer.alloc(1_000_000))
  tavro = await startTavro([testServer(`${mail.url}/jmap/session`)], { staticDir })
  client = new Client(tavro.url)
  await client.signIn(user.login, user.password)
})

afterAll(async () => {
  await tavro.close()
  await mail.close()
  rmSync(staticDir, { recursive: true })
})

// Each row gives a description, path, request options, expected status and error code. The body
// that is too long has 16,383 spaces and two brackets, 16,385 bytes in total, one more than
// 16,384. The nested body is valid JSON, 999 objects deep, so only its depth can be the reason for
// rejecting it.
test.each([
  [
    'a request from another site',
    'api/logout',
    { method: 'POST', headers: { origin: 'https://evil.test' } },
    403,
    'INVALID_ORIGIN',
  ],
  ['a wrong CSRF token', 'api/logout', { method: 'POST', headers: { 'x-tavro-csrf': 'x' } }, 403, 'INVALID_CSRF'],
  [
    'a body that is one byte too long',
    'api/login',
    { method: 'POST', body: `${' '.repeat(16_383)}{}` },
    413,
    'BODY_TOO_LARGE',
  ],
  [
    'deeply nested objects',
    'api/login',
    { method: 'POST', body: `${'{"a":'.repeat(999)}1${'}'.repeat(999)}` },
    400,
    'INVALID_BODY',
  ],
  ['an array instead of an object', 'api/login', { method: 'POST', body: '[]' }, 400, 'INVALID_BODY'],
  ['a path outside of the directory', '..%2f..%2f..%2fetc%2fpasswd', {}, 404, 'NOT_FOUND'],
  ['an incomplete escape sequence', 'a%', {}, 404, 'NOT_FOUND'],
  ['a path with a NUL character', 'index.html%00', {}, 404, 'NOT_FOUND'],
  ['a directory', 'assets', {}, 404, 'NOT_FOUND'],
  ['a POST request to a GET route', 'api/draft', { method: 'POST' }, 405, 'READ_ONLY'],
  ['a GET request to a POST route', 'api/send', {}, 405, 'READ_ONLY'],
  ['an unknown route', 'api/nothing', {}, 404, 'NOT_FOUND'],
  ['an invalid connection id', 'api/session?connectionId=x', {}, 400, 'INVALID_CONNECTION'],
  ['an outdated connection version', 'api/session?connectionVersion=x', {}, 409, 'CONNECTION_CHANGED'],
])('rejects %s', async (_, path, init, status, code) => {
  const reply = await client.request(path, init)
  expect(reply).toMatchObject({ status, body: { code } })
  // Error responses need the content security policy just as pages do.
  expect(reply.headers.get('content-security-policy')).toContain("default-src 'self'")
})

test('responds to a rejected request immediately, and still accepts the rest of its body', async () => {
  const socket = openSocket()
  // Only the headers are sent, with two million bytes announced. There is no cookie, hence the 401
  // below.
  socket.write('POST /api/logout HTTP/1.1\r\nhost: x\r\ncontent-length: 2000000\r\nconnection: close\r\n\r\n')
  // The response has to arrive although not one byte of the body has been sent.
  const [response] = await once(socket, 'data')
  expect(response.toString()).toMatch(/^HTTP\/1.1 401 /)
  // Listening starts before the body is written, so that a quick close isn't missed.
  const closed = once(socket, 'close')
  await new Promise((sent) => setTimeout(() => socket.write(Buffer.alloc(2_000_000), sent), 100))
  // The close event passes whether there was an error. A connection reset while the body is being
  // sent would make once reject instead of giving false.
  expect(await closed).toEqual([false])
})

test('disconnects a client that sends its headers too slowly, and serves others in the meantime', async () => {
  const socket = openSocket()
  // The empty line that ends the headers is missing, so the request stays incomplete.
  socket.write('GET / HTTP/1.1\r\nhost: x\r\n')
  // A new header every three seconds keeps the connection from being idle, so a limit on idle time
  // alone wouldn't end it.
  const interval = setInterval(() => socket.write('x-more: 1\r\n'), 3_000)
  const start = Date.now()
  // Writing to a connection that the server has closed can raise an error, which would end the
  // test run if nothing handled it.
  const closed = new Promise((resolve) => socket.on('close', resolve).on('error', () => {}))
  // Without reading, the socket would not reach its end, and the close event would not come.
  socket.resume()
  expect((await client.get('api/session')).status).toBe(200)
  await closed
  clearInterval(interval)
  expect(Date.now() - start).toBeLessThan(13_000)
})

test('does not fill the memory when a client requests a file a thousand times without reading it', async () => {
  // Measures the buffers of the process that runs the test.
  const before = process.memoryUsage().arrayBuffers
  const socket = openSocket()
  // A thousand responses of one million bytes would take about 1 GB if all were prepared at once;
  // less than a tenth of that is allowed.
  socket.write('GET /large.js HTTP/1.1\r\nhost: x\r\n\r\n'.repeat(1000))
  // The event shows that responses have begun, but nothing is read, so the server soon can't send
  // any more.
  await once(socket, 'readable')
  expect((await client.request('large.js')).status).toBe(200)
  expect(process.memoryUsage().arrayBuffers - before).toBeLessThan(100_000_000)
  socket.destroy()
})

test('limits the number of unfinished downloads per user', async () => {
  // The text has 16 bytes and is repeated to fill the buffer, which gives a message of a million
  // header lines.
  const { id } = mail.deliver(user.login, Buffer.alloc(16_000_000, 'subject: large\r\n'))
  const path = `api/message-original?accountId=${mail.account(user.login).id}&id=${id}`
  const cookie = Array.from(client.cookies, (pair) => pair.join('=')).join('; ')
  const sockets: Socket[] = []
  const startDownload = async () => {
    const socket = openSocket()
    socket.write(`GET /${path} HTTP/1.1\r\nhost: x\r\ncookie: ${cookie}\r\n\r\n`)
    sockets.push(socket)
    // Waiting for the first bytes makes sure that the download has begun and counts before the
    // next one starts.
    await once(socket, 'readable')
  }
  // With nine downloads unfinished, a tenth still succeeds and gives its place back when it is
  // complete. Once ten are unfinished, the next is rejected.
  for (let index = 0; index < 9; index++) await startDownload()
  expect((await client.request(path)).status).toBe(200)
  await startDownload()
  expect(await client.request(path)).toMatchObject({ status: 429, body: { code: 'DOWNLOAD_BUSY' } })
  for (const socket of sockets) socket.destroy()
  // The server notices the closed connections a little later, so the request is repeated until it
  // succeeds.
  await expect.poll(async () => (await client.request(path)).status).toBe(200)
})

test('lets thirty users upload and download files at the same time', async () => {
  const statuses = await Promise.all(
    others.map(async ({ login, password }) => {
      const person = new Client(tavro.url)
      const accountId = mail.account(login).id
      const { id } = mail.deliver(login, Buffer.alloc(3_000_000, 'subject: large\r\n'))
      await person.signIn(login, password)
      const upload = `api/draft-upload?accountId=${accountId}&name=a.bin&type=image/png`
      const uploadResponse = await person.request(upload, { method: 'POST', body: new Uint8Array(1_000_000) })
      return [
        uploadResponse.status,
        (await person.request(`api/message-original?accountId=${accountId}&id=${id}`)).status,
      ]
    }),
  )
  // The set reduces sixty statuses to the distinct ones, so a failure shows which other status
  // occurred.
  expect(new Set(statuses.flat())).toEqual(new Set([200]))
})

test('frees the place of a canceled download immediately', async () => {
  const { id } = mail.deliver(user.login, 'Subject: Slow\r\n\r\nHello\r\n')
  const path = `api/message-original?accountId=${mail.account(user.login).id}&id=${id}`
  mail.faults.add({ at: 'download', effect: 'delay', milliseconds: 10_000 })
  // Earlier tests have downloaded too, so only requests after this position count.
  const requestCount = mail.seen.length
  const controller = new AbortController()
  const request = client.request(path, { signal: controller.signal })
  // Canceling makes sense only once the download has reached the mail server and is waiting there.
  await expect.poll(() => mail.seen.slice(requestCount).some(({ at }) => at === 'download')).toBe(true)
  controller.abort()
  await expect(request).rejects.toThrow()
  // The limit of two seconds is well below the delay of ten, so the success can't be due to the
  // delayed download having ended.
  await expect.poll(async () => (await client.request(path)).status, { timeout: 2_000 }).toBe(200)
})

test("lets others upload while one user's large uploads have stalled", async () => {
  const devices = Array.from({ length: 12 }, () => new Client(tavro.url))
  const sockets: Socket[] = []
  for (const device of devices) {
    await device.signIn(user.login, user.password)
    const socket = openSocket()
    const cookie = Array.from(device.cookies, (pair) => pair.join('=')).join('; ')
    const { origin } = new URL(tavro.url)
    // The origin, token and cookie are valid, so the request gets past those checks and the server
    // waits for the body.
    const headers = `host: x\r\norigin: ${origin}\r\nx-tavro-csrf: ${device.session!.csrf}\r\ncookie: ${cookie}\r\n`
    socket.write(`POST /api/calendar-import-file HTTP/1.1\r\n${headers}content-length: 20000000\r\n\r\n`)
    // The handler keeps an error on one of these sockets from ending the test run.
    sockets.push(socket.on('error', () => {}))
  }
  const other = new Client(tavro.url)
  const [{ login, password }] = others as [typeof user]
  await other.signIn(login, password)
  const start = Date.now()
  const text = 'x'.repeat(2_000_000)
  const reply = await other.post('api/calendar-import-file', { accountId: mail.account(login).id, format: 'ics', text })
  // The text isn't a calendar, so 422 is the expected outcome: it shows that the upload was
  // received and examined.
  expect(reply).toMatchObject({ status: 422, body: { code: 'CALENDAR_IMPORT_FILE' } })
  expect(Date.now() - start).toBeLessThan(5_000)
  for (const socket of sockets) socket.destroy()
})
