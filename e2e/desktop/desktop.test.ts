/*
 * Builds the desktop package, installs it with apt and drives the installed program as an ordinary
 * user. Page content is controlled through a remote debugging port, while native windows, keys,
 * notifications and the password prompt go through the desktop session. The release feed has to
 * start before the package is built, because its address and public key go into the package. The
 * tests run in order and build on each other: the sign-in, the unfinished message and the
 * installed version carry over to later tests. `session` and `page` are replaced along the way, so
 * the helpers read them at the time of the call.
 */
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
import { sampleAccounts } from '../../mailserver/samples/sample-accounts.ts'
import { type MailServer, startMailServer } from '../../mailserver/server.ts'
import { makeDesktop } from '../../tools/make-desktop.ts'
import { freePorts } from '../daemon.ts'
import { makeCertificate } from '../dovecot.ts'
import { DesktopSession, testsDesktop } from './desktop-session.ts'
import { createLaterRelease, ReleaseFeed, replaceWithForgery } from './release-feed.ts'
import { WindowPage, waitUntil } from './window-page.ts'

const execute = promisify(execFile)
const LOGIN = 'mira@tavro.test'
/**
 * The update tests publish releases relative to this one: 0.9.0 counts as older, 1.0.1 and 1.0.2
 * as newer.
 */
const VERSION = '1.0.0'
const TIMEOUT_MS = 480_000
/** A small package that isn't installed yet. */
const DEPENDENCY = 'hello'
/** If another program is installing packages, wait for it. */
const APT_OPTIONS = ['-qq', '-y', '-o', 'DPkg::Lock::Timeout=50']

/** Signs in on the mail server's page as a browser would, and returns the status of the page it is redirected to. */
async function signInWithBrowser(url: string, certificate: string): Promise<string> {
  // With `--data-urlencode`, curl sends a POST request. As the value follows a `=`, its `@` is
  // encoded and not taken for the start of a file name.
  const form = ['--data-urlencode', `login=${LOGIN}`, '--data-urlencode', 'password=tavro']
  // `--write-out` has to stay last, because both calls append its format as the next argument.
  const options = ['--silent', '--cacert', certificate, '--output', '/dev/null', '--write-out']
  // Without `--location`, curl doesn't follow the redirect but prints its target. The second call
  // then requests that address with a plain GET, without the form.
  const { stdout: back } = await execute('curl', [...options, '%{redirect_url}', ...form, url])
  return (await execute('curl', [...options, '%{http_code}', back])).stdout
}

describe.runIf(testsDesktop)('the installed application, as an ordinary user', { timeout: TIMEOUT_MS }, () => {
  let feed: ReleaseFeed
  let session: DesktopSession
  let mail: MailServer
  let certificate: string
  let packagePath: string
  let page: WindowPage
  // After an update, the tests reconnect to this same port without calling `open` again.
  let debuggingPort: number
  // A function, because `session` is assigned only in `beforeAll` and is replaced for the tests
  // without a key store.
  const profile = () => join(session.folder, 'home/.config/Tavro')
  const openedLinksPath = () => join(session.folder, 'opened')

  async function startSession(options?: Parameters<typeof DesktopSession.start>[0]): Promise<void> {
    session = await DesktopSession.start(options)
    // Like many browsers, this one writes to its standard output and reads its standard input.
    session.overrideProgram(
      'xdg-open',
      `cat; echo "$1" >> ${openedLinksPath()}; echo 'Opening in existing browser session.'`,
    )
    writeFileSync(openedLinksPath(), '')
    // The test process creates this file after the session's last change of ownership, so the
    // user's `xdg-open` could not append to it otherwise. The mode is set separately because the
    // umask would limit it at creation.
    chmodSync(openedLinksPath(), 0o666)
  }
  async function open(...args: string[]): Promise<void> {
    ;[debuggingPort] = (await freePorts(1)) as [number]
    // The session starts programs with an empty environment, so variables of the test process
    // don't reach them. The extra certificate makes Node accept the test mail server's TLS
    // connection.
    session.start('tavro', args, {
      QTWEBENGINE_REMOTE_DEBUGGING: String(debuggingPort),
      NODE_EXTRA_CA_CERTS: certificate,
    })
  }
  async function openPage(...args: string[]): Promise<void> {
    await open(...args)
    page = await WindowPage.connect(debuggingPort)
  }
  /** Returns the last address that was opened in the default browser. */
  function lastOpenedLink(): Promise<string> {
    // The file keeps all links of a session, so an earlier one is returned at once. A caller that
    // expects a new link has to compare it, as the test with the mail link does.
    return waitUntil(async () => readFileSync(openedLinksPath(), 'utf8').trim().split('\n').at(-1), 'the browser')
  }
  async function quit(): Promise<void> {
    page.close()
    await session.focusWindow('^Tavro$')
    await session.press('ctrl+q')
    // The key press returns before the application has ended. Starting it again too early would
    // only show the window of the running instance.
    await waitUntil(async () => !existsSync(join(profile(), 'instance')), 'the application to quit')
  }

  beforeAll(async () => {
    feed = await ReleaseFeed.start()
    const folder = mkdtempSync(join(tmpdir(), 'tavro-certificate-'))
    certificate = join(folder, 'certificate.pem')
    const cert = makeCertificate(folder)
    // `mkdtempSync` creates a folder that only its owner can enter. The capital `X` adds the
    // execute permission to directories, but not to plain files such as the certificate.
    execFileSync('chmod', ['-R', 'a+rX', folder])
    const tls = { key: readFileSync(`${folder}/key.pem`, 'utf8'), cert }
    mail = await startMailServer({ accounts: sampleAccounts(new Date()), rateLimits: false, tls })

    packagePath = await makeDesktop({ feed: feed.address, publicKey: feed.publicKey, version: VERSION })
    // An earlier run may have left a newer version, or the same version built for another feed
    // key. apt would refuse the first without `--allow-downgrades`, and skip the second without
    // `--reinstall`.
    execFileSync('apt-get', ['install', ...APT_OPTIONS, '--allow-downgrades', '--reinstall', packagePath], {
      stdio: 'ignore',
    })
    await startSession()
  }, 600_000)
  afterAll(async () => {
    // If `beforeAll` fails halfway, some of these were never assigned.
    await session?.close()
    await mail?.close()
    feed?.close()
    // The dependency is removed too, so that the next run can again check that an update installs
    // it.
    execFileSync('apt-get', ['remove', ...APT_OPTIONS, 'tavro', DEPENDENCY], { stdio: 'ignore' })
    expect(existsSync('/opt/tavro-desktop/desktop')).toBe(false)
  }, 60_000)

  afterEach(async ({ task }) => {
    // The names of the result files are fixed, so if several tests fail, those of the last failure
    // remain.
    if (task.result?.state !== 'fail') return
    mkdirSync('test-results', { recursive: true })
    await session.screenshot('test-results/desktop.png')
    copyFileSync(session.log, 'test-results/desktop.log')
  })

  test('asks for the mail server at the first start, and signs in through the default browser', async () => {
    await openPage()
    await page.fill('Mail server address', 'http://mail.example.com')
    await page.click('Continue to sign in')
    await page.waitForText('Use an HTTPS address without credentials, query or fragment.')
    await page.fill('Mail server address', mail.url)
    await page.click('Continue to sign in')
    await page.click('Sign in with your browser')
    await page.waitForText('Finish signing in in your browser.')
    const url = await lastOpenedLink()
    const callback = new URL(new URL(url).searchParams.get('redirect_uri')!)
    // A callback with the wrong state is refused, and must not use up the pending sign-in: the
    // real one below still has to succeed.
    expect((await fetch(`${callback}?code=x&state=wrong`)).status).toBe(400)
    expect(await signInWithBrowser(url, certificate)).toBe('200')
    await page.waitForText('Your sign-in code is 482 913')
    // The back button of a mouse does the same.
    const back = `(history.back(), new Promise((wait) => setTimeout(() => wait(location.pathname), 1000)))`
    // `history.back()` returns before the page changes, so the path is read a second later.
    expect(await page.evaluate(back)).toBe('/')
  })

  test('rejects other clients of the local server, and stores no secret', async () => {
    // `ss` shows the names of processes only to their owner.
    const output = await session.run('ss', '-ltnpH')
    const ports = Array.from(output.matchAll(/127\.0\.0\.1:(\d+) .*\(\("(?:node|Main)/g), ([, port]) => port)
    // A port that doesn't speak HTTP counts as 0.
    const statuses = await Promise.all(
      ports.map((port) =>
        fetch(`http://127.0.0.1:${port}/desktop/settings`).then(
          ({ status }) => status,
          () => 0,
        ),
      ),
    )
    // Without this line, the test would also pass if no port had been found: at least one has to
    // refuse the request.
    expect(statuses).toContain(403)
    expect(statuses).not.toContain(200)
    // A string as the body makes `fetch` send it as `text/plain`. The request comes from the
    // application's own page, so it is refused for its type (400) and not for its sender (403).
    const postWithoutJson = `fetch('/desktop/configure', { method: 'POST', body: '{}' }).then(({ status }) => status)`
    expect(await page.evaluate(postWithoutJson)).toBe(400)
    // `-a` searches binary files as well. grep exits with 1 if nothing matches, which would throw
    // here, so the test relies on a match in the `browser` folder, which the filter below leaves
    // out.
    const matchingFiles = execFileSync('grep', ['-rlaE', 'tavro-desktop|mira@tavro', profile()], {
      encoding: 'utf8',
    }).split('\n')
    expect(matchingFiles.filter((path) => path && !path.includes('/browser/'))).toEqual([])
    // Command lines are visible to other users of the system, so the name must not appear in any
    // of them.
    expect(execFileSync('ps', ['-eo', 'args'], { encoding: 'utf8' })).not.toMatch(/x-tavro-desktop/i)
  })

  test('shows the same mailbox and settings after a restart, with another port', async () => {
    // Browsers keep `localStorage` per origin, which includes the port. With a new port, the value
    // survives only if the application carries it over.
    await page.evaluate(`localStorage.setItem('tavro:workspace-style', 'ember')`)
    await quit()
    await openPage('--background')
    await page.waitForText('Your sign-in code is 482 913')
    expect(await session.isVisible('^Tavro')).toBe(false)
    // Starting the application again shows its window.
    session.start('tavro', [])
    await session.focusWindow('^Tavro')
    expect(await page.evaluate(`document.body.dataset.concept`)).toBe('ember')
  })

  test('notifies the user of new mail while the window is closed, and opens it on a click', async () => {
    await page.click('Notifications')
    await page.click('Delivery settings')
    await page.click('Turn notifications on')
    await session.focusWindow('^Tavro$')
    await session.press('Tab', 'Return')
    await page.click('Show notification details')
    await page.click('Close notifications')
    await session.closeWindow()
    const subject = 'Lunch & <b>more</b>'
    mail.deliver(LOGIN, `From: Cy <cy@tavro.test>\r\nTo: ${LOGIN}\r\nSubject: ${subject}\r\n\r\nAt noon?`)
    await waitUntil(async () => Number(await session.run('dunstctl', 'count', 'displayed')) > 0, 'a notification')
    // Invokes the notification's action, as a click on it would.
    await session.run('dunstctl', 'action')
    await session.focusWindow('^Tavro$')
    await page.waitForText('At noon?')
    await waitUntil(
      async () => Number(await session.run('dunstctl', 'count', 'displayed')) === 0,
      'the notification to close',
    )
  })

  test('keeps running in the tray, and shows the window to ask about unsaved changes', async () => {
    await page.click('Compose')
    await page.fill('Message body', 'Half a message')
    // Makes the browser engine ask before it leaves the page. The handler and the draft stay in
    // place, and the update test later expects the same question.
    await page.evaluate(`window.addEventListener('beforeunload', (event) => event.preventDefault())`)
    await session.closeWindow()
    // Starting the application again shows its window.
    session.start('tavro', [])
    await session.focusWindow('^Tavro')
    await session.press('ctrl+q')
    await session.focusWindow('Unsaved changes')
    await session.press('Escape')
    expect(
      await page.evaluate(`document.querySelector('.composer textarea, .composer [contenteditable]') !== null`),
    ).toBe(true)
    expect(await session.isVisible('^Tavro')).toBe(true)
  })

  test('opens only web links, and only after a confirmation', async () => {
    const before = readFileSync(openedLinksPath(), 'utf8')
    // `void` keeps the window object out of the result. This link comes first, so if it were
    // opened as well, the exact comparison at the end would fail.
    await page.evaluate(`void window.open('file:///etc/passwd')`)
    await page.evaluate(`void window.open('https://elsewhere.example/a%20page')`)
    await session.focusWindow('Open link')
    expect(readFileSync(openedLinksPath(), 'utf8')).toBe(before)
    await session.press('Return')
    await waitUntil(async () => readFileSync(openedLinksPath(), 'utf8') !== before, 'the browser')
    expect(readFileSync(openedLinksPath(), 'utf8').slice(before.length).trim()).toBe(
      'https://elsewhere.example/a%20page',
    )
  })

  test('reports a download that cannot be saved, and keeps no part of it', async () => {
    // A full disk, on which only root can make room.
    const disk = join(session.folder, 'disk')
    mkdirSync(disk)
    execFileSync('mount', ['-t', 'tmpfs', '-o', 'size=64k,mode=777', 'tmpfs', disk])
    try {
      // The page's first script serves as the download. It has to be larger than the 64 KiB of the
      // disk, or saving it would succeed.
      const script = await page.evaluate<string>('document.scripts[0].src')
      await page.evaluate(
        `Object.assign(document.createElement('a'), { href: '${script}', download: 'film.bin' }).click()`,
      )
      await session.focusWindow('^Save from Tavro')
      await session.run('xdotool', 'type', join(disk, 'film.bin'))
      await session.press('Return')
      await answerNotice()
      expect(readdirSync(disk)).toEqual([])
    } finally {
      // The folder can't be deleted at the end of the session while something is mounted in it.
      execFileSync('umount', [disk])
    }
  })

  const version = () => /^Version: (.*)$/m.exec(execFileSync('dpkg', ['--status', 'tavro'], { encoding: 'utf8' }))?.[1]

  async function checkForUpdates(logText = ''): Promise<void> {
    await page.evaluate(
      `fetch('/desktop/action', { method: 'POST', headers: { 'content-type': 'application/json' }, body: '{"action":"updates"}' })`,
    )
    // An empty text is found at once, so without an argument this doesn't wait. The log is never
    // emptied, so each text has to be new to it.
    await waitUntil(async () => readFileSync(session.log, 'utf8').includes(logText), logText)
    await session.dismissDialogs('^Updates')
  }

  // The notice takes its height from the page. With a window of 700 pixels and a page of 640, the
  // difference of 60 counts as a notice.
  const isNoticeVisible = () => page.evaluate<boolean>('outerHeight - innerHeight > 50')

  /**
   * Clicks the last button of the notice below the page. Checks that keys don't press it while the user is typing.
   */
  async function answerNotice(): Promise<void> {
    await waitUntil(isNoticeVisible, 'the notice')
    await session.focusWindow('^Tavro')
    // Otherwise, the keys could press a button of the page, for example one that opens a reply.
    await page.evaluate('document.activeElement.blur()')
    await session.press('space', 'Return')
    expect(await isNoticeVisible()).toBe(true)
    // The point lies 20 pixels below the page and 50 from its right edge: for a page of 1000 ×
    // 600, that is (950, 620).
    await session.clickAt(await page.evaluate('({ x: innerWidth - 50, y: innerHeight + 20 })'))
  }

  test('installs only updates with a valid signature', async () => {
    const next = createLaterRelease(packagePath, '1.0.1')
    // Gives `false` only if the folder doesn't exist. An empty folder gives `[]`, which fails the
    // checks below.
    const downloads = () => existsSync(join(profile(), 'updates')) && readdirSync(join(profile(), 'updates'))
    // Signed with a key that doesn't belong to the feed, so the description itself is rejected.
    feed.publish('1.0.1', next, {}, generateKeyPairSync('ed25519').privateKey)
    await checkForUpdates('The signature of the release is invalid.')
    feed.publish('0.9.0', next)
    await checkForUpdates()
    // Here the signature is valid, but the hash in the signed description is wrong, so the
    // mismatch shows only once the package is downloaded.
    feed.publish('1.0.1', next, { sha256: '0'.repeat(64) })
    await checkForUpdates('The download does not match its signature.')
    await answerNotice()
    await waitUntil(async () => !(await isNoticeVisible()), 'the notice to close')
    // The user can go on writing.
    expect(await page.evaluate('document.hasFocus()')).toBe(true)
    expect(downloads()).toBe(false)

    feed.publish('1.0.1', next)
    // The feed keeps the content in memory, so it can still serve the package.
    rmSync(dirname(next), { recursive: true })
    await checkForUpdates()
    await answerNotice()
    // The draft from the tray test is still open. Escape cancelled the question there; Tab and
    // Return choose to go on.
    await session.focusWindow('Unsaved changes')
    await session.press('Tab', 'Return')
    // Other programs of the user can replace the package while the password prompt is open.
    const exitStatus = await session.answerPasswordPrompt(([, path]) => {
      replaceWithForgery(path!)
      return true
    })
    // The command really ran, with the forged package in place of the downloaded one, and has to
    // fail by itself and leave the installed version as it was.
    expect([exitStatus, version()]).toEqual([1, VERSION])
    page.close()
    await session.dismissDialogs('^Updates')
    page = await WindowPage.connect(debuggingPort)
    await page.waitForText('Your sign-in code is 482 913')

    await checkForUpdates()
    await answerNotice()
    expect(await session.answerPasswordPrompt()).toBe(0)
    page.close()
    page = await WindowPage.connect(debuggingPort)
    await page.waitForText('Your sign-in code is 482 913')
    expect([version(), downloads()]).toEqual(['1.0.1', false])
  })

  test('keeps the old sign-ins and lets the user sign in again when the key store has lost the key', async () => {
    page.close()
    await session.focusWindow('^Tavro')
    await session.press('ctrl+q')
    await waitUntil(async () => !existsSync(join(profile(), 'instance')), 'the application to quit')
    await session.clearKeyStore()
    // `openPage` would wait for the page, but the error window has to be answered first.
    await open()
    await session.focusWindow('Tavro could not start')
    await session.press('Tab', 'Tab', 'Return')
    page = await WindowPage.connect(debuggingPort)
    await page.waitForText('Connect your mailbox')
    // The sign-ins that can't be decrypted are set aside under a new name, not deleted.
    expect(readdirSync(profile()).some((name) => name.startsWith('locked-'))).toBe(true)
  })

  describe('without a key store', () => {
    beforeAll(async () => {
      page.close()
      // Both sessions use the same system user, and `close` kills all of that user's processes.
      // The old session therefore has to end before the new one starts.
      await session.close()
      await startSession({ hasKeyStore: false })
    }, 60_000)

    test('reads, prints and writes mail on a small screen, and opens links with their exact address', async () => {
      await openPage()
      await page.waitForText('sign-ins last for this session only.')
      // Only host and port, without a scheme: the application has to add `https` itself.
      await page.fill('Mail server address', new URL(mail.url).host)
      await page.click('Continue to sign in')
      await page.click('Sign in with your browser')
      expect(await signInWithBrowser(await lastOpenedLink(), certificate)).toBe('200')
      await page.waitForText('Your sign-in code is 482 913')
      const link = 'https://elsewhere.example/a%20page?of=two%20words'
      const lines = ['Subject: The way', 'Content-Type: text/html', '', `<a href="${link}">There</a>`]
      mail.deliver(LOGIN, [`From: Cy <cy@tavro.test>`, `To: ${LOGIN}`, ...lines].join('\r\n'))
      await page.click('Cy: The way')
      await page.clickInMessage('There')
      await session.focusWindow('Open link')
      await session.press('Return')
      await waitUntil(async () => (await lastOpenedLink()) === link, link)

      await page.click('More message actions')
      await page.click('Print')
      await session.focusWindow('^Print$')
      await session.press('Return')
      const printed = join(session.folder, 'home/The way.pdf')
      // The file can exist before it is complete, so its content is checked. `latin1` maps each
      // byte to one character, and a font entry shows that the text was not printed as a picture.
      await waitUntil(async () => readFileSync(printed, 'latin1').includes('/Type /Font'), 'the text in the PDF file')

      await page.click('Compose')
      await page.fill('Recipient', LOGIN)
      await page.fill('Subject', 'Written here')
      await page.fill('Message body', 'All of it is on the screen.')
      await session.focusWindow('^Tavro')
      // The context menu of the message text can paste from the clipboard.
      await page.evaluate(`navigator.clipboard.writeText('Copied')`)
      expect(await page.evaluate('navigator.clipboard.readText()')).toBe('Copied')
      // A real click at the button's position, which reaches it only if it lies within the small
      // screen.
      await session.clickAt(await page.centerOf('Send'))
      await waitUntil(async () => mail.sent().length, 'the message to be sent')
    })

    test('installs the dependencies of an update', async () => {
      const next = createLaterRelease(packagePath, '1.0.2', DEPENDENCY)
      feed.publish('1.0.2', next)
      rmSync(dirname(next), { recursive: true })
      await checkForUpdates()
      await answerNotice()
      expect(await session.answerPasswordPrompt()).toBe(0)
      expect(version()).toBe('1.0.2')
      page.close()
      page = await WindowPage.connect(debuggingPort)
      // Without a key store, the sign-in doesn't outlast the restart, so the user has to sign in
      // again instead of seeing the mailbox.
      await page.waitForText('Sign in with your browser')
    })
  })
})
