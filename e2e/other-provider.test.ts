/*
 * Checks which error code the sign-in API returns for typed, preset and operator-defined mail
 * servers, and what a server gets to see before that. The first two tests listen on a loopback
 * port and reach it through startProvider, whose fake lookup decides where a host name leads, so
 * they can check both the answer and the traffic. The next two judge by the code alone, and the
 * last one covers the search for mail settings. The certificate is made once for the file, while
 * each test starts its own Tavro and closes it at the end.
 */
import { once } from 'node:events'
import { mkdtempSync, readFileSync } from 'node:fs'
import { type AddressInfo, createServer, type Server } from 'node:net'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { createServer as createTlsServer } from 'node:tls'
import { expect, onTestFinished, test } from 'vitest'
import { PRESETS } from '../server/bridge/providers/presets.ts'
import { makeCertificate } from './dovecot.ts'
import { Client, startTavro } from './tavro.ts'

const folder = mkdtempSync(join(tmpdir(), 'tavro-provider-'))
/**
 * This has to run before key.pem is read, as the new folder is empty until then.
 */
const cert = makeCertificate(folder)
const key = readFileSync(`${folder}/key.pem`)

/**
 * Starts Tavro with a mail provider whose host name resolves to these addresses. Returns a function that signs in to
 * it.
 */
async function startProvider(server: Server, addresses: string[], allowPrivateHosts: boolean) {
  // Port 0 makes the system pick a free port. It is known only after "listening"; before that,
  // address() returns null.
  server.listen(0, '127.0.0.1')
  await once(server, 'listening')
  const { port } = server.address() as AddressInfo
  const development = { allowPrivateHosts, allowAnyPort: true, caFile: `${folder}/certificate.pem` }
  const tavro = await startTavro([], {
    settings: { mailProviders: { other: { enabled: true, development } } },
    // The host name is ignored, so "mail.firm.com" and "localhost" lead to the same server and
    // differ only in the name that Tavro expects.
    providerLookup: async () => addresses.map((address) => ({ address, family: 4 })),
  })
  onTestFinished(async () => {
    await tavro.close()
    server.close()
  })
  const provider = (host: string) => ({ imap: { host, port }, smtp: { host, port } })
  return async (host = 'mail.firm.com') => {
    const [serverId, username, password] = ['other', 'ada@firm.com', 'secret']
    const attempt = { serverId, username, password, provider: provider(host) }
    // A new client for each attempt means that the sign-in limit can't depend on state kept in one
    // client.
    return (await new Client(tavro.url).post('api/login', attempt)).body.code
  }
}

test('does not connect to a host if one of its addresses is in the local network', async () => {
  let connections = 0
  const server = createServer((socket) => {
    connections++
    socket.destroy()
  })
  // The server really listens on the second address, so a connection to it would raise the
  // counter.
  const signIn = await startProvider(server, ['9.9.9.9', '127.0.0.1'], false)
  expect(await signIn()).toBe('PROVIDER_UNREACHABLE')
  expect(connections).toBe(0)
  // The limit also applies if every attempt uses another host name.
  expect([await signIn('a.firm.com'), await signIn('b.firm.com')]).not.toContain('SIGN_IN_LIMIT')
  // These are attempts 4 to 6. The first three must stay below the limit, and only the sixth has
  // to hit it.
  expect([await signIn('c.firm.com'), await signIn('d.firm.com'), await signIn('e.firm.com')].at(-1)).toBe(
    'SIGN_IN_LIMIT',
  )
})

test('sends no password to a server with a certificate for another host', async () => {
  const received: string[] = []
  const server = createTlsServer({ key, cert }, (socket) => {
    // Without an error listener, a connection reset during the rejected attempt would be thrown as
    // an uncaught exception.
    socket
      .on('error', () => {})
      .on('data', (data) => {
        received.push(String(data))
        // An IMAP reply repeats the tag of its command, so "a1 LOGIN ..." is answered with "a1 NO
        // ...".
        socket.write(`${String(data).split(' ', 1)[0]} NO [AUTHENTICATIONFAILED] No\r\n`)
      })
    socket.write('* OK [CAPABILITY IMAP4rev1] Hello\r\n')
  })
  const signIn = await startProvider(server, ['127.0.0.1'], true)
  expect(await signIn()).toBe('PROVIDER_UNREACHABLE')
  expect(received).toEqual([])
  // This is the counter-check: with a matching name, the same server does receive the password, so
  // the empty list above isn't due to a broken recorder.
  expect(await signIn('localhost')).toBe('AUTH_REQUIRED')
  expect(received.join()).toContain('secret')
})

test("accepts the operator's IMAP server when users have to sign in before they add other providers", async () => {
  const office = { id: 'office', kind: 'imap', password: true, imap: { host: 'imap.firm.com', port: 993 } }
  const settings = { mailProviders: { presets: ['gmail'], other: { enabled: true }, requireSignIn: true } }
  const tavro = await startTavro([office], { settings, providerLookup: async () => [] })
  onTestFinished(tavro.close)
  const client = new Client(tavro.url)
  const attempt = async (serverId: string) =>
    (await client.post('api/login', { serverId, username: 'ada@firm.com', password: 'secret' })).body.code
  // toMatchObject also compares the length of arrays, so a listed gmail preset would fail here.
  expect((await client.get('api/config')).body).toMatchObject({ servers: [{ id: 'office' }], otherProvider: false })
  // CONNECTION_FAILED is the wanted result for "office": the attempt passed the sign-in rule and
  // got as far as connecting.
  expect([await attempt('office'), await attempt('gmail')]).toEqual(['CONNECTION_FAILED', 'PROVIDER_SIGN_IN_FIRST'])
})

test("requires an email address for public providers, but accepts any user name for the operator's server", async () => {
  const office = { id: 'office', kind: 'imap', password: true, imap: { host: 'imap.firm.com', port: 993 } }
  const tavro = await startTavro([office], { settings: { mailProviders: { presets: 'all' } } })
  onTestFinished(tavro.close)
  const attempt = async (serverId: string, username: string) =>
    (await new Client(tavro.url).post('api/login', { serverId, username, password: 'secret' })).body.code
  // The id is in both arrays so that a failure names the preset.
  for (const { id } of PRESETS) expect([id, await attempt(id, 'ada')]).toEqual([id, 'ADDRESS_REQUIRED'])
  expect(await attempt('gmail', 'ada@gmail.com')).toBe('CONNECTION_FAILED')
  expect(await attempt('office', 'ada')).toBe('CONNECTION_FAILED')
})

test('finds mail servers although another client looks up many domains that do not respond', async () => {
  // Every SRV lookup waits for this one promise, like a DNS server that doesn't answer, until the
  // test resolves it.
  const silence = Promise.withResolvers<[]>()
  const settings = { mailProviders: { other: { enabled: true } } }
  const office = { id: 'office', kind: 'imap', password: true, imap: { host: 'imap.firm.com', port: 993 } }
  const tavro = await startTavro([office], {
    settings,
    providerDiscovery: { resolveSrv: () => silence.promise, fetchText: async () => undefined },
  })
  onTestFinished(tavro.close)
  const find = (email: string, from: string) =>
    new Client(tavro.url).post('api/provider-discover', { email }, { 'x-forwarded-for': from })
  const many = Array.from({ length: 9 }, (_, index) => find(`ada@silent${index}.com`, '203.0.113.1'))
  // The nine searches aren't awaited. The pause lets them reach the server and get stuck before
  // the second client asks.
  await new Promise((resolve) => setTimeout(resolve, 200))
  expect(await find('ben@gmail.com', '203.0.113.2')).toMatchObject({ status: 200, body: { source: 'preset' } })
  silence.resolve([])
  await Promise.all(many)
})
