/*
 * Sends Tavro malformed, oversized, slow and abandoned requests and checks that it refuses or
 * limits them without failing other clients. The mail server, Tavro and the signed-in client are
 * shared by all tests and started once, so a test that occupies places also has to give them up.
 * Complete requests go through Client, and raw opens a connection for those that stop half-way or
 * leave the answer unread. Limits are checked from both sides where possible: what still fits
 * succeeds, and the next is refused.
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
 * The spread gives all thirty the same password and display name as Ada; only the login differs,
 * from user0 to user29.
 */
const others = Array.from({ length: 30 }, (_, index) => ({
  ...user,
  login: `user${index}@tavro.test`,
}))
let mail: MailServer
let tavro: Tavro
let client: Client
/**
 * A new directory for each run, removed again in afterAll.
 */
const staticDir = mkdtempSync(join(tmpdir(), 'tavro-'))

/** Opens a connection that sends what it likes. */
function raw(): Socket {
  // Takes the address from the running Tavro, so it must not be called before beforeAll has
  // finished.
  const { hostname, port } = new URL(tavro.url)
  return connect(Number(port), hostname)
}

beforeAll(async () => {
  mail = await startMailServer({ accounts: [user, ...others] })
  // One million zero bytes, large enough for the memory test to add up to a noticeable amount.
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

// The columns are the name, path, request options, status and error code. 16,383 spaces and {}
// make 16,385 bytes, just above 16,384. A single percent sign in a% lacks its two hexadecimal
// digits and can't be decoded, which has to end as an ordinary 404.
test.each([
  ['a foreign page', 'api/logout', { method: 'POST', headers: { origin: 'https://evil.test' } }, 403, 'INVALID_ORIGIN'],
  ['a wrong secret', 'api/logout', { method: 'POST', headers: { 'x-tavro-csrf': 'x' } }, 403, 'INVALID_CSRF'],
  ['one byte too many', 'api/login', { method: 'POST', body: `${' '.repeat(16_383)}{}` }, 413, 'BODY_TOO_LARGE'],
  [
    'objects within objects',
    'api/login',
    { method: 'POST', body: `${'{"a":'.repeat(999)}1${'}'.repeat(999)}` },
    400,
    'INVALID_BODY',
  ],
  ['a list for an object', 'api/login', { method: 'POST', body: '[]' }, 400, 'INVALID_BODY'],
  ['a way out of the folder', '..%2f..%2f..%2fetc%2fpasswd', {}, 404, 'NOT_FOUND'],
  ['half an escape', 'a%', {}, 404, 'NOT_FOUND'],
  ['a name with a NUL', 'index.html%00', {}, 404, 'NOT_FOUND'],
  ['a folder', 'assets', {}, 404, 'NOT_FOUND'],
  ['a write to a reading route', 'api/draft', { method: 'POST' }, 405, 'READ_ONLY'],
  ['a read of a writing route', 'api/send', {}, 405, 'READ_ONLY'],
  ['a route that is not there', 'api/nothing', {}, 404, 'NOT_FOUND'],
  ['a made-up connection', 'api/session?connectionId=x', {}, 400, 'INVALID_CONNECTION'],
  ['an older sign-in', 'api/session?connectionVersion=x', {}, 409, 'CONNECTION_CHANGED'],
])('%s is refused', async (_, path, init, status, code) => {
  const reply = await client.request(path, init)
  // toMatchObject compares only the status and code, so the wording of the error may change.
  expect(reply).toMatchObject({ status, body: { code } })
  expect(reply.headers.get('content-security-policy')).toContain("default-src 'self'")
})

test('a refused client hears at once, and can still send the rest', async () => {
  const socket = raw()
  // The request announces a body of two million bytes but holds it back, and has no cookie to sign
  // it in.
  socket.write('POST /api/logout HTTP/1.1\r\nhost: x\r\ncontent-length: 2000000\r\nconnection: close\r\n\r\n')
  // If the server waited for the body before answering, this would wait in vain.
  const [answer] = await once(socket, 'data')
  expect(answer.toString()).toMatch(/^HTTP\/1.1 401 /)
  const closed = once(socket, 'close')
  // The body follows 100 milliseconds after the answer, and the promise resolves when the write
  // has been handled.
  await new Promise((sent) => setTimeout(() => socket.write(Buffer.alloc(2_000_000), sent), 100))
  // False means closed without an error. If the server dropped the connection while data was still
  // arriving, the client could lose the answer it was sent.
  expect(await closed).toEqual([false])
})

test('a client that sends a header now and then is cut off, and others are served meanwhile', async () => {
  const socket = raw()
  // The headers are left open, as no empty line follows them.
  socket.write('GET / HTTP/1.1\r\nhost: x\r\n')
  // Each further header counts as activity, so the connection can be ended only by a limit on the
  // total time.
  const dripping = setInterval(() => socket.write('x-more: 1\r\n'), 3_000)
  const began = Date.now()
  // Some writes may hit a connection that is already closed. The empty handler keeps their errors
  // from being thrown.
  const closed = new Promise((resolve) => socket.on('close', resolve).on('error', () => {}))
  socket.resume()
  // Checked while the slow client is still connected, since its closing is awaited only
  // afterwards.
  expect((await client.get('api/session')).status).toBe(200)
  await closed
  clearInterval(dripping)
  // Headers go out after about 3, 6, 9 and 12 seconds, so the connection must end in spite of
  // them.
  expect(Date.now() - began).toBeLessThan(13_000)
})

test('a client that asks for a file a thousand times and takes none does not fill the memory', async () => {
  const before = process.memoryUsage().arrayBuffers
  const socket = raw()
  // All thousand requests are sent on one connection without waiting for answers, 1 GB of content
  // in total.
  socket.write('GET /large.js HTTP/1.1\r\nhost: x\r\n\r\n'.repeat(1000))
  await once(socket, 'readable')
  // A complete answer to another client shows that the full connection doesn't block the server.
  expect((await client.request('large.js')).status).toBe(200)
  // The memory may grow by at most a tenth of what was requested.
  expect(process.memoryUsage().arrayBuffers - before).toBeLessThan(100_000_000)
  socket.destroy()
})

test('whoever leaves files lying opens others beside them, but not any number', async () => {
  const { id } = mail.deliver(user.login, Buffer.alloc(16_000_000, 'subject: large\r\n'))
  const path = `api/message-original?accountId=${mail.account(user.login).id}&id=${id}`
  // The raw request needs the client's session, so its cookies are joined into one header, such as
  // a=1; b=2.
  const cookie = Array.from(client.cookies, (pair) => pair.join('=')).join('; ')
  const left: Socket[] = []
  const leaveOne = async () => {
    const socket = raw()
    socket.write(`GET /${path} HTTP/1.1\r\nhost: x\r\ncookie: ${cookie}\r\n\r\n`)
    left.push(socket)
    // Returns as soon as the first bytes are there and reads none of them, which leaves the
    // download unfinished.
    await once(socket, 'readable')
  }
  for (let index = 0; index < 9; index++) await leaveOne()
  // This is the tenth download beside nine unfinished ones. It is read to the end and so takes no
  // lasting place.
  expect((await client.request(path)).status).toBe(200)
  await leaveOne()
  // Ten are now unfinished, and the eleventh is refused with an error instead of being left
  // waiting.
  expect(await client.request(path)).toMatchObject({ status: 429, body: { code: 'DOWNLOAD_BUSY' } })
  for (const socket of left) socket.destroy()
  // Polling is needed because the server learns of the closed connections only after a moment.
  await expect.poll(async () => (await client.request(path)).status).toBe(200)
})

test('thirty people attach and open files at the same time', async () => {
  // The people run at the same time, but each one uploads before downloading, so both kinds of
  // transfer overlap.
  const statuses = await Promise.all(
    others.map(async ({ login, password }) => {
      const person = new Client(tavro.url)
      const accountId = mail.account(login).id
      const { id } = mail.deliver(login, Buffer.alloc(3_000_000, 'subject: large\r\n'))
      await person.signIn(login, password)
      const upload = `api/draft-upload?accountId=${accountId}&name=a.bin&type=image/png`
      const up = await person.request(upload, { method: 'POST', body: new Uint8Array(1_000_000) })
      return [up.status, (await person.request(`api/message-original?accountId=${accountId}&id=${id}`)).status]
    }),
  )
  // All sixty statuses must be 200, and any other would appear as a further member of the set.
  expect(new Set(statuses.flat())).toEqual(new Set([200]))
})

test('a file that nobody waits for any more makes way for the next one', async () => {
  const { id } = mail.deliver(user.login, 'Subject: Slow\r\n\r\nHello\r\n')
  const path = `api/message-original?accountId=${mail.account(user.login).id}&id=${id}`
  // The delay keeps the download waiting at the mail server long enough to be canceled there.
  mail.faults.add({ at: 'download', effect: 'delay', milliseconds: 10_000 })
  // Remembers how many requests came before, so that downloads of earlier tests aren't mistaken
  // for this one.
  const seen = mail.seen.length
  const leaving = new AbortController()
  const left = client.request(path, { signal: leaving.signal })
  // Canceling earlier could stop the request before it reached the mail server, and nothing would
  // be tested.
  await expect.poll(() => mail.seen.slice(seen).some(({ at }) => at === 'download')).toBe(true)
  leaving.abort()
  await expect(left).rejects.toThrow()
  // Has to succeed within two seconds, long before the ten seconds of the delay are over.
  await expect.poll(async () => (await client.request(path)).status, { timeout: 2_000 }).toBe(200)
})

test('whoever begins large uploads and stops half-way takes no place from others', async () => {
  const devices = Array.from({ length: 12 }, () => new Client(tavro.url))
  const sockets: Socket[] = []
  // Each device signs in by itself, so the twelve uploads come from one user but from different
  // sessions.
  for (const device of devices) {
    await device.signIn(user.login, user.password)
    const socket = raw()
    const cookie = Array.from(device.cookies, (pair) => pair.join('=')).join('; ')
    const { origin } = new URL(tavro.url)
    // With a matching origin and token, the request is accepted up to the point at which its body
    // is read.
    const headers = `host: x\r\norigin: ${origin}\r\nx-tavro-csrf: ${device.session!.csrf}\r\ncookie: ${cookie}\r\n`
    // Twenty million bytes are announced and none are sent, so each upload stays open.
    socket.write(`POST /api/calendar-import-file HTTP/1.1\r\n${headers}content-length: 20000000\r\n\r\n`)
    sockets.push(socket.on('error', () => {}))
  }
  const other = new Client(tavro.url)
  const [{ login, password }] = others as [typeof user]
  await other.signIn(login, password)
  // The time starts after signing in, so it covers the upload alone.
  const began = Date.now()
  const text = 'x'.repeat(2_000_000)
  const reply = await other.post('api/calendar-import-file', { accountId: mail.account(login).id, format: 'ics', text })
  // A refusal of the content is what counts as success here, because the server must have received
  // the text to judge it.
  expect(reply).toMatchObject({ status: 422, body: { code: 'CALENDAR_IMPORT_FILE' } })
  expect(Date.now() - began).toBeLessThan(5_000)
  for (const socket of sockets) socket.destroy()
})
