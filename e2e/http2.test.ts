/*
 * Runs an HTTP/2 server in place of a proxy, which answers '/mail' only on connections that have
 * not carried an event stream. One fetcher then requests both paths. The second request gets its
 * text only over a different connection; on the same one it would stay unanswered until its
 * timeout of three seconds.
 */
import { mkdtempSync, readFileSync } from 'node:fs'
import { createSecureServer } from 'node:http2'
import type { AddressInfo } from 'node:net'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { getCACertificates, setDefaultCACertificates } from 'node:tls'
import { expect, test } from 'vitest'
import { fetchWithLookup } from '../server/http/fetch-with-lookup.ts'
import { makeCertificate } from './dovecot.ts'

test('event streams leave room for other requests, also behind Apache with HTTP/2', async () => {
  const directory = mkdtempSync(join(tmpdir(), 'tavro-http2-'))
  const cert = makeCertificate(directory)
  // The list replaces the default one, so the existing authorities are passed along with the new
  // certificate.
  setDefaultCACertificates([...getCACertificates(), cert])
  const key = readFileSync(join(directory, 'key.pem'))
  const proxy = createSecureServer({ cert, key, allowHTTP1: true })
  // Apache only processes a few requests of a connection at the same time. This one processes a single one.
  const busyPorts = new Set<number | undefined>()
  proxy.on('request', ({ url, socket: { remotePort } }, response) => {
    if (url === '/events') {
      busyPorts.add(remotePort)
      // The response is never ended here, so the stream stays open while '/mail' is requested.
      response.write('ping')
    } else if (!busyPorts.has(remotePort)) response.end('mail')
  })
  await new Promise<void>((resolve) => proxy.listen(0, '127.0.0.1', resolve))
  const fetcher = fetchWithLookup(async () => [{ address: '127.0.0.1', family: 4 }])
  const read = (path: string) =>
    fetcher(`https://localhost:${(proxy.address() as AddressInfo).port}${path}`, { signal: AbortSignal.timeout(3000) })
  const events = await read('/events')
  expect(await (await read('/mail')).text()).toBe('mail')
  await events.body?.cancel()
  proxy.close()
})
