import { type Fetcher, readBody } from '../../jmap/protocol.ts'
import { Failure } from '../../lib/failure.ts'
import type { OfficeHostSettings } from '../../office-settings.ts'
import { discoveryInvalid, editorUnavailable, OFFICE_DISCOVERY_BYTES } from './discovery-failures.ts'
import { type OfficeAction, type OfficeActionName, parseOfficeDiscovery } from './parse-discovery.ts'

/** The addresses of many editors name their version: after an update the old ones lead nowhere. */
const LIFETIME = 10 * 60_000
const TIMEOUT = 10_000

/** What the editor can open, asked of itself and kept for a while. */
export class OfficeDiscovery {
  readonly #settings: OfficeHostSettings
  readonly #fetcher: Fetcher
  readonly #now: () => number
  #known?: { actions: OfficeAction[]; expires: number }
  #asking?: Promise<OfficeAction[]>

  constructor(settings: OfficeHostSettings, fetcher: Fetcher, now: () => number) {
    this.#settings = settings
    this.#fetcher = fetcher
    this.#now = now
  }

  async get(): Promise<OfficeAction[]> {
    if (this.#known && this.#now() < this.#known.expires) return this.#known.actions
    // What has run out is not used again: the editor may have moved.
    this.#known = undefined
    this.#asking ??= this.#ask().finally(() => {
      this.#asking = undefined
    })
    return this.#asking
  }

  async #ask(): Promise<OfficeAction[]> {
    try {
      const actions = parseOfficeDiscovery(await this.#read(), this.#settings)
      this.#known = { actions, expires: this.#now() + LIFETIME }
      return actions
    } catch (error) {
      if (error instanceof Failure && error.logMessage) error.logMessage += ` It was asked at ${this.#settings.discoveryUrl}.`
      throw error
    }
  }

  async #read(): Promise<string> {
    const { discoveryUrl } = this.#settings
    try {
      const response = await this.#fetcher(discoveryUrl, {
        headers: { accept: 'application/xml, text/xml', 'accept-encoding': 'identity' },
        credentials: 'omit',
        redirect: 'manual',
        signal: AbortSignal.timeout(TIMEOUT),
      })
      if (!response.ok) throw editorUnavailable(`answers with status ${response.status}`)
      return new TextDecoder('utf-8', { fatal: true }).decode(await readBody(response, OFFICE_DISCOVERY_BYTES))
    } catch (error) {
      const { code } = error as Partial<Failure>
      if (code === 'RESPONSE_TOO_LARGE') throw discoveryInvalid()
      throw code === 'OFFICE_EDITOR_UNAVAILABLE' ? error : editorUnavailable()
    }
  }
}

/**
 * The first of the editor's actions for a file that wants nothing else than what is offered. Many editors name only one for
 * each kind of file: that for changing it, which shows it as well to somebody whose token allows no change.
 */
export function selectOfficeAction(
  actions: OfficeAction[],
  fileName: string,
  wanted: OfficeActionName,
  offered: string[],
): OfficeAction | undefined {
  const [, extension] = /\.([^.]*)$/.exec(fileName) ?? []
  const usable = actions.filter(
    ({ extension: own, requires }) =>
      own === extension?.toLowerCase() && requires.every((each) => offered.includes(each)),
  )
  const meant = usable.find(({ action }) => action === wanted)
  return meant ?? (wanted === 'view' ? usable[0] : undefined)
}
