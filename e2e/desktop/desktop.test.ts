import { execFile, execFileSync } from 'node:child_process'
import { createHash, generateKeyPairSync, sign } from 'node:crypto'
import { once } from 'node:events'
import {
  copyFileSync,
  existsSync,
  mkdirSync,
  mkdtempSync,
  readdirSync,
  readFileSync,
  rmSync,
  writeFileSync,
} from 'node:fs'
import { createServer } from 'node:http'
import type { AddressInfo } from 'node:net'
import { tmpdir } from 'node:os'
import { basename, dirname, join } from 'node:path'
import { promisify } from 'node:util'
import { afterAll, afterEach, beforeAll, describe, expect, test } from 'vitest'
import { sampleAccounts } from '../../mailserver/samples/index.ts'
import { type MailServer, startMailServer } from '../../mailserver/server.ts'
import { architecture, makeDesktop } from '../../tools/make-desktop.ts'
import { freePorts } from '../daemon.ts'
import { makeCertificate } from '../dovecot.ts'
import { DesktopSession, testsDesktop } from './session.ts'
import { until, WindowPage } from './window-page.ts'

const execute = promisify(execFile)
const LOGIN = 'mira@tavro.test'
const VERSION = '1.0.0'
const PATIENCE = 240_000

/** Goes the way of a browser: to the mail server's page, with the password, and back to the application. */
async function signInElsewhere(url: string, certificate: string): Promise<string> {
  const form = ['--data-urlencode', `login=${LOGIN}`, '--data-urlencode', 'password=tavro']
  const ask = ['--silent', '--cacert', certificate, '--output', '/dev/null', '--write-out']
  const { stdout: back } = await execute('curl', [...ask, '%{redirect_url}', ...form, url])
  return (await execute('curl', [...ask, '%{http_code}', back])).stdout
}

/** The same application as a later release: making that from its sources would take minutes. */
function repack(path: string, version: string): string {
  const folder = mkdtempSync(join(tmpdir(), 'tavro-package-'))
  const next = join(folder, `tavro_${version}_${architecture()}.deb`)
  const content = join(folder, 'content')
  execFileSync('dpkg-deb', ['--raw-extract', path, content])
  for (const [name, before, after] of [
    ['DEBIAN/control', `Version: ${VERSION}`, `Version: ${version}`],
    ['opt/tavro-desktop/package.json', `"version": "${VERSION}"`, `"version": "${version}"`],
    // Sign-ins have to outlast that.
    ['opt/tavro-desktop/server/bridge/providers/presets.ts', `label: 'Gmail'`, `label: 'Google Mail'`],
  ] as const) {
    const file = join(content, name)
    writeFileSync(file, readFileSync(file, 'utf8').replace(before, after))
  }
  execFileSync('dpkg-deb', ['--root-owner-group', '-Znone', '--build', content, next], { stdio: 'ignore' })
  rmSync(content, { recursive: true })
  return next
}

describe.runIf(testsDesktop)('the installed application, used by an ordinary user', { timeout: PATIENCE }, () => {
  const keys = generateKeyPairSync('ed25519')
  const feed = new Map<string, Buffer>()
  const server = createServer((request, response) => {
    const content = feed.get(request.url!.slice(1))
    response.writeHead(content ? 200 : 404).end(content)
  })
  let session: DesktopSession
  let mail: MailServer
  let certificate: string
  let installed: string
  let page: WindowPage
  let debugging: number
  const profile = () => join(session.folder, 'home/.config/Tavro')
  const opened = () => join(session.folder, 'opened')

  async function open(...args: string[]): Promise<void> {
    ;[debugging] = (await freePorts(1)) as [number]
    session.start('tavro', args, {
      QTWEBENGINE_REMOTE_DEBUGGING: String(debugging),
      NODE_EXTRA_CA_CERTS: certificate,
    })
  }
  async function openPage(...args: string[]): Promise<void> {
    await open(...args)
    page = await WindowPage.connect(debugging)
  }
  async function quit(): Promise<void> {
    page.close()
    await session.window('^Tavro$')
    await session.press('ctrl+q')
    await until(async () => !existsSync(join(profile(), 'instance')), 'the end of the application')
  }

  beforeAll(async () => {
    server.listen(0, '127.0.0.1')
    await once(server, 'listening')
    const address = `http://127.0.0.1:${(server.address() as AddressInfo).port}/`
    const publicKey = keys.publicKey.export({ type: 'spki', format: 'pem' }).toString()
    const folder = mkdtempSync(join(tmpdir(), 'tavro-certificate-'))
    certificate = join(folder, 'certificate.pem')
    const cert = makeCertificate(folder)
    execFileSync('chmod', ['-R', 'a+rX', folder])
    const tls = { key: readFileSync(`${folder}/key.pem`, 'utf8'), cert }
    mail = await startMailServer({ accounts: sampleAccounts(new Date()), rateLimits: false, tls })

    installed = await makeDesktop({ feed: address, publicKey, version: VERSION })
    execFileSync('apt-get', ['install', '-qq', '-y', '--allow-downgrades', '--reinstall', installed], {
      stdio: 'ignore',
    })
    session = await DesktopSession.start()
    // As many browsers do, it says something, and it would read what is typed.
    session.standIn('xdg-open', `cat; echo "$1" >> ${opened()}; echo 'Opening in existing browser session.'`)
  }, 600_000)
  afterAll(async () => {
    await session?.close()
    await mail?.close()
    server.close()
    execFileSync('apt-get', ['remove', '-qq', '-y', 'tavro'], { stdio: 'ignore' })
    expect(existsSync('/opt/tavro-desktop/desktop')).toBe(false)
  }, 60_000)

  afterEach(async ({ task }) => {
    if (task.result?.state !== 'fail') return
    mkdirSync('test-results', { recursive: true })
    await session.screenshot('test-results/desktop.png')
    copyFileSync(session.log, 'test-results/desktop.log')
  })

  test('the first start asks where the mail is, and signs in through the system’s browser', async () => {
    await openPage()
    await page.fill('Mail server address', 'http://mail.example.com')
    await page.click('Continue to sign in')
    await page.shows('Use an HTTPS address without credentials, query or fragment.')
    await page.fill('Mail server address', mail.url)
    await page.click('Continue to sign in')
    await page.click('Sign in with your browser')
    await page.shows('Finish signing in in your browser.')
    const url = await until(async () => readFileSync(opened(), 'utf8').trim().split('\n').at(-1), 'the browser')
    const callback = new URL(new URL(url).searchParams.get('redirect_uri')!)
    expect((await fetch(`${callback}?code=x&state=wrong`)).status).toBe(400)
    expect(await signInElsewhere(url, certificate)).toBe('200')
    await page.shows('Your sign-in code is 482 913')
  })

  test('nobody else gets into the window’s server, and no secret lies about', async () => {
    // The user sees only the own programs by their names.
    const told = await session.run('ss', '-ltnpH')
    const ports = Array.from(told.matchAll(/127\.0\.0\.1:(\d+) .*\(\("(?:node|Main)/g), ([, port]) => port)
    const answers = await Promise.all(
      ports.map((port) =>
        fetch(`http://127.0.0.1:${port}/desktop/settings`).then(
          ({ status }) => status,
          () => 0,
        ),
      ),
    )
    expect(answers).toContain(403)
    expect(answers).not.toContain(200)
    const asForeign = `fetch('/desktop/configure', { method: 'POST', body: '{}' }).then(({ status }) => status)`
    expect(await page.evaluate(asForeign)).toBe(400)
    const kept = execFileSync('grep', ['-rlaE', 'tavro-desktop|mira@tavro', profile()], { encoding: 'utf8' }).split(
      '\n',
    )
    expect(kept.filter((path) => path && !path.includes('/browser/'))).toEqual([])
    expect(execFileSync('ps', ['-eo', 'args'], { encoding: 'utf8' })).not.toMatch(/x-tavro-desktop/i)
  })

  test('the next start shows the same mailbox and settings, at another port', async () => {
    await page.evaluate(`localStorage.setItem('tavro:workspace-style', 'ember')`)
    await quit()
    await openPage('--background')
    await page.shows('Your sign-in code is 482 913')
    expect(await session.isShown('^Tavro')).toBe(false)
    // A second start brings it forward.
    session.start('tavro', [])
    await session.window('^Tavro')
    expect(await page.evaluate(`document.body.dataset.concept`)).toBe('ember')
  })

  test('mail that arrives while the window is closed is told, and a click shows it', async () => {
    await page.click('Notifications')
    await page.click('Delivery settings')
    await page.click('Turn notifications on')
    await session.window('^Tavro$')
    await session.press('Tab', 'Return')
    await page.click('Show notification details')
    await page.click('Close notifications')
    await session.closeWindow()
    const subject = 'Lunch & <b>more</b>'
    mail.deliver(LOGIN, `From: Cy <cy@tavro.test>\r\nTo: ${LOGIN}\r\nSubject: ${subject}\r\n\r\nAt noon?`)
    await until(async () => Number(await session.run('dunstctl', 'count', 'displayed')) > 0, 'a notification')
    await session.run('dunstctl', 'action')
    await session.window('^Tavro$')
    await page.shows('At noon?')
    await until(async () => Number(await session.run('dunstctl', 'count', 'displayed')) === 0, 'its end')
  })

  test('closed, it goes on in the tray, and unsaved text is asked about where it can be seen', async () => {
    await page.click('Compose')
    await page.fill('Message body', 'Half a letter')
    await page.evaluate(`window.addEventListener('beforeunload', (event) => event.preventDefault())`)
    await session.closeWindow()
    // A second start brings it forward.
    session.start('tavro', [])
    await session.window('^Tavro')
    await session.press('ctrl+q')
    await session.window('Unsaved changes')
    await session.press('Escape')
    expect(
      await page.evaluate(`document.querySelector('.composer textarea, .composer [contenteditable]') !== null`),
    ).toBe(true)
    expect(await session.isShown('^Tavro')).toBe(true)
  })

  test('links leave only after a question, and only those of the web', async () => {
    const before = readFileSync(opened(), 'utf8')
    await page.evaluate(`void window.open('file:///etc/passwd')`)
    await page.evaluate(`void window.open('https://elsewhere.example/page')`)
    await session.window('Open link')
    expect(readFileSync(opened(), 'utf8')).toBe(before)
    await session.press('Return')
    await until(async () => readFileSync(opened(), 'utf8') !== before, 'the browser')
    expect(readFileSync(opened(), 'utf8').slice(before.length).trim()).toBe('https://elsewhere.example/page')
  })

  test('an update is installed when the maker has signed it, and only then', async () => {
    const next = repack(installed, '1.0.1')
    const content = readFileSync(next)
    rmSync(dirname(next), { recursive: true })
    const publish = (version: string, changes = {}, signer = keys.privateKey) => {
      const sha256 = createHash('sha256').update(content).digest('hex')
      const described = { file: basename(next), size: content.length, sha256, ...changes }
      const latest = Buffer.from(JSON.stringify({ version, packages: { deb: described } }))
      feed.set('latest.json', latest)
      feed.set('latest.json.sig', Buffer.from(sign(null, latest, signer).toString('base64')))
      feed.set(basename(next), content)
    }
    const check = async (complaint = '') => {
      await page.evaluate(
        `fetch('/desktop/action', { method: 'POST', headers: { 'content-type': 'application/json' }, body: '{"action":"updates"}' })`,
      )
      await until(async () => readFileSync(session.log, 'utf8').includes(complaint), complaint)
      await session.confirm('^Updates')
    }
    const fetched = () => existsSync(join(profile(), 'updates')) && readdirSync(join(profile(), 'updates'))
    publish('1.0.1', {}, generateKeyPairSync('ed25519').privateKey)
    await check('The signature of the release does not fit.')
    publish('0.9.0')
    await check()
    expect(fetched()).toBe(false)
    publish('1.0.1', { sha256: '0'.repeat(64) })
    await check('The download does not fit its signature.')
    expect(fetched()).toEqual([`${basename(next)}.part`])

    session.standIn('pkexec', 'exit 126')
    const restart = async () => {
      await session.window('Update ready')
      await session.press('Return')
      await session.window('Unsaved changes')
      await session.press('Tab', 'Return')
    }
    publish('1.0.1')
    await check()
    await restart()
    page.close()
    await session.confirm('^Updates')
    page = await WindowPage.connect(debugging)
    await page.shows('Your sign-in code is 482 913')

    session.standIn(
      'pkexec',
      `echo "$@" > ${session.folder}/asked; while [ ! -e ${session.folder}/done ]; do sleep 0.1; done`,
    )
    await check()
    await session.window('Update ready')
    await session.press('Return')
    const asked = await until(async () => readFileSync(`${session.folder}/asked`, 'utf8').trim(), 'the installation')
    const [, , path] = asked.split(' ')
    execFileSync('dpkg', ['--install', path!], { stdio: 'ignore' })
    writeFileSync(`${session.folder}/done`, '')
    page.close()
    page = await WindowPage.connect(debugging)
    await page.shows('Your sign-in code is 482 913')
    expect(execFileSync('dpkg', ['--status', 'tavro'], { encoding: 'utf8' })).toContain('Version: 1.0.1')
  })

  test('without the key store’s secret the user signs in anew, and the old sign-ins stay', async () => {
    page.close()
    await session.window('^Tavro')
    await session.press('ctrl+q')
    await until(async () => !existsSync(join(profile(), 'instance')), 'the end of the application')
    await session.emptyKeyStore()
    await open()
    await session.window('Tavro could not start')
    await session.press('Tab', 'Tab', 'Return')
    page = await WindowPage.connect(debugging)
    await page.shows('Connect your mailbox')
    expect(readdirSync(profile()).some((name) => name.startsWith('locked-'))).toBe(true)
  })
})
