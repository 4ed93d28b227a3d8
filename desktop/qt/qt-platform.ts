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

interface QtOptions {
  keyStore: KeyStore
  name: Platform['name']
  icon: string
  /** The folder with the Python packages; absent where they are installed. */
  packages?: string
  env?: NodeJS.ProcessEnv
}

/** A line of the program that draws: an answer, an event, or an event that waits for an answer. */
type Message = { reply: number; value: unknown } | Told

interface Told extends PermissionRequest {
  event: string
  ask?: number
  /** The others belong to one kind of event each. */
  url: string
  id: string
  checked: boolean
  running: number
  on: boolean
}

const SWITCHES = [
  // In the tray the page goes on looking for mail, as often as before.
  '--disable-background-timer-throttling',
  '--disable-renderer-backgrounding',
  '--disable-backgrounding-occluded-windows',
]

/** Draws with Qt, in a program of its own. */
export class QtPlatform implements Platform {
  readonly name: Platform['name']
  readonly keyStore: KeyStore
  readonly #options: QtOptions
  readonly #waiting = new Map<number, (value: unknown) => void>()
  readonly #menu = new Map<string, (checked: boolean) => void>()
  #program?: ChildProcess
  #events?: WindowEvents
  #tray?: Tray
  #asked = 0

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
    await this.#end()
    await this.#start([`--host-resolver-rules=MAP ${new URL(options.origin).host}:80 127.0.0.1:${port}`])
    // A program that ends before has no window to lose: the start fails.
    this.#events = events
    await this.#do('open', options)
    const state = (name: string) => async () => ((await this.#do('state')) as Record<string, boolean>)[name] === true
    return {
      load: async (url) => void (await this.#do('load', { url })),
      show: () => void this.#do('show'),
      hide: () => void this.#do('hide'),
      close: () => void this.#do('close'),
      isActive: state('active'),
      isVisible: state('visible'),
      isMaximized: state('maximized'),
      act: (action) => void this.#do('act', { action }),
      run: (script) => void this.#do('run', { script }),
      resetPermissions: () => void this.#do('resetPermissions'),
    }
  }

  async ask(question: Parameters<Platform['ask']>[0]): Promise<Answer> {
    // Also before there is a window: then one is drawn for the question alone.
    if (!this.#program) await this.#start([])
    const id = this.#next()
    const answer = this.#answerTo(id)
    this.#send({ do: 'ask', with: { id, question } })
    // Nobody answers when the program has ended.
    return ((await answer) as Answer | undefined) ?? { button: question.escape ?? 0, checked: false }
  }

  openLink(url: string): void {
    this.#do('link', { url })
  }

  setMenu(menus: Parameters<Platform['setMenu']>[0]): void {
    const items = menus.flatMap(({ title, items }) => this.#items(title, items))
    this.#do('menu', { items: items.filter(({ kind }) => kind !== 'separator') })
  }

  showTray(tray: Tray): void {
    this.#tray = tray
    this.#do('tray', { tooltip: tray.tooltip, items: this.#items('tray', tray.menu) })
  }

  async hasTray(): Promise<boolean> {
    return (await this.#do('hasTray')) === true
  }

  close(): Promise<void> {
    return this.#end()
  }

  async #start(switches: string[]): Promise<void> {
    const { icon, packages, env = process.env } = this.#options
    // The system's own, not one that the user has put before it: the package was made for that.
    const program = spawn(packages ? '/usr/bin/python3' : 'python3', [join(import.meta.dirname, 'shell.py')], {
      stdio: ['pipe', 'pipe', 'inherit'],
      env: {
        ...env,
        ...(packages && { PYTHONPATH: packages }),
        PYTHONDONTWRITEBYTECODE: '1',
        TAVRO_ICON: icon,
        QTWEBENGINE_CHROMIUM_FLAGS: [env.QTWEBENGINE_CHROMIUM_FLAGS ?? '', ...SWITCHES, ...switches.map(quoted)].join(
          ' ',
        ),
      },
    })
    this.#program = program
    // It can end before it has read everything.
    program.stdin!.on('error', () => {})
    const ready = Promise.withResolvers<void>()
    program.once('error', ready.reject)
    program.once('exit', () => {
      ready.reject(new Error('The window could not be drawn.'))
      if (this.#program === program) this.#lost()
    })
    createInterface({ input: program.stdout! }).on('line', (line) => {
      const message: Message = JSON.parse(line)
      if ('event' in message && message.event === 'ready') ready.resolve()
      else this.#take(message)
    })
    await ready.promise
  }

  async #end(): Promise<void> {
    const program = this.#program
    this.#program = undefined
    if (!program || program.exitCode !== null) return
    program.stdin!.end()
    await once(program, 'exit')
    this.#forget()
  }

  #forget(): void {
    for (const answer of this.#waiting.values()) answer(undefined)
    this.#waiting.clear()
  }

  #lost(): void {
    this.#program = undefined
    this.#forget()
    this.#events?.lost()
  }

  #take(message: Message): void {
    if ('reply' in message) {
      this.#waiting.get(message.reply)?.(message.value)
      this.#waiting.delete(message.reply)
      return
    }
    const { ask } = message
    const answer = this.#answer(message)
    if (ask !== undefined) {
      Promise.resolve(answer)
        .catch(() => false)
        .then((value) => this.#send({ reply: ask, value }))
    }
  }

  #answer({ event, url, id, checked, running, on, permission, origin, isPage }: Told): unknown {
    const events = this.#events
    switch (event) {
      case 'menu':
        return this.#menu.get(id)?.(checked)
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
      case 'leaving':
      case 'downloadFailed':
      case 'loaded':
        return events?.[event]()
    }
  }

  /** With a name for each that the program can tell when it is chosen. */
  #items(place: string, items: MenuItem[]): Record<string, unknown>[] {
    return items.map((item, index) => {
      if (item.kind !== 'action') return { ...item }
      const id = `${place} ${index}`
      const { run, ...shown } = item
      this.#menu.set(id, run)
      return { ...shown, id }
    })
  }

  async #do(name: string, values: object = {}): Promise<unknown> {
    if (!this.#program) return undefined
    const id = this.#next()
    const answer = this.#answerTo(id)
    this.#send({ do: name, ask: id, with: values })
    return answer
  }

  #next(): number {
    this.#asked++
    return this.#asked
  }

  #answerTo(id: number): Promise<unknown> {
    return new Promise((resolve) => this.#waiting.set(id, resolve))
  }

  #send(message: object): void {
    this.#program?.stdin?.write(`${JSON.stringify(message)}\n`)
  }
}

/** The browser says nothing when it goes without. */
function checkSandbox(): void {
  execFile('unshare', ['--user', '--map-root-user', 'true'], (error) => {
    if (error) console.error('Pages are less confined: programs may make no user namespaces on this system.')
  })
}

function quoted(value: string): string {
  return `"${value}"`
}
