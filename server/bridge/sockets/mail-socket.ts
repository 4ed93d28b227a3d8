import { once } from 'node:events'
import { readFileSync } from 'node:fs'
import { connect, isIP, type Socket } from 'node:net'
import { type ConnectionOptions, connect as connectTls, type TLSSocket } from 'node:tls'
import type { MailEndpoint } from '../../config-types.ts'
import { configuredLookup, forSockets, publicLookup } from '../../http/name-lookup.ts'
import type { OutsideTransport } from '../../http/outside-transport.ts'
import { sameAddress } from '../../http/public-address.ts'
import { presetByHost } from '../providers/presets.ts'
import { guardedAddress } from './host-guard.ts'
import { reportTrouble } from './report-trouble.ts'

const CONNECTION_TIMEOUT = 15_000

/** Each is read once, so that a file being replaced never cuts off those who are signed in. */
const authorities = new Map<string, Buffer>()

/**
 * The line to a provider's IMAP or SMTP server, ready for its greeting and encrypted already where the port asks for it.
 * Both libraries take it as it is: neither looks up a name or connects by itself.
 */
export async function openMailSocket(endpoint: MailEndpoint, lookup?: OutsideTransport['lookup']): Promise<Socket> {
  const { host, port, guard, security } = endpoint
  const address = guard && (await guardedAddress(host, guard, lookup))
  // Only whoever runs Tavro may name a host that no name server knows.
  const find = forSockets(presetByHost(host) ? publicLookup : configuredLookup)
  const socket = connect({ host: address ?? host, port, lookup: find, noDelay: true, keepAlive: true })
  const signal = AbortSignal.timeout(CONNECTION_TIMEOUT)
  try {
    await opened(socket, 'connect', signal)
    if (address && !sameAddress(address, socket.remoteAddress ?? address)) throw new Error('The host is not allowed.')
    return security === 'tls' ? await opened(startTls(socket, endpoint), 'secureConnect', signal) : socket
  } catch (error) {
    reportTrouble(endpoint, error)
    socket.destroy()
    throw error
  }
}

/** Encrypts a line that began in the clear. */
export function startTls(socket: Socket, endpoint: MailEndpoint): TLSSocket {
  return connectTls({ ...tlsOptions(endpoint), socket })
}

/** How a provider proves who it is. */
export function tlsOptions({ host, tls }: MailEndpoint): ConnectionOptions {
  const name = (tls && 'serverName' in tls && tls.serverName) || host
  const options: ConnectionOptions = {
    minVersion: 'TLSv1.2',
    host: name,
    // An address is no server name; the certificate then has to carry the address.
    ...(!isIP(name) && { servername: name }),
  }
  if (tls && 'certificate' in tls) return { ...options, ...onlyCertificate(tls) }
  return tls?.caFile
    ? { ...options, ca: authorities.getOrInsertComputed(tls.caFile, () => readFileSync(tls.caFile!)) }
    : options
}

/** Whatever name it carries: this very certificate was handed over by the person who signs in. */
function onlyCertificate({
  certificate,
  fingerprint,
}: {
  certificate: string
  fingerprint: string
}): ConnectionOptions {
  return {
    ca: certificate,
    allowPartialTrustChain: true,
    checkServerIdentity: (_, peer) =>
      peer.fingerprint256 === fingerprint
        ? undefined
        : new Error('The server did not present the imported certificate.'),
  }
}

async function opened<Line extends Socket>(line: Line, event: string, signal: AbortSignal): Promise<Line> {
  // A line can break between two listeners of others, and an error that nobody hears ends the process.
  line.on('error', () => {})
  await once(line, event, { signal })
  return line
}
