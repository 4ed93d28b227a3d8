import { decodeText, decodeWords } from './charset.ts'
import { splitTop, stripComments, unfold, unquote } from './structured.ts'

interface ParameterList {
  /** The media type or disposition in lower case. */
  value: string
  /** By name in lower case. */
  params: Map<string, string>
}

interface Section {
  order: number
  isExtended: boolean
  content: string
}

/** In characters. Even the longest file name needs far fewer. */
const MAX_LENGTH = 262_144

/**
 * Parses a header like Content-Type: a value with parameters. These can be split into numbered sections if they are
 * long or not ASCII (RFC 2231).
 */
export function parseParameters(raw: string): ParameterList {
  const [value = '', ...rest] = splitTop(stripComments(unfold(raw.slice(0, MAX_LENGTH))), ';')
  const params = new Map<string, string>()
  const sections = new Map<string, Section[]>()
  for (const parameter of rest) {
    const equals = parameter.indexOf('=')
    const form = /^([^*\s]+)(?:\*(\d+))?(\*)?$/.exec(parameter.slice(0, Math.max(0, equals)).trim().toLowerCase())
    if (!form) continue
    const [, name = '', order, extended] = form
    const rawContent = parameter.slice(equals + 1).trim()
    const content = rawContent.startsWith('"') ? unquote(rawContent) : rawContent
    if (order === undefined && extended === undefined) {
      if (!params.has(name)) params.set(name, decodeWords(content))
      continue
    }
    if (!sections.has(name)) sections.set(name, [])
    sections.get(name)!.push({ order: Number(order ?? 0), isExtended: extended !== undefined, content })
  }
  for (const [name, list] of sections) params.set(name, joinSections(list))
  return { value: value.trim().toLowerCase(), params }
}

function joinSections(sections: Section[]): string {
  const [first, ...others] = sections.sort((a, b) => a.order - b.order) as [Section, ...Section[]]
  const [, charset, start] = (first.isExtended && /^([^']*)'[^']*'(.*)$/s.exec(first.content)) || []
  const octets = [{ ...first, content: start ?? first.content }, ...others].map(({ isExtended, content }) =>
    isExtended ? decodePercent(content) : Buffer.from(content),
  )
  return decodeText(Buffer.concat(octets), charset).text
}

function decodePercent(text: string): Buffer {
  const octets = Buffer.from(text)
    .toString('latin1')
    .replace(/%([0-9a-f]{2})/gi, (_, hex: string) => String.fromCharCode(Number.parseInt(hex, 16)))
  return Buffer.from(octets, 'latin1')
}
