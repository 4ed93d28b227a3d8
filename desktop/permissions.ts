import { join } from 'node:path'
import { objectOf } from '../shared/lib/json.ts'
import { readFileIfExists, writeFileAtomically } from './files.ts'
import type { PermissionRequest, Platform } from './platform.ts'

const PROMPTS = {
  notifications: 'Allow Tavro notifications?',
  geolocation: 'Allow your approximate location for calendar weather?',
} as const

type Permission = keyof typeof PROMPTS

/** The permissions that the user has granted to the page. */
export class Permissions {
  readonly #path: string
  readonly #origin: string
  readonly #platform: Pick<Platform, 'ask'>
  readonly #granted: Set<string>
  readonly #pendingPrompts = new Map<string, Promise<boolean>>()
  #saved: Permission[]
  /** Incremented by each reset, so that questions asked before it no longer grant anything. */
  #generation = 0
  #lastWrite: Promise<void> = Promise.resolve()

  private constructor(path: string, origin: string, platform: Pick<Platform, 'ask'>, saved: Permission[]) {
    this.#path = path
    this.#origin = origin
    this.#platform = platform
    this.#saved = saved
    this.#granted = new Set(saved)
  }

  /** If the saved permissions can't be read, none are granted, and the user is asked again. */
  static async open(directory: string, origin: string, platform: Pick<Platform, 'ask'>): Promise<Permissions> {
    const path = join(directory, 'permissions.json')
    return new Permissions(path, origin, platform, await readGrants(path))
  }

  get granted(): string[] {
    return [...this.#granted]
  }

  /** Asks the user if necessary. Other sites and frames inside the page, such as messages, never get a permission. */
  async request({ permission, origin, isPage }: PermissionRequest): Promise<boolean> {
    if (!isPage || origin !== this.#origin) return false
    if (this.#granted.has(permission)) return true
    if (!isSupported(permission)) return false
    const answer = this.#pendingPrompts.get(permission) ?? this.#ask(permission).catch(() => false)
    this.#pendingPrompts.set(permission, answer)
    return answer.finally(() => this.#pendingPrompts.delete(permission))
  }

  async reset(): Promise<void> {
    this.#generation++
    this.#granted.clear()
    await this.#save(() => [])
  }

  async #ask(permission: Permission): Promise<boolean> {
    const generation = this.#generation
    const { button, checked } = await this.#platform.ask({
      title: 'Tavro',
      message: PROMPTS[permission],
      buttons: ['Not now', 'Allow'],
      defaultButton: 0,
      cancelButton: 0,
      checkbox: 'Remember for this app',
    })
    const isReset = () => generation !== this.#generation
    if (button !== 1 || isReset()) return false
    if (checked) await this.#save((saved) => (isReset() ? saved : [...new Set([...saved, permission])]))
    if (isReset()) return false
    this.#granted.add(permission)
    return true
  }

  /** Saves changes one after the other. A change that could not be written isn't saved with the next one either. */
  #save(change: (saved: Permission[]) => Permission[]): Promise<void> {
    const write = this.#lastWrite.then(async () => {
      const grants = change(this.#saved)
      await writeFileAtomically(this.#path, JSON.stringify({ version: 1, grants }))
      this.#saved = grants
    })
    this.#lastWrite = write.catch(() => {})
    return write
  }
}

async function readGrants(path: string): Promise<Permission[]> {
  try {
    const saved: unknown = JSON.parse((await readFileIfExists(path)) ?? '{"version":1,"grants":[]}')
    const { version, grants } = objectOf(saved)
    return version === 1 && Array.isArray(grants) && grants.every(isSupported) ? [...new Set(grants)] : []
  } catch {
    return []
  }
}

function isSupported(value: unknown): value is Permission {
  return typeof value === 'string' && Object.hasOwn(PROMPTS, value)
}
