import { type ChildProcess, execFile, execFileSync, spawn } from 'node:child_process'
import { once } from 'node:events'
import {
  chmodSync,
  existsSync,
  mkdirSync,
  mkdtempSync,
  openSync,
  readFileSync,
  renameSync,
  rmSync,
  writeFileSync,
} from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { promisify } from 'node:util'
import { waitUntil } from './window-page.ts'

const execute = promisify(execFile)
const USER = 'tavro-tester'
const PROGRAMS = ['Xvfb', 'xdotool', 'openbox', 'tint2', 'dbus-daemon', 'gnome-keyring-daemon', 'import', 'dunst']
/** The screen of a small laptop. */
const SCREEN_SIZE = '1366x768x24'

/** Whether to run the tests with a desktop. Always true in CI, so that they fail if a program is missing. */
export const testsDesktop =
  process.env.CI !== undefined ||
  (process.getuid?.() === 0 && PROGRAMS.every((program) => existsSync(`/usr/bin/${program}`)))

/** Passes the command to the test, and waits for its exit status. */
const PKEXEC_SCRIPT = `
printf '%s\\n' "$@" > "$HOME/asked.part"; mv "$HOME/asked.part" "$HOME/asked"
while [ ! -e "$HOME/answered" ]; do sleep 0.1; done
status=$(cat "$HOME/answered"); rm "$HOME/answered"; exit "$status"`

/** A desktop session of an ordinary user, with a window manager, a tray and a key store. */
export class DesktopSession {
  /** A directory that belongs to the user. It is deleted at the end of the session. */
  readonly folder: string
  readonly #env: Record<string, string>
  readonly #daemons: ChildProcess[] = []

  private constructor(folder: string) {
    this.folder = folder
    this.#env = {
      HOME: join(folder, 'home'),
      XDG_RUNTIME_DIR: join(folder, 'run'),
      PATH: `${join(folder, 'bin')}:/usr/bin:/bin:/usr/sbin:/sbin`,
      LANG: 'C.UTF-8',
    }
  }

  static async start({ hasKeyStore = true } = {}): Promise<DesktopSession> {
    try {
      execFileSync('id', [USER], { stdio: 'ignore' })
    } catch {
      execFileSync('useradd', ['--create-home', USER])
    }
    const session = new DesktopSession(mkdtempSync(join(tmpdir(), 'tavro-desktop-')))
    for (const name of ['home', 'run', 'bin']) mkdirSync(join(session.folder, name), { mode: 0o700 })
    session.#changeOwner()
    session.overrideProgram('pkexec', PKEXEC_SCRIPT)
    await session.#startDaemons(hasKeyStore)
    return session
  }

  /** Replaces a program for the user of this session. */
  overrideProgram(name: string, script: string): void {
    const path = join(this.folder, 'bin', name)
    writeFileSync(path, `#!/bin/sh\n${script}\n`)
    chmodSync(path, 0o755)
    this.#changeOwner()
  }

  /**
   * Waits until a program needs root permissions, for which the system would ask for the user's password. Runs it
   * unless `decide` returns false. Returns the exit status.
   */
  async answerPasswordPrompt(decide: (command: string[]) => boolean = () => true): Promise<number> {
    const [requestPath, responsePath] = ['asked', 'answered'].map((name) => join(this.folder, 'home', name)) as [
      string,
      string,
    ]
    const command = (await waitUntil(async () => readFileSync(requestPath, 'utf8'), 'the password prompt')).trim()
    rmSync(requestPath)
    const [program, ...args] = command.split('\n')
    const run = () =>
      execute(program!, args).then(
        () => 0,
        ({ code }) => Number(code),
      )
    const status = decide([program!, ...args]) ? await run() : 126
    writeFileSync(`${responsePath}.part`, String(status))
    this.#changeOwner()
    renameSync(`${responsePath}.part`, responsePath)
    return status
  }

  /** Runs a program as the user, and returns its output. */
  async run(program: string, ...args: string[]): Promise<string> {
    return (await execute('runuser', this.#command(program, args))).stdout
  }

  /** The path of the log with the error output of all programs. */
  get log(): string {
    return join(this.folder, 'log')
  }

  start(program: string, args: string[], env: Record<string, string> = {}): ChildProcess {
    const child = spawn('runuser', this.#command(program, args, env), {
      stdio: ['ignore', 'ignore', openSync(this.log, 'a')],
    })
    this.#daemons.push(child)
    return child
  }

  /** Waits for a window with this title, and gives it the keyboard focus. */
  async focusWindow(title: string): Promise<void> {
    await waitUntil(() => this.run('xdotool', 'search', '--onlyvisible', '--name', title), `a window "${title}"`)
    await this.run('xdotool', 'search', '--onlyvisible', '--name', title, 'windowactivate', '--sync')
  }

  /** Presses Enter in each window with this title until all are closed. */
  async dismissDialogs(title: string): Promise<void> {
    await waitUntil(() => this.isVisible(title), `a window "${title}"`)
    await waitUntil(async () => {
      if (!(await this.isVisible(title))) return true
      // If there are several, the last one has the keyboard focus, and has to be closed first.
      const active = await this.run('xdotool', 'getactivewindow', 'getwindowname')
      if (new RegExp(title).test(active)) await this.press('Return')
      else await this.run('xdotool', 'search', '--onlyvisible', '--name', title, 'windowactivate')
      return false
    }, `"${title}" to close`)
  }

  /** Closes the application's window like its close button. */
  async closeWindow(): Promise<void> {
    await this.focusWindow('^Tavro')
    await this.press('alt+F4')
    await waitUntil(async () => !(await this.isVisible('^Tavro')), 'the window to hide')
  }

  isVisible(title: string): Promise<boolean> {
    return this.run('xdotool', 'search', '--onlyvisible', '--name', title).then(
      (windowIds) => windowIds !== '',
      () => false,
    )
  }

  async press(...keys: string[]): Promise<void> {
    for (const key of keys) await this.run('xdotool', 'key', '--delay', '80', key)
  }

  /** Clicks at a position in the application's window. */
  async clickAt({ x, y }: { x: number; y: number }): Promise<void> {
    const [windowId] = (await this.run('xdotool', 'search', '--onlyvisible', '--name', '^Tavro')).split('\n')
    await this.run('xdotool', 'mousemove', '--window', windowId!, String(x), String(y), 'click', '1')
  }

  async screenshot(path: string): Promise<void> {
    const screenshotPath = join(this.folder, 'screen.png')
    await this.run('import', '-window', 'root', screenshotPath)
    writeFileSync(path, readFileSync(screenshotPath))
  }

  async clearKeyStore(): Promise<void> {
    await this.run('sh', '-c', 'pkill -u "$(id -u)" gnome-keyring; rm -rf "$HOME/.local/share/keyrings"')
    await this.#unlockKeyStore()
  }

  async close(): Promise<void> {
    try {
      execFileSync('pkill', ['-KILL', '-u', USER])
    } catch {
      // There were no processes.
    }
    await Promise.all(this.#daemons.map((one) => one.exitCode ?? one.signalCode ?? once(one, 'exit')))
    execFileSync('rm', ['-rf', this.folder])
  }

  async #startDaemons(hasKeyStore: boolean): Promise<void> {
    const display = join(this.folder, 'run/display')
    const screen = ['-screen', '0', SCREEN_SIZE, '-nolisten', 'tcp', '-displayfd', '1']
    this.start('sh', ['-c', `exec Xvfb ${screen.join(' ')} > ${display}`])
    const number = await waitUntil(async () => readFileSync(display, 'utf8').trim(), 'a screen')
    this.#env.DISPLAY = `:${number}`
    // The bus would start this service if it is installed, and it would ask which browser to use.
    this.#disableService('org.freedesktop.portal.Desktop')
    if (!hasKeyStore) this.#disableService('org.freedesktop.secrets')
    const bus = join(this.folder, 'run/bus')
    this.start('dbus-daemon', ['--session', '--nofork', `--address=unix:path=${bus}`])
    await waitUntil(async () => existsSync(bus), 'a session bus')
    this.#env.DBUS_SESSION_BUS_ADDRESS = `unix:path=${bus}`
    if (hasKeyStore) await this.#unlockKeyStore()
    this.start('openbox', [])
    this.start('tint2', [])
    this.start('dunst', [])
  }

  #disableService(service: string): void {
    const services = join(this.folder, 'run/dbus-1/services')
    mkdirSync(services, { recursive: true })
    writeFileSync(join(services, `${service}.service`), `[D-BUS Service]\nName=${service}\nExec=/bin/false\n`)
    this.#changeOwner()
  }

  async #unlockKeyStore(): Promise<void> {
    await this.run('sh', '-c', 'printf secret | gnome-keyring-daemon --unlock --components=secrets')
  }

  #command(program: string, args: string[], env: Record<string, string> = {}): string[] {
    const values = Object.entries({ ...this.#env, ...env }).map(([name, value]) => `${name}=${value}`)
    return ['-u', USER, '--', 'env', '-i', '-C', this.folder, ...values, program, ...args]
  }

  #changeOwner(): void {
    execFileSync('chown', ['-R', `${USER}:`, this.folder])
  }
}
