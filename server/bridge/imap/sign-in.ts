import type { Socket } from 'node:net'
import { ImapFlow } from 'imapflow'
import type { MailEndpoint } from '../../config-types.ts'
import type { InternetTransport } from '../../http/internet-transport.ts'
import { logConnectionError } from '../sockets/log-connection-error.ts'
import { openMailSocket, startTls } from '../sockets/mail-socket.ts'
import { limitInput } from './limit-input.ts'
import { watchOutsiderConnection } from './outsider-memory.ts'

const GREETING_TIMEOUT_MS = 10_000
/** How long a connection may be idle. */
const SOCKET_TIMEOUT_MS = 90_000

/** In bytes. Anybody can specify a server, and it may send anything. */
export const MAX_LITERAL_SIZE = 67_108_864

/** In bytes. Long enough for the UIDs of a million messages. */
const MAX_LINE_LENGTH = 8_388_608
/** Per response, not counting UIDs. Enough for a message with a thousand parts. */
const MAX_TOKENS = 100_000

/** A user's credentials. They are kept only in memory, and sent only to the provider. */
export interface Credentials {
  user: string
  pass: string
}

/** Opens an IMAP connection and signs in. Closes it again if `signal` is aborted before that. */
export async function signInToImap(
  endpoint: MailEndpoint,
  credentials: Credentials,
  signal: AbortSignal,
  lookup?: InternetTransport['lookup'],
): Promise<ImapFlow> {
  const { host, port, security, guard } = endpoint
  const socket = await openMailSocket(endpoint, lookup)
  const client = new ImapFlow({
    host,
    port,
    secure: security === 'tls',
    doSTARTTLS: security === 'starttls',
    auth: credentials,
    clientInfo: { name: 'Tavro', version: false, vendor: false, 'support-url': false },
    logger: false,
    disableAutoIdle: true,
    disableBinary: true,
    disableIMAP4rev2: true,
    greetingTimeout: GREETING_TIMEOUT_MS,
    socketTimeout: SOCKET_TIMEOUT_MS,
    maxLiteralSize: MAX_LITERAL_SIZE,
    maxResponseSize: 2 * MAX_LITERAL_SIZE,
    maxLineLength: MAX_LINE_LENGTH,
    maxResponseTokens: MAX_TOKENS,
    transport: {
      connect(_, onConnect) {
        setImmediate(onConnect)
        return socket
      },
      upgrade: (plain, _, onSecure) => startTls(plain as Socket, endpoint).once('secureConnect', onSecure),
    },
  })
  const onSignedIn = limitInput(client, guard !== undefined)
  // ImapFlow would emit an event for each UID in a range, which can be billions, and nobody listens.
  Object.assign(client, { untaggedVanished: async () => {} })
  const close = () => client.close()
  if (guard) watchOutsiderConnection(client)
  // The next command notices a lost connection. Without a listener, the error would end the process.
  client.on('error', close)
  signal.addEventListener('abort', close, { once: true })
  try {
    signal.throwIfAborted()
    await client.connect()
    onSignedIn()
    return client
  } catch (error) {
    if (!signal.aborted) logConnectionError(endpoint, error)
    close()
    socket.destroy()
    throw error
  } finally {
    signal.removeEventListener('abort', close)
  }
}
