import { constants } from 'node:fs'
import { access, mkdir } from 'node:fs/promises'
import { join } from 'node:path'
import { isObject } from '../shared/lib/json.ts'
import { readIfThere, writeWhole } from './files.ts'
import { Permissions } from './permissions.ts'
import type { AppWindow, MenuItem, Platform, Question } from './platform.ts'
import { externalUrl, sameOrigin } from './policy.ts'
import { CAPABILITY, type DesktopRuntime, type DesktopRuntimeOptions, ORIGIN, startDesktop } from './runtime/runtime.ts'
import { readSettings } from './runtime/settings-file.ts'
import type { FetchedPackage, ReleaseSource } from './updates/release.ts'
import { updatePolicy } from './updates/update-policy.ts'
import { Updater } from './updates/updater.ts'
import { LockedVault, putVaultAside, vaultKey } from './vault-key.ts'

export interface DesktopAppOptions {
  platform: Platform
  /** The profile. */
  directory: string
  version: string
  staticDir: string
  /** Started in the tray. */
  hidden: boolean
  /** Of an installed copy; absent when it runs from its sources. */
  packageType?: string
  releases?: ReleaseSource
  /** Whether no other one works with the profile. That one has been told then. */
  isOnly(): Promise<boolean>
  /** Puts a package in the place of this one; fails when the user or the system refuses, and changes nothing then. */
  install(update: FetchedPackage): Promise<void>
  env?: Record<string, string | undefined>
  fetcher?: DesktopRuntimeOptions['fetcher']
  bridgeConnect?: DesktopRuntimeOptions['bridgeConnect']
}

/** How the application ended, and whether somebody wants it again. */
export interface Ending {
  status: number
  restart: boolean
}

const PREFERENCES = 'desktop-preferences.json'
const TOUCH_TIMEOUT = 5000
/** A window that is lost again so soon would be lost again and again. */
const SOON = 60_000
const LONGEST_SHOWN = 500
const SETUP = `${ORIGIN}/desktop/setup`

/** The application around the page: its window, its place beside the clock, and its end. */
export class DesktopApp {
  readonly #options: DesktopAppOptions
  readonly #platform: Platform
  readonly #end = Promise.withResolvers<Ending>()
  #window?: AppWindow
  #runtime?: DesktopRuntime
  #permissions?: Permissions
  #updater?: Updater
  #closeToTray = true
  #isFullScreen = false
  #downloads = 0
  /** When the window was lost last. */
  #lost = 0
  /** The user wants to end it: closing the window then really closes it. */
  #quitting = false
  #closing = false
  #restart = false
  #linkAsked = false
  #failureTold = false
  /** It is to be seen: it was not started in the tray, or somebody has opened it since. */
  #isWanted: boolean

  constructor(options: DesktopAppOptions) {
    this.#options = options
    this.#platform = options.platform
    this.#isWanted = !options.hidden
  }

  /** Runs until the application ends. */
  async run(): Promise<Ending> {
    try {
      await this.#start()
    } catch (error) {
      await this.#failed(error)
    }
    return this.#end.promise
  }

  /** Somebody opens the application, which is there already. */
  open(): void {
    // Whoever opens it while it ends gets it afterwards.
    if (this.#closing) this.#restart = true
    else this.showWindow()
  }

  showWindow = (): void => {
    this.#isWanted = true
    this.#window?.show()
  }

  /** Ends it, after the page was asked. */
  async quit(): Promise<void> {
    if (this.#closing || !this.#window) return this.end()
    if (this.#downloads > 0 && !(await this.#mayStopDownloads())) return this.#stay()
    this.#quitting = true
    // The page asks only where there is something to lose.
    this.#window?.close()
  }

  /** Ends it without a question: nobody is there to answer. What the server is still writing gets done. */
  async end(status = 0): Promise<void> {
    if (this.#closing) return
    this.#closing = true
    this.#updater?.stop()
    await this.#runtime?.close()
    await this.#platform.close()
    // The system asks for a password then, so only when the user has ended it.
    if (this.#quitting && this.#updater?.ready) await this.#install(this.#updater.ready)
    this.#end.resolve({ status, restart: this.#restart })
  }

  async #start(): Promise<void> {
    const { directory, staticDir, fetcher, bridgeConnect } = this.#options
    const platform = this.#platform
    await makeProfile(directory)
    if (!(await this.#options.isOnly())) return this.end()
    this.#closeToTray = await readCloseToTray(directory)
    const sessionKey = await this.#unlock()
    const runtime = await startDesktop({
      directory,
      staticDir,
      sessionKey,
      fetcher,
      bridgeConnect: bridgeConnect,
      openBrowser: (url) => platform.openLink(url),
      showWindow: this.showWindow,
      windowControls: platform.name === 'win32' ? this.#windowControls() : undefined,
      appSettings: {
        read: async () => ({
          version: this.#options.version,
          closeToTray: this.#closeToTray,
          hasTray: await platform.hasTray(),
          platform: platform.name,
        }),
        setCloseToTray: (value) => this.#setCloseToTray(value),
        run: (action) => this.#run(action),
      },
    })
    this.#runtime = runtime
    this.#permissions = await Permissions.open(directory, ORIGIN, platform)
    this.#updater = this.#makeUpdater()
    if (platform.name === 'darwin') touchMailServer(directory, fetcher).catch(() => {})
    await this.#draw(runtime)
    if (!(await platform.hasTray())) console.error('Tray unavailable: there is no place for its icon.')
  }

  async #draw(runtime: DesktopRuntime): Promise<void> {
    this.#downloads = 0
    this.#window = await this.#openWindow(runtime)
    this.#showMenus()
    await this.#window?.load(runtime.configured ? `${ORIGIN}/?connect=1` : SETUP)
    if (this.#isWanted) this.#window?.show()
  }

  /** The key to the saved sign-ins. When it cannot be had, the user decides how to go on. */
  async #unlock(): Promise<Buffer | undefined> {
    const { directory } = this.#options
    for (;;) {
      try {
        return await vaultKey(directory, this.#platform.keyStore)
      } catch (error) {
        if (!(error instanceof LockedVault)) throw error
        const { button } = await this.#platform.ask({
          kind: 'error',
          title: 'Tavro could not start',
          message: error.message,
          detail:
            'Unlock the key store of this computer and try again, or sign in anew. The saved sign-ins are then put aside, not deleted.',
          buttons: ['Quit', 'Sign in anew', 'Try again'],
          chosen: 2,
          escape: 0,
        })
        if (button === 0) throw error
        if (button === 1) await putVaultAside(directory, new Date())
      }
    }
  }

  #openWindow({ port, capability }: DesktopRuntime): Promise<AppWindow> {
    const platform = this.#platform
    const options = {
      origin: ORIGIN,
      port,
      header: [CAPABILITY, capability] as [string, string],
      storage: join(this.#options.directory, 'browser'),
      framed: platform.name !== 'win32',
      granted: this.#permissions!.granted,
    }
    return platform.openWindow(options, {
      closing: () => this.#windowClosing(),
      closed: () => this.#windowClosed(),
      lost: () => void this.#windowLost(),
      quit: () => void this.quit(),
      link: (url) => this.#openOutside(url),
      leaving: () => this.#mayLeave(),
      permission: (request) => this.#permissions!.request(request),
      download: async (url) => sameOrigin(url.replace(/^blob:/, ''), ORIGIN),
      downloadsChanged: (running) => {
        this.#downloads = running
      },
      downloadFailed: () => void this.#downloadFailed(),
      fullScreen: (on) => {
        this.#isFullScreen = on
        this.#markFullScreen()
      },
      loaded: () => this.#markFullScreen(),
    })
  }

  async #windowClosing(): Promise<void> {
    const staysInTray = !this.#quitting && this.#closeToTray && (await this.#platform.hasTray())
    if (staysInTray) this.#hideWindow()
    else await this.quit()
  }

  #windowClosed(): void {
    this.#window = undefined
    this.end()
  }

  #hideWindow(): void {
    this.#isWanted = false
    this.#window?.hide()
  }

  /** The mail goes on in a new one. */
  async #windowLost(): Promise<void> {
    this.#window = undefined
    if (this.#closing) return
    console.error('The window was lost: the program that draws it has ended.')
    const isAgain = Date.now() - this.#lost < SOON
    this.#lost = Date.now()
    if (isAgain) return this.end(1)
    await this.#draw(this.#runtime!).catch((error) => this.#failed(error))
  }

  /** The user wants to go on after all. */
  #stay(): void {
    this.#quitting = false
    this.#restart = false
  }

  async #install(update: FetchedPackage): Promise<void> {
    try {
      await this.#options.install(update)
    } catch (error) {
      console.error(`The update was not installed: ${(error as Error).message}`)
      const detail = `You still have version ${this.#options.version}. Tavro will offer the update again.`
      const message = 'The update was not installed.'
      await this.#platform.ask({ kind: 'error', title: 'Updates', message, detail, buttons: ['OK'] }).catch(() => {})
      await this.#platform.close()
    }
  }

  async #failed(error: unknown): Promise<void> {
    const message = error instanceof Error && error.message ? error.message : 'Reopen Tavro to try again.'
    const question = { kind: 'error', title: 'Tavro could not start', message, buttons: ['OK'] } satisfies Question
    // The user has just been told that, and has chosen to end.
    const isTold =
      error instanceof LockedVault || (!this.#options.hidden && (await this.#platform.ask(question).catch(() => false)))
    if (!isTold) console.error(`Desktop startup failed: ${message}`)
    await this.end(1)
  }

  async #mayLeave(): Promise<boolean> {
    // It may be hidden in the tray, and the question with it.
    this.showWindow()
    const { button } = await this.#platform.ask({
      title: 'Unsaved changes',
      message: 'Leave this view and discard unsaved changes?',
      buttons: ['Keep editing', 'Discard changes'],
      chosen: 0,
      escape: 0,
    })
    if (button !== 1) this.#stay()
    return button === 1
  }

  async #mayStopDownloads(): Promise<boolean> {
    this.showWindow()
    const { button } = await this.#platform.ask({
      title: 'Download running',
      message: 'Quit Tavro and stop the download?',
      buttons: ['Keep downloading', 'Quit Tavro'],
      chosen: 0,
      escape: 0,
    })
    return button === 1
  }

  /** Without a network all of them fail: their notices would cover the page. */
  async #downloadFailed(): Promise<void> {
    if (this.#failureTold) return
    this.#failureTold = true
    const message = 'The download was interrupted. Try downloading it again.'
    await this.#platform.ask({ kind: 'error', title: 'Tavro', message, buttons: ['OK'], isUnasked: true })
    this.#failureTold = false
  }

  async #openOutside(value: string): Promise<void> {
    const url = externalUrl(value)
    if (!url || this.#linkAsked) return
    this.#linkAsked = true
    try {
      const { button } = await this.#platform.ask({
        title: 'Open link',
        message: 'Open this link in your browser?',
        // With a very long one the buttons would lie below the screen.
        detail: url.length > LONGEST_SHOWN ? `${url.slice(0, LONGEST_SHOWN)}…` : url,
        buttons: ['Cancel', 'Open browser'],
        chosen: 1,
        escape: 0,
      })
      if (button === 1) this.#platform.openLink(url)
    } finally {
      this.#linkAsked = false
    }
  }

  async #resetPermissions(): Promise<void> {
    this.showWindow()
    const { button } = await this.#platform.ask({
      title: 'Reset app permissions',
      message: 'Ask again before allowing notifications or location?',
      buttons: ['Cancel', 'Reset permissions'],
      chosen: 0,
      escape: 0,
    })
    if (button !== 1) return
    this.#window?.resetPermissions()
    try {
      await this.#permissions!.reset()
      this.#window?.run("window.dispatchEvent(new Event('tavro-notification-preferences'))")
    } catch {
      const message = 'Permissions could not be reset. Try again.'
      await this.#platform.ask({ kind: 'error', title: 'Reset app permissions', message, buttons: ['OK'] })
    }
  }

  async #setCloseToTray(value: boolean): Promise<void> {
    this.#closeToTray = value
    this.#showMenus()
    await writeWhole(join(this.#options.directory, PREFERENCES), JSON.stringify({ closeToTray: value })).catch(
      ({ message }) => console.error(`Preferences could not be saved: ${message}`),
    )
  }

  #showMenus(): void {
    const separator: MenuItem = { kind: 'separator' }
    const quit: MenuItem = { kind: 'action', label: 'Quit Tavro', shortcut: 'Ctrl+Q', run: () => void this.quit() }
    const closeToTray: MenuItem = {
      kind: 'action',
      label: 'Keep running in the tray when closed',
      checked: this.#closeToTray,
      run: (checked) => void this.#setCloseToTray(checked),
    }
    const open: MenuItem = { kind: 'action', label: 'Open Tavro', run: this.showWindow }
    const actions = this.#appActions()
    this.#platform.setMenu([
      { title: 'Tavro', items: [...actions, closeToTray, separator, quit] },
      { title: 'Edit', items: roles('undo', 'redo', 'cut', 'copy', 'paste', 'selectAll') },
      {
        title: 'View',
        items: [...roles('reload', 'resetZoom', 'zoomIn', 'zoomOut'), separator, ...roles('fullScreen')],
      },
    ])
    this.#platform.showTray({
      tooltip: 'Tavro',
      menu: [open, separator, ...actions, separator, closeToTray, separator, quit],
      onClick: () => void this.#toggleWindow(),
    })
  }

  #appActions(): MenuItem[] {
    const openSetup = () => {
      this.showWindow()
      this.#window?.load(SETUP)
    }
    return [
      { kind: 'action', label: 'Check for updates', run: () => void this.#updater?.check() },
      { kind: 'action', label: 'Mail server settings', run: openSetup },
      { kind: 'action', label: 'Reset app permissions', run: () => void this.#resetPermissions() },
    ]
  }

  async #toggleWindow(): Promise<void> {
    if (await this.#window?.isActive()) this.#hideWindow()
    else this.showWindow()
  }

  #windowControls(): NonNullable<DesktopRuntimeOptions['windowControls']> {
    return {
      state: async () => ({ maximized: (await this.#window?.isMaximized()) ?? false }),
      act: async (action) => {
        if (action === 'close') await this.#windowClosing()
        else if (action === 'minimize' || action === 'maximize') this.#window?.act(action)
      },
    }
  }

  /** Only where the page draws the frame does it need to know. */
  #markFullScreen(): void {
    if (this.#platform.name !== 'win32') return
    const mark = `document.documentElement.toggleAttribute('data-desktop-full-screen', ${this.#isFullScreen})`
    this.#window?.run(`${mark}; window.dispatchEvent(new Event('tavro-desktop-layout'))`)
  }

  #run(action: 'updates' | 'permissions' | 'restart'): void {
    if (action === 'updates') this.#updater?.check()
    else if (action === 'permissions') this.#resetPermissions()
    else this.#startAgain()
  }

  #startAgain(): void {
    this.#restart = true
    this.quit()
  }

  #makeUpdater(): Updater {
    const { platform, packageType, releases, version, directory, hidden, env = process.env } = this.#options
    const packaged = packageType !== undefined
    return new Updater({
      platform,
      policy: updatePolicy({ packaged, hidden, env, platform: platform.name, packageType }),
      source: releases,
      kind: env.APPIMAGE ? 'appimage' : (packageType ?? platform.name),
      version,
      directory: join(directory, 'updates'),
      restart: () => this.#startAgain(),
    })
  }
}

function roles(...names: Extract<MenuItem, { kind: 'role' }>['role'][]): MenuItem[] {
  return names.map((role) => ({ kind: 'role', role }))
}

async function makeProfile(directory: string): Promise<void> {
  try {
    await mkdir(directory, { recursive: true, mode: 0o700 })
    await access(directory, constants.W_OK)
  } catch (error) {
    throw new Error(`Tavro cannot write to its profile, ${directory}.`, { cause: error })
  }
}

/** macOS asks whether an application may use the local network when it first does: better now than during a sign-in. */
async function touchMailServer(directory: string, fetcher: DesktopAppOptions['fetcher'] = fetch): Promise<void> {
  const { server } = await readSettings(directory)
  const signal = AbortSignal.timeout(TOUCH_TIMEOUT)
  if (server) await fetcher(server.sessionUrl, { method: 'HEAD', redirect: 'manual', signal })
}

async function readCloseToTray(directory: string): Promise<boolean> {
  try {
    const saved: unknown = JSON.parse((await readIfThere(join(directory, PREFERENCES))) ?? '{}')
    return !(isObject(saved) && saved.closeToTray === false)
  } catch {
    return true
  }
}
