import { constants } from 'node:fs'
import { access, mkdir } from 'node:fs/promises'
import { join } from 'node:path'
import { isObject } from '../shared/lib/json.ts'
import { readFileIfExists, writeFileAtomically } from './files.ts'
import { Permissions } from './permissions.ts'
import type { AppWindow, MenuItem, Platform, Question } from './platform.ts'
import { externalUrl, sameOrigin } from './policy.ts'
import {
  CAPABILITY_HEADER,
  type DesktopRuntime,
  type DesktopRuntimeOptions,
  ORIGIN,
  startDesktop,
} from './runtime/runtime.ts'
import { readSettings } from './runtime/settings-file.ts'
import type { DownloadedPackage, ReleaseSource } from './updates/release.ts'
import { updatePolicy } from './updates/update-policy.ts'
import { Updater } from './updates/updater.ts'
import { LockedVaultError, loadVaultKey, setVaultAside } from './vault-key.ts'

export interface DesktopAppOptions {
  platform: Platform
  /** The profile directory. */
  directory: string
  version: string
  staticDir: string
  /** Whether the application was started in the tray, without a window. */
  hidden: boolean
  /** Undefined when the application runs from its sources. */
  packageType?: string
  releases?: ReleaseSource
  /** Returns false if another instance is using the profile. That instance then shows its window. */
  lockProfile(): Promise<boolean>
  /** Installs an update. Rejects, without having changed anything, if the user or the system refuses. */
  install(update: DownloadedPackage): Promise<void>
  env?: Record<string, string | undefined>
  fetcher?: DesktopRuntimeOptions['fetcher']
  bridgeConnect?: DesktopRuntimeOptions['bridgeConnect']
}

/** The exit status, and whether to start the application again. */
export interface ExitResult {
  status: number
  restart: boolean
}

const PREFERENCES_FILE = 'desktop-preferences.json'
const NETWORK_PROMPT_TIMEOUT_MS = 5000
/** If the window crashes twice within this time, opening it again wouldn't help. */
const CRASH_LOOP_MS = 60_000
const MAX_SHOWN_LINK_LENGTH = 500
const SETUP_URL = `${ORIGIN}/desktop/setup`

/** The desktop application: its window, menus and tray icon, and how it starts and quits. */
export class DesktopApp {
  readonly #options: DesktopAppOptions
  readonly #platform: Platform
  readonly #exitResult = Promise.withResolvers<ExitResult>()
  #window?: AppWindow
  #runtime?: DesktopRuntime
  #permissions?: Permissions
  #updater?: Updater
  #closeToTray = true
  #isFullScreen = false
  #downloads = 0
  /** When the window last crashed, in milliseconds. */
  #lastCrash = 0
  /** Whether the user is quitting. Closing the window then doesn't just hide it in the tray. */
  #quitting = false
  #closing = false
  #restartsAfterExit = false
  #externalPending = false
  #isDownloadErrorShown = false
  /** False while the application runs in the tray only. */
  #shouldShowWindow: boolean

  constructor(options: DesktopAppOptions) {
    this.#options = options
    this.#platform = options.platform
    this.#shouldShowWindow = !options.hidden
  }

  /** Starts the application. Resolves when it has ended. */
  async run(): Promise<ExitResult> {
    try {
      await this.#start()
    } catch (error) {
      await this.#reportStartFailure(error)
    }
    return this.#exitResult.promise
  }

  /** Called when the user starts the application although it is already running. */
  open(): void {
    // While it is quitting, a new instance can't use the profile yet.
    if (this.#closing) this.#restartsAfterExit = true
    else this.showWindow()
  }

  showWindow = (): void => {
    this.#shouldShowWindow = true
    this.#window?.show()
  }

  /** Quits, unless the user wants to finish a download or keep unsaved changes. */
  async quit(): Promise<void> {
    if (this.#closing || !this.#window) return this.end()
    if (this.#downloads > 0 && !(await this.#confirmStoppingDownloads())) return this.#cancelQuit()
    this.#quitting = true
    // The page asks for confirmation if there are unsaved changes.
    this.#window?.close()
  }

  /** Quits without confirmation, e.g. when the system shuts down. Requests in progress are completed first. */
  async end(status = 0): Promise<void> {
    if (this.#closing) return
    this.#closing = true
    this.#updater?.stop()
    await this.#runtime?.close()
    await this.#platform.close()
    // Installing asks for the user's password, so it has to be the user who quits.
    if (this.#quitting && this.#updater?.ready) await this.#install(this.#updater.ready)
    this.#exitResult.resolve({ status, restart: this.#restartsAfterExit })
  }

  async #start(): Promise<void> {
    const { directory, staticDir, fetcher, bridgeConnect } = this.#options
    const platform = this.#platform
    await createProfile(directory)
    if (!(await this.#options.lockProfile())) return this.end()
    this.#closeToTray = await readCloseToTray(directory)
    const sessionKey = await this.#unlockVault()
    const runtime = await startDesktop({
      directory,
      staticDir,
      sessionKey,
      fetcher,
      bridgeConnect,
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
        run: (action) => this.#runAction(action),
      },
    })
    this.#runtime = runtime
    this.#permissions = await Permissions.open(directory, ORIGIN, platform)
    this.#updater = this.#createUpdater()
    if (platform.name === 'darwin') triggerNetworkPrompt(directory, fetcher).catch(() => {})
    await this.#showApp(runtime)
    if (!(await platform.hasTray())) console.error('Tray unavailable: this desktop does not show tray icons.')
  }

  async #showApp(runtime: DesktopRuntime): Promise<void> {
    this.#downloads = 0
    this.#window = await this.#openAppWindow(runtime)
    this.#showMenus()
    await this.#window?.load(runtime.configured ? `${ORIGIN}/?connect=1` : SETUP_URL)
    if (this.#shouldShowWindow) this.#window?.show()
  }

  /** Returns the key to the saved sign-ins. If it isn't available, the user decides what to do. */
  async #unlockVault(): Promise<Buffer | undefined> {
    const { directory } = this.#options
    for (;;) {
      try {
        return await loadVaultKey(directory, this.#platform.keyStore)
      } catch (error) {
        if (!(error instanceof LockedVaultError)) throw error
        const { button } = await this.#platform.ask({
          kind: 'error',
          title: 'Tavro could not start',
          message: error.message,
          detail:
            'Unlock the key store of this computer and try again, or sign in again. Your saved sign-ins are kept in the profile folder.',
          buttons: ['Quit', 'Sign in again', 'Try again'],
          defaultButton: 2,
          cancelButton: 0,
        })
        if (button === 0) throw error
        if (button === 1) await setVaultAside(directory, new Date())
      }
    }
  }

  #openAppWindow({ port, capability }: DesktopRuntime): Promise<AppWindow> {
    const platform = this.#platform
    const options = {
      origin: ORIGIN,
      port,
      header: [CAPABILITY_HEADER, capability] as [string, string],
      storage: join(this.#options.directory, 'browser'),
      framed: platform.name !== 'win32',
      permissions: this.#permissions!.granted,
    }
    return platform.openWindow(options, {
      closing: () => this.#handleWindowClosing(),
      closed: () => this.#handleWindowClosed(),
      crashed: () => void this.#handleWindowCrash(),
      quit: () => void this.quit(),
      link: (url) => this.#openOutside(url),
      beforeUnload: () => this.#confirmLeaving(),
      permission: (request) => this.#permissions!.request(request),
      download: async (url) => sameOrigin(url.replace(/^blob:/, ''), ORIGIN),
      downloadsChanged: (running) => {
        this.#downloads = running
      },
      downloadFailed: () => void this.#showDownloadError(),
      fullScreen: (on) => {
        this.#isFullScreen = on
        this.#markFullScreen()
      },
      loaded: () => this.#markFullScreen(),
    })
  }

  async #handleWindowClosing(): Promise<void> {
    const staysInTray = !this.#quitting && this.#closeToTray && (await this.#platform.hasTray())
    if (staysInTray) this.#hideWindow()
    else await this.quit()
  }

  #handleWindowClosed(): void {
    this.#window = undefined
    this.end()
  }

  #hideWindow(): void {
    this.#shouldShowWindow = false
    this.#window?.hide()
  }

  /** Replaces the crashed window. */
  async #handleWindowCrash(): Promise<void> {
    this.#window = undefined
    if (this.#closing) return
    console.error('The window has crashed.')
    const isRepeated = Date.now() - this.#lastCrash < CRASH_LOOP_MS
    this.#lastCrash = Date.now()
    if (isRepeated) return this.end(1)
    await this.#showApp(this.#runtime!).catch((error) => this.#reportStartFailure(error))
  }

  /** Called when the user decides not to quit after all. */
  #cancelQuit(): void {
    this.#quitting = false
    this.#restartsAfterExit = false
  }

  async #install(update: DownloadedPackage): Promise<void> {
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

  async #reportStartFailure(error: unknown): Promise<void> {
    const message = error instanceof Error && error.message ? error.message : 'Reopen Tavro to try again.'
    const question = { kind: 'error', title: 'Tavro could not start', message, buttons: ['OK'] } satisfies Question
    // After a LockedVaultError, the user has already seen the message and chosen to quit.
    const isReported =
      error instanceof LockedVaultError ||
      (!this.#options.hidden && (await this.#platform.ask(question).catch(() => false)))
    if (!isReported) console.error(`Desktop startup failed: ${message}`)
    await this.end(1)
  }

  async #confirmLeaving(): Promise<boolean> {
    // In the tray, the question would be hidden as well.
    this.showWindow()
    const { button } = await this.#platform.ask({
      title: 'Unsaved changes',
      message: 'Leave this view and discard unsaved changes?',
      buttons: ['Keep editing', 'Discard changes'],
      defaultButton: 0,
      cancelButton: 0,
    })
    if (button !== 1) this.#cancelQuit()
    return button === 1
  }

  async #confirmStoppingDownloads(): Promise<boolean> {
    this.showWindow()
    const { button } = await this.#platform.ask({
      title: 'Download running',
      message: 'Quit Tavro and stop the download?',
      buttons: ['Keep downloading', 'Quit Tavro'],
      defaultButton: 0,
      cancelButton: 0,
    })
    return button === 1
  }

  /** Shows one message at a time: without a network, many downloads can fail together. */
  async #showDownloadError(): Promise<void> {
    if (this.#isDownloadErrorShown) return
    this.#isDownloadErrorShown = true
    const message = 'The download was interrupted. Try downloading it again.'
    await this.#platform.ask({ kind: 'error', title: 'Tavro', message, buttons: ['OK'], isUnsolicited: true })
    this.#isDownloadErrorShown = false
  }

  async #openOutside(value: string): Promise<void> {
    const url = externalUrl(value)
    if (!url || this.#externalPending) return
    this.#externalPending = true
    try {
      const { button } = await this.#platform.ask({
        title: 'Open link',
        message: 'Open this link in your browser?',
        // A very long address would push the buttons off the screen.
        detail: url.length > MAX_SHOWN_LINK_LENGTH ? `${url.slice(0, MAX_SHOWN_LINK_LENGTH)}…` : url,
        buttons: ['Cancel', 'Open browser'],
        defaultButton: 1,
        cancelButton: 0,
      })
      if (button === 1) this.#platform.openLink(url)
    } finally {
      this.#externalPending = false
    }
  }

  async #resetPermissions(): Promise<void> {
    this.showWindow()
    const { button } = await this.#platform.ask({
      title: 'Reset app permissions',
      message: 'Ask again before allowing notifications or location?',
      buttons: ['Cancel', 'Reset permissions'],
      defaultButton: 0,
      cancelButton: 0,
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
    await writeFileAtomically(
      join(this.#options.directory, PREFERENCES_FILE),
      JSON.stringify({ closeToTray: value }),
    ).catch(({ message }) => console.error(`Preferences could not be saved: ${message}`))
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
      this.#window?.load(SETUP_URL)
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
        if (action === 'close') await this.#handleWindowClosing()
        else if (action === 'minimize' || action === 'maximize') this.#window?.act(action)
      },
    }
  }

  /** Tells the page whether it is in full-screen mode, which matters only on Windows, where it draws the title bar. */
  #markFullScreen(): void {
    if (this.#platform.name !== 'win32') return
    const statement = `document.documentElement.toggleAttribute('data-desktop-full-screen', ${this.#isFullScreen})`
    this.#window?.run(`${statement}; window.dispatchEvent(new Event('tavro-desktop-layout'))`)
  }

  #runAction(action: 'updates' | 'permissions' | 'restart'): void {
    if (action === 'updates') this.#updater?.check()
    else if (action === 'permissions') this.#resetPermissions()
    else this.#quitAndRestart()
  }

  #quitAndRestart(): void {
    this.#restartsAfterExit = true
    this.quit()
  }

  #createUpdater(): Updater {
    const { platform, packageType, releases, version, directory, hidden, env = process.env } = this.#options
    const packaged = packageType !== undefined
    return new Updater({
      platform,
      policy: updatePolicy({ packaged, hidden, env, platform: platform.name, packageType }),
      source: releases,
      kind: env.APPIMAGE ? 'appimage' : (packageType ?? platform.name),
      version,
      directory: join(directory, 'updates'),
      restart: () => this.#quitAndRestart(),
    })
  }
}

function roles(...names: Extract<MenuItem, { kind: 'role' }>['role'][]): MenuItem[] {
  return names.map((role) => ({ kind: 'role', role }))
}

async function createProfile(directory: string): Promise<void> {
  try {
    await mkdir(directory, { recursive: true, mode: 0o700 })
    await access(directory, constants.W_OK)
  } catch (error) {
    throw new Error(`Tavro cannot write to its profile folder, ${directory}. Check its permissions.`, { cause: error })
  }
}

/**
 * Sends a request to the mail server, so that macOS asks for access to the local network when the application starts
 * and not in the middle of a sign-in.
 */
async function triggerNetworkPrompt(directory: string, fetcher: DesktopAppOptions['fetcher'] = fetch): Promise<void> {
  const { server } = await readSettings(directory)
  const signal = AbortSignal.timeout(NETWORK_PROMPT_TIMEOUT_MS)
  if (server) await fetcher(server.sessionUrl, { method: 'HEAD', redirect: 'manual', signal })
}

async function readCloseToTray(directory: string): Promise<boolean> {
  try {
    const saved: unknown = JSON.parse((await readFileIfExists(join(directory, PREFERENCES_FILE))) ?? '{}')
    return !(isObject(saved) && saved.closeToTray === false)
  } catch {
    return true
  }
}
