/*
 * Checks that mail is sent over TLS and STARTTLS only when the server's certificate is accepted.
 * Each run places a small encrypting proxy in front of a plain SMTP listener, so bytes go from the
 * submit function through the proxy, which removes the encryption, to the listener, which records
 * the message. The same certificate and key serve both modes, and the cases differ only in the
 * host, port and TLS settings given to the client. The listener's record at the end shows how many
 * messages really got through.
 */
import { X509Certificate } from 'node:crypto'
import { once } from 'node:events'
import { mkdtempSync, readFileSync } from 'node:fs'
import { type AddressInfo, connect, createServer, type Socket } from 'node:net'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { createServer as createTlsServer, TLSSocket } from 'node:tls'
import { expect, onTestFinished, test } from 'vitest'
import { createSubmit } from '../server/bridge/sending/submit.ts'
import type { MailEndpoint } from '../server/config-types.ts'
import { makeCertificate } from './dovecot.ts'
import { startSmtpListener } from './smtp.ts'

const folder = mkdtempSync(join(tmpdir(), 'tavro-smtp-'))
const caFile = `${folder}/certificate.pem`
/**
 * This must run before the key is read: the folder was just created, so key.pem exists only once
 * this call has written it.
 */
const cert = makeCertificate(folder)
const key = readFileSync(`${folder}/key.pem`)

/** Starts a proxy that adds TLS or STARTTLS to an SMTP server. */
async function startTlsProxy(security: 'tls' | 'starttls', target: number): Promise<number> {
  const pass = (socket: Socket) => {
    const upstream = connect(target, '127.0.0.1')
    // Piping doesn't forward errors, and a socket error without a listener would end the test
    // process. Rejected handshakes make such errors likely here.
    for (const end of [socket, upstream]) end.on('error', () => end.destroy())
    socket.pipe(upstream).pipe(socket)
    return upstream
  }
  const server =
    security === 'tls'
      ? createTlsServer({ key, cert }, pass)
      : createServer((plain) => {
          plain.write('220 Hello\r\n')
          plain.on('error', () => {})
          const read = (data: Buffer) => {
            if (String(data).startsWith('EHLO')) plain.write('250-x\r\n250 STARTTLS\r\n')
            else if (String(data).startsWith('STARTTLS')) {
              // From here on the client sends TLS records. Without removing this handler, they
              // would be read as commands and answered with 530 in plain text.
              plain.off('data', read)
              plain.write('220 Go\r\n')
              const secure = new TLSSocket(plain, { isServer: true, key, cert })
              const upstream = connect(target, '127.0.0.1')
              // The client has already received a greeting.
              upstream.once('data', () => upstream.pipe(secure))
              secure.on('error', () => {})
              secure.pipe(upstream)
            } else plain.end('530 Encrypt first\r\n')
          }
          plain.on('data', read)
        })
  server.listen(0, '127.0.0.1')
  await once(server, 'listening')
  onTestFinished(() => void server.close())
  return (server.address() as AddressInfo).port
}

test.each(['tls', 'starttls'] as const)(
  'sends a message with %s, and only to servers with a valid certificate',
  async (security) => {
    const listener = await startSmtpListener()
    onTestFinished(listener.close)
    const port = await startTlsProxy(security, listener.port)
    const message = {
      from: 'a@tavro.test',
      recipients: ['b@tavro.test'],
      source: Buffer.from('Subject: x\r\n\r\nHello\r\n'),
    }
    const send = (endpoint: Partial<MailEndpoint>) =>
      createSubmit({ host: 'localhost', port, security, ...endpoint }, { user: 'a', pass: 'b' })(message)
    expect(await send({ tls: { caFile } })).toMatchObject({ outcome: 'sent' })
    const pinned = { certificate: cert, fingerprint: new X509Certificate(cert).fingerprint256 }
    expect(await send({ host: '127.0.0.1', tls: pinned })).toMatchObject({ outcome: 'sent' })
    // Without any TLS settings, nothing vouches for the test certificate, so the send must fail
    // instead of going on unverified.
    await expect(send({})).rejects.toMatchObject({ kind: 'unavailable' })
    await expect(send({ host: '127.0.0.1', tls: { caFile } })).rejects.toMatchObject({ kind: 'unavailable' })
    await expect(send({ tls: { ...pinned, fingerprint: 'AA' } })).rejects.toMatchObject({ kind: 'unavailable' })
    // An attacker can't disable the encryption.
    await expect(send({ port: listener.port, tls: { caFile } })).rejects.toMatchObject({ kind: 'unavailable' })
    // Two sends succeeded above. A third entry would mean that a rejected send had delivered its
    // message anyway.
    expect(listener.received).toHaveLength(2)
  },
)
