import { decodeWords } from './charset.ts'
import { childPlace, type MimeNode, type Place, partCounter, partIdAt, partsOf, ROOT, typeWithin } from './parse.ts'

/** What IMAP tells of a message's structure. */
export interface BodyStructure {
  /** The whole media type. */
  type?: string
  parameters?: Record<string, string>
  disposition?: string
  dispositionParameters?: Record<string, string>
  encoding?: string
  /** As sent. */
  size?: number
  id?: string
  location?: string
  language?: string[]
  childNodes?: BodyStructure[]
}

/** Of 4.11 characters, 4 are base64 and the others its line ends. */
const CHARACTERS_PER_GROUP = 4.11

/** The tree that `parseMessage` would give, without the message: sizes are estimates, and headers are missing. */
export function fromBodyStructure(structure: BodyStructure): MimeNode {
  const admit = partCounter()
  return read(structure, ROOT)

  function read(node: BodyStructure, place: Place): MimeNode {
    admit(place)
    const type = typeWithin(place.within, node.type?.toLowerCase() ?? '')
    const params = decodedParameters(node.parameters)
    const encoding = node.encoding?.toLowerCase() || '7bit'
    const subParts = type.startsWith('multipart/') ? node.childNodes : undefined
    return {
      type,
      params,
      charset: type.startsWith('text/') ? params.get('charset') || 'us-ascii' : null,
      disposition: node.disposition?.toLowerCase() || null,
      name: decodedParameters(node.dispositionParameters).get('filename') ?? params.get('name') ?? null,
      cid: node.id?.replace(/^<|>$/g, '') || null,
      location: node.location || null,
      language: node.language ?? null,
      encoding,
      headers: null,
      partId: subParts ? null : partIdAt(place),
      subParts: subParts?.map((child, index) => read(child, childPlace(place, index, type))) ?? null,
      size: subParts ? 0 : decodedSize(node.size, encoding),
    }
  }
}

/** Whether anything can be shown by it. Where nobody has marked off the parts of a message, servers hide all of its text. */
export function tellsContent(structure: MimeNode): boolean {
  const leaves = partsOf(structure).filter(({ partId }) => partId)
  return leaves.some(({ size }) => size > 0) && !leaves.some(({ type }) => type.startsWith('multipart/'))
}

function decodedParameters(parameters: Record<string, string> = {}): Map<string, string> {
  return new Map(Object.entries(parameters).map(([name, value]) => [name.toLowerCase(), decodeWords(String(value))]))
}

function decodedSize(size: number | undefined, encoding: string): number {
  if (size === undefined || !Number.isInteger(size)) return 0
  return encoding === 'base64' ? Math.round((size * 3) / CHARACTERS_PER_GROUP) : size
}
