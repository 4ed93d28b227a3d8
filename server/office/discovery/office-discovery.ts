import { type Fetcher, readBody } from '../../jmap/protocol.ts'
import { Failure } from '../../lib/failure.ts'
import type { OfficeHostSettings } from '../../office-settings.ts'
import { discoveryInvalid, editorUnavailable, OFFICE_DISCOVERY_BYTES } from './discovery-failures.ts'
import { type OfficeAction, type OfficeActionName, parseOfficeDiscovery } from './parse-discovery.ts'

/** The URLs of many editors contain their version, and no longer work after an update. */
const LIFETIME_MS = 10 * 60_000
const TIMEOUT_MS = 10_000

/** Reads from the editor which documents it can open, and caches the result. */
export class OfficeDiscovery {
  readonly #settings: OfficeHostSettings
  readonly #fetcher: Fetcher
  readonly #now: () => number
  #cached?: { actions: OfficeAction[]; expires: number }
  #pending?: Promise<OfficeAction[]>

  constructor(settings: OfficeHostSettings, fetcher: Fetcher, now: () => number) {
    this.#settings = settings
    this.#fetcher = fetcher
    this.#now = now
  }

  async get(): Promise<OfficeAction[]> {
    if (this.#cached && this.#now() < this.#cached.expires) return this.#cached.actions
    // Expired data isn't used again even if the request fails, since the editor may have moved.
    this.#cached = undefined
    this.#pending ??= this.#readActions().finally(() => {
      this.#pending = undefined
    })
    return this.#pending
  }

  async #readActions(): Promise<OfficeAction[]> {
    try {
      const actions = parseOfficeDiscovery(await this.#fetchDocument(), this.#settings)
      this.#cached = { actions, expires: this.#now() + LIFETIME_MS }
      return actions
    } catch (error) {
      if (error instanceof Failure && error.logMessage)
        error.logMessage += ` Its discovery URL is ${this.#settings.discoveryUrl}.`
      throw error
    }
  }

  async #fetchDocument(): Promise<string> {
    const { discoveryUrl } = this.#settings
    try {
      const response = await this.#fetcher(discoveryUrl, {
        headers: { accept: 'application/xml, text/xml', 'accept-encoding': 'identity' },
        credentials: 'omit',
        redirect: 'manual',
        signal: AbortSignal.timeout(TIMEOUT_MS),
      })
      if (!response.ok) throw editorUnavailable(`responds with status ${response.status}`)
      return new TextDecoder('utf-8', { fatal: true }).decode(await readBody(response, OFFICE_DISCOVERY_BYTES))
    } catch (error) {
      const { code } = error as Partial<Failure>
      if (code === 'RESPONSE_TOO_LARGE') throw discoveryInvalid()
      throw code === 'OFFICE_EDITOR_UNAVAILABLE' ? error : editorUnavailable()
    }
  }
}

/**
 * Returns the editor's action for a file, if it only requires the given capabilities. Many editors only have an action
 * for editing. Then it is also used for viewing, where the token doesn't allow changes.
 */
export function selectOfficeAction(
  actions: OfficeAction[],
  fileName: string,
  name: OfficeActionName,
  capabilities: string[],
): OfficeAction | undefined {
  const [, extension] = /\.([^.]*)$/.exec(fileName) ?? []
  const usable = actions.filter(
    ({ extension: supported, requires }) =>
      supported === extension?.toLowerCase() && requires.every((each) => capabilities.includes(each)),
  )
  const exact = usable.find(({ action }) => action === name)
  return exact ?? (name === 'view' ? usable[0] : undefined)
}
