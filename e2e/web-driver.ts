import { spawn } from 'node:child_process'
import { once } from 'node:events'
import { existsSync, mkdtempSync, writeFileSync } from 'node:fs'
import { connect, type Socket } from 'node:net'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { setTimeout as wait } from 'node:timers/promises'
import { freePorts, startDaemon } from './daemon.ts'

/** The window around WebKit, which has no browser of its own on Linux. */
const WEBKIT_WINDOW = '/usr/lib/x86_64-linux-gnu/webkit2gtk-4.1/MiniBrowser'
const PROGRAMS = ['/usr/bin/firefox-esr', '/usr/bin/WebKitWebDriver', '/usr/bin/Xvfb', WEBKIT_WINDOW]

/** Whether the page is tried in them, too. In CI it always is, so that a missing one is a failure. */
export const testsEngines = process.env.CI !== undefined || PROGRAMS.every(existsSync)

export const engines = { Firefox: startFirefox, WebKit: startWebKit }

/** The commands of WebDriver: the path of each, and what Firefox calls it on its own line. */
const COMMANDS = {
  open: ['url', 'WebDriver:Navigate'],
  run: ['execute/sync', 'WebDriver:ExecuteScript'],
  press: ['actions', 'WebDriver:PerformActions'],
  click: ['element/ID/click', 'WebDriver:ElementClick'],
  type: ['element/ID/value', 'WebDriver:ElementSendKeys'],
} as const

interface Line {
  send(command: keyof typeof COMMANDS, parameters: Record<string, unknown>): Promise<unknown>
  close(): Promise<void>
}

/** An element on its way, under the name that the standard gives it. */
type Found = Record<'element-6066-11e4-a52e-4f735466cecf', string>

const WIDTH = 1440
const HEIGHT = 960

/** The page in another engine, used as people do: what something else covers cannot be clicked. */
export class DrivenPage {
  readonly #line: Line

  constructor(line: Line) {
    this.#line = line
  }

  async open(url: string): Promise<void> {
    await this.#line.send('open', { url })
    await this.run(collectErrors)
  }

  /** Runs a function in the page. */
  async run<Values extends unknown[], Result>(script: (...values: Values) => Result, ...args: Values): Promise<Result> {
    return (await this.#line.send('run', { script: `return (${script})(...arguments)`, args })) as Result
  }

  click(selector: string, name: string): Promise<void> {
    return this.#use('click', selector, name)
  }

  /** Types into a field, or gives it the paths of files, each in a line. */
  type(selector: string, name: string, text: string): Promise<void> {
    return this.#use('type', selector, name, { text })
  }

  async press(key: string): Promise<void> {
    const actions = ['keyDown', 'keyUp'].map((type) => ({ type, value: key }))
    await this.#line.send('press', { actions: [{ type: 'key', id: 'keyboard', actions }] })
  }

  /** Waits until there is something to use that has this name, or this text. */
  async find(selector: string, name: string): Promise<string> {
    for (let attempt = 0; attempt < 200; attempt++) {
      const found = (await this.run(findUsable, selector, name)) as unknown as Found | null
      if (found) return found['element-6066-11e4-a52e-4f735466cecf']
      await wait(50)
    }
    throw new Error(`There is no ${selector} "${name}".`)
  }

  /** Nobody can click what is still moving to its place. */
  async #use(command: 'click' | 'type', selector: string, name: string, parameters = {}): Promise<void> {
    for (let attempt = 1; ; attempt++) {
      const id = await this.find(selector, name)
      try {
        await this.#line.send(command, { id, ...parameters })
        return
      } catch (error) {
        if (attempt === 20) throw error
        await wait(100)
      }
    }
  }

  /** What went wrong in the page since it was opened. */
  errors(): Promise<string[]> {
    return this.run(() => (window as Window & { errors?: string[] }).errors ?? ['The page was left.'])
  }

  close(): Promise<void> {
    return this.#line.close()
  }
}

function collectErrors(): void {
  const errors: string[] = []
  Object.assign(window, { errors })
  window.addEventListener('error', ({ message }) => {
    // A size that changes once more in the next frame is no fault.
    if (!message.startsWith('ResizeObserver loop')) errors.push(message)
  })
  window.addEventListener('unhandledrejection', ({ reason }) => errors.push(String(reason)))
  document.addEventListener('securitypolicyviolation', ({ blockedURI }) => errors.push(`Refused: ${blockedURI}`))
  console.error = (...words: unknown[]) => errors.push(words.join(' '))
}

/** Behind a dialog nothing can be used. Fields for files, and what a list offers, count as hidden. */
function findUsable(selector: string, name: string): Element | undefined {
  const nameOf = (element: Element) =>
    element.getAttribute('aria-label') ?? (element as HTMLInputElement).labels?.[0]?.textContent ?? element.textContent
  const place = [...document.querySelectorAll('dialog:modal')].at(-1) ?? document
  return [...place.querySelectorAll(selector)].find(
    (element) =>
      nameOf(element).trim() === name &&
      !element.matches(':disabled') &&
      (element.checkVisibility() || element.matches('[type=file], option')),
  )
}

async function startFirefox(): Promise<Line> {
  const folder = mkdtempSync(join(tmpdir(), 'tavro-firefox-'))
  const [port] = (await freePorts(1)) as [number]
  writeFileSync(join(folder, 'user.js'), `user_pref("marionette.port", ${port});`)
  const size = ['--width', `${WIDTH}`, '--height', `${HEIGHT}`]
  const stop = await startDaemon({
    name: 'Firefox',
    command: ['env', `HOME=${folder}`, 'firefox-esr', '--headless', '--marionette', '--profile', folder, ...size],
    folder,
    ports: [port],
  })
  const socket = connect(port, '127.0.0.1')
  const call = marionette(socket)
  await call('WebDriver:NewSession', {})
  return {
    send: async (command, parameters) => (await call(COMMANDS[command][1], parameters)).value,
    async close() {
      socket.destroy()
      await stop()
    },
  }
}

type Answer = [type: number, id: number, error: object | null, result: { value: unknown }]

/** Firefox speaks WebDriver without a program in between: in JSON, with the length before each message. */
function marionette(socket: Socket): (name: string, parameters: object) => Promise<Answer[3]> {
  const waiting: ((answer: Answer) => void)[] = []
  let received = Buffer.alloc(0)
  socket.on('data', (data: Buffer) => {
    received = Buffer.concat([received, data])
    for (;;) {
      const start = received.indexOf(':') + 1
      const end = start + Number(received.subarray(0, start - 1))
      if (start === 0 || received.length < end) return
      const message: unknown = JSON.parse(received.toString('utf8', start, end))
      received = received.subarray(end)
      // It begins by telling its version.
      if (Array.isArray(message)) waiting.shift()?.(message as Answer)
    }
  })
  return (name, parameters) =>
    new Promise((resolve, reject) => {
      waiting.push(([, , error, result]) => (error ? reject(new Error(JSON.stringify(error))) : resolve(result)))
      const message = JSON.stringify([0, 0, name, parameters])
      socket.write(`${Buffer.byteLength(message)}:${message}`)
    })
}

async function startWebKit(): Promise<Line> {
  const size = ['-screen', '0', `${WIDTH}x${HEIGHT}x24`]
  const screen = spawn('Xvfb', [...size, '-nolisten', 'tcp', '-displayfd', '1'], {
    stdio: ['ignore', 'pipe', 'ignore'],
  })
  process.once('exit', () => screen.kill())
  const [display] = await once(screen.stdout, 'data')
  const folder = mkdtempSync(join(tmpdir(), 'tavro-webkit-'))
  const [port] = (await freePorts(1)) as [number]
  const stop = await startDaemon({
    name: 'WebKit',
    command: ['env', `HOME=${folder}`, `DISPLAY=:${`${display}`.trim()}`, 'WebKitWebDriver', `--port=${port}`],
    folder,
    ports: [port],
  })
  const call = async (method: string, path: string, body = {}) => {
    const response = await fetch(`http://127.0.0.1:${port}/session${path}`, { method, body: JSON.stringify(body) })
    const { value } = (await response.json()) as { value: unknown }
    if (response.ok) return value
    throw new Error(JSON.stringify(value))
  }
  const window = { 'webkitgtk:browserOptions': { binary: WEBKIT_WINDOW, args: ['--automation'] } }
  const session = (await call('POST', '', { capabilities: { alwaysMatch: window } })) as { sessionId: string }
  const path = `/${session.sessionId}`
  await call('POST', `${path}/window/rect`, { width: WIDTH, height: HEIGHT })
  return {
    send: (command, { id, ...parameters }) =>
      call('POST', `${path}/${COMMANDS[command][0].replace('ID', String(id))}`, parameters),
    async close() {
      await call('DELETE', path)
      await stop()
      screen.kill()
    },
  }
}
