import { join } from 'node:path'
import { asObject } from '../shared/lib/json.ts'
import { readIfThere, writeWhole } from './files.ts'
import type { PermissionRequest, Platform } from './platform.ts'

const SUPPORTED = {
  notifications: 'Allow Tavro notifications?',
  geolocation: 'Allow your approximate location for calendar weather?',
} as const

type Supported = keyof typeof SUPPORTED

/** What the user has allowed the page. */
export class Permissions {
  readonly #path: string
  readonly #origin: string
  readonly #platform: Pick<Platform, 'ask'>
  readonly #allowed: Set<string>
  readonly #questions = new Map<string, Promise<boolean>>()
  #saved: Supported[]
  /** Rises with each reset: what was asked before then grants nothing any more. */
  #generation = 0
  #writing: Promise<void> = Promise.resolve()

  private constructor(path: string, origin: string, platform: Pick<Platform, 'ask'>, saved: Supported[]) {
    this.#path = path
    this.#origin = origin
    this.#platform = platform
    this.#saved = saved
    this.#allowed = new Set(saved)
  }

  /** Where the saved ones cannot be read, nothing is granted, and the user is asked again. */
  static async open(directory: string, origin: string, platform: Pick<Platform, 'ask'>): Promise<Permissions> {
    const path = join(directory, 'permissions.json')
    return new Permissions(path, origin, platform, await savedGrants(path))
  }

  get granted(): string[] {
    return [...this.#allowed]
  }

  /** Only the page itself gets anything: no frame inside it, and nobody else's page. */
  async request({ permission, origin, isPage }: PermissionRequest): Promise<boolean> {
    if (!isPage || origin !== this.#origin) return false
    if (this.#allowed.has(permission)) return true
    if (!isSupported(permission)) return false
    const asked = this.#questions.get(permission) ?? this.#ask(permission).catch(() => false)
    this.#questions.set(permission, asked)
    return asked.finally(() => this.#questions.delete(permission))
  }

  async reset(): Promise<void> {
    this.#generation++
    this.#allowed.clear()
    await this.#save(() => [])
  }

  async #ask(permission: Supported): Promise<boolean> {
    const generation = this.#generation
    const { button, checked } = await this.#platform.ask({
      title: 'Tavro',
      message: SUPPORTED[permission],
      buttons: ['Not now', 'Allow'],
      chosen: 0,
      escape: 0,
      check: 'Remember for this app',
    })
    const isReset = () => generation !== this.#generation
    if (button !== 1 || isReset()) return false
    if (checked) await this.#save((saved) => (isReset() ? saved : [...new Set([...saved, permission])]))
    if (isReset()) return false
    this.#allowed.add(permission)
    return true
  }

  /** One after the other; only what is on the disk counts as saved. */
  #save(change: (saved: Supported[]) => Supported[]): Promise<void> {
    const written = this.#writing.then(async () => {
      const grants = change(this.#saved)
      await writeWhole(this.#path, JSON.stringify({ version: 1, grants }))
      this.#saved = grants
    })
    this.#writing = written.catch(() => {})
    return written
  }
}

async function savedGrants(path: string): Promise<Supported[]> {
  try {
    const saved: unknown = JSON.parse((await readIfThere(path)) ?? '{"version":1,"grants":[]}')
    const { version, grants } = asObject(saved)
    return version === 1 && Array.isArray(grants) && grants.every(isSupported) ? [...new Set(grants)] : []
  } catch {
    return []
  }
}

function isSupported(value: unknown): value is Supported {
  return typeof value === 'string' && Object.hasOwn(SUPPORTED, value)
}
