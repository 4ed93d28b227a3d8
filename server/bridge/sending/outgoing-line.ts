import type { Socket } from 'node:net'
import type { Readable } from 'node:stream'
import SMTPConnection from 'nodemailer/lib/smtp-connection'
import type { MailEndpoint } from '../../config-types.ts'
import type { OutsideTransport } from '../../http/outside-transport.ts'
import { underWay } from '../../jmap/joint-reads.ts'
import type { Credentials } from '../imap/sign-in.ts'
import { openMailSocket, tlsOptions } from '../sockets/mail-socket.ts'

const GREETING_TIMEOUT = 10_000
/** Of a connection on which nothing moves. */
const SOCKET_TIMEOUT = 60_000
/** Never the name of this machine, which is nobody's business. */
const OWN_NAME = 'tavro.invalid'

interface Envelope {
  from: string
  to: string[]
  use8BitMime: boolean
}

export interface Taken {
  response: string
  rejectedErrors?: { recipient?: string; response?: string }[]
}

/** A line to an outgoing server that has taken the sign-in, or is about to. It carries one letter. */
export class OutgoingLine {
  readonly #opened: Promise<SMTPConnection>
  readonly #broken = Promise.withResolvers<never>()
  #socket: Socket | undefined
  #connection: SMTPConnection | undefined
  /** Whether it can certainly carry nothing any more. */
  isOver = false

  constructor(endpoint: MailEndpoint, credentials: Credentials, lookup?: OutsideTransport['lookup']) {
    this.#opened = underWay(this.#open(endpoint, credentials, lookup))
    for (const end of [this.#opened, this.#broken.promise]) end.catch(() => (this.isOver = true))
  }

  /** Bytes. */
  get received(): number {
    return this.#socket?.bytesRead ?? 0
  }

  async send(envelope: Envelope, text: Readable): Promise<Taken> {
    const connection = await this.#opened
    return this.#step((done) => connection.send(envelope, text, done))
  }

  quit(): void {
    this.#connection?.quit()
  }

  close(): void {
    this.isOver = true
    this.#connection?.close()
  }

  async #open(endpoint: MailEndpoint, credentials: Credentials, lookup?: OutsideTransport['lookup']) {
    this.#socket = await openMailSocket(endpoint, lookup)
    const connection = connectionOver(this.#socket, endpoint)
    this.#connection = connection
    // A line that is lost ends only what is under way with a message; all else would wait for ever.
    connection.on('error', this.#broken.reject).on('end', () => (this.isOver = true))
    if (this.isOver) connection.close()
    await this.#step((done) => connection.connect(done))
    await this.#step((done) => connection.login({ ...credentials }, done))
    return connection
  }

  #step<T>(start: (done: (error?: Error | null, result?: T) => void) => void): Promise<T> {
    const { promise, resolve, reject } = Promise.withResolvers<T>()
    start((error, result) => (error ? reject(error) : resolve(result as T)))
    return Promise.race([promise, this.#broken.promise])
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
