import { spawn } from 'node:child_process'
import { once } from 'node:events'
import { existsSync, mkdtempSync, writeFileSync } from 'node:fs'
import { connect, type Socket } from 'node:net'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { setTimeout as wait } from 'node:timers/promises'
import { freePorts, startDaemon } from './daemon.ts'

/** A small browser for WebKit, because there is no official one for Linux. */
const WEBKIT_WINDOW = '/usr/lib/x86_64-linux-gnu/webkit2gtk-4.1/MiniBrowser'
const PROGRAMS = ['/usr/bin/firefox-esr', '/usr/bin/WebKitWebDriver', '/usr/bin/Xvfb', WEBKIT_WINDOW]

/** Whether to test with these browsers. Always true in CI, so that the tests fail if one is missing. */
export const testsEngines = process.env.CI !== undefined || PROGRAMS.every(existsSync)

export const engines = { Firefox: startFirefox, WebKit: startWebKit }

/** WebDriver commands: the path of each, and its name in Firefox's Marionette protocol. */
const COMMANDS = {
  open: ['url', 'WebDriver:Navigate'],
  run: ['execute/sync', 'WebDriver:ExecuteScript'],
  press: ['actions', 'WebDriver:PerformActions'],
  click: ['element/ID/click', 'WebDriver:ElementClick'],
  type: ['element/ID/value', 'WebDriver:ElementSendKeys'],
  resize: ['window/rect', 'WebDriver:SetWindowRect'],
  screenshot: ['screenshot', 'WebDriver:TakeScreenshot'],
  print: ['print', 'WebDriver:Print'],
} as const

interface WebDriverConnection {
  send(command: keyof typeof COMMANDS, parameters: Record<string, unknown>): Promise<unknown>
  close(): Promise<void>
}

/** A reference to an element, as the WebDriver standard defines it. */
type ElementReference = Record<'element-6066-11e4-a52e-4f735466cecf', string>

export const WIDTH = 1440
export const HEIGHT = 960

/** Uses the page in another browser as a person would. Elements that are covered by others can't be clicked. */
export class DrivenPage {
  readonly #connection: WebDriverConnection

  constructor(connection: WebDriverConnection) {
    this.#connection = connection
  }

  async open(url: string): Promise<void> {
    await this.#connection.send('open', { url })
    await this.run(collectErrors)
  }

  async resize(width: number, height: number): Promise<void> {
    await this.#connection.send('resize', { width, height })
  }

  /** Returns a PNG file in base64. */
  async screenshot(): Promise<string> {
    return (await this.#connection.send('screenshot', { full: false })) as string
  }

  /** Returns a PDF file in base64. Only Firefox can do that. */
  async print(): Promise<string> {
    return (await this.#connection.send('print', {})) as string
  }

  /** Runs a function in the page. */
  async run<Values extends unknown[], Result>(script: (...values: Values) => Result, ...args: Values): Promise<Result> {
    return (await this.#connection.send('run', { script: `return (${script})(...arguments)`, args })) as Result
  }

  async click(selector: string, name: string): Promise<void> {
    await this.#actOn('click', selector, name)
    // WebDriver opens no list, so the page doesn't see the mouse move from there to the next button. It would take a quick
    // click on that one for the second half of a double click in the list.
    if (selector === 'option') await wait(1000)
  }

  /** Types into a field, or selects the files with these paths, one per line. */
  type(selector: string, name: string, text: string): Promise<void> {
    return this.#actOn('type', selector, name, { text })
  }

  async press(key: string): Promise<void> {
    const actions = ['keyDown', 'keyUp'].map((type) => ({ type, value: key }))
    await this.#connection.send('press', { actions: [{ type: 'key', id: 'keyboard', actions }] })
  }

  /** Waits until an element with this name or text can be used. */
  async find(selector: string, name: string): Promise<string> {
    for (let attempt = 0; attempt < 200; attempt++) {
      const element = (await this.run(findUsable, selector, name)) as unknown as ElementReference | null
      if (element) return element['element-6066-11e4-a52e-4f735466cecf']
      await wait(50)
    }
    throw new Error(`There is no ${selector} "${name}".`)
  }

  /** Retries while the element is still moving. */
  async #actOn(command: 'click' | 'type', selector: string, name: string, parameters = {}): Promise<void> {
    for (let attempt = 1; ; attempt++) {
      const id = await this.find(selector, name)
      try {
        await this.#connection.send(command, { id, ...parameters })
        return
      } catch (error) {
        if (attempt === 20) throw error
        await wait(100)
      }
    }
  }

  /** Returns the errors since the page was opened. */
  errors(): Promise<string[]> {
    return this.run(() => (window as Window & { errors?: string[] }).errors ?? ['The page was left.'])
  }

  close(): Promise<void> {
    return this.#connection.close()
  }
}

function collectErrors(): void {
  const errors: string[] = []
  Object.assign(window, { errors })
  window.addEventListener('error', ({ message }) => {
    // Browsers report this when an observed size changes again in the next frame, which is harmless.
    if (!message.startsWith('ResizeObserver loop')) errors.push(message)
  })
  window.addEventListener('unhandledrejection', ({ reason }) => errors.push(String(reason)))
  document.addEventListener('securitypolicyviolation', ({ blockedURI }) => errors.push(`Refused: ${blockedURI}`))
  console.error = (...words: unknown[]) => errors.push(words.join(' '))
}

/** Ignores everything behind a dialog. File inputs and options count as usable, although they are never visible. */
function findUsable(selector: string, name: string): Element | undefined {
  const accessibleName = (element: Element) =>
    element.getAttribute('aria-label') ?? (element as HTMLInputElement).labels?.[0]?.textContent ?? element.textContent
  const root = [...document.querySelectorAll('dialog:modal')].at(-1) ?? document
  return [...root.querySelectorAll(selector)].find(
    (element) =>
      accessibleName(element).trim() === name &&
      !element.matches(':disabled') &&
      (element.checkVisibility() || element.matches('[type=file], option')),
  )
}

async function startFirefox(): Promise<WebDriverConnection> {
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

type MarionetteResponse = [type: number, id: number, error: object | null, result: { value: unknown }]

/** Connects to Firefox's Marionette protocol, which sends JSON messages prefixed with their length. */
function marionette(socket: Socket): (name: string, parameters: object) => Promise<MarionetteResponse[3]> {
  const pending: ((response: MarionetteResponse) => void)[] = []
  let received = Buffer.alloc(0)
  socket.on('data', (data: Buffer) => {
    received = Buffer.concat([received, data])
    for (;;) {
      const start = received.indexOf(':') + 1
      const end = start + Number(received.subarray(0, start - 1))
      if (start === 0 || received.length < end) return
      const message: unknown = JSON.parse(received.toString('utf8', start, end))
      received = received.subarray(end)
      // The first message is only a greeting.
      if (Array.isArray(message)) pending.shift()?.(message as MarionetteResponse)
    }
  })
  return (name, parameters) =>
    new Promise((resolve, reject) => {
      pending.push(([, , error, result]) => (error ? reject(new Error(JSON.stringify(error))) : resolve(result)))
      const message = JSON.stringify([0, 0, name, parameters])
      socket.write(`${Buffer.byteLength(message)}:${message}`)
    })
}

async function startWebKit(): Promise<WebDriverConnection> {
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
    const options = method === 'GET' ? {} : { method, body: JSON.stringify(body) }
    const response = await fetch(`http://127.0.0.1:${port}/session${path}`, options)
    const { value } = (await response.json()) as { value: unknown }
    if (response.ok) return value
    throw new Error(JSON.stringify(value))
  }
  const window = { 'webkitgtk:browserOptions': { binary: WEBKIT_WINDOW, args: ['--automation'] } }
  const session = (await call('POST', '', { capabilities: { alwaysMatch: window } })) as { sessionId: string }
  const path = `/${session.sessionId}`
  const send: WebDriverConnection['send'] = (command, { id, ...parameters }) =>
    call(
      command === 'screenshot' ? 'GET' : 'POST',
      `${path}/${COMMANDS[command][0].replace('ID', String(id))}`,
      parameters,
    )
  await send('resize', { width: WIDTH, height: HEIGHT })
  return {
    send,
    async close() {
      await call('DELETE', path)
      await stop()
      screen.kill()
    },
  }
}
