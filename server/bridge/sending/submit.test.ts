import { once } from 'node:events'
import { type AddressInfo, createServer, type Socket } from 'node:net'
import { expect, onTestFinished, test, vi } from 'vitest'
import { createSubmit } from './submit.ts'

const source = Buffer.from(`Subject: Hello\r\n\r\n${'.a line\r\n'.repeat(40_000)}`)

interface Script {
  /** Ends the connection instead of answering this; "text" is the middle of the letter, "." its end. */
  cutAt?: string
  /** Ends it right after that answer. */
  cutAfter?: string
  /** Says nothing more, and keeps the connection. */
  silentAt?: string
  answers?: Record<string, string>
  /** What happens before each answer. */
  meanwhile?: () => void
}

/** An outgoing mail server that does as it is told. */
async function outgoingServer({ cutAt, cutAfter, silentAt, answers = {}, meanwhile }: Script) {
  const received: string[] = []
  const heard = Promise.withResolvers<void>()
  const server = createServer((socket) => converse(socket).catch(() => socket.destroy()))
  server.listen(0, '127.0.0.1')
  await once(server, 'listening')
  onTestFinished(() => void server.close())
  const { port } = server.address() as AddressInfo
  return { received, heard: heard.promise, endpoint: { host: '127.0.0.1', port, security: 'none' as const } }

  async function converse(socket: Socket): Promise<void> {
    let text = ''
    let isLetter = false
    const answer = (command: string, usual: string) => {
      meanwhile?.()
      if (cutAt === command) return socket.destroy()
      if (silentAt === command) return heard.resolve()
      socket.write(`${answers[command] ?? usual}\r\n`)
      if (cutAfter === command) socket.end(() => socket.destroy())
      return undefined
    }
    answer('greeting', '220 Hello')
    for await (const chunk of socket) {
      text += chunk
      if (isLetter) {
        if (cutAt === 'text' && text.length > 1000) return void socket.destroy()
        const end = text.indexOf('\r\n.\r\n')
        if (end < 0) continue
        received.push(text.slice(0, end + 2))
        text = text.slice(end + 5)
        isLetter = false
        answer('.', '250 Kept')
      }
      for (let end = text.indexOf('\r\n'); end >= 0 && !isLetter; end = text.indexOf('\r\n')) {
        const command = text.slice(0, 4)
        text = text.slice(end + 2)
        isLetter = command === 'DATA' && !answers.DATA
        const usual = { EHLO: '250-x\r\n250 AUTH PLAIN', AUTH: '235 Ok', DATA: '354 Go' }[command] ?? '250 Ok'
        answer(command, usual)
      }
    }
  }
}

const letter = { from: 'ada@tavro.test', recipients: ['b@x.test', 'c@x.test'], source }
const send = (endpoint: Parameters<typeof createSubmit>[0], changes = {}) =>
  createSubmit(endpoint, { user: 'ada', pass: 'secret' })({ ...letter, ...changes })

test('a letter arrives as it is', async () => {
  const { endpoint, received } = await outgoingServer({})
  expect(await send(endpoint)).toEqual({ outcome: 'sent', rejected: new Map(), reply: '250 Kept' })
  expect(received[0]!.replace(/^\./gm, '')).toBe(String(source))
})

test.each<[Script, string]>([
  ...['greeting', 'EHLO', 'AUTH', 'MAIL', 'RCPT', 'DATA'].map((cutAt): [Script, string] => [{ cutAt }, 'unavailable']),
  ...['greeting', 'EHLO', 'AUTH', 'MAIL', 'RCPT'].map((cutAfter): [Script, string] => [{ cutAfter }, 'unavailable']),
  [{ cutAt: '.' }, 'unknown'],
  [{ answers: { AUTH: '535 Wrong' } }, 'unavailable'],
  [{ answers: { AUTH: '454 Later' } }, 'unavailable'],
  [{ answers: { greeting: '554 No' } }, 'unavailable'],
])('%j is told as %s', async (script, kind) => {
  const { endpoint, received } = await outgoingServer(script)
  await expect(send(endpoint)).rejects.toMatchObject({ kind })
  expect(received).toHaveLength(kind === 'unknown' ? 1 : 0)
})

test.each(['greeting', 'EHLO', 'AUTH', 'DATA'])(
  'a server that falls silent at %s has not got the letter',
  async (silentAt) => {
    playTime()
    const { endpoint, heard } = await outgoingServer({ silentAt })
    const told = expect(send(endpoint)).rejects.toMatchObject({ kind: 'unavailable' })
    await heard
    vi.advanceTimersByTime(25_000)
    await told
  },
)

test('a server that takes its time for each answer gets the letter', async () => {
  playTime()
  const { endpoint, received } = await outgoingServer({ meanwhile: () => vi.advanceTimersByTime(8000) })
  expect(await send(endpoint)).toMatchObject({ outcome: 'sent' })
  expect(received).toHaveLength(1)
})

function playTime(): void {
  vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout', 'setInterval', 'clearInterval'] })
  onTestFinished(() => void vi.useRealTimers())
}

test('a large letter of which only a part went out was not sent', async () => {
  const { endpoint } = await outgoingServer({ cutAt: 'text' })
  await expect(send(endpoint, { source: Buffer.alloc(20_000_000, 'a\r\n') })).rejects.toMatchObject({
    kind: 'unavailable',
  })
})

test.each<[Record<string, string>, string[]]>([
  [{ RCPT: '550 Nobody\r' }, ['b@x.test', 'c@x.test']],
  [{ MAIL: '552 Too much' }, []],
  [{ DATA: '451 Not now' }, []],
  [{ '.': '554 Spam' }, []],
])('a refusal is one: %j', async (answers, expected) => {
  const { endpoint } = await outgoingServer({ answers })
  const { outcome, rejected } = await send(endpoint)
  expect(outcome).toBe('rejected')
  expect([...rejected.keys()]).toEqual(expected)
})
