import { type ChildProcess, execFile, spawn } from 'node:child_process'
import { once } from 'node:events'
import { join } from 'node:path'
import { createInterface } from 'node:readline'
import type {
  Answer,
  AppWindow,
  KeyStore,
  MenuItem,
  PermissionRequest,
  Platform,
  Tray,
  WindowEvents,
} from '../platform.ts'
import { inputMethodVariables } from './input-method.ts'

interface QtOptions {
  keyStore: KeyStore
  name: Platform['name']
  icon: string
  /** The directory of the Python packages. Undefined if Python finds them by itself. */
  packages?: string
  env?: NodeJS.ProcessEnv
}

/** A line of JSON from `shell.py`: the reply to a command, or an event. */
type Message = { reply: number; value: unknown } | EventMessage

interface EventMessage extends PermissionRequest {
  event: string
  /** Set if `shell.py` waits for a reply with this id. */
  ask?: number
  /** Each of these is set only for certain events. */
  url: string
  id: string
  checked: boolean
  running: number
  on: boolean
}

const CHROMIUM_SWITCHES = [
  // While the window is hidden in the tray, the page still has to check for mail at its usual interval.
  '--disable-background-timer-throttling',
  '--disable-renderer-backgrounding',
  '--disable-backgrounding-occluded-windows',
]

/** Implements the platform with Qt. `shell.py` draws the window in a separate process. */
export class QtPlatform implements Platform {
  readonly name: Platform['name']
  readonly keyStore: KeyStore
  readonly #options: QtOptions
  readonly #pendingReplies = new Map<number, (value: unknown) => void>()
  readonly #menuActions = new Map<string, (checked: boolean) => void>()
  #shell?: ChildProcess
  #events?: WindowEvents
  #tray?: Tray
  #lastId = 0

  constructor(options: QtOptions) {
    this.name = options.name
    this.keyStore = options.keyStore
    this.#options = options
  }

  async openWindow(
    { port, ...options }: Parameters<Platform['openWindow']>[0],
    events: WindowEvents,
  ): Promise<AppWindow> {
    this.#events = undefined
    if (this.name === 'linux') checkSandbox()
    await this.#stop()
    await this.#start([`--host-resolver-rules=MAP ${new URL(options.origin).host}:80 127.0.0.1:${port}`])
    // Until now, a crash makes the start fail. From now on, it is reported as an event.
    this.#events = events
    await this.#runCommand('open', options)
    const state = (name: string) => async () =>
      ((await this.#runCommand('state')) as Record<string, boolean>)[name] === true
    return {
      load: async (url) => void (await this.#runCommand('load', { url })),
      show: () => void this.#runCommand('show'),
      hide: () => void this.#runCommand('hide'),
      close: () => void this.#runCommand('close'),
      isActive: state('active'),
      isVisible: state('visible'),
      isMaximized: state('maximized'),
      act: (action) => void this.#runCommand('act', { action }),
      run: (script) => void this.#runCommand('run', { script }),
      resetPermissions: () => void this.#runCommand('resetPermissions'),
    }
  }

  async ask(question: Parameters<Platform['ask']>[0]): Promise<Answer> {
    // Questions can come before the window is opened, e.g. when the key store is locked.
    if (!this.#shell) await this.#start([])
    const id = this.#nextId()
    const answer = this.#waitForReply(id)
    this.#send({ do: 'ask', with: { id, question } })
    // If the process ends, there is no answer.
    return ((await answer) as Answer | undefined) ?? { button: question.cancelButton ?? 0, checked: false }
  }

  openLink(url: string): void {
    this.#runCommand('link', { url })
  }

  setMenu(menus: Parameters<Platform['setMenu']>[0]): void {
    const items = menus.flatMap(({ title, items }) => this.#describeItems(title, items))
    this.#runCommand('menu', { items: items.filter(({ kind }) => kind !== 'separator') })
  }

  showTray(tray: Tray): void {
    this.#tray = tray
    this.#runCommand('tray', { tooltip: tray.tooltip, items: this.#describeItems('tray', tray.menu) })
  }

  async hasTray(): Promise<boolean> {
    return (await this.#runCommand('hasTray')) === true
  }

  close(): Promise<void> {
    return this.#stop()
  }

  async #start(switches: string[]): Promise<void> {
    const { icon, packages, env = process.env } = this.#options
    // The package depends on the system's Python. The user may have another one in their PATH.
    const program = spawn(packages ? '/usr/bin/python3' : 'python3', [join(import.meta.dirname, 'shell.py')], {
      stdio: ['pipe', 'pipe', 'inherit'],
      env: {
        ...env,
        ...inputMethodVariables(env),
        ...(packages && { PYTHONPATH: packages }),
        PYTHONDONTWRITEBYTECODE: '1',
        TAVRO_ICON: icon,
        QTWEBENGINE_CHROMIUM_FLAGS: [
          env.QTWEBENGINE_CHROMIUM_FLAGS ?? '',
          ...CHROMIUM_SWITCHES,
          ...switches.map(quote),
        ].join(' '),
      },
    })
    this.#shell = program
    // The process can end before it has read everything.
    program.stdin!.on('error', () => {})
    const ready = Promise.withResolvers<void>()
    program.once('error', ready.reject)
    program.once('exit', () => {
      ready.reject(new Error('The window could not be opened.'))
      if (this.#shell === program) this.#handleCrash()
    })
    createInterface({ input: program.stdout! }).on('line', (line) => {
      const message: Message = JSON.parse(line)
      if ('event' in message && message.event === 'ready') ready.resolve()
      else this.#handleMessage(message)
    })
    await ready.promise
  }

  async #stop(): Promise<void> {
    const program = this.#shell
    this.#shell = undefined
    if (!program || program.exitCode !== null) return
    program.stdin!.end()
    await once(program, 'exit')
    this.#abandonReplies()
  }

  #abandonReplies(): void {
    for (const answer of this.#pendingReplies.values()) answer(undefined)
    this.#pendingReplies.clear()
  }

  #handleCrash(): void {
    this.#shell = undefined
    this.#abandonReplies()
    this.#events?.crashed()
  }

  #handleMessage(message: Message): void {
    if ('reply' in message) {
      this.#pendingReplies.get(message.reply)?.(message.value)
      this.#pendingReplies.delete(message.reply)
      return
    }
    const { ask } = message
    const answer = this.#handleEvent(message)
    if (ask !== undefined) {
      Promise.resolve(answer)
        .catch(() => false)
        .then((value) => this.#send({ reply: ask, value }))
    }
  }

  #handleEvent({ event, url, id, checked, running, on, permission, origin, isPage }: EventMessage): unknown {
    const events = this.#events
    switch (event) {
      case 'menu':
        return this.#menuActions.get(id)?.(checked)
      case 'tray':
        return this.#tray?.onClick()
      case 'link':
        return events?.link(url)
      case 'download':
        return events?.download(url)
      case 'downloads':
        return events?.downloadsChanged(running)
      case 'permission':
        return events?.permission({ permission, origin, isPage })
      case 'fullScreen':
        return events?.fullScreen(on)
      case 'closing':
      case 'closed':
      case 'quit':
      case 'beforeUnload':
      case 'downloadFailed':
      case 'loaded':
        return events?.[event]()
    }
  }

  /** Describes menu items for `shell.py`. Each action gets an id, by which the menu event refers to it. */
  #describeItems(place: string, items: MenuItem[]): Record<string, unknown>[] {
    return items.map((item, index) => {
      if (item.kind !== 'action') return { ...item }
      const id = `${place} ${index}`
      const { run, ...shown } = item
      this.#menuActions.set(id, run)
      return { ...shown, id }
    })
  }

  async #runCommand(name: string, values: object = {}): Promise<unknown> {
    if (!this.#shell) return undefined
    const id = this.#nextId()
    const answer = this.#waitForReply(id)
    this.#send({ do: name, ask: id, with: values })
    return answer
  }

  #nextId(): number {
    this.#lastId++
    return this.#lastId
  }

  #waitForReply(id: number): Promise<unknown> {
    return new Promise((resolve) => this.#pendingReplies.set(id, resolve))
  }

  #send(message: object): void {
    this.#shell?.stdin?.write(`${JSON.stringify(message)}\n`)
  }
}

/** Logs a message if Chromium's sandbox is incomplete, since Chromium itself doesn't report that. */
function checkSandbox(): void {
  execFile('unshare', ['--user', '--map-root-user', 'true'], (error) => {
    if (error) console.error('The browser sandbox is incomplete because this system does not allow user namespaces.')
  })
}

function quote(value: string): string {
  return `"${value}"`
}
