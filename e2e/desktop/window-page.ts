interface Target {
  type: string
  webSocketDebuggerUrl: string
}

/** The page in the application's window, which Playwright cannot reach. */
export class WindowPage {
  readonly #socket: WebSocket
  readonly #waiting = new Map<number, (answer: { result?: Evaluated; error?: { message: string } }) => void>()
  #calls = 0

  private constructor(socket: WebSocket) {
    this.#socket = socket
    socket.addEventListener('message', ({ data }) => {
      const { id, ...answer } = JSON.parse(data)
      this.#waiting.get(id)?.(answer)
      this.#waiting.delete(id)
    })
    socket.addEventListener('close', () => {
      for (const answer of this.#waiting.values()) answer({ error: { message: 'The page has gone.' } })
      this.#waiting.clear()
    })
  }

  static async connect(port: number): Promise<WindowPage> {
    const target = await until(async () => {
      const targets = (await (await fetch(`http://127.0.0.1:${port}/json`)).json()) as Target[]
      return targets.find(({ type }) => type === 'page')
    })
    const socket = new WebSocket(target.webSocketDebuggerUrl)
    await new Promise((opened) => socket.addEventListener('open', opened))
    return new WindowPage(socket)
  }

  /** What an expression is worth in the page; promises are awaited. */
  async evaluate<Value>(expression: string): Promise<Value> {
    const params = { expression, awaitPromise: true, returnByValue: true, userGesture: true }
    const { result, error } = await this.#call('Runtime.evaluate', params)
    if (error || !result || result.exceptionDetails)
      throw new Error(error?.message ?? result?.exceptionDetails?.exception?.description ?? 'No answer')
    return result.result.value as Value
  }

  /** Waits until the text is on the page. */
  async shows(text: string): Promise<void> {
    await until(() => this.evaluate<boolean>(`document.body.innerText.includes(${JSON.stringify(text)})`), text)
  }

  /** Fills the field with that label. */
  async fill(label: string, value: string): Promise<void> {
    const field = `${LABELLED}(${JSON.stringify(label)})`
    await until(() => this.evaluate<boolean>(`Boolean(${field})`), label)
    await this.evaluate(`(() => {
      const field = ${field}
      field.focus()
      const { set } = Object.getOwnPropertyDescriptor(Object.getPrototypeOf(field), 'value')
      set.call(field, ${JSON.stringify(value)})
      field.dispatchEvent(new Event('input', { bubbles: true }))
      field.dispatchEvent(new Event('change', { bubbles: true }))
    })()`)
  }

  /** Clicks the button, link or label whose name begins so. */
  async click(name: string): Promise<void> {
    await this.evaluate(`${await this.#find(`(name) => name.startsWith(${JSON.stringify(name)})`)}.click()`)
  }

  /** Clicks a link of the letter that is open. */
  async clickInLetter(name: string): Promise<void> {
    const links = `[...document.querySelectorAll('iframe')].flatMap((frame) => [...frame.contentDocument.links])`
    const found = `${links}.find((link) => link.innerText === ${JSON.stringify(name)})`
    await until(() => this.evaluate<boolean>(`Boolean(${found})`), name)
    await this.evaluate(`${found}.click()`)
  }

  /** The middle of the button with that very name, from the window's corner. */
  async placeOf(name: string): Promise<{ x: number; y: number }> {
    const found = await this.#find(`(name) => name === ${JSON.stringify(name)}`)
    return this.evaluate(`(({ x, y, width, height }) =>
      ({ x: Math.round(x + width / 2), y: Math.round(y + height / 2) }))(${found}.getBoundingClientRect())`)
  }

  /** What finds it in the page, once it is there. */
  async #find(isIt: string): Promise<string> {
    const found = `[...document.querySelectorAll('button, a, label, [role=listitem]')].find((one) =>
      (${isIt})((one.getAttribute('aria-label') ?? one.innerText).trim()) && !one.disabled)`
    await until(() => this.evaluate<boolean>(`Boolean(${found})`), isIt)
    return found
  }

  close(): void {
    this.#socket.close()
  }

  #call(method: string, params: object): Promise<{ result?: Evaluated; error?: { message: string } }> {
    if (this.#socket.readyState !== WebSocket.OPEN) return Promise.resolve({ error: { message: 'The page has gone.' } })
    this.#calls++
    const id = this.#calls
    this.#socket.send(JSON.stringify({ id, method, params }))
    return new Promise((resolve) => this.#waiting.set(id, resolve))
  }
}

interface Evaluated {
  result: { value: unknown }
  exceptionDetails?: { exception?: { description?: string } }
}

const LABELLED = `((name) => [...document.querySelectorAll('input, select, textarea')].find((field) =>
  !field.disabled && (field.getAttribute('aria-label') ?? field.labels?.[0]?.innerText ?? '').trim().startsWith(name)))`

/** Asks again until there is an answer. */
export async function until<Value>(
  ask: () => Promise<Value | undefined | null | false>,
  what = 'an answer',
  patience = 60_000,
): Promise<Value> {
  const deadline = Date.now() + patience
  for (;;) {
    const value = await ask().catch(() => undefined)
    if (value) return value
    if (Date.now() > deadline) throw new Error(`Waited in vain for ${what}.`)
    await new Promise((wait) => setTimeout(wait, 100))
  }
}
