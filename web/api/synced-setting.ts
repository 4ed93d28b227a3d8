import { errorMessage } from '../lib/error-message.ts'

const CHECK_INTERVAL_MS = 60_000

export interface SyncedSettingState<Value> {
  /**
   * Whose value is used: this device's or the mail server's. The other two mean that the server hasn't responded (yet).
   */
  mode: 'local' | 'checking' | 'synced' | 'unavailable'
  value: Value
  /** Sent along when saving, to detect changes from other devices. */
  revision: string
  /** The setting is being saved. */
  busy: boolean
  error: string
}

/** The value that the mail server stores for all devices, or null if each device uses its own. */
export interface ServerValue<Value> {
  value: Value | null
  revision: string
}

interface SettingOptions<Value> {
  /** Returns the value that is stored on this device. */
  local(): Value
  /** The storage keys of that value, and the window event for its changes. */
  localKeys: string[]
  localEvent: string
  /** Undefined if the mail server doesn't support this setting. */
  server?: {
    writable: boolean
    read(signal: AbortSignal): Promise<ServerValue<Value>>
    save(revision: string, value: Value | null): Promise<ServerValue<Value>>
  }
  /** The value to use while the server's value is unknown. Without it, the last known value is used. */
  whileUnknown?: Value
  messages: { notRead: string; notSaved: string; changed: string }
}

/**
 * A setting of one mail account. The mail server stores it for all devices if it supports that and the user wants it,
 * otherwise this device does. The last confirmed value is used until a later response, so that nothing flickers or is
 * locked during each check.
 */
export class SyncedSetting<Value> {
  readonly #options: SettingOptions<Value>
  #state: SyncedSettingState<Value>
  readonly #listeners = new Set<() => void>()
  #readController = new AbortController()
  #stopWatching = () => {}

  constructor(options: SettingOptions<Value>) {
    const { server, whileUnknown, local } = options
    const value = (server && whileUnknown) ?? local()
    this.#options = options
    this.#state = { mode: server ? 'checking' : 'local', value, revision: 'local', busy: false, error: '' }
  }

  get supported(): boolean {
    return this.#options.server !== undefined
  }

  get writable(): boolean {
    return this.#options.server?.writable ?? false
  }

  get isConfirmed(): boolean {
    return this.#state.mode === 'local' || this.#state.mode === 'synced'
  }

  read = () => this.#state

  /** Keeps the value up to date while there are listeners. */
  subscribe = (listener: () => void) => {
    if (!this.#listeners.size) this.#stopWatching = this.#watch()
    this.#listeners.add(listener)
    return () => {
      this.#listeners.delete(listener)
      if (!this.#listeners.size) this.#stopWatching()
    }
  }

  refresh = async () => {
    const { server, local, messages } = this.#options
    if (this.#state.busy) return
    this.#readController.abort()
    if (this.#state.mode === 'local') this.#set({ value: local() })
    if (!server) return
    this.#readController = new AbortController()
    const { signal } = this.#readController
    const wasConfirmed = this.isConfirmed
    if (!wasConfirmed) this.#set({ mode: 'checking', ...this.#valueWhileUnknown(), error: '' })
    try {
      const result = await server.read(signal)
      if (!signal.aborted) this.#apply(result)
    } catch (error) {
      if (signal.aborted || wasConfirmed) return
      this.#set({ mode: 'unavailable', ...this.#valueWhileUnknown(), error: errorMessage(error, messages.notRead) })
    }
  }

  /** Called by the user, so failures are shown. Automatic checks fail silently. */
  reload = async () => {
    if (this.supported && !this.#state.busy) this.#set({ mode: 'checking' })
    await this.refresh()
  }

  /**
   * Saves a value on the mail server. Null switches back to the value of this device. `revision` belongs to the value
   * that the user has changed.
   */
  async save(value: Value | null, revision = this.#state.revision): Promise<void> {
    const { server, messages } = this.#options
    if (!server?.writable || this.#state.busy || !this.isConfirmed || revision !== this.#state.revision)
      throw new Error(messages.changed)
    this.#readController.abort()
    this.#set({ busy: true })
    try {
      this.#apply(await server.save(revision, value))
    } catch (failure) {
      this.#set({ mode: 'unavailable', ...this.#valueWhileUnknown(), error: errorMessage(failure, messages.notSaved) })
      throw failure
    } finally {
      this.#set({ busy: false })
    }
  }

  #apply({ value, revision }: ServerValue<Value>): void {
    const mode = value === null ? 'local' : 'synced'
    this.#set({ mode, value: value ?? this.#options.local(), revision, error: '' })
  }

  #valueWhileUnknown(): { value?: Value } {
    const { whileUnknown } = this.#options
    return whileUnknown === undefined ? {} : { value: whileUnknown }
  }

  #set(change: Partial<SyncedSettingState<Value>>): void {
    const { value } = this.#state
    this.#state = { ...this.#state, ...change }
    // Each check creates a new object. Keeping the old one if they are equal avoids needless rendering.
    if (JSON.stringify(this.#state.value) === JSON.stringify(value)) this.#state.value = value
    for (const listener of this.#listeners) listener()
  }

  #watch(): () => void {
    const controller = new AbortController()
    const { signal } = controller
    const refresh = () => void this.refresh()
    const whenVisible = () => document.visibilityState === 'visible' && refresh()
    const { localKeys, localEvent } = this.#options
    const stored = ({ key }: StorageEvent) => (key === null || localKeys.includes(key)) && refresh()
    window.addEventListener('storage', stored, { signal })
    window.addEventListener(localEvent, refresh, { signal })
    for (const name of ['focus', 'online']) window.addEventListener(name, whenVisible, { signal })
    document.addEventListener('visibilitychange', whenVisible, { signal })
    const timer = this.supported ? setInterval(whenVisible, CHECK_INTERVAL_MS) : undefined
    refresh()
    return () => {
      controller.abort()
      clearInterval(timer)
      this.#readController.abort()
    }
  }
}
