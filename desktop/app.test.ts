import { existsSync, mkdtempSync, readdirSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { afterEach, beforeEach, describe, expect, test, vi } from 'vitest'
import { DesktopApp, type DesktopAppOptions } from './app.ts'
import type { Platform } from './platform.ts'
import { TestPlatform } from './test-platform.ts'

let directory: string
const apps: DesktopApp[] = []
beforeEach(() => {
  directory = mkdtempSync(join(tmpdir(), 'tavro-profile-'))
  vi.spyOn(console, 'error').mockImplementation(() => {})
})
afterEach(async () => {
  await Promise.all(apps.splice(0).map((app) => app.end()))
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
      lockProfile: async () => true,
      install,
    },
    ...options,
  })
  apps.push(app)
  const ended = app.run()
  return { app, ended, install }
}

async function startAndLoad(platform = new TestPlatform(), options?: Partial<DesktopAppOptions>) {
  const running = start(platform, options)
  await vi.waitFor(() => expect(platform.address).not.toBe(''))
  return { platform, ...running }
}

describe('the window', () => {
  test.each<[Platform['name'], number]>([
    ['win32', 200],
    ['darwin', 404],
    ['linux', 404],
  ])('on %s, lets the page control the window only if the system draws no frame', async (name, status) => {
    const { platform } = await startAndLoad(new TestPlatform(name))
    expect(platform.options!.framed).toBe(status === 404)
    expect((await platform.request('/desktop/window', { action: 'maximize' })).status).toBe(status)
    expect(platform.isMaximized).toBe(status === 200)
    platform.events.fullScreen(true)
    platform.events.loaded()
    // The attribute has to change before the event.
    const statement = expect.stringMatching(/toggleAttribute\('data-desktop-full-screen', true\).*tavro-desktop-layout/)
    expect(platform.scripts).toEqual(status === 200 ? [statement, statement] : [])
  })

  test('stays in the tray when it is closed, unless there is no tray or the user has turned that off', async () => {
    const { platform, ended } = await startAndLoad()
    platform.events.closing()
    await vi.waitFor(() => expect(platform.isVisible).toBe(false))
    platform.tray!.onClick()
    await vi.waitFor(() => expect(platform.isVisible).toBe(true))
    platform.choose('Keep running in the tray when closed')
    await vi.waitFor(() => expect(existsSync(join(directory, 'desktop-preferences.json'))).toBe(true))
    platform.events.closing()
    expect(await ended).toEqual({ status: 0, restart: false })

    const next = await startAndLoad()
    expect((await next.platform.request('/desktop/app')).body).toMatchObject({ closeToTray: false })
    next.platform.choose('Keep running in the tray when closed')
    next.platform.isTrayAvailable = false
    next.platform.events.closing()
    expect(await next.ended).toEqual({ status: 0, restart: false })
  })

  test('shows the window to ask about unsaved changes, and keeps running in the tray if the user keeps them', async () => {
    const { platform, ended } = await startAndLoad()
    platform.hasUnsavedChanges = true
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

  test('shows the window when it is opened while it starts in the tray, and restarts when opened while it quits', async () => {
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

  test('opens the window again after a crash, but not after repeated crashes', async () => {
    const { platform, ended } = await startAndLoad()
    platform.address = ''
    platform.events.crashed()
    await vi.waitFor(() => expect(platform.address).not.toBe(''))
    platform.events.crashed()
    expect((await ended).status).toBe(1)
  })

  test('shows one message when several downloads fail together', async () => {
    const { platform } = await startAndLoad()
    for (let index = 0; index < 3; index++) platform.events.downloadFailed()
    expect(platform.questions.map(({ title }) => title)).toEqual(['Tavro'])
  })

  test('asks whether to stop a download before it quits', async () => {
    const { platform, ended } = await startAndLoad()
    platform.events.downloadsChanged(1)
    platform.choose('Quit Tavro')
    await vi.waitFor(() => expect(platform.questions.map(({ title }) => title)).toEqual(['Download running']))
    platform.answers.set('Download running', 'Quit Tavro')
    platform.choose('Quit Tavro')
    expect((await ended).status).toBe(0)
  })

  test('asks about only one of two simultaneous links, and ignores dangerous ones', async () => {
    const { platform } = await startAndLoad()
    const openLink = vi.spyOn(platform, 'openLink')
    platform.answers.set('Open link', 'Open browser')
    for (const url of ['file:///etc/passwd', 'https://me:secret@site.example/', 'javascript:alert(1)'])
      platform.events.link(url)
    platform.events.link('https://one.example/')
    platform.events.link('https://two.example/')
    await vi.waitFor(() => expect(openLink).toHaveBeenCalledOnce())
    expect(openLink).toHaveBeenCalledWith('https://one.example/')
    expect(platform.questions).toHaveLength(1)
  })
})

describe('startup', () => {
  const startError = 'Tavro could not start'

  test.each([
    ['has lost the key', 'another'],
    ['is no longer available', undefined],
  ])('keeps the old sign-ins and lets the user sign in again when the key store %s', async (_, secret) => {
    const first = await startAndLoad()
    await first.app.end()
    const platform = new TestPlatform()
    platform.secret = secret
    platform.answers.set(startError, 'Sign in again')
    await startAndLoad(platform)
    const [aside] = readdirSync(directory).filter((name) => name.startsWith('locked-'))
    expect(readdirSync(join(directory, aside!))).toEqual(expect.arrayContaining(['vault', 'vault-key.os']))
    const { body } = await platform.request('/desktop/settings')
    expect(body).toMatchObject({ rememberAvailable: secret !== undefined })
  })

  test('reports that it cannot write to its profile', async () => {
    const platform = new TestPlatform()
    const { ended } = start(platform, { directory: '/dev/null/profile' })
    expect((await ended).status).toBe(1)
    const message = 'Tavro cannot write to its profile folder, /dev/null/profile. Check its permissions.'
    expect(platform.questions).toMatchObject([{ title: startError, message }])
  })

  test('does not save sign-ins if the key store rejects new secrets', async () => {
    const platform = new TestPlatform()
    platform.keyStore.encrypt = () => Promise.reject(new Error('Prompt dismissed'))
    await startAndLoad(platform)
    expect((await platform.request('/desktop/settings')).body).toMatchObject({ rememberAvailable: false })
  })

  test('continues when the user unlocks the key store and tries again', async () => {
    const first = await startAndLoad()
    await first.app.end()
    const platform = new TestPlatform()
    platform.secret = undefined
    platform.answers.set(startError, 'Try again')
    const ask = platform.ask.bind(platform)
    platform.ask = (question) => {
      platform.secret = 'secret'
      return ask(question)
    }
    await startAndLoad(platform)
    expect(platform.questions).toHaveLength(1)
    expect(readdirSync(directory).some((name) => name.startsWith('locked-'))).toBe(false)
  })

  test('starts with damaged files, and then grants no permissions', async () => {
    for (const name of ['settings.json', 'permissions.json', 'desktop-preferences.json'])
      writeFileSync(join(directory, name), '{"version":1,"gra')
    const { platform } = await startAndLoad()
    expect(platform.address).toBe('http://localhost/desktop/setup')
    expect(platform.options!.permissions).toEqual([])
  })

  test('opens the setup page until the user has chosen a provider, then the mail', async () => {
    const first = await startAndLoad()
    expect(first.platform.address).toBe('http://localhost/desktop/setup')
    const { body } = await first.platform.request('/desktop/configure', { provider: 'bridge' })
    expect(body).toEqual({ next: '/?connect=1&provider=bridge' })
    await first.app.end()
    const next = await startAndLoad()
    expect(next.platform.address).toBe('http://localhost/?connect=1')
  })
})
