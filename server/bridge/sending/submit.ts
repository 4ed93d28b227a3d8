import { isAscii } from 'node:buffer'
import { Readable } from 'node:stream'
import { transferTimeout } from '../../../shared/lib/transfer-time.ts'
import { unlessAborted } from '../../../shared/lib/unless-aborted.ts'
import type { MailEndpoint } from '../../config-types.ts'
import type { OutsideTransport } from '../../http/outside-transport.ts'
import { BridgeError } from '../bridge-error.ts'
import type { Credentials } from '../imap/sign-in.ts'
import { reportTrouble } from '../sockets/report-trouble.ts'
import { Silence } from '../sockets/silence.ts'
import { OutgoingLine } from './outgoing-line.ts'

/** Milliseconds for the whole exchange, beside the time for the message itself. */
const EXCHANGE_TIMEOUT = 120_000
/** Milliseconds without a word before the text begins: whoever sends it is to hear that it never left, before he goes. */
const LONGEST_SILENCE = 24_000
/** Milliseconds for which a line is kept for a letter that is about to come. */
const READY = 10_000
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

export interface Submit {
  (letter: Letter): Promise<SendOutcome>
  /** A letter is about to come: opens the line for it, which takes long at a server far away. */
  prepare?: () => void
}

/** What hands letters to a provider. */
export function submitTo(
  endpoint: MailEndpoint,
  credentials: Credentials,
  lookup?: OutsideTransport['lookup'],
): Required<Submit> & Submit {
  const open = () => new OutgoingLine(endpoint, credentials, lookup)
  let ready: OutgoingLine | undefined
  const take = () => {
    const line = ready
    ready = undefined
    return line
  }
  const prepare = () => {
    if (ready) return
    const line = open()
    ready = line
    setTimeout(() => ready === line && take()?.close(), READY).unref()
  }
  const send = (letter: Letter) => {
    const line = take()
    return submit(endpoint, letter, line && !line.isOver ? line : open())
  }
  return Object.assign(send, { prepare })
}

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
async function submit(endpoint: MailEndpoint, letter: Letter, line: OutgoingLine): Promise<SendOutcome> {
  const text = new LetterText(letter.source)
  const end = AbortSignal.timeout(transferTimeout(letter.source.length, EXCHANGE_TIMEOUT))
  const silence = new Silence(LONGEST_SILENCE, () => (text.hasBegun ? undefined : line.received))
  const { from, recipients, source } = letter
  try {
    const { response, rejectedErrors } = await unlessAborted(
      AbortSignal.any([end, silence.signal]),
      line.send({ from, to: recipients, use8BitMime: !isAscii(source) }, text),
    )
    line.quit()
    return { outcome: 'sent', rejected: refusals({ rejectedErrors }), reply: reply(response) }
  } catch (error) {
    line.close()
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
