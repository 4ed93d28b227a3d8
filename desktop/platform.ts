/** What the application needs from the operating system and from the process that draws its window. */
export interface Platform {
  name: 'linux' | 'win32' | 'darwin'
  keyStore: KeyStore
  /** Opens the application's only window, which is hidden at first. */
  openWindow(options: WindowOptions, events: WindowEvents): Promise<AppWindow>
  /** Shows a dialog, in front of the window if that is visible. */
  ask(question: Question): Promise<Answer>
  /** Opens an address in the default browser. */
  openLink(url: string): void
  /** Shows or changes the tray icon. If the desktop has no tray yet, the icon appears as soon as there is one. */
  showTray(tray: Tray): void
  hasTray(): Promise<boolean>
  /** Sets the application menu and its keyboard shortcuts. */
  setMenu(menus: Menu[]): void
  /** Ends the process that draws the window. */
  close(): Promise<void>
}

export interface KeyStore {
  /** Whether there is a key store that protects secrets, not just one that stores them as plain text. */
  isAvailable(): Promise<boolean>
  encrypt(text: string): Promise<string>
  /** Rejects if the text was encrypted by another key store, or if the key has been lost. */
  decrypt(encrypted: string): Promise<string>
}

export interface WindowOptions {
  /** The page's origin. */
  origin: string
  /** The local port to which requests to that origin are sent. */
  port: number
  /** Added to every request to that origin, but to no other. */
  header: [name: string, value: string]
  /** The directory for cookies, local storage and the cache. */
  storage: string
  /** Whether the system draws the window's frame and title bar. */
  framed: boolean
  /** The permissions that were granted earlier. */
  permissions: string[]
}

export interface WindowEvents {
  /** The user wants to close the window. */
  closing(): void
  closed(): void
  /** The process that draws the window has crashed. */
  crashed(): void
  /** The system asks the application to quit. */
  quit(): void
  /** The page opens a link to another site. */
  link(url: string): void
  /** The page has unsaved changes. Returns whether to discard them. */
  beforeUnload(): Promise<boolean>
  permission(request: PermissionRequest): Promise<boolean>
  /** Returns whether the file may be saved. The user then chooses where. */
  download(url: string): Promise<boolean>
  downloadsChanged(running: number): void
  downloadFailed(): void
  fullScreen(on: boolean): void
  loaded(): void
}

export interface PermissionRequest {
  permission: string
  origin: string
  /** False if a frame inside the page sent the request. */
  isPage: boolean
}

export interface AppWindow {
  load(url: string): Promise<void>
  show(): void
  hide(): void
  /** Closes the window, unless the user wants to keep unsaved changes. */
  close(): void
  /** Whether the window is visible and has the keyboard focus. */
  isActive(): Promise<boolean>
  isVisible(): Promise<boolean>
  isMaximized(): Promise<boolean>
  act(action: 'minimize' | 'maximize'): void
  /** Revokes all permissions of the page. */
  resetPermissions(): void
  /** Runs JavaScript in the page. */
  run(script: string): void
}

export interface Question {
  kind?: 'question' | 'information' | 'error'
  title: string
  message: string
  detail?: string
  buttons: string[]
  /** The index of the button that the Enter key presses. */
  defaultButton?: number
  /** The index of the button that the Escape key presses. */
  cancelButton?: number
  /** The label of a checkbox, which is checked at first. */
  checkbox?: string
  /**
   * Whether the question appears without an action of the user. It then leaves the keyboard focus where it is: the next
   * key that the user types would answer it.
   */
  isUnsolicited?: boolean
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
  /** A standard command of the browser. */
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
