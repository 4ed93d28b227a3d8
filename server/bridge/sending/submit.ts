import { isAscii } from 'node:buffer'
import type { Socket } from 'node:net'
import { Readable } from 'node:stream'
import SMTPConnection from 'nodemailer/lib/smtp-connection'
import { transferTimeout } from '../../../shared/lib/transfer-time.ts'
import { unlessAborted } from '../../../shared/lib/unless-aborted.ts'
import type { MailEndpoint } from '../../config-types.ts'
import type { OutsideTransport } from '../../http/outside-transport.ts'
import { BridgeError } from '../bridge-error.ts'
import type { Credentials } from '../imap/sign-in.ts'
import { openMailSocket, tlsOptions } from '../sockets/mail-socket.ts'
import { reportTrouble } from '../sockets/report-trouble.ts'
import { Silence } from '../sockets/silence.ts'

/** Milliseconds for the whole exchange, beside the time for the message itself. */
const EXCHANGE_TIMEOUT = 120_000
/** Milliseconds without a word before the text begins: whoever sends it is to hear that it never left, before he goes. */
const LONGEST_SILENCE = 24_000
const GREETING_TIMEOUT = 10_000
/** Of a connection on which nothing moves. */
const SOCKET_TIMEOUT = 60_000
/** Never the name of this machine, which is nobody's business. */
const OWN_NAME = 'tavro.invalid'
const PIECE = 65_536
const LONGEST_REPLY = 200

export interface Letter {
  from: string
  recipients: string[]
  source: Buffer
}

/** What a server said to a letter: it took it for some recipients at least, or for nobody. */
export interface SendOutcome {
  outcome: 'sent' | 'rejected'
  /** Recipients that were refused, with the reason. */
  rejected: Map<string, string>
  reply: string
}

export type Submit = (letter: Letter) => Promise<SendOutcome>

/** What the library tells of a failure. */
interface SmtpFailure {
  code?: string
  response?: string
  responseCode?: number
  rejected?: string[]
  rejectedErrors?: { recipient?: string; response?: string }[]
}

/**
 * Hands a letter to a provider. When that fails for any other reason than a refusal, "unavailable" means that the letter
 * has certainly not been sent, and "unknown" that its whole text had gone out and nobody knows.
 */
export async function submit(
  endpoint: MailEndpoint,
  credentials: Credentials,
  letter: Letter,
  lookup?: OutsideTransport['lookup'],
): Promise<SendOutcome> {
  const text = new LetterText(letter.source)
  const end = AbortSignal.timeout(transferTimeout(letter.source.length, EXCHANGE_TIMEOUT))
  let socket: Socket | undefined
  let connection: SMTPConnection | undefined
  const silence = new Silence(LONGEST_SILENCE, () => (text.hasBegun ? undefined : (socket?.bytesRead ?? 0)))
  try {
    socket = await openMailSocket(endpoint, lookup)
    connection = connectionOver(socket, endpoint)
    const { response, rejectedErrors } = await unlessAborted(
      AbortSignal.any([end, silence.signal]),
      converse(connection, credentials, letter, text),
    )
    connection.quit()
    return { outcome: 'sent', rejected: refusals({ rejectedErrors }), reply: reply(response) }
  } catch (error) {
    connection?.close()
    const failure = error as SmtpFailure
    const isRefusal =
      failure.code === 'EENVELOPE' || (failure.code === 'EMESSAGE' && failure.responseCode !== undefined)
    if (!isRefusal) {
      if (!text.hasBegun) reportTrouble(endpoint, error)
      throw new BridgeError(text.isOut ? 'unknown' : 'unavailable')
    }
    return { outcome: 'rejected', rejected: refusals(failure), reply: reply(failure.response) }
  } finally {
    silence.end()
  }
}

function connectionOver(socket: Socket, endpoint: MailEndpoint): SMTPConnection {
  const { host, port, security } = endpoint
  return new SMTPConnection({
    host,
    port,
    connection: socket,
    secure: security === 'tls',
    secured: security === 'tls',
    requireTLS: security === 'starttls',
    ignoreTLS: security === 'none',
    tls: tlsOptions(endpoint),
    name: OWN_NAME,
    greetingTimeout: GREETING_TIMEOUT,
    socketTimeout: SOCKET_TIMEOUT,
  })
}

async function converse(
  connection: SMTPConnection,
  credentials: Credentials,
  { from, recipients, source }: Letter,
  text: LetterText,
) {
  const broken = Promise.withResolvers<never>()
  broken.promise.catch(() => {})
  // A line that is lost ends only what is under way with a message; all else would wait for ever.
  connection.on('error', broken.reject)
  const step = <T>(start: (done: (error?: Error | null, result?: T) => void) => void) => {
    const { promise, resolve, reject } = Promise.withResolvers<T>()
    start((error, result) => (error ? reject(error) : resolve(result as T)))
    return Promise.race([promise, broken.promise])
  }
  await step((done) => connection.connect(done))
  await step((done) => connection.login({ ...credentials }, done))
  const envelope = { from, to: recipients, use8BitMime: !isAscii(source) }
  return step<{ response: string; rejectedErrors?: SmtpFailure['rejectedErrors'] }>((done) =>
    connection.send(envelope, text, done),
  )
}

/** The text of a letter, which knows how much of it was handed on: until that is all, nobody can have accepted it. */
class LetterText extends Readable {
  readonly #source: Buffer
  #at = 0
  hasBegun = false
  isOut = false

  constructor(source: Buffer) {
    super()
    this.#source = source
  }

  override _read(): void {
    this.hasBegun = true
    const piece = this.#source.subarray(this.#at, this.#at + PIECE)
    this.#at += piece.length
    this.isOut = this.#at >= this.#source.length
    this.push(piece)
    if (this.isOut) this.push(null)
  }
}

function refusals({ rejected = [], rejectedErrors = [] }: SmtpFailure): Map<string, string> {
  const named = rejectedErrors.flatMap(({ recipient, response }): [string, string][] =>
    recipient ? [[recipient, reply(response)]] : [],
  )
  return new Map([...rejected.map((recipient): [string, string] => [recipient, '']), ...named])
}

/** What a server says, fit to be shown: one short line of plain characters. */
function reply(response: unknown): string {
  if (typeof response !== 'string') return ''
  return response
    .replace(/[\r\n]+/g, ' ')
    .replace(/[^ -~]/g, '?')
    .slice(0, LONGEST_REPLY)
}
