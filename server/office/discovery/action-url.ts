import { secureUrl } from '../../office-settings.ts'
import { discoveryInvalid } from './discovery-failures.ts'

const PLACEHOLDER = /<(\w+)=([A-Z\d_]+)(&?)>/g
const LANGUAGE_PLACEHOLDERS = ['UI_LLCC', 'DC_LLCC']
const LANGUAGE = /^[a-z]{2,8}(-[a-z\d]{1,8})*$/i
/** An access token never stands in an address: the page posts it. */
const RESERVED = ['access_token', 'access_token_ttl', 'wopisrc']

export function isLanguageTag(value: unknown): value is string {
  return typeof value === 'string' && LANGUAGE.test(value)
}

/** Fills in the editor's template: the address that opens a document in it. */
export function officeActionUrl(template: string, { language, wopiSrc }: { language?: string; wopiSrc?: string } = {}) {
  const filled = template.replace(PLACEHOLDER, (_, key: string, name: string, more: string) =>
    LANGUAGE_PLACEHOLDERS.includes(name) && isLanguageTag(language)
      ? `${key}=${encodeURIComponent(language)}${more}`
      : '',
  )
  const url = /[<>]/.test(filled) ? undefined : secureUrl(filled)
  if (filled.startsWith('http://'))
    throw discoveryInvalid(
      `has its pages at ${URL.parse(filled)?.origin}, and has to be told that people reach it by https`,
    )
  if (!url || [...url.searchParams.keys()].some((name) => RESERVED.includes(name.toLowerCase())))
    throw discoveryInvalid()
  if (wopiSrc !== undefined) {
    const source = secureUrl(wopiSrc)
    if (!source) throw discoveryInvalid()
    url.searchParams.set('WOPISrc', source.href)
  }
  return url.href
}
