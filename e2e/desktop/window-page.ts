interface Target {
  type: string
  webSocketDebuggerUrl: string
}

/**
 * The page in the application's window. Playwright doesn't support Qt's browser, so this uses the DevTools protocol.
 */
export class WindowPage {
  readonly #socket: WebSocket
  readonly #pendingCalls = new Map<number, (response: { result?: Evaluation; error?: { message: string } }) => void>()
  #lastId = 0

  private constructor(socket: WebSocket) {
    this.#socket = socket
    socket.addEventListener('message', ({ data }) => {
      const { id, ...response } = JSON.parse(data)
      this.#pendingCalls.get(id)?.(response)
      this.#pendingCalls.delete(id)
    })
    socket.addEventListener('close', () => {
      for (const settle of this.#pendingCalls.values()) settle({ error: { message: 'The page was closed.' } })
      this.#pendingCalls.clear()
    })
  }

  static async connect(port: number): Promise<WindowPage> {
    const target = await waitUntil(async () => {
      const targets = (await (await fetch(`http://127.0.0.1:${port}/json`)).json()) as Target[]
      return targets.find(({ type }) => type === 'page')
    })
    const socket = new WebSocket(target.webSocketDebuggerUrl)
    await new Promise((opened) => socket.addEventListener('open', opened))
    return new WindowPage(socket)
  }

  /** Evaluates an expression in the page. Awaits the result if it is a promise. */
  async evaluate<Value>(expression: string): Promise<Value> {
    const params = { expression, awaitPromise: true, returnByValue: true, userGesture: true }
    const { result, error } = await this.#call('Runtime.evaluate', params)
    if (error || !result || result.exceptionDetails)
      throw new Error(error?.message ?? result?.exceptionDetails?.exception?.description ?? 'No response')
    return result.result.value as Value
  }

  /** Waits until the page contains a text. */
  async waitForText(text: string): Promise<void> {
    await waitUntil(() => this.evaluate<boolean>(`document.body.innerText.includes(${JSON.stringify(text)})`), text)
  }

  /** Fills in the field whose label starts with this text. */
  async fill(label: string, value: string): Promise<void> {
    const field = `${FIND_FIELD}(${JSON.stringify(label)})`
    await waitUntil(() => this.evaluate<boolean>(`Boolean(${field})`), label)
    await this.evaluate(`(() => {
      const field = ${field}
      field.focus()
      const { set } = Object.getOwnPropertyDescriptor(Object.getPrototypeOf(field), 'value')
      set.call(field, ${JSON.stringify(value)})
      field.dispatchEvent(new Event('input', { bubbles: true }))
      field.dispatchEvent(new Event('change', { bubbles: true }))
    })()`)
  }

  /** Clicks the button, link or label whose name starts with this text. */
  async click(name: string): Promise<void> {
    await this.evaluate(`${await this.#waitForElement(`(name) => name.startsWith(${JSON.stringify(name)})`)}.click()`)
  }

  /** Clicks a link in the open message. */
  async clickInMessage(name: string): Promise<void> {
    const links = `[...document.querySelectorAll('iframe')].flatMap((frame) => [...frame.contentDocument.links])`
    const element = `${links}.find((link) => link.innerText === ${JSON.stringify(name)})`
    await waitUntil(() => this.evaluate<boolean>(`Boolean(${element})`), name)
    await this.evaluate(`${element}.click()`)
  }

  /** Returns the center of the button with this exact name, relative to the window. */
  async centerOf(name: string): Promise<{ x: number; y: number }> {
    const element = await this.#waitForElement(`(name) => name === ${JSON.stringify(name)}`)
    return this.evaluate(`(({ x, y, width, height }) =>
      ({ x: Math.round(x + width / 2), y: Math.round(y + height / 2) }))(${element}.getBoundingClientRect())`)
  }

  /** Waits for an element whose name fulfills the condition. Returns the expression that finds it in the page. */
  async #waitForElement(condition: string): Promise<string> {
    const element = `[...document.querySelectorAll('button, a, label, [role=listitem]')].find((one) =>
      (${condition})((one.getAttribute('aria-label') ?? one.innerText).trim()) && !one.disabled)`
    await waitUntil(() => this.evaluate<boolean>(`Boolean(${element})`), condition)
    return element
  }

  close(): void {
    this.#socket.close()
  }

  #call(method: string, params: object): Promise<{ result?: Evaluation; error?: { message: string } }> {
    if (this.#socket.readyState !== WebSocket.OPEN)
      return Promise.resolve({ error: { message: 'The page was closed.' } })
    this.#lastId++
    const id = this.#lastId
    this.#socket.send(JSON.stringify({ id, method, params }))
    return new Promise((resolve) => this.#pendingCalls.set(id, resolve))
  }
}

interface Evaluation {
  result: { value: unknown }
  exceptionDetails?: { exception?: { description?: string } }
}

const FIND_FIELD = `((name) => [...document.querySelectorAll('input, select, textarea')].find((field) =>
  !field.disabled && (field.getAttribute('aria-label') ?? field.labels?.[0]?.innerText ?? '').trim().startsWith(name)))`

/** Calls a function until it returns a value that isn't empty or false. */
export async function waitUntil<Value>(
  read: () => Promise<Value | undefined | null | false>,
  description = 'a result',
  timeoutMs = 60_000,
): Promise<Value> {
  const deadline = Date.now() + timeoutMs
  for (;;) {
    const value = await read().catch(() => undefined)
    if (value) return value
    if (Date.now() > deadline) throw new Error(`Timed out while waiting for ${description}.`)
    await new Promise((wait) => setTimeout(wait, 100))
  }
}
