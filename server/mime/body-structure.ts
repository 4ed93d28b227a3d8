import { decodeWords } from './charset.ts'
import {
  childPosition,
  createPartCounter,
  type MimeNode,
  partIdAt,
  partsOf,
  ROOT,
  type TreePosition,
  validTypeOrDefault,
} from './parse.ts'

/** The structure of a message, as ImapFlow returns it. */
export interface BodyStructure {
  /** The complete media type. */
  type?: string
  parameters?: Record<string, string>
  disposition?: string
  dispositionParameters?: Record<string, string>
  encoding?: string
  /** The size before decoding. */
  size?: number
  id?: string
  location?: string
  language?: string[]
  childNodes?: BodyStructure[]
}

/** Base64 has groups of 4 characters, plus 0.11 on average for line breaks. */
const CHARACTERS_PER_GROUP = 4.11

/**
 * Returns the same tree as `parseMessage`, but without the source of the message. Sizes are estimates, and headers are
 * missing.
 */
export function fromBodyStructure(structure: BodyStructure): MimeNode {
  const countPart = createPartCounter()
  return read(structure, ROOT)

  function read(node: BodyStructure, position: TreePosition): MimeNode {
    countPart(position)
    const type = validTypeOrDefault(position.parentType, node.type?.toLowerCase() ?? '')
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
      partId: subParts ? null : partIdAt(position),
      subParts: subParts?.map((child, index) => read(child, childPosition(position, index, type))) ?? null,
      size: subParts ? 0 : decodedSize(node.size, encoding),
    }
  }
}

/**
 * Whether the structure is usable. If a multipart message has no boundary lines, IMAP servers return a structure
 * without its text. Without the header MIME-Version, Courier reports any message as plain text without parameters.
 */
export function hasContent(structure: MimeNode): boolean {
  if (structure.type === 'text/plain' && structure.params.size === 0) return false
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
