import { execFile, execFileSync } from 'node:child_process'
import { generateKeyPairSync } from 'node:crypto'
import {
  chmodSync,
  copyFileSync,
  existsSync,
  mkdirSync,
  mkdtempSync,
  readdirSync,
  readFileSync,
  rmSync,
  writeFileSync,
} from 'node:fs'
import { tmpdir } from 'node:os'
import { dirname, join } from 'node:path'
import { promisify } from 'node:util'
import { afterAll, afterEach, beforeAll, describe, expect, test } from 'vitest'
import { sampleAccounts } from '../../mailserver/samples/index.ts'
import { type MailServer, startMailServer } from '../../mailserver/server.ts'
import { makeDesktop } from '../../tools/make-desktop.ts'
import { freePorts } from '../daemon.ts'
import { makeCertificate } from '../dovecot.ts'
import { exchange, laterRelease, ReleaseFeed } from './release-feed.ts'
import { DesktopSession, testsDesktop } from './session.ts'
import { until, WindowPage } from './window-page.ts'

const execute = promisify(execFile)
const LOGIN = 'mira@tavro.test'
const VERSION = '1.0.0'
const PATIENCE = 480_000
/** A small package that nothing else needs. */
const NEEDED = 'hello'

/** Goes the way of a browser: to the mail server's page, with the password, and back to the application. */
async function signInElsewhere(url: string, certificate: string): Promise<string> {
  const form = ['--data-urlencode', `login=${LOGIN}`, '--data-urlencode', 'password=tavro']
  const ask = ['--silent', '--cacert', certificate, '--output', '/dev/null', '--write-out']
  const { stdout: back } = await execute('curl', [...ask, '%{redirect_url}', ...form, url])
  return (await execute('curl', [...ask, '%{http_code}', back])).stdout
}

describe.runIf(testsDesktop)('the installed application, used by an ordinary user', { timeout: PATIENCE }, () => {
  let feed: ReleaseFeed
  let session: DesktopSession
  let mail: MailServer
  let certificate: string
  let installed: string
  let page: WindowPage
  let debugging: number
  const profile = () => join(session.folder, 'home/.config/Tavro')
  const opened = () => join(session.folder, 'opened')

  async function startSession(options?: Parameters<typeof DesktopSession.start>[0]): Promise<void> {
    session = await DesktopSession.start(options)
    // As many browsers do, it says something, and it would read what is typed.
    session.standIn('xdg-open', `cat; echo "$1" >> ${opened()}; echo 'Opening in existing browser session.'`)
    writeFileSync(opened(), '')
    chmodSync(opened(), 0o666)
  }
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
  /** What the system's browser was told to open last. */
  function openedLink(): Promise<string> {
    return until(async () => readFileSync(opened(), 'utf8').trim().split('\n').at(-1), 'the browser')
  }
  async function quit(): Promise<void> {
    page.close()
    await session.window('^Tavro$')
    await session.press('ctrl+q')
    await until(async () => !existsSync(join(profile(), 'instance')), 'the end of the application')
  }

  beforeAll(async () => {
    feed = await ReleaseFeed.start()
    const folder = mkdtempSync(join(tmpdir(), 'tavro-certificate-'))
    certificate = join(folder, 'certificate.pem')
    const cert = makeCertificate(folder)
    execFileSync('chmod', ['-R', 'a+rX', folder])
    const tls = { key: readFileSync(`${folder}/key.pem`, 'utf8'), cert }
    mail = await startMailServer({ accounts: sampleAccounts(new Date()), rateLimits: false, tls })

    installed = await makeDesktop({ feed: feed.address, publicKey: feed.publicKey, version: VERSION })
    execFileSync('apt-get', ['install', '-qq', '-y', '--allow-downgrades', '--reinstall', installed], {
      stdio: 'ignore',
    })
    await startSession()
  }, 600_000)
  afterAll(async () => {
    await session?.close()
    await mail?.close()
    feed?.close()
    execFileSync('apt-get', ['remove', '-qq', '-y', 'tavro', NEEDED], { stdio: 'ignore' })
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
    const url = await openedLink()
    const callback = new URL(new URL(url).searchParams.get('redirect_uri')!)
    expect((await fetch(`${callback}?code=x&state=wrong`)).status).toBe(400)
    expect(await signInElsewhere(url, certificate)).toBe('200')
    await page.shows('Your sign-in code is 482 913')
    // As the side button of a mouse does.
    const back = `(history.back(), new Promise((wait) => setTimeout(() => wait(location.pathname), 1000)))`
    expect(await page.evaluate(back)).toBe('/')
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
    await page.evaluate(`void window.open('https://elsewhere.example/a%20page')`)
    await session.window('Open link')
    expect(readFileSync(opened(), 'utf8')).toBe(before)
    await session.press('Return')
    await until(async () => readFileSync(opened(), 'utf8') !== before, 'the browser')
    expect(readFileSync(opened(), 'utf8').slice(before.length).trim()).toBe('https://elsewhere.example/a%20page')
  })

  const version = () => /^Version: (.*)$/m.exec(execFileSync('dpkg', ['--status', 'tavro'], { encoding: 'utf8' }))?.[1]

  async function checkForUpdates(complaint = ''): Promise<void> {
    await page.evaluate(
      `fetch('/desktop/action', { method: 'POST', headers: { 'content-type': 'application/json' }, body: '{"action":"updates"}' })`,
    )
    await until(async () => readFileSync(session.log, 'utf8').includes(complaint), complaint)
    await session.confirm('^Updates')
  }

  const isAsked = () => page.evaluate<boolean>('outerHeight - innerHeight > 50')

  /** Presses the last button of what is asked below the page. Whoever is typing does not. */
  async function answerBelow(): Promise<void> {
    await until(isAsked, 'the question')
    await session.window('^Tavro')
    await session.press('space', 'Return')
    expect(await isAsked()).toBe(true)
    await session.clickAt(await page.evaluate('({ x: innerWidth - 50, y: innerHeight + 20 })'))
  }

  test('an update is installed when it is what the maker has signed, and only then', async () => {
    const next = laterRelease(installed, '1.0.1')
    const fetched = () => existsSync(join(profile(), 'updates')) && readdirSync(join(profile(), 'updates'))
    feed.publish('1.0.1', next, {}, generateKeyPairSync('ed25519').privateKey)
    await checkForUpdates('The signature of the release does not fit.')
    feed.publish('0.9.0', next)
    await checkForUpdates()
    feed.publish('1.0.1', next, { sha256: '0'.repeat(64) })
    await checkForUpdates('The download does not fit its signature.')
    await answerBelow()
    await until(async () => !(await isAsked()), 'its end')
    // Whoever was writing goes on.
    expect(await page.evaluate('document.hasFocus()')).toBe(true)
    expect(fetched()).toBe(false)

    feed.publish('1.0.1', next)
    rmSync(dirname(next), { recursive: true })
    await checkForUpdates()
    await answerBelow()
    await session.window('Unsaved changes')
    await session.press('Tab', 'Return')
    // It waits where every program of the user can write.
    const exchanged = await session.answerForRoot(([, path]) => {
      exchange(path!)
      return true
    })
    expect([exchanged, version()]).toEqual([1, VERSION])
    page.close()
    await session.confirm('^Updates')
    page = await WindowPage.connect(debugging)
    await page.shows('Your sign-in code is 482 913')

    await checkForUpdates()
    await answerBelow()
    expect(await session.answerForRoot()).toBe(0)
    page.close()
    page = await WindowPage.connect(debugging)
    await page.shows('Your sign-in code is 482 913')
    expect([version(), fetched()]).toEqual(['1.0.1', false])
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

  describe('without a key store', () => {
    beforeAll(async () => {
      page.close()
      await session.close()
      await startSession({ hasKeyStore: false })
    }, 60_000)

    test('mail is read and written on a small screen, and its links lead where they should', async () => {
      await openPage()
      await page.shows('sign-ins last for this session only.')
      await page.fill('Mail server address', new URL(mail.url).host)
      await page.click('Continue to sign in')
      await page.click('Sign in with your browser')
      expect(await signInElsewhere(await openedLink(), certificate)).toBe('200')
      await page.shows('Your sign-in code is 482 913')
      const link = 'https://elsewhere.example/a%20page?of=two%20words'
      const letter = ['Subject: The way', 'Content-Type: text/html', '', `<a href="${link}">There</a>`]
      mail.deliver(LOGIN, [`From: Cy <cy@tavro.test>`, `To: ${LOGIN}`, ...letter].join('\r\n'))
      await page.click('Cy: The way')
      await page.clickInLetter('There')
      await session.window('Open link')
      await session.press('Return')
      await until(async () => (await openedLink()) === link, link)

      await page.click('More message actions')
      await page.click('Print')
      await session.window('^Print$')
      await session.press('Return')
      const printed = join(session.folder, 'home/The way.pdf')
      await until(async () => readFileSync(printed, 'latin1').includes('/Type /Font'), 'a letter with text')

      await page.click('Compose')
      await page.fill('Recipient', LOGIN)
      await page.fill('Subject', 'Written here')
      await page.fill('Message body', 'All of it is on the screen.')
      await session.window('^Tavro')
      // The menu of the text pastes what was copied.
      await page.evaluate(`navigator.clipboard.writeText('Copied')`)
      expect(await page.evaluate('navigator.clipboard.readText()')).toBe('Copied')
      await session.clickAt(await page.placeOf('Send'))
      await until(async () => mail.sent().length, 'the letter')
    })

    test('an update brings what it needs besides', async () => {
      const next = laterRelease(installed, '1.0.2', NEEDED)
      feed.publish('1.0.2', next)
      rmSync(dirname(next), { recursive: true })
      await checkForUpdates()
      await answerBelow()
      expect(await session.answerForRoot()).toBe(0)
      expect(version()).toBe('1.0.2')
      page.close()
      page = await WindowPage.connect(debugging)
      await page.shows('Sign in with your browser')
    })
  })
})
