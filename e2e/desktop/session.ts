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
import { until } from './window-page.ts'

const execute = promisify(execFile)
const USER = 'tavro-tester'
const PROGRAMS = ['Xvfb', 'xdotool', 'openbox', 'tint2', 'dbus-daemon', 'gnome-keyring-daemon', 'import', 'dunst']
/** That of a small laptop. */
const SIZE = '1366x768x24'

/** Whether a desktop can be had here. In CI it always can, so that a missing one is a failure. */
export const testsDesktop =
  process.env.CI !== undefined ||
  (process.getuid?.() === 0 && PROGRAMS.every((program) => existsSync(`/usr/bin/${program}`)))

/** Waits for what the test does with the command. */
const ASK_FOR_ROOT = `
printf '%s\\n' "$@" > "$HOME/asked.part"; mv "$HOME/asked.part" "$HOME/asked"
while [ ! -e "$HOME/answered" ]; do sleep 0.1; done
status=$(cat "$HOME/answered"); rm "$HOME/answered"; exit "$status"`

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

  static async start({ hasKeyStore = true } = {}): Promise<DesktopSession> {
    try {
      execFileSync('id', [USER], { stdio: 'ignore' })
    } catch {
      execFileSync('useradd', ['--create-home', USER])
    }
    const session = new DesktopSession(mkdtempSync(join(tmpdir(), 'tavro-desktop-')))
    for (const name of ['home', 'run', 'bin']) mkdirSync(join(session.folder, name), { mode: 0o700 })
    session.#own()
    session.standIn('pkexec', ASK_FOR_ROOT)
    await session.#startDaemons(hasKeyStore)
    return session
  }

  /** A program of the user's that stands before the system's own of that name. */
  standIn(name: string, script: string): void {
    const path = join(this.folder, 'bin', name)
    writeFileSync(path, `#!/bin/sh\n${script}\n`)
    chmodSync(path, 0o755)
    this.#own()
  }

  /**
   * Waits until something is to be run as root, for which the system would ask for the password, and does so unless it is
   * refused. Gives the exit status.
   */
  async answerForRoot(decide: (command: string[]) => boolean = () => true): Promise<number> {
    const [asked, answered] = ['asked', 'answered'].map((name) => join(this.folder, 'home', name)) as [string, string]
    const command = (await until(async () => readFileSync(asked, 'utf8'), 'the question for the password')).trim()
    rmSync(asked)
    const [program, ...args] = command.split('\n')
    const run = () =>
      execute(program!, args).then(
        () => 0,
        ({ code }) => Number(code),
      )
    const status = decide([program!, ...args]) ? await run() : 126
    writeFileSync(`${answered}.part`, String(status))
    this.#own()
    renameSync(`${answered}.part`, answered)
    return status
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

  /** With the mouse, at a place in the application's window. */
  async clickAt({ x, y }: { x: number; y: number }): Promise<void> {
    const [found] = (await this.run('xdotool', 'search', '--onlyvisible', '--name', '^Tavro')).split('\n')
    await this.run('xdotool', 'mousemove', '--window', found!, String(x), String(y), 'click', '1')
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

  async #startDaemons(hasKeyStore: boolean): Promise<void> {
    const display = join(this.folder, 'run/display')
    const screen = ['-screen', '0', SIZE, '-nolisten', 'tcp', '-displayfd', '1']
    this.start('sh', ['-c', `exec Xvfb ${screen.join(' ')} > ${display}`])
    const number = await until(async () => readFileSync(display, 'utf8').trim(), 'a screen')
    this.#env.DISPLAY = `:${number}`
    // The bus starts what is installed. This one would ask with which browser to open a link.
    this.#leaveOut('org.freedesktop.portal.Desktop')
    if (!hasKeyStore) this.#leaveOut('org.freedesktop.secrets')
    const bus = join(this.folder, 'run/bus')
    this.start('dbus-daemon', ['--session', '--nofork', `--address=unix:path=${bus}`])
    await until(async () => existsSync(bus), 'a session bus')
    this.#env.DBUS_SESSION_BUS_ADDRESS = `unix:path=${bus}`
    if (hasKeyStore) await this.#unlockKeyStore()
    this.start('openbox', [])
    this.start('tint2', [])
    this.start('dunst', [])
  }

  #leaveOut(service: string): void {
    const services = join(this.folder, 'run/dbus-1/services')
    mkdirSync(services, { recursive: true })
    writeFileSync(join(services, `${service}.service`), `[D-BUS Service]\nName=${service}\nExec=/bin/false\n`)
    this.#own()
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
