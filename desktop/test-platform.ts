import { setImmediate } from 'node:timers/promises'
import type { AppWindow, Menu, MenuItem, Platform, Question, Tray, WindowEvents, WindowOptions } from './platform.ts'

/** A simulated desktop. Tests specify the user's answers, and read which questions the application asked. */
export class TestPlatform implements Platform {
  readonly name: Platform['name']
  readonly questions: Question[] = []
  /** The button that the user presses, by the title of the question. Other questions are dismissed. */
  readonly answers = new Map<string, string>()
  /** The secret in the key store. Undefined simulates a system without a key store. */
  secret: string | undefined = 'secret'
  isTrayAvailable = true
  options?: WindowOptions
  events!: WindowEvents
  isVisible = false
  isMaximized = false
  hasUnsavedChanges = false
  address = ''
  readonly scripts: string[] = []
  menus: Menu[] = []
  tray?: Tray

  constructor(name: Platform['name'] = 'linux') {
    this.name = name
  }

  readonly keyStore = {
    isAvailable: async () => this.secret !== undefined,
    encrypt: async (text: string) => `${this.secret} ${text}`,
    decrypt: async (encrypted: string) => {
      const [secret, text] = encrypted.split(' ')
      if (secret !== this.secret) throw new Error('Unknown secret')
      return text!
    },
  }

  async openWindow(options: WindowOptions, events: WindowEvents): Promise<AppWindow> {
    this.options = options
    this.events = events
    return {
      load: async (url) => {
        this.address = url
      },
      show: () => {
        this.isVisible = true
      },
      hide: () => {
        this.isVisible = false
      },
      close: async () => {
        if (!this.hasUnsavedChanges || (await events.beforeUnload())) events.closed()
      },
      isActive: async () => this.isVisible,
      isVisible: async () => this.isVisible,
      isMaximized: async () => this.isMaximized,
      act: (action) => {
        if (action === 'maximize') this.isMaximized = !this.isMaximized
      },
      resetPermissions: () => {},
      run: (script) => void this.scripts.push(script),
    }
  }

  async ask(question: Question) {
    this.questions.push(question)
    await setImmediate()
    const button = question.buttons.indexOf(this.answers.get(question.title) ?? '')
    return { button: button < 0 ? (question.cancelButton ?? 0) : button, checked: question.checkbox !== undefined }
  }

  openLink(): void {}

  setMenu(menus: Menu[]): void {
    this.menus = menus
  }

  showTray(tray: Tray): void {
    this.tray = tray
  }

  async hasTray(): Promise<boolean> {
    return this.isTrayAvailable
  }

  async close(): Promise<void> {}

  /** Selects an item of the tray menu. */
  choose(label: string): void {
    const isMatch = (item: MenuItem) => item.kind === 'action' && item.label === label
    const item = this.tray!.menu.find(isMatch) as Extract<MenuItem, { kind: 'action' }>
    item.run(!item.checked)
  }

  /** Sends a request to the application's local server, as the page in the window does. */
  async request(path: string, body?: object): Promise<{ status: number; body: unknown }> {
    const { origin, port, header } = this.options!
    const headers = { [header[0]]: header[1], origin, 'content-type': 'application/json' }
    const post = body && { method: 'POST', body: JSON.stringify(body) }
    const reply = await fetch(`http://127.0.0.1:${port}${path}`, { headers, ...post })
    return { status: reply.status, body: await reply.json() }
  }
}
