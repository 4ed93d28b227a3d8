import { once } from 'node:events'
import { readFileSync } from 'node:fs'
import { connect, isIP, type Socket } from 'node:net'
import { type ConnectionOptions, connect as connectTls, type TLSSocket } from 'node:tls'
import type { MailEndpoint } from '../../config-types.ts'
import { configuredLookup, publicLookup, toSocketLookup } from '../../http/host-lookup.ts'
import type { InternetTransport } from '../../http/internet-transport.ts'
import { sameAddress } from '../../http/public-address.ts'
import { presetByHost } from '../providers/presets.ts'
import { logConnectionError } from './log-connection-error.ts'
import { resolveGuardedHost } from './resolve-guarded-host.ts'

const CONNECTION_TIMEOUT_MS = 15_000

/** Each file is read only once, so that replacing it doesn't disconnect anybody. */
const certificateAuthorities = new Map<string, Buffer>()

/**
 * Opens a socket to an IMAP or SMTP server. If the port requires it, the socket is already encrypted. ImapFlow and
 * Nodemailer use it as it is, and never resolve a host or connect by themselves.
 */
export async function openMailSocket(endpoint: MailEndpoint, lookup?: InternetTransport['lookup']): Promise<Socket> {
  const { host, port, guard, security } = endpoint
  const address = guard && (await resolveGuardedHost(host, guard, lookup))
  // Only the operator of Tavro may configure hosts that no public name server knows.
  const find = toSocketLookup(presetByHost(host) ? publicLookup : configuredLookup)
  const socket = connect({ host: address ?? host, port, lookup: find, noDelay: true, keepAlive: true })
  const signal = AbortSignal.timeout(CONNECTION_TIMEOUT_MS)
  try {
    await waitForEvent(socket, 'connect', signal)
    if (address && !sameAddress(address, socket.remoteAddress ?? address)) throw new Error('The host is not allowed.')
    return security === 'tls' ? await waitForEvent(startTls(socket, endpoint), 'secureConnect', signal) : socket
  } catch (error) {
    logConnectionError(endpoint, error)
    socket.destroy()
    throw error
  }
}

/** Encrypts a socket after STARTTLS. */
export function startTls(socket: Socket, endpoint: MailEndpoint): TLSSocket {
  return connectTls({ ...tlsOptions(endpoint), socket })
}

/** The TLS options that verify the identity of a provider. */
export function tlsOptions({ host, tls }: MailEndpoint): ConnectionOptions {
  const name = (tls && 'serverName' in tls && tls.serverName) || host
  const options: ConnectionOptions = {
    minVersion: 'TLSv1.2',
    host: name,
    // An IP address can't be a server name. The certificate then has to contain the address.
    ...(!isIP(name) && { servername: name }),
  }
  if (tls && 'certificate' in tls) return { ...options, ...pinnedCertificate(tls) }
  return tls?.caFile
    ? { ...options, ca: certificateAuthorities.getOrInsertComputed(tls.caFile, () => readFileSync(tls.caFile!)) }
    : options
}

/** Accepts exactly the certificate that the user has imported, whatever its host name. */
function pinnedCertificate({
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

async function waitForEvent<OpenSocket extends Socket>(
  socket: OpenSocket,
  event: string,
  signal: AbortSignal,
): Promise<OpenSocket> {
  // The connection can fail between two listeners of the libraries, and an unhandled error would end the process.
  socket.on('error', () => {})
  await once(socket, event, { signal })
  return socket
}
