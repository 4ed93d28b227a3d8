/*
 * Opens a connection to an SMTP server, signs in and then sends a message over it. The constructor
 * starts the work at once, send waits until the sign-in is complete, and quit or close ends the
 * connection. The steps that talk to the server race against one shared failure promise, so a lost
 * connection ends whichever step is waiting.
 */
import type { Socket } from 'node:net'
import type { Readable } from 'node:stream'
import SMTPConnection from 'nodemailer/lib/smtp-connection'
import type { MailEndpoint } from '../../config-types.ts'
import type { InternetTransport } from '../../http/internet-transport.ts'
import { awaitLater } from '../../jmap/batched-reads.ts'
import type { Credentials } from '../imap/sign-in.ts'
import { openMailSocket, tlsOptions } from '../sockets/mail-socket.ts'

const GREETING_TIMEOUT_MS = 10_000
/** The name of this machine must not be revealed. */
const CLIENT_NAME = 'tavro.invalid'

interface Envelope {
  from: string
  to: string[]
  use8BitMime: boolean
}

export interface SendResult {
  response: string
  rejectedErrors?: { recipient?: string; response?: string }[]
}

/** A connection to an SMTP server that is signed in, or will be soon. It sends one message. */
export class OutgoingConnection {
  readonly #ready: Promise<SMTPConnection>
  /**
   * This promise can only reject, which the error event of the connection brings about.
   */
  readonly #failure = Promise.withResolvers<never>()
  #socket: Socket | undefined
  #connection: SMTPConnection | undefined
  /** Whether the connection is known to be dead. */
  isClosed = false

  constructor(endpoint: MailEndpoint, credentials: Credentials, lookup?: InternetTransport['lookup']) {
    this.#ready = awaitLater(this.#open(endpoint, credentials, lookup))
    // These handlers also keep a failure from surfacing as an unhandled rejection while nobody is
    // waiting in send.
    for (const promise of [this.#ready, this.#failure.promise]) promise.catch(() => (this.isClosed = true))
  }

  /** The number of bytes received. */
  get received(): number {
    return this.#socket?.bytesRead ?? 0
  }

  async send(envelope: Envelope, content: Readable): Promise<SendResult> {
    const connection = await this.#ready
    return this.#run((done) => connection.send(envelope, content, done))
  }

  quit(): void {
    this.#connection?.quit()
  }

  close(): void {
    this.isClosed = true
    this.#connection?.close()
  }

  async #open(endpoint: MailEndpoint, credentials: Credentials, lookup?: InternetTransport['lookup']) {
    this.#socket = await openMailSocket(endpoint, lookup)
    const connection = smtpConnection(this.#socket, endpoint)
    this.#connection = connection
    // Nodemailer reports a lost connection only while it sends a message. All other steps would wait forever.
    connection.on('error', this.#failure.reject).on('end', () => (this.isClosed = true))
    // If close was called while the socket was still being opened, there was no connection to
    // close yet, so it is made up for here.
    if (this.isClosed) connection.close()
    await this.#run((done) => connection.connect(done))
    await this.#run((done) => connection.login({ ...credentials }, done))
    return connection
  }

  /**
   * Turns a callback step into a promise. A callback that comes after the failure has no effect,
   * since the race is settled.
   */
  #run<T>(start: (done: (error?: Error | null, result?: T) => void) => void): Promise<T> {
    const { promise, resolve, reject } = Promise.withResolvers<T>()
    start((error, result) => (error ? reject(error) : resolve(result as T)))
    return Promise.race([promise, this.#failure.promise])
  }
}

/**
 * With "tls" the socket is encrypted already, and "secured" tells Nodemailer so. With "starttls" a
 * server that cannot upgrade is an error, and with "none" an offered upgrade is ignored.
 */
function smtpConnection(socket: Socket, endpoint: MailEndpoint): SMTPConnection {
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
    name: CLIENT_NAME,
    greetingTimeout: GREETING_TIMEOUT_MS,
  })
}
