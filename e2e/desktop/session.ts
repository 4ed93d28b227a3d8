import { type ChildProcess, execFile, execFileSync, spawn } from 'node:child_process'
import { once } from 'node:events'
import { chmodSync, existsSync, mkdirSync, mkdtempSync, openSync, readFileSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { promisify } from 'node:util'
import { until } from './window-page.ts'

const execute = promisify(execFile)
const USER = 'tavro-tester'
const PROGRAMS = ['Xvfb', 'xdotool', 'openbox', 'tint2', 'dbus-daemon', 'gnome-keyring-daemon', 'import', 'dunst']
const SIZE = '1440x960x24'

/** Whether a desktop can be had here. In CI it always can, so that a missing one is a failure. */
export const testsDesktop =
  process.env.CI !== undefined ||
  (process.getuid?.() === 0 && PROGRAMS.every((program) => existsSync(`/usr/bin/${program}`)))

/** A screen with a window manager, a place beside the clock and a key store, for an ordinary user. */
export class DesktopSession {
  /** Belongs to the user, and goes with the session. */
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

  static async start(): Promise<DesktopSession> {
    try {
      execFileSync('id', [USER], { stdio: 'ignore' })
    } catch {
      execFileSync('useradd', ['--create-home', USER])
    }
    const session = new DesktopSession(mkdtempSync(join(tmpdir(), 'tavro-desktop-')))
    for (const name of ['home', 'run', 'bin']) mkdirSync(join(session.folder, name), { mode: 0o700 })
    session.#own()
    await session.#startDaemons()
    return session
  }

  /** A program of the user's that stands before the system's own of that name. */
  standIn(name: string, script: string): void {
    const path = join(this.folder, 'bin', name)
    writeFileSync(path, `#!/bin/sh\n${script}\n`)
    chmodSync(path, 0o755)
    this.#own()
  }

  /** Runs a program as the user, and gives what it writes. */
  async run(program: string, ...args: string[]): Promise<string> {
    return (await execute('runuser', this.#command(program, args))).stdout
  }

  /** What the started programs complain about. */
  get log(): string {
    return join(this.folder, 'log')
  }

  start(program: string, args: string[], env: Record<string, string> = {}): ChildProcess {
    const started = spawn('runuser', this.#command(program, args, env), {
      stdio: ['ignore', 'ignore', openSync(this.log, 'a')],
    })
    this.#daemons.push(started)
    return started
  }

  /** Waits for a window with that title, and brings it in front of the keyboard. */
  async window(title: string): Promise<void> {
    await until(() => this.run('xdotool', 'search', '--onlyvisible', '--name', title), `a window "${title}"`)
    await this.run('xdotool', 'search', '--onlyvisible', '--name', title, 'windowactivate', '--sync')
  }

  /** Presses Enter in each window with that title until none is left. */
  async confirm(title: string): Promise<void> {
    await until(() => this.isShown(title), `a window "${title}"`)
    await until(async () => {
      if (!(await this.isShown(title))) return true
      // Of several the last has to go first, and has the keyboard.
      const active = await this.run('xdotool', 'getactivewindow', 'getwindowname')
      if (new RegExp(title).test(active)) await this.press('Return')
      else await this.run('xdotool', 'search', '--onlyvisible', '--name', title, 'windowactivate')
      return false
    }, `the end of "${title}"`)
  }

  /** As with the button in its frame. */
  async closeWindow(): Promise<void> {
    await this.window('^Tavro')
    await this.press('alt+F4')
    await until(async () => !(await this.isShown('^Tavro')), 'the window to hide')
  }

  isShown(title: string): Promise<boolean> {
    return this.run('xdotool', 'search', '--onlyvisible', '--name', title).then(
      (found) => found !== '',
      () => false,
    )
  }

  async press(...keys: string[]): Promise<void> {
    for (const key of keys) await this.run('xdotool', 'key', '--delay', '80', key)
  }

  async screenshot(path: string): Promise<void> {
    const own = join(this.folder, 'screen.png')
    await this.run('import', '-window', 'root', own)
    writeFileSync(path, readFileSync(own))
  }

  async emptyKeyStore(): Promise<void> {
    await this.run('sh', '-c', 'pkill -u "$(id -u)" gnome-keyring; rm -rf "$HOME/.local/share/keyrings"')
    await this.#unlockKeyStore()
  }

  async close(): Promise<void> {
    try {
      execFileSync('pkill', ['-KILL', '-u', USER])
    } catch {
      // Nobody was left.
    }
    await Promise.all(this.#daemons.map((one) => one.exitCode ?? one.signalCode ?? once(one, 'exit')))
    execFileSync('rm', ['-rf', this.folder])
  }

  async #startDaemons(): Promise<void> {
    const display = join(this.folder, 'run/display')
    const screen = ['-screen', '0', SIZE, '-nolisten', 'tcp', '-displayfd', '1']
    this.start('sh', ['-c', `exec Xvfb ${screen.join(' ')} > ${display}`])
    const number = await until(async () => readFileSync(display, 'utf8').trim(), 'a screen')
    this.#env.DISPLAY = `:${number}`
    const bus = join(this.folder, 'run/bus')
    this.start('dbus-daemon', ['--session', '--nofork', `--address=unix:path=${bus}`])
    await until(async () => existsSync(bus), 'a session bus')
    this.#env.DBUS_SESSION_BUS_ADDRESS = `unix:path=${bus}`
    await this.#unlockKeyStore()
    this.start('openbox', [])
    this.start('tint2', [])
    this.start('dunst', [])
  }

  async #unlockKeyStore(): Promise<void> {
    await this.run('sh', '-c', 'printf secret | gnome-keyring-daemon --unlock --components=secrets')
  }

  #command(program: string, args: string[], env: Record<string, string> = {}): string[] {
    const values = Object.entries({ ...this.#env, ...env }).map(([name, value]) => `${name}=${value}`)
    return ['-u', USER, '--', 'env', '-i', '-C', this.folder, ...values, program, ...args]
  }

  #own(): void {
    execFileSync('chown', ['-R', `${USER}:`, this.folder])
  }
}
