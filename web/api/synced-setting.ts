import { errorMessage } from '../lib/error-message.ts'

const CHECK_AGAIN = 60_000

export interface SyncedSettingState<Value> {
  /** Whose value holds: this device's, the mail server's, or none for sure, because the server has not answered (yet). */
  mode: 'local' | 'checking' | 'synced' | 'unavailable'
  value: Value
  /** Binds a save to what was shown. */
  revision: string
  /** A save runs. */
  busy: boolean
  error: string
}

/** What the mail server keeps for all devices; null when it keeps nothing, so that the device's own holds. */
export interface ServerValue<Value> {
  value: Value | null
  revision: string
}

interface SettingPlaces<Value> {
  /** What this device keeps. */
  local(): Value
  /** Where it keeps that, and the window event that tells of a change. */
  localKeys: string[]
  localEvent: string
  /** Absent where the mail server keeps no such setting. */
  server?: {
    writable: boolean
    read(signal: AbortSignal): Promise<ServerValue<Value>>
    save(revision: string, value: Value | null): Promise<ServerValue<Value>>
  }
  /** Holds while nobody knows; without it, what was shown last. */
  unknown?: Value
  words: { notRead: string; notSaved: string; changed: string }
}

/**
 * A setting of one mail account: kept by the mail server for all devices where it can and the user wants it, else by this
 * device. What was once confirmed holds until a later answer, so that nothing flickers or locks at every check.
 */
export class SyncedSetting<Value> {
  readonly #places: SettingPlaces<Value>
  #state: SyncedSettingState<Value>
  readonly #listeners = new Set<() => void>()
  #reading = new AbortController()
  #unwatch = () => {}

  constructor(places: SettingPlaces<Value>) {
    const { server, unknown, local } = places
    const value = (server && unknown) ?? local()
    this.#places = places
    this.#state = { mode: server ? 'checking' : 'local', value, revision: 'local', busy: false, error: '' }
  }

  get supported(): boolean {
    return this.#places.server !== undefined
  }

  get writable(): boolean {
    return this.#places.server?.writable ?? false
  }

  get isConfirmed(): boolean {
    return this.#state.mode === 'local' || this.#state.mode === 'synced'
  }

  read = () => this.#state

  /** Keeps itself up to date while anybody listens. */
  subscribe = (listener: () => void) => {
    if (!this.#listeners.size) this.#unwatch = this.#watch()
    this.#listeners.add(listener)
    return () => {
      this.#listeners.delete(listener)
      if (!this.#listeners.size) this.#unwatch()
    }
  }

  refresh = async () => {
    const { server, local, words } = this.#places
    if (this.#state.busy) return
    this.#reading.abort()
    if (this.#state.mode === 'local') this.#set({ value: local() })
    if (!server) return
    this.#reading = new AbortController()
    const { signal } = this.#reading
    const confirmed = this.isConfirmed
    if (!confirmed) this.#set({ mode: 'checking', ...this.#unknown(), error: '' })
    try {
      const answer = await server.read(signal)
      if (!signal.aborted) this.#take(answer)
    } catch (failure) {
      if (signal.aborted || confirmed) return
      this.#set({ mode: 'unavailable', ...this.#unknown(), error: errorMessage(failure, words.notRead) })
    }
  }

  /** For the user, who is told when it fails; what is checked by the way may fail quietly. */
  reload = async () => {
    if (this.supported && !this.#state.busy) this.#set({ mode: 'checking' })
    await this.refresh()
  }

  /** Puts a value on the mail server; null goes back to the device's own. `revision` is that of what the user changed. */
  async save(value: Value | null, revision = this.#state.revision): Promise<void> {
    const { server, words } = this.#places
    if (!server?.writable || this.#state.busy || !this.isConfirmed || revision !== this.#state.revision)
      throw new Error(words.changed)
    this.#reading.abort()
    this.#set({ busy: true })
    try {
      this.#take(await server.save(revision, value))
    } catch (failure) {
      this.#set({ mode: 'unavailable', ...this.#unknown(), error: errorMessage(failure, words.notSaved) })
      throw failure
    } finally {
      this.#set({ busy: false })
    }
  }

  #take({ value, revision }: ServerValue<Value>): void {
    const mode = value === null ? 'local' : 'synced'
    this.#set({ mode, value: value ?? this.#places.local(), revision, error: '' })
  }

  #unknown(): { value?: Value } {
    const { unknown } = this.#places
    return unknown === undefined ? {} : { value: unknown }
  }

  #set(change: Partial<SyncedSettingState<Value>>): void {
    const { value } = this.#state
    this.#state = { ...this.#state, ...change }
    // Every check brings the value anew; what is drawn from it is drawn again only when it says something else.
    if (JSON.stringify(this.#state.value) === JSON.stringify(value)) this.#state.value = value
    for (const listener of this.#listeners) listener()
  }

  #watch(): () => void {
    const watching = new AbortController()
    const { signal } = watching
    const refresh = () => void this.refresh()
    const whenVisible = () => document.visibilityState === 'visible' && refresh()
    const { localKeys, localEvent } = this.#places
    const stored = ({ key }: StorageEvent) => (key === null || localKeys.includes(key)) && refresh()
    window.addEventListener('storage', stored, { signal })
    window.addEventListener(localEvent, refresh, { signal })
    for (const name of ['focus', 'online']) window.addEventListener(name, whenVisible, { signal })
    document.addEventListener('visibilitychange', whenVisible, { signal })
    const timer = this.supported ? setInterval(whenVisible, CHECK_AGAIN) : undefined
    refresh()
    return () => {
      watching.abort()
      clearInterval(timer)
      this.#reading.abort()
    }
  }
}
