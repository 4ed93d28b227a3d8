import { isAscii } from 'node:buffer'
import { Readable } from 'node:stream'
import { transferTimeout } from '../../../shared/lib/transfer-time.ts'
import { unlessAborted } from '../../../shared/lib/unless-aborted.ts'
import type { MailEndpoint } from '../../config-types.ts'
import type { InternetTransport } from '../../http/internet-transport.ts'
import { BridgeError } from '../bridge-error.ts'
import type { Credentials } from '../imap/sign-in.ts'
import { logConnectionError } from '../sockets/log-connection-error.ts'
import { SilenceTimeout } from '../sockets/silence-timeout.ts'
import { OutgoingConnection } from './outgoing-connection.ts'

/** For the whole transaction, in addition to the time for the message itself. */
const EXCHANGE_TIMEOUT_MS = 120_000
/**
 * How long the connection may be idle until the message is transmitted. The user should learn that it was not sent
 * before they leave. After that, virus scanners and spam filters can take minutes.
 */
const SILENCE_TIMEOUT_MS = 24_000
/** How long a connection is kept open for a message that will follow soon. */
const READY_MS = 10_000
const CHUNK_SIZE = 65_536
const MAX_REPLY_LENGTH = 200
const TOO_MANY_RECIPIENTS = /^452\b.*(?:4\.5\.3|too many recipients)/i
const UNCONFIRMED = 'sending was not confirmed'

export interface OutgoingMessage {
  from: string
  recipients: string[]
  source: Buffer
}

/** The result of a submission: "sent" if the server has accepted the message for at least one recipient. */
export interface SendOutcome {
  outcome: 'sent' | 'rejected'
  /** The rejected recipients, with the reason. */
  rejected: Map<string, string>
  reply: string
}

export interface Submit {
  (message: OutgoingMessage): Promise<SendOutcome>
  /** Opens a connection for a message that will follow soon, as that takes long with a distant server. */
  prepare?: () => void
}

/** Returns a function that submits messages to a provider over SMTP. */
export function createSubmit(
  endpoint: MailEndpoint,
  credentials: Credentials,
  lookup?: InternetTransport['lookup'],
): Required<Submit> & Submit {
  const open = () => new OutgoingConnection(endpoint, credentials, lookup)
  let ready: OutgoingConnection | undefined
  const take = () => {
    const connection = ready
    ready = undefined
    return connection
  }
  const prepare = () => {
    if (ready) return
    const connection = open()
    ready = connection
    setTimeout(() => ready === connection && take()?.close(), READY_MS).unref()
  }
  const send = async (message: OutgoingMessage) => {
    const connection = take()
    const result = await submit(endpoint, message, connection && !connection.isClosed ? connection : open())
    return sendToRemaining(result, (recipients) => submit(endpoint, { ...message, recipients }, open()))
  }
  return Object.assign(send, { prepare })
}

/**
 * Sends a message again to the recipients that were too many for one transaction (RFC 5321, section 4.5.3.1.8). Many
 * providers accept fewer of them than a newsletter has.
 */
async function sendToRemaining(
  result: SendOutcome,
  send: (recipients: string[]) => Promise<SendOutcome>,
): Promise<SendOutcome> {
  const remaining = [...result.rejected].filter(([, reason]) => TOO_MANY_RECIPIENTS.test(reason))
  if (result.outcome === 'rejected' || remaining.length === 0) return result
  const next = await send(remaining.map(([recipient]) => recipient)).catch((error): SendOutcome => {
    const isUnknown = error instanceof BridgeError && error.kind === 'unknown'
    return { outcome: 'rejected', rejected: new Map(), reply: isUnknown ? UNCONFIRMED : '' }
  })
  const { outcome, rejected, reply } = await sendToRemaining(next, send)
  for (const [recipient, reason] of remaining) {
    if (outcome === 'rejected') result.rejected.set(recipient, rejected.get(recipient) || reply || reason)
    else if (rejected.has(recipient)) result.rejected.set(recipient, rejected.get(recipient)!)
    else result.rejected.delete(recipient)
  }
  return result
}

/** An error of Nodemailer. */
interface SmtpFailure {
  code?: string
  response?: string
  responseCode?: number
  /** Whether the response means that trying again is pointless. */
  permanent?: boolean
  rejected?: string[]
  rejectedErrors?: { recipient?: string; response?: string }[]
}

/**
 * Submits a message. If that fails for any other reason than a rejection, "unavailable" and "auth" mean that the message
 * has certainly not been sent, and "unknown" that it may have been, as it was transmitted completely.
 */
async function submit(
  endpoint: MailEndpoint,
  message: OutgoingMessage,
  connection: OutgoingConnection,
): Promise<SendOutcome> {
  const content = new MessageContent(message.source)
  const timeout = AbortSignal.timeout(transferTimeout(message.source.length, EXCHANGE_TIMEOUT_MS))
  const silence = new SilenceTimeout(SILENCE_TIMEOUT_MS, () =>
    content.isComplete ? undefined : connection.received + content.transmitted,
  )
  const { from, recipients, source } = message
  try {
    const { response, rejectedErrors } = await unlessAborted(
      AbortSignal.any([timeout, silence.signal]),
      connection.send({ from, to: recipients, use8BitMime: !isAscii(source) }, content),
    )
    connection.quit()
    return { outcome: 'sent', rejected: refusedRecipients({ rejectedErrors }), reply: reply(response) }
  } catch (error) {
    connection.close()
    const failure = error as SmtpFailure
    const isRefusal =
      failure.code === 'EENVELOPE' || (failure.code === 'EMESSAGE' && failure.responseCode !== undefined)
    if (!isRefusal) {
      if (!content.hasStarted) logConnectionError(endpoint, error)
      if (failure.code === 'EAUTH' && failure.permanent) throw new BridgeError('auth')
      throw new BridgeError(content.isComplete ? 'unknown' : 'unavailable')
    }
    return { outcome: 'rejected', rejected: refusedRecipients(failure), reply: reply(failure.response) }
  } finally {
    silence.stop()
  }
}

/**
 * The content of a message. It keeps track of how much was transmitted: until that is complete, the server can't have
 * accepted the message.
 */
class MessageContent extends Readable {
  readonly #source: Buffer
  /** The number of bytes passed on to the connection. */
  transmitted = 0
  hasStarted = false
  isComplete = false

  constructor(source: Buffer) {
    super()
    this.#source = source
  }

  override _read(): void {
    this.hasStarted = true
    const chunk = this.#source.subarray(this.transmitted, this.transmitted + CHUNK_SIZE)
    this.transmitted += chunk.length
    this.isComplete = this.transmitted >= this.#source.length
    this.push(chunk)
    if (this.isComplete) this.push(null)
  }
}

function refusedRecipients({ rejected = [], rejectedErrors = [] }: SmtpFailure): Map<string, string> {
  const withReason = rejectedErrors.flatMap(({ recipient, response }): [string, string][] =>
    recipient ? [[recipient, reply(response)]] : [],
  )
  return new Map([...rejected.map((recipient): [string, string] => [recipient, '']), ...withReason])
}

/** Returns a server's reply as one short line of plain characters, so that it can be shown. */
function reply(response: unknown): string {
  if (typeof response !== 'string') return ''
  return response
    .replace(/[\r\n]+/g, ' ')
    .replace(/[^ -~]/g, '?')
    .slice(0, MAX_REPLY_LENGTH)
}
