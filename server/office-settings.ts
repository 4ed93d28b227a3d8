import { isNonEmptyString } from '../shared/lib/json.ts'
import { checkSettings, OBJECT, type SettingRule, STRING, STRINGS } from './lib/setting-rules.ts'

const MAX_ORIGINS = 16
const MAX_URL_LENGTH = 8192

/** The settings of the document editor, which is a separate server. */
export interface OfficeHostSettings {
  discoveryUrl: string
  editorOrigins: string[]
  /** The URL at which the editor finds the documents. */
  publicBaseUrl: string
}

const SETTINGS = { discoveryUrl: STRING, editorOrigins: STRINGS, publicBaseUrl: STRING } satisfies Record<
  string,
  SettingRule
>

/** Checks the operator's `office` settings. Returns undefined if no editor is configured. */
export function officeHostConfig(
  value: unknown,
  { publicUrl, base }: { publicUrl: string; base: string },
): OfficeHostSettings | undefined {
  if (value === undefined || value === null || value === false) return undefined
  try {
    if (!OBJECT[0](value)) throw new Error('it must be an object in braces')
    checkSettings(value as Record<string, unknown>, SETTINGS)
    const discovery = secureUrl((value as { discoveryUrl?: string }).discoveryUrl, { query: false })
    if (!discovery) throw new Error('discoveryUrl must begin with https:// and have no query')
    const { editorOrigins = [discovery.origin], publicBaseUrl } = value as Partial<OfficeHostSettings>
    const origins = editorOrigins.map((origin) => secureUrl(origin, { query: false }))
    if (origins.length === 0 || origins.length > MAX_ORIGINS || !origins.every((url) => url?.pathname === '/'))
      throw new Error(
        `editorOrigins must be 1 to ${MAX_ORIGINS} addresses such as https://office.example.com, without a path`,
      )
    const tavroUrl = new URL(publicUrl)
    if (origins.some((url) => url!.origin === tavroUrl.origin))
      throw new Error(`the editor needs its own host name: ${tavroUrl.host} is already that of Tavro`)
    const settings = {
      discoveryUrl: discovery.href,
      editorOrigins: [...new Set(origins.map((url) => url!.origin))],
      publicBaseUrl: checkDocumentUrl(publicBaseUrl ?? new URL('wopi/files/', publicUrl).href, base),
    }
    if (origins.every((url) => url!.hostname !== tavroUrl.hostname)) return settings
    // Browsers send cookies to every port of a host, so the editor could read everybody's mail. This only logs an
    // error, since earlier versions accepted the setting, and Tavro has to start after an update.
    console.error(
      `The document editor is disabled, since it needs its own host name: ${tavroUrl.hostname} is already that of Tavro.`,
    )
    return undefined
  } catch (error) {
    throw new Error(`Invalid office configuration: ${(error as Error).message}`)
  }
}

function checkDocumentUrl(value: string, base: string): string {
  const url = URL.parse(value)
  if (!url) throw new Error('Invalid public office URL: publicBaseUrl must be a complete URL')
  const isBare = !url.username && !url.password && !/[?#]/.test(value)
  if (url.protocol === 'https:' && isBare && url.pathname === `${base}wopi/files/`) return url.href
  throw new Error(
    `Office callbacks require HTTPS and the application WOPI route: publicBaseUrl must begin with https:// and end in ${base}wopi/files/`,
  )
}

/** Parses an HTTPS URL without credentials or a fragment. Returns undefined for any other value. */
export function secureUrl(value: unknown, { query = true } = {}): URL | undefined {
  if (!isNonEmptyString(value, MAX_URL_LENGTH) || /[\0- \x7f\\]/.test(value)) return undefined
  const url = URL.parse(value)
  const isPlain = url?.protocol === 'https:' && !url.username && !url.password && !value.includes('#')
  return isPlain && (query || !value.includes('?')) ? url : undefined
}
