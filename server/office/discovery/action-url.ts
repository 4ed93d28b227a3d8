import { secureUrl } from '../../office-settings.ts'
import { discoveryInvalid } from './discovery-failures.ts'

const PLACEHOLDER = /<(\w+)=([A-Z\d_]+)(&?)>/g
const LANGUAGE_PLACEHOLDERS = ['UI_LLCC', 'DC_LLCC']
const LANGUAGE = /^[a-z]{2,8}(-[a-z\d]{1,8})*$/i
/** The URL must not contain an access token, since the page posts it. */
const FORBIDDEN_PARAMETERS = ['access_token', 'access_token_ttl', 'wopisrc']

export function isLanguageTag(value: unknown): value is string {
  return typeof value === 'string' && LANGUAGE.test(value)
}

/** Fills in the editor's URL template. The result is the URL that opens a document. */
export function officeActionUrl(template: string, { language, wopiSrc }: { language?: string; wopiSrc?: string } = {}) {
  const filled = template.replace(PLACEHOLDER, (_, key: string, name: string, separator: string) =>
    LANGUAGE_PLACEHOLDERS.includes(name) && isLanguageTag(language)
      ? `${key}=${encodeURIComponent(language)}${separator}`
      : '',
  )
  const url = /[<>]/.test(filled) ? undefined : secureUrl(filled)
  if (filled.startsWith('http://'))
    throw discoveryInvalid(`uses the address ${URL.parse(filled)?.origin}. Enable HTTPS in its settings`)
  if (!url || [...url.searchParams.keys()].some((name) => FORBIDDEN_PARAMETERS.includes(name.toLowerCase())))
    throw discoveryInvalid()
  if (wopiSrc !== undefined) {
    const source = secureUrl(wopiSrc)
    if (!source) throw discoveryInvalid()
    url.searchParams.set('WOPISrc', source.href)
  }
  return url.href
}
