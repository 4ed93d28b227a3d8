/*
 * Checks that lookups which get no answer don't hold up other people's sign-ins. Tavro runs in a
 * mount namespace where `/etc/resolv.conf` names a local UDP socket that receives queries and
 * ignores them. A stranger first causes several lookups that hang, and then an ordinary sign-in is
 * timed.
 */
import { spawn, spawnSync } from 'node:child_process'
import { createSocket } from 'node:dgram'
import { once } from 'node:events'
import { mkdtempSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { expect, onTestFinished, test } from 'vitest'
import { startMailServer } from '../mailserver/server.ts'
import { freePorts } from './daemon.ts'
import { Client, testServer } from './tavro.ts'

/** No other program has its name server there. */
const SILENT = '127.83.71.53'
const ada = { login: 'ada@tavro.test', password: 'secret', displayName: 'Ada' }
/** What follows has name servers of its own; the machine keeps those that it has. */
const WITH_SERVERS = ['-m', 'sh', '-c', 'mount --bind "$0" /etc/resolv.conf && exec "$@"']
/**
 * Mounting needs privileges that not every machine grants, so the test is skipped where `unshare`
 * fails.
 */
const mayMount = spawnSync('unshare', ['-m', 'true']).status === 0

test.runIf(mayMount)('people sign in while a stranger asks for domains whose name servers are silent', async () => {
  const folder = mkdtempSync(join(tmpdir(), 'tavro-names-'))
  onTestFinished(() => rmSync(folder, { recursive: true }))
  const silent = createSocket('udp4').bind(53, SILENT)
  await once(silent, 'listening')
  onTestFinished(() => void silent.close())
  const mail = await startMailServer({ accounts: [ada] })
  onTestFinished(mail.close)
  const [port] = await freePorts(1)
  const url = `http://127.0.0.1:${port}/`

  // A name, so that each way to the mail server begins with a lookup.
  const server = testServer(`${mail.url}/jmap/session`.replace('127.0.0.1', 'localhost'))
  // `mail.url` contains the IP address, which is a different origin from `localhost`, so it has to
  // be allowed separately.
  server.allowedOrigins.push(mail.url)
  const mailProviders = { presets: ['gmail', 'yahoo'], other: { enabled: true } }
  const config = { publicUrl: url, development: true, servers: [server], mailProviders }
  writeFileSync(join(folder, 'index.html'), '')
  writeFileSync(join(folder, 'resolv.conf'), `nameserver ${SILENT}\n`)
  writeFileSync(join(folder, 'config.json'), JSON.stringify(config))
  const main = [process.execPath, join(import.meta.dirname, '../server/main.ts')]
  const env = { ...process.env, TAVRO_CONFIG: join(folder, 'config.json'), TAVRO_STATIC: folder, PORT: String(port) }
  // The shell takes the path of `resolv.conf` as `$0` and the server's command as `$@`. Because of
  // `exec`, the server replaces the shell, and `tavro.kill()` reaches it directly.
  const tavro = spawn('unshare', [...WITH_SERVERS, join(folder, 'resolv.conf'), ...main], {
    env,
    stdio: ['ignore', 'pipe', 'inherit'],
  })
  onTestFinished(() => void tavro.kill())
  await once(tavro.stdout, 'data')

  const stranger = new Client(url)
  for (const name of ['a', 'b'])
    void stranger.post('api/provider-discover', { email: `x@${name}.silent.org` }).catch(() => {})
  // Not awaited, since these requests should still be pending during the sign-in below. The empty
  // `catch` keeps their later failure from being reported as an unhandled rejection.
  for (const preset of ['gmail', 'yahoo']) stranger.signIn(ada.login, 'x', { serverId: preset }).catch(() => {})
  // First their other records are asked for, then their addresses.
  await new Promise((resolve) => setTimeout(resolve, 5000))
  const began = Date.now()
  await new Client(url).signIn(ada.login, ada.password)
  expect(Date.now() - began).toBeLessThan(2000)
})
