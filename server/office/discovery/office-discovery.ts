import { Failure } from '../../jmap/failure.ts'
import { type Fetcher, readBody } from '../../jmap/protocol.ts'
import type { OfficeHostSettings } from '../../office-settings.ts'
import { discoveryInvalid, editorUnavailable, OFFICE_DISCOVERY_BYTES } from './discovery-failures.ts'
import { type OfficeAction, type OfficeActionName, parseOfficeDiscovery } from './parse-discovery.ts'

const LIFETIME = 12 * 60 * 60_000
const TIMEOUT = 10_000

/** What the editor can open, asked of itself at most twice a day. */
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
    const actions = parseOfficeDiscovery(await this.#read(), this.#settings)
    this.#known = { actions, expires: this.#now() + LIFETIME }
    return actions
  }

  async #read(): Promise<string> {
    try {
      const response = await this.#fetcher(this.#settings.discoveryUrl, {
        headers: { accept: 'application/xml, text/xml', 'accept-encoding': 'identity' },
        credentials: 'omit',
        redirect: 'error',
        signal: AbortSignal.timeout(TIMEOUT),
      })
      if (!response.ok) throw editorUnavailable()
      if (Number(response.headers.get('content-length')) > OFFICE_DISCOVERY_BYTES) {
        response.body?.cancel().catch(() => {})
        throw discoveryInvalid()
      }
      return new TextDecoder('utf-8', { fatal: true }).decode(await readBody(response, OFFICE_DISCOVERY_BYTES))
    } catch (error) {
      const isTooLarge = error instanceof Failure && error.code === 'RESPONSE_TOO_LARGE'
      throw isTooLarge || (error as Failure).code === discoveryInvalid().code ? discoveryInvalid() : editorUnavailable()
    }
  }
}

/** The first of the editor's actions for a file that wants nothing else than what is offered. */
export function selectOfficeAction(
  actions: OfficeAction[],
  fileName: string,
  wanted: OfficeActionName,
  offered: string[],
): OfficeAction | undefined {
  const [, extension] = /\.([^.]*)$/.exec(fileName) ?? []
  return actions.find(
    ({ extension: own, action, requires }) =>
      own === extension?.toLowerCase() && action === wanted && requires.every((each) => offered.includes(each)),
  )
}
