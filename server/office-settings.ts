import { isNonEmptyString } from '../shared/lib/json.ts'
import { checkSettings, OBJECT, type SettingRule, STRING, STRINGS } from './lib/setting-rules.ts'

const MOST_ORIGINS = 16
const LONGEST_URL = 8192

/** The outside editor for documents, and where it finds this server. */
export interface OfficeHostSettings {
  discoveryUrl: string
  editorOrigins: string[]
  /** The address of the documents, for the editor. */
  publicBaseUrl: string
}

const SETTINGS = { discoveryUrl: STRING, editorOrigins: STRINGS, publicBaseUrl: STRING } satisfies Record<string, SettingRule>

/** Checks the operator's `office` settings; nothing where documents have no editor. */
export function officeHostConfig(
  given: unknown,
  { publicUrl, base }: { publicUrl: string; base: string },
): OfficeHostSettings | undefined {
  if (given === undefined || given === null || given === false) return undefined
  try {
    if (!OBJECT[0](given)) throw new Error('it must be an object in braces')
    checkSettings(given as Record<string, unknown>, SETTINGS)
    const discovery = secureUrl((given as { discoveryUrl?: string }).discoveryUrl, { query: false })
    if (!discovery) throw new Error('discoveryUrl must begin with https:// and have no query')
    const { editorOrigins = [discovery.origin], publicBaseUrl } = given as Partial<OfficeHostSettings>
    const origins = editorOrigins.map((each) => secureUrl(each, { query: false }))
    if (origins.length === 0 || origins.length > MOST_ORIGINS || !origins.every((url) => url?.pathname === '/'))
      throw new Error(
        `editorOrigins must be 1 to ${MOST_ORIGINS} addresses such as https://office.example.com, without a path`,
      )
    const own = new URL(publicUrl)
    if (origins.some((url) => url!.origin === own.origin))
      throw new Error(`the editor needs a host name of its own: ${own.host} is that of Tavro's pages`)
    const settings = {
      discoveryUrl: discovery.href,
      editorOrigins: [...new Set(origins.map((url) => url!.origin))],
      publicBaseUrl: documentAddress(publicBaseUrl ?? new URL('wopi/files/', publicUrl).href, base),
    }
    if (origins.every((url) => url!.hostname !== own.hostname)) return settings
    // Whoever runs the editor could else read everybody's mail: browsers send cookies to every port of a host. Earlier
    // versions took such an editor, and an update must not keep people from their mail.
    console.error(
      `Documents have no editor: it needs a host name of its own, at any port, and ${own.hostname} is that of Tavro's pages.`,
    )
    return undefined
  } catch (error) {
    throw new Error(`Invalid office configuration: ${(error as Error).message}`)
  }
}

function documentAddress(given: string, base: string): string {
  const url = URL.parse(given)
  if (!url) throw new Error('Invalid public office URL: publicBaseUrl must be a whole address')
  const isBare = !url.username && !url.password && !/[?#]/.test(given)
  if (url.protocol === 'https:' && isBare && url.pathname === `${base}wopi/files/`) return url.href
  throw new Error(
    `Office callbacks require HTTPS and the application WOPI route: publicBaseUrl must begin with https:// and end in ${base}wopi/files/`,
  )
}

/** An https address that carries no credentials; nothing for any other text. */
export function secureUrl(value: unknown, { query = true } = {}): URL | undefined {
  if (!isNonEmptyString(value, LONGEST_URL) || /[\0- \x7f\\]/.test(value)) return undefined
  const url = URL.parse(value)
  const isPlain = url?.protocol === 'https:' && !url.username && !url.password && !value.includes('#')
  return isPlain && (query || !value.includes('?')) ? url : undefined
}
