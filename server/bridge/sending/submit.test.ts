/*
 * Checks how createSubmit reports the fate of a message by letting it talk to a scripted SMTP
 * server on the loopback interface. The Script given to startSmtpServer decides at which command
 * the server hangs up, falls silent or refuses, and send submits the shared message to it. Tests
 * of a silent server replace the timers before they send, wait for heard, and only then move the
 * clock.
 */
import { once } from 'node:events'
import { type AddressInfo, createServer, Socket } from 'node:net'
import { setImmediate } from 'node:timers/promises'
import { expect, onTestFinished, test, vi } from 'vitest'
import { createSubmit } from './submit.ts'

/**
 * Every body line starts with a dot, which SMTP doubles in transit. At 360,018 bytes, the message
 * takes six chunks of CHUNK_SIZE.
 */
const source = Buffer.from(`Subject: Hello\r\n\r\n${'.a line\r\n'.repeat(40_000)}`)

interface Script {
  /** Closes the connection instead of responding to this command. "text" is the middle of the message, "." its end. */
  cutAt?: string
  /** Closes the connection right after that response. */
  cutAfter?: string
  /** Sends nothing more, but keeps the connection open. */
  silentAt?: string
  replies?: Record<string, string>
  /** The number of recipients that are accepted for a message. */
  maxRecipients?: number
  /** Called before each response. */
  meanwhile?: () => void
}

/** Starts an SMTP server that follows a script. */
async function startSmtpServer({ cutAt, cutAfter, silentAt, replies = {}, maxRecipients = 100, meanwhile }: Script) {
  const received: string[] = []
  const recipients: string[][] = []
  const silence = Promise.withResolvers<void>()
  const server = createServer((socket) => converse(socket).catch(() => socket.destroy()))
  server.listen(0, '127.0.0.1')
  await once(server, 'listening')
  onTestFinished(() => void server.close())
  const { port } = server.address() as AddressInfo
  return {
    received,
    recipients,
    heard: silence.promise,
    endpoint: { host: '127.0.0.1', port, security: 'none' as const },
  }

  // Runs once per connection and switches between command lines and message text: an accepted DATA
  // sets isData, the line with a single dot clears it. Incomplete input stays in text until the
  // next chunk.
  async function converse(socket: Socket): Promise<void> {
    let text = ''
    let isData = false
    const accepted: string[] = []
    recipients.push(accepted)
    const respond = (command: string, defaultReply: string) => {
      meanwhile?.()
      if (cutAt === command) return socket.destroy()
      if (silentAt === command) return silence.resolve()
      socket.write(`${replies[command] ?? defaultReply}\r\n`)
      if (cutAfter === command) socket.end(() => socket.destroy())
      return undefined
    }
    respond('greeting', '220 Hello')
    for await (const chunk of socket) {
      text += chunk
      if (isData) {
        if (cutAt === 'text' && text.length > 1000) return void socket.destroy()
        // This promise never settles, so no further chunk is read. The socket buffers fill up, and
        // the client can't pass on the rest.
        if (silentAt === 'text') await new Promise(() => silence.resolve())
        // The line break before the dot still belongs to the message: for "a\r\n.\r\n", end is 1,
        // "a\r\n" is kept, and text continues at 6.
        const end = text.indexOf('\r\n.\r\n')
        if (end < 0) continue
        received.push(text.slice(0, end + 2))
        text = text.slice(end + 5)
        isData = false
        respond('.', '250 Kept')
      }
      for (let end = text.indexOf('\r\n'); end >= 0 && !isData; end = text.indexOf('\r\n')) {
        const command = text.slice(0, 4)
        const isTooMany = command === 'RCPT' && accepted.length === maxRecipients
        if (command === 'RCPT' && !isTooMany) accepted.push(text.slice('RCPT TO:<'.length, end - 1))
        text = text.slice(end + 2)
        isData = command === 'DATA' && !replies.DATA
        const defaultReply = { EHLO: '250-x\r\n250 AUTH PLAIN', AUTH: '235 Ok', DATA: '354 Go' }[command] ?? '250 Ok'
        respond(command, isTooMany ? '452 4.5.3 Error: too many recipients' : defaultReply)
      }
    }
  }
}

const message = { from: 'ada@tavro.test', recipients: ['b@x.test', 'c@x.test'], source }
const send = (endpoint: Parameters<typeof createSubmit>[0], changes = {}) =>
  createSubmit(endpoint, { user: 'ada', pass: 'secret' })({ ...message, ...changes })

test('transmits a message unchanged', async () => {
  const { endpoint, received } = await startSmtpServer({})
  expect(await send(endpoint)).toEqual({ outcome: 'sent', rejected: new Map(), reply: '250 Kept' })
  // The server records the text as transmitted, so one dot is removed from each line: "..a line"
  // becomes ".a line".
  expect(received[0]!.replace(/^\./gm, '')).toBe(String(source))
})

// What matters is whether the server may have the complete message, which only a cut in place of
// the final response leaves open. A 535 to AUTH is permanent and blames the credentials, a 454 is
// temporary.
test.each<[Script, string]>([
  ...['greeting', 'EHLO', 'AUTH', 'MAIL', 'RCPT', 'DATA'].map((cutAt): [Script, string] => [{ cutAt }, 'unavailable']),
  ...['greeting', 'EHLO', 'AUTH', 'MAIL', 'RCPT'].map((cutAfter): [Script, string] => [{ cutAfter }, 'unavailable']),
  [{ cutAt: '.' }, 'unknown'],
  [{ replies: { AUTH: '535 Wrong' } }, 'auth'],
  [{ replies: { AUTH: '454 Later' } }, 'unavailable'],
  [{ replies: { greeting: '554 No' } }, 'unavailable'],
])('%j is reported as %s', async (script, kind) => {
  const { endpoint, received } = await startSmtpServer(script)
  await expect(send(endpoint)).rejects.toMatchObject({ kind })
  expect(received).toHaveLength(kind === 'unknown' ? 1 : 0)
})

test.each(['greeting', 'EHLO', 'AUTH', 'DATA'])(
  'reports that nothing was sent when the server stops responding at %s',
  async (silentAt) => {
    useFakeTime()
    const { endpoint, heard } = await startSmtpServer({ silentAt })
    // Attached before the clock moves, so that the rejection never lacks a handler.
    const rejection = expect(send(endpoint)).rejects.toMatchObject({ kind: 'unavailable' })
    await heard
    vi.advanceTimersByTime(25_000)
    await rejection
  },
)

// Eight responses at 8 seconds each take 64 seconds, more than the silence limit of 24, but the
// bytes of each response count as progress.
test('sends a message to a server that takes long for each response', async () => {
  useFakeTime()
  const { endpoint, received } = await startSmtpServer({ meanwhile: () => vi.advanceTimersByTime(8000) })
  expect(await send(endpoint)).toMatchObject({ outcome: 'sent' })
  expect(received).toHaveLength(1)
})

test('reports that nothing was sent when the server stops reading the message', async () => {
  useFakeTime()
  const { endpoint, heard } = await startSmtpServer({ silentAt: 'text' })
  const error = send(endpoint, { source: Buffer.alloc(20_000_000, 'a\r\n') }).catch((reason) => reason)
  await heard
  // Buffers still take data for a while after the server stops reading, which counts as progress.
  // Small steps with a real turn of the event loop let that end before 24 silent seconds add up.
  for (let seconds = 0; seconds < 60; seconds++) {
    vi.advanceTimersByTime(1000)
    await setImmediate()
  }
  expect(await error).toMatchObject({ kind: 'unavailable' })
})

test('lets a virus scanner check a message for two minutes', async () => {
  const idleTimeouts = vi.spyOn(Socket.prototype, 'setTimeout')
  onTestFinished(() => idleTimeouts.mockRestore())
  const { endpoint } = await startSmtpServer({})
  await send(endpoint)
  const timeouts = idleTimeouts.mock.calls.map(([timeout]) => timeout).filter(Boolean)
  expect(Math.min(...timeouts)).toBeGreaterThanOrEqual(120_000)
})

/**
 * Socket events and setImmediate stay real, as client and server couldn't talk otherwise.
 */
function useFakeTime(): void {
  vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout', 'setInterval', 'clearInterval'] })
  onTestFinished(() => void vi.useRealTimers())
}

// The message has to exceed what the socket buffers hold. A short one could be passed on
// completely before the cut, and the result would be "unknown".
test('a large message that was transmitted only in part was not sent', async () => {
  const { endpoint } = await startSmtpServer({ cutAt: 'text' })
  await expect(send(endpoint, { source: Buffer.alloc(20_000_000, 'a\r\n') })).rejects.toMatchObject({
    kind: 'unavailable',
  })
})

// The first transaction gets a 452 for c, d and e, the second for e alone. Each retry opens its
// own connection, hence three lists, and its successes are removed from rejected.
test('sends a message several times if the server accepts only a few recipients for each', async () => {
  const { endpoint, recipients } = await startSmtpServer({ maxRecipients: 2 })
  const result = await send(endpoint, { recipients: ['a@x.test', 'b@x.test', 'c@x.test', 'd@x.test', 'e@x.test'] })
  expect(result).toEqual({ outcome: 'sent', rejected: new Map(), reply: '250 Kept' })
  expect(recipients).toEqual([['a@x.test', 'b@x.test'], ['c@x.test', 'd@x.test'], ['e@x.test']])
})

// Only a refused RCPT names recipients. The other refusals concern the whole message, so the map
// stays empty.
test.each<[Record<string, string>, string[]]>([
  [{ RCPT: '550 Nobody\r' }, ['b@x.test', 'c@x.test']],
  [{ MAIL: '552 Too much' }, []],
  [{ DATA: '451 Not now' }, []],
  [{ '.': '554 Spam' }, []],
])('reports a rejection: %j', async (replies, expected) => {
  const { endpoint } = await startSmtpServer({ replies })
  const { outcome, rejected } = await send(endpoint)
  expect(outcome).toBe('rejected')
  expect([...rejected.keys()]).toEqual(expected)
})
