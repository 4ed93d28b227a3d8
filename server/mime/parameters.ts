import { decodeText, decodeWords } from './charset.ts'

export interface ParameterValue {
  value: string
  parameters: Map<string, string>
}

const parameter = /;\s*([^\s=;]+)\s*=\s*(?:"((?:\\.|[^"\\])*)"?|([^;]*))/gs

/** A header like Content-Type: a value, then parameters, of which long or foreign ones come in numbered pieces. */
export function parseParameters(raw: string): ParameterValue {
  const text = raw.replace(/\r?\n/g, '')
  const value = (text.split(';', 1)[0] ?? '')
    .replace(/\([^)]*\)/g, '')
    .trim()
    .toLowerCase()
  const pieces = new Map<string, Piece[]>()
  for (const [, rawName = '', quoted, plain = ''] of text.matchAll(parameter)) {
    const content = quoted === undefined ? plain.trim() : quoted.replace(/\\(.)/g, '$1')
    const [, name = '', order = '0', encoded = ''] = /^([^*]*)(?:\*(\d+))?(\*)?$/.exec(rawName.toLowerCase()) ?? []
    const piece = { order: Number(order), extended: encoded !== '', numbered: rawName.includes('*'), content }
    pieces.set(name, [...(pieces.get(name) ?? []), piece])
  }
  return { value, parameters: new Map([...pieces].map(([name, list]) => [name, joined(list)])) }
}

interface Piece {
  order: number
  extended: boolean
  numbered: boolean
  content: string
}

function joined(pieces: Piece[]): string {
  const numbered = pieces.filter((piece) => piece.numbered).sort((a, b) => a.order - b.order)
  if (numbered.length === 0) return decodeWords(pieces[0]!.content)
  const [, charset = null] = (numbered[0]!.extended && /^([^']*)'[^']*'/.exec(numbered[0]!.content)) || []
  const octets = numbered.map(({ extended, content }, index) => {
    if (!extended) return Buffer.from(content, 'utf8')
    const text = index === 0 ? content.replace(/^[^']*'[^']*'/, '') : content
    return Buffer.from(
      text.replace(/%([0-9a-f]{2})/gi, (_, hex: string) => String.fromCharCode(Number.parseInt(hex, 16))),
      'latin1',
    )
  })
  return decodeText(Buffer.concat(octets), charset).text
}
