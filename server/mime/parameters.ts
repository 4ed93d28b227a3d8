import { decodeText, decodeWords } from './charset.ts'
import { splitTop, stripComments, unfold, unquote } from './structured.ts'

interface ParameterList {
  /** The media type or disposition, in lower case. */
  value: string
  /** By name in lower case. */
  params: Map<string, string>
}

interface Piece {
  order: number
  isExtended: boolean
  content: string
}

/** Signs that are read. The longest file name needs far fewer. */
const LONGEST = 262_144

/** A header like Content-Type: a value, then parameters, of which long or foreign ones come in numbered pieces. */
export function parseParameters(raw: string): ParameterList {
  const [value = '', ...rest] = splitTop(stripComments(unfold(raw.slice(0, LONGEST))), ';')
  const params = new Map<string, string>()
  const pieces = new Map<string, Piece[]>()
  for (const parameter of rest) {
    const equals = parameter.indexOf('=')
    const form = /^([^*\s]+)(?:\*(\d+))?(\*)?$/.exec(parameter.slice(0, Math.max(0, equals)).trim().toLowerCase())
    if (!form) continue
    const [, name = '', order, extended] = form
    const written = parameter.slice(equals + 1).trim()
    const content = written.startsWith('"') ? unquote(written) : written
    if (order === undefined && extended === undefined) {
      if (!params.has(name)) params.set(name, decodeWords(content))
      continue
    }
    if (!pieces.has(name)) pieces.set(name, [])
    pieces.get(name)!.push({ order: Number(order ?? 0), isExtended: extended !== undefined, content })
  }
  for (const [name, list] of pieces) params.set(name, joined(list))
  return { value: value.trim().toLowerCase(), params }
}

function joined(pieces: Piece[]): string {
  const [first, ...others] = pieces.sort((a, b) => a.order - b.order) as [Piece, ...Piece[]]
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
