import { spawn, spawnSync } from 'node:child_process'
import { randomInt } from 'node:crypto'
import { createSocket } from 'node:dgram'
import { once } from 'node:events'
import { mkdtempSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { expect, onTestFinished, test } from 'vitest'
import { startMailServer } from '../mailserver/server.ts'
import { freePorts } from './daemon.ts'
import { Client, testServer } from './tavro.ts'

/** The address of a name server that never responds. It is unlikely to be used by another program or test run. */
const SILENT_SERVER = `127.${randomInt(1, 255)}.${randomInt(1, 255)}.53`
const ada = { login: 'ada@tavro.test', password: 'secret', displayName: 'Ada' }
/** Arguments of `unshare` that run a command with a different /etc/resolv.conf. */
const WITH_RESOLV_CONF = ['-m', 'sh', '-c', 'mount --bind "$0" /etc/resolv.conf && exec "$@"']
const canMount = spawnSync('unshare', ['-m', 'true']).status === 0

test.runIf(canMount)(
  'lets users sign in while an outsider looks up domains whose name servers do not respond',
  async () => {
    const folder = mkdtempSync(join(tmpdir(), 'tavro-names-'))
    onTestFinished(() => rmSync(folder, { recursive: true }))
    const silent = createSocket('udp4').bind(53, SILENT_SERVER)
    await once(silent, 'listening')
    onTestFinished(() => void silent.close())
    const mail = await startMailServer({ accounts: [ada] })
    onTestFinished(mail.close)
    const [port] = await freePorts(1)
    const url = `http://127.0.0.1:${port}/`

    // With a host name, every connection to the mail server needs a lookup.
    const server = testServer(`${mail.url}/jmap/session`.replace('127.0.0.1', 'localhost'))
    server.allowedOrigins.push(mail.url)
    const mailProviders = { presets: ['gmail', 'yahoo'], other: { enabled: true } }
    const config = { publicUrl: url, development: true, servers: [server], mailProviders }
    writeFileSync(join(folder, 'index.html'), '')
    writeFileSync(join(folder, 'resolv.conf'), `nameserver ${SILENT_SERVER}\n`)
    writeFileSync(join(folder, 'config.json'), JSON.stringify(config))
    const main = [process.execPath, join(import.meta.dirname, '../server/main.ts')]
    const env = { ...process.env, TAVRO_CONFIG: join(folder, 'config.json'), TAVRO_STATIC: folder, PORT: String(port) }
    const tavro = spawn('unshare', [...WITH_RESOLV_CONF, join(folder, 'resolv.conf'), ...main], {
      env,
      stdio: ['ignore', 'pipe', 'inherit'],
    })
    onTestFinished(() => void tavro.kill())
    await once(tavro.stdout, 'data')

    const outsider = new Client(url)
    for (const name of ['a', 'b'])
      void outsider.post('api/provider-discover', { email: `x@${name}.silent.org` }).catch(() => {})
    for (const preset of ['gmail', 'yahoo']) outsider.signIn(ada.login, 'x', { serverId: preset }).catch(() => {})
    // Lookups of SRV and other records come first. After this time, addresses are being looked up.
    await new Promise((resolve) => setTimeout(resolve, 5000))
    const start = Date.now()
    await new Client(url).signIn(ada.login, ada.password)
    expect(Date.now() - start).toBeLessThan(2000)
  },
)
