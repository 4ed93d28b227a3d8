import { existsSync, mkdtempSync, readdirSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { afterEach, beforeEach, describe, expect, test, vi } from 'vitest'
import { DesktopApp, type DesktopAppOptions } from './app.ts'
import type { Platform } from './platform.ts'
import { TestPlatform } from './test-platform.ts'

let directory: string
const running: DesktopApp[] = []
beforeEach(() => {
  directory = mkdtempSync(join(tmpdir(), 'tavro-profile-'))
  vi.spyOn(console, 'error').mockImplementation(() => {})
})
afterEach(async () => {
  await Promise.all(running.splice(0).map((app) => app.end()))
  vi.restoreAllMocks()
  rmSync(directory, { recursive: true, maxRetries: 5 })
})

function start(platform: TestPlatform, options: Partial<DesktopAppOptions> = {}) {
  const install = vi.fn(async () => {})
  const app = new DesktopApp({
    ...{
      platform,
      directory,
      version: '1.0.0',
      staticDir: directory,
      hidden: false,
      env: {},
      isOnly: async () => true,
      install,
    },
    ...options,
  })
  running.push(app)
  const ended = app.run()
  return { app, ended, install }
}

async function started(platform = new TestPlatform(), options?: Partial<DesktopAppOptions>) {
  const running = start(platform, options)
  await vi.waitFor(() => expect(platform.address).not.toBe(''))
  return { platform, ...running }
}

describe('the window', () => {
  test.each<[Platform['name'], number]>([
    ['win32', 200],
    ['darwin', 404],
    ['linux', 404],
  ])('on %s, the page is asked for a frame only where the system draws none', async (name, status) => {
    const { platform } = await started(new TestPlatform(name))
    expect(platform.options!.framed).toBe(status === 404)
    expect((await platform.request('/desktop/window', { action: 'maximize' })).status).toBe(status)
    expect(platform.isMaximized).toBe(status === 200)
    platform.events.fullScreen(true)
    platform.events.loaded()
    // The page looks at the mark when it is told.
    const marks = expect.stringMatching(/toggleAttribute\('data-desktop-full-screen', true\).*tavro-desktop-layout/)
    expect(platform.scripts).toEqual(status === 200 ? [marks, marks] : [])
  })

  test('closed, it stays in the tray, unless there is none or the user wants it to end', async () => {
    const { platform, ended } = await started()
    platform.events.closing()
    await vi.waitFor(() => expect(platform.isVisible).toBe(false))
    platform.tray!.onClick()
    await vi.waitFor(() => expect(platform.isVisible).toBe(true))
    platform.choose('Keep running in the tray when closed')
    await vi.waitFor(() => expect(existsSync(join(directory, 'desktop-preferences.json'))).toBe(true))
    platform.events.closing()
    expect(await ended).toEqual({ status: 0, restart: false })

    const next = await started()
    expect((await next.platform.request('/desktop/app')).body).toMatchObject({ closeToTray: false })
    next.platform.choose('Keep running in the tray when closed')
    next.platform.place = false
    next.platform.events.closing()
    expect(await next.ended).toEqual({ status: 0, restart: false })
  })

  test('unsaved text is asked about where it can be seen, and keeps the application in the tray', async () => {
    const { platform, ended } = await started()
    platform.unsaved = true
    platform.answers.set('Unsaved changes', 'Keep editing')
    platform.events.closing()
    await vi.waitFor(() => expect(platform.isVisible).toBe(false))
    platform.choose('Quit Tavro')
    await vi.waitFor(() => expect(platform.questions).toHaveLength(1))
    expect(platform.isVisible).toBe(true)
    await vi.waitFor(async () => {
      platform.events.closing()
      await vi.waitFor(() => expect(platform.isVisible).toBe(false), 100)
    })
    platform.answers.set('Unsaved changes', 'Discard changes')
    platform.choose('Quit Tavro')
    expect((await ended).status).toBe(0)
  })

  test('who opens it while it starts in the tray sees it, and while it ends gets it afterwards', async () => {
    const platform = new TestPlatform()
    const { app, ended } = start(platform, { hidden: true })
    app.open()
    await vi.waitFor(() => expect(platform.isVisible).toBe(true))
    platform.choose('Quit Tavro')
    await vi.waitFor(() => {
      app.open()
      return expect(ended).resolves.toEqual({ status: 0, restart: true })
    })
  })

  test('a lost window comes back with the mail, but not again and again', async () => {
    const { platform, ended } = await started()
    platform.address = ''
    platform.events.lost()
    await vi.waitFor(() => expect(platform.address).not.toBe(''))
    platform.events.lost()
    expect((await ended).status).toBe(1)
  })

  test('of many downloads that break off together one notice is enough', async () => {
    const { platform } = await started()
    for (let index = 0; index < 3; index++) platform.events.downloadFailed()
    expect(platform.questions.map(({ title }) => title)).toEqual(['Tavro'])
  })

  test('a running download is asked about before the end', async () => {
    const { platform, ended } = await started()
    platform.events.downloadsChanged(1)
    platform.choose('Quit Tavro')
    await vi.waitFor(() => expect(platform.questions.map(({ title }) => title)).toEqual(['Download running']))
    platform.answers.set('Download running', 'Quit Tavro')
    platform.choose('Quit Tavro')
    expect((await ended).status).toBe(0)
  })

  test('of two links at once one is asked about, and of harmful ones none', async () => {
    const { platform } = await started()
    const opened = vi.spyOn(platform, 'openLink')
    platform.answers.set('Open link', 'Open browser')
    for (const url of ['file:///etc/passwd', 'https://me:secret@site.example/', 'javascript:alert(1)'])
      platform.events.link(url)
    platform.events.link('https://one.example/')
    platform.events.link('https://two.example/')
    await vi.waitFor(() => expect(opened).toHaveBeenCalledOnce())
    expect(opened).toHaveBeenCalledWith('https://one.example/')
    expect(platform.questions).toHaveLength(1)
  })
})

describe('a start', () => {
  const problem = 'Tavro could not start'

  test.each([
    ['was emptied', 'another'],
    ['is gone', undefined],
  ])('finds a way when the key store %s: the old sign-ins are put aside', async (_, secret) => {
    const first = await started()
    await first.app.end()
    const platform = new TestPlatform()
    platform.secret = secret
    platform.answers.set(problem, 'Sign in anew')
    await started(platform)
    const [aside] = readdirSync(directory).filter((name) => name.startsWith('locked-'))
    expect(readdirSync(join(directory, aside!))).toEqual(expect.arrayContaining(['vault', 'vault-key.os']))
    const { body } = await platform.request('/desktop/settings')
    expect(body).toMatchObject({ rememberAvailable: secret !== undefined })
  })

  test('says so when it cannot write to its profile', async () => {
    const platform = new TestPlatform()
    const { ended } = start(platform, { directory: '/dev/null/profile' })
    expect((await ended).status).toBe(1)
    const message = 'Tavro cannot write to its profile, /dev/null/profile.'
    expect(platform.questions).toMatchObject([{ title: problem, message }])
  })

  test('goes without saved sign-ins where the key store takes nothing', async () => {
    const platform = new TestPlatform()
    platform.keyStore.encrypt = () => Promise.reject(new Error('Prompt dismissed'))
    await started(platform)
    expect((await platform.request('/desktop/settings')).body).toMatchObject({ rememberAvailable: false })
  })

  test('goes on when the key store is unlocked at the second try', async () => {
    const first = await started()
    await first.app.end()
    const platform = new TestPlatform()
    platform.secret = undefined
    platform.answers.set(problem, 'Try again')
    const ask = platform.ask.bind(platform)
    platform.ask = (question) => {
      platform.secret = 'secret'
      return ask(question)
    }
    await started(platform)
    expect(platform.questions).toHaveLength(1)
    expect(readdirSync(directory).some((name) => name.startsWith('locked-'))).toBe(false)
  })

  test('outlasts damaged files, and grants nothing then', async () => {
    for (const name of ['settings.json', 'permissions.json', 'desktop-preferences.json'])
      writeFileSync(join(directory, name), '{"version":1,"gra')
    const { platform } = await started()
    expect(platform.address).toBe('http://localhost/desktop/setup')
    expect(platform.options!.granted).toEqual([])
  })

  test('shows the mail to whoever has chosen a provider, and the set-up page to others', async () => {
    const first = await started()
    expect(first.platform.address).toBe('http://localhost/desktop/setup')
    const { body } = await first.platform.request('/desktop/configure', { provider: 'bridge' })
    expect(body).toEqual({ next: '/?connect=1&provider=bridge' })
    await first.app.end()
    const next = await started()
    expect(next.platform.address).toBe('http://localhost/?connect=1')
  })
})
