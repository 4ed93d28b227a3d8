import { setImmediate } from 'node:timers/promises'
import type { AppWindow, Menu, MenuItem, Platform, Question, Tray, WindowEvents, WindowOptions } from './platform.ts'

/** A system in memory: a test says what its user answers, and sees what the application has asked. */
export class TestPlatform implements Platform {
  readonly name: Platform['name']
  readonly questions: Question[] = []
  /** The button for each question, by its title. Others are dismissed. */
  readonly answers = new Map<string, string>()
  /** What the key store knows; nothing where there is none. */
  secret: string | undefined = 'secret'
  place = true
  options?: WindowOptions
  events!: WindowEvents
  isVisible = false
  isMaximized = false
  /** The page has text that would be lost. */
  unsaved = false
  address = ''
  /** What ran in the page. */
  readonly scripts: string[] = []
  menus: Menu[] = []
  tray?: Tray

  constructor(name: Platform['name'] = 'linux') {
    this.name = name
  }

  readonly keyStore = {
    available: async () => this.secret !== undefined,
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
        if (!this.unsaved || (await events.leaving())) events.closed()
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
    return { button: button < 0 ? (question.escape ?? 0) : button, checked: question.check !== undefined }
  }

  openLink(): void {}

  setMenu(menus: Menu[]): void {
    this.menus = menus
  }

  showTray(tray: Tray): void {
    this.tray = tray
  }

  async hasTray(): Promise<boolean> {
    return this.place
  }

  async close(): Promise<void> {}

  /** Chooses an entry of the tray's menu. */
  choose(label: string): void {
    const isIt = (item: MenuItem) => item.kind === 'action' && item.label === label
    const item = this.tray!.menu.find(isIt) as Extract<MenuItem, { kind: 'action' }>
    item.run(!item.checked)
  }

  /** Asks the application's own server, as the page in the window does. */
  async request(path: string, body?: object): Promise<{ status: number; body: unknown }> {
    const { origin, port, header } = this.options!
    const headers = { [header[0]]: header[1], origin, 'content-type': 'application/json' }
    const post = body && { method: 'POST', body: JSON.stringify(body) }
    const reply = await fetch(`http://127.0.0.1:${port}${path}`, { headers, ...post })
    return { status: reply.status, body: await reply.json() }
  }
}
