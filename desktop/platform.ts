/** What the application asks of the operating system and of the program that draws its window. */
export interface Platform {
  name: 'linux' | 'win32' | 'darwin'
  keyStore: KeyStore
  /** Opens the application's only window, unseen. */
  openWindow(options: WindowOptions, events: WindowEvents): Promise<AppWindow>
  /** Over the window, when that can be seen. */
  ask(question: Question): Promise<Answer>
  /** In the system's browser. */
  openLink(url: string): void
  /** Shows or changes the icon beside the clock, as soon as there is a place for one. */
  showTray(tray: Tray): void
  hasTray(): Promise<boolean>
  /** The menu of the application, with the shortcuts in it. */
  setMenu(menus: Menu[]): void
  /** Ends the program that draws the window. */
  close(): Promise<void>
}

export interface KeyStore {
  /** Whether secrets are really safe there, not just written down. */
  available(): Promise<boolean>
  encrypt(text: string): Promise<string>
  /** Fails for what this key store has not encrypted, or no longer knows. */
  decrypt(encrypted: string): Promise<string>
}

export interface WindowOptions {
  /** The address that the page believes to have, and the port where it is. */
  origin: string
  port: number
  /** Sent with every request to that origin, and no other. */
  header: [name: string, value: string]
  /** Where the browser keeps what pages store. */
  storage: string
  framed: boolean
  /** The permissions that the page has. */
  granted: string[]
}

export interface WindowEvents {
  /** The user wants to close it. */
  closing(): void
  closed(): void
  /** The program that draws it has crashed. */
  lost(): void
  /** The system wants the application to end. */
  quit(): void
  /** A page wants to open or to lead to an address elsewhere. */
  link(url: string): void
  /** The page asks not to be left. True leaves it all the same. */
  leaving(): Promise<boolean>
  permission(request: PermissionRequest): Promise<boolean>
  /** Whether it may be saved. The user chooses where. */
  download(url: string): Promise<boolean>
  downloadsChanged(running: number): void
  downloadFailed(): void
  fullScreen(on: boolean): void
  loaded(): void
}

export interface PermissionRequest {
  permission: string
  origin: string
  /** Not from a frame inside the page. */
  isPage: boolean
}

export interface AppWindow {
  load(url: string): Promise<void>
  show(): void
  hide(): void
  /** Asks the page first, and then closes it. */
  close(): void
  /** Seen, and in use. */
  isActive(): Promise<boolean>
  isVisible(): Promise<boolean>
  isMaximized(): Promise<boolean>
  act(action: 'minimize' | 'maximize'): void
  /** The page has no permission any more. */
  resetPermissions(): void
  /** Runs a statement in the page. */
  run(script: string): void
}

export interface Question {
  kind?: 'question' | 'information' | 'error'
  title: string
  message: string
  detail?: string
  buttons: string[]
  /** The button that Enter presses, and the one for Escape. */
  chosen?: number
  escape?: number
  /** A box to tick, ticked at first. */
  check?: string
  /** It comes by itself, so whoever is typing goes on, and does not answer it with the next key. */
  isUnasked?: boolean
}

export interface Answer {
  button: number
  checked: boolean
}

export interface Tray {
  tooltip: string
  menu: MenuItem[]
  onClick(): void
}

export interface Menu {
  title: string
  items: MenuItem[]
}

export type MenuItem =
  | { kind: 'separator' }
  /** One that the system or the browser does by itself. */
  | { kind: 'role'; role: Role }
  | { kind: 'action'; label: string; shortcut?: string; checked?: boolean; run(checked: boolean): void }

export type Role =
  | 'undo'
  | 'redo'
  | 'cut'
  | 'copy'
  | 'paste'
  | 'selectAll'
  | 'reload'
  | 'resetZoom'
  | 'zoomIn'
  | 'zoomOut'
  | 'fullScreen'
