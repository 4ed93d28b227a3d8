import type { ImageTrustRules } from '../../../shared/organising.ts'
import type { LiveSource } from '../../api/source.ts'
import { messageOf } from '../../ui/message-of.ts'
import {
  clearImageTrust,
  domainOfAddress,
  IMAGE_TRUST_CHANGED,
  IMAGE_TRUST_KEYS,
  imageTrustRulesOf,
  normalizeImageDomain,
  setDomainImageTrust,
  setSenderImageTrust,
  validateImageTrust,
} from './image-trust-lists.ts'

export type ImageTrustSource = NonNullable<LiveSource['imageTrust']>

export interface ImageTrustState {
  /** Whose rules hold: the device's, the mail server's, or none, because they are not known (yet). */
  mode: 'local' | 'checking' | 'synced' | 'unavailable'
  rules: ImageTrustRules
  revision: string
  error: string
  /** A save runs. */
  busy: boolean
}

const NONE: ImageTrustRules = { senders: [], domains: [] }
const RECHECK = 60_000
const NOT_CLEARED = 'Local image permissions could not be cleared. Images remain blocked.'

/** The initial state: without a server's list the device's rules hold at once. */
export function imageTrustState(scope: string, source?: ImageTrustSource): ImageTrustState {
  const mode = source ? 'checking' : 'local'
  return { mode, rules: source ? NONE : imageTrustRulesOf(scope), revision: '', error: '', busy: false }
}

/** The image permissions of one account, shared by the open message and the settings. */
export class ImageTrust {
  readonly scope: string
  readonly source?: ImageTrustSource
  #state: ImageTrustState
  #listeners = new Set<() => void>()
  #reading = new AbortController()
  #unwatch = () => {}

  constructor(scope: string, source?: ImageTrustSource) {
    this.scope = scope
    this.source = source
    this.#state = imageTrustState(scope, source)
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

  /** Rules once confirmed hold until the next answer: allowed images must not vanish at every check. */
  refresh = async () => {
    if (this.#state.busy) return
    this.#reading.abort()
    if (!this.source) {
      this.#set(imageTrustState(this.scope))
      return
    }
    this.#reading = new AbortController()
    const { signal } = this.#reading
    const confirmed = this.#isConfirmed()
    if (!confirmed) this.#set({ mode: 'checking', rules: NONE, error: '' })
    try {
      const { rules, revision } = validateImageTrust(await this.source.read(signal))
      if (signal.aborted) return
      if (rules && !clearImageTrust(this.scope)) throw new Error(NOT_CLEARED)
      const mode = rules ? 'synced' : 'local'
      this.#set({ mode, rules: rules ?? imageTrustRulesOf(this.scope), revision, error: '' })
    } catch (failure) {
      if (signal.aborted || confirmed) return
      this.#set({
        mode: 'unavailable',
        rules: NONE,
        error: messageOf(failure, 'Image permissions could not be checked.'),
      })
    }
  }

  /** Puts a list on the mail server; null goes back to the device's own. */
  async save(rules: ImageTrustRules | null): Promise<void> {
    if (!this.source?.writable || this.#state.busy || !this.#isConfirmed()) {
      throw new Error('Reload image permissions before saving.')
    }
    this.#reading.abort()
    this.#set({ busy: true })
    try {
      const saved = validateImageTrust(await this.source.save({ revision: this.#state.revision, rules }))
      if (!clearImageTrust(this.scope)) throw new Error(NOT_CLEARED)
      const mode = saved.rules ? 'synced' : 'local'
      this.#set({ mode, rules: saved.rules ?? NONE, revision: saved.revision, error: '' })
    } catch (failure) {
      this.#set({
        mode: 'unavailable',
        rules: NONE,
        error: messageOf(failure, 'Image permissions could not be saved.'),
      })
      throw failure
    } finally {
      this.#set({ busy: false })
      window.dispatchEvent(new Event(IMAGE_TRUST_CHANGED))
    }
  }

  async change(kind: 'sender' | 'domain', value: string, allow: boolean): Promise<void> {
    if (!this.#isConfirmed()) throw new Error('Check image permissions before changing them.')
    if (this.#state.mode === 'local') {
      const set = kind === 'sender' ? setSenderImageTrust : setDomainImageTrust
      if (!set(this.scope, value, allow)) throw new Error('This device could not save image permissions.')
      return
    }
    const wanted = kind === 'sender' ? value.trim().toLowerCase() : normalizeImageDomain(value)
    if (!wanted) throw new Error('Enter a valid sender or domain.')
    const list = kind === 'sender' ? 'senders' : 'domains'
    const others = this.#state.rules[list].filter((each) => each !== wanted)
    await this.save({ ...this.#state.rules, [list]: allow ? [...others, wanted] : others })
  }

  #isConfirmed(): boolean {
    return this.#state.mode === 'local' || this.#state.mode === 'synced'
  }

  #set(change: Partial<ImageTrustState>): void {
    this.#state = { ...this.#state, ...change }
    for (const listener of this.#listeners) listener()
  }

  #watch(): () => void {
    const watching = new AbortController()
    const { signal } = watching
    const refresh = () => void this.refresh()
    const whenVisible = () => document.visibilityState === 'visible' && refresh()
    for (const name of ['focus', 'online', IMAGE_TRUST_CHANGED]) window.addEventListener(name, refresh, { signal })
    const stored = ({ key }: StorageEvent) => (key === null || IMAGE_TRUST_KEYS.includes(key)) && refresh()
    window.addEventListener('storage', stored, { signal })
    document.addEventListener('visibilitychange', whenVisible, { signal })
    const timer = this.source && setInterval(whenVisible, RECHECK)
    refresh()
    return () => {
      watching.abort()
      clearInterval(timer)
      this.#reading.abort()
    }
  }
}

/** How the sender is allowed to show remote images, if at all. */
export function imagePermission({ mode, rules }: ImageTrustState, address: string): 'sender' | 'domain' | null {
  if (mode !== 'local' && mode !== 'synced') return null
  if (rules.senders.includes(address.trim().toLowerCase())) return 'sender'
  const domain = domainOfAddress(address)
  return domain && rules.domains.includes(domain) ? 'domain' : null
}
