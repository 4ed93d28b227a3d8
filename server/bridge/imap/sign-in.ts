import type { Socket } from 'node:net'
import { ImapFlow } from 'imapflow'
import type { MailEndpoint } from '../../config-types.ts'
import type { OutsideTransport } from '../../http/outside-transport.ts'
import { openMailSocket, startTls } from '../sockets/mail-socket.ts'
import { reportTrouble } from '../sockets/report-trouble.ts'
import { boundInput } from './bounded-input.ts'
import { watchOutsider } from './outsiders.ts'

const GREETING_TIMEOUT = 10_000
/** Of a connection on which nothing moves. */
const SOCKET_TIMEOUT = 90_000

/** Bytes. Anybody may name a server, and it may send anything. */
export const LARGEST_LITERAL = 67_108_864

/** Bytes of a line, which holds the numbers of a million messages. */
const LONGEST_LINE = 8_388_608
/** Things that one answer tells, but for plain numbers: those of a thousand parts of a letter. */
const MOST_TOKENS = 100_000

/** What a person signs in with. It is kept in memory alone, and never told to anybody but the provider. */
export interface Credentials {
  user: string
  pass: string
}

/** Opens an IMAP connection and signs in; gives up and closes it when `end` comes first. */
export async function signInToImap(
  endpoint: MailEndpoint,
  credentials: Credentials,
  end: AbortSignal,
  lookup?: OutsideTransport['lookup'],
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
    greetingTimeout: GREETING_TIMEOUT,
    socketTimeout: SOCKET_TIMEOUT,
    maxLiteralSize: LARGEST_LITERAL,
    maxResponseSize: 2 * LARGEST_LITERAL,
    maxLineLength: LONGEST_LINE,
    maxResponseTokens: MOST_TOKENS,
    transport: {
      connect(_, onConnect) {
        setImmediate(onConnect)
        return socket
      },
      upgrade: (plain, _, onSecure) => startTls(plain as Socket, endpoint).once('secureConnect', onSecure),
    },
  })
  const signedIn = boundInput(client, guard !== undefined)
  // The library would tell each number of a range that some bytes can name, and nobody listens.
  Object.assign(client, { untaggedVanished: async () => {} })
  const close = () => client.close()
  if (guard) watchOutsider(client)
  // A line that drops is found out by the next command; without a listener it would end the process.
  client.on('error', close)
  end.addEventListener('abort', close, { once: true })
  try {
    end.throwIfAborted()
    await client.connect()
    signedIn()
    return client
  } catch (error) {
    if (!end.aborted) reportTrouble(endpoint, error)
    close()
    socket.destroy()
    throw error
  } finally {
    end.removeEventListener('abort', close)
  }
}
