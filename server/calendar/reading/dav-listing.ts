const ENTITIES: Record<string, string> = { amp: '&', lt: '<', gt: '>', quot: '"', apos: "'" }
const NAMES = Object.fromEntries(Object.entries(ENTITIES).map(([name, character]) => [character, name]))

export function escapeXml(text: string): string {
  return text.replace(/[&<>"']/g, (character) => `&${NAMES[character]};`)
}

function decodeXml(text: string): string {
  return text.replace(/&(?:#x([0-9a-f]{1,6})|#(\d{1,7})|(\w+));/gi, (whole, hex, decimal, name) => {
    if (name !== undefined) return ENTITIES[name] ?? whole
    const code = hex ? Number.parseInt(hex, 16) : Number(decimal)
    return code <= 0x10ffff ? String.fromCodePoint(code) : whole
  })
}

/** One entry of a WebDAV listing (RFC 4918). */
export interface DavEntry {
  /** Still encoded, as it has to be in requests. */
  href: string
  isCalendar: boolean
  /** Its iCalendar text, if requested. */
  calendar: string
}

/** Parses a WebDAV listing. Servers use different namespace prefixes. */
export function davEntries(xml: string): DavEntry[] {
  // Text in a CDATA section can contain what looks like an element.
  const plain = xml.replace(/<!\[CDATA\[([\s\S]*?)\]\]>/g, (_, text) => escapeXml(text))
  return contents(plain, 'response').flatMap((entry) => {
    const [href] = contents(entry, 'href')
    if (!href?.trim()) return []
    const [calendar = ''] = contents(entry, 'calendar-data')
    const isCalendar = /<(?:[\w.-]+:)?calendar(?:\s[^>]*)?\/?>/i.test(entry)
    return [{ href: decodeXml(href.trim()), isCalendar, calendar: decodeXml(calendar) }]
  })
}

function contents(xml: string, name: string): string[] {
  const element = new RegExp(`<(?:[\\w.-]+:)?${name}(?:\\s[^>]*)?>([\\s\\S]*?)</(?:[\\w.-]+:)?${name}\\s*>`, 'gi')
  return Array.from(xml.matchAll(element), ([, content = '']) => content)
}
