import { object } from '../../../shared/lib/json.ts'
import type { BodyValue } from '../../../shared/mail/mail.ts'
import { decodeText } from '../../mime/charset.ts'
import { parseMessage, partBytes, partsOf } from '../../mime/parse.ts'
import { boundedValue } from '../../mime/preview.ts'
import type { StoredMessage } from './message-record.ts'

interface OriginalPart {
  bytes: Buffer
  charset: string | null
}

/**
 * A part as it is in the message itself. Some mail servers give up on one whose encoding is not clean, such as one with
 * a bare "=" in it: they call its text empty, and its file gone.
 */
export function originalPart(source: Uint8Array, structure: unknown, partId: string): OriginalPart | undefined {
  const leaves = partsOf(parseMessage(source)).filter(({ subParts }) => !subParts)
  const ids = leafIds(structure)
  const part = ids.length === leaves.length ? leaves[ids.indexOf(partId)] : undefined
  return part && { bytes: partBytes(source, part), charset: part.charset }
}

/** The message with the texts that the mail server could not decode. */
export async function withLostText(
  message: StoredMessage,
  longest: number,
  readOriginal: () => Promise<{ bytes: Uint8Array }>,
): Promise<StoredMessage> {
  const values = message.bodyValues ?? {}
  const listed = [...(message.textBody ?? []), ...(message.htmlBody ?? [])]
  const lost = listed.flatMap(({ partId, size }) => (partId && size && values[partId]?.value === '' ? partId : []))
  if (lost.length === 0) return message

  const { bytes: source } = await readOriginal()
  const found = [...new Set(lost)].flatMap((partId): [string, BodyValue][] => {
    const part = originalPart(source, message.bodyStructure, partId)
    if (!part) return []
    const { text, problem } = decodeText(part.bytes, part.charset)
    return [[partId, { ...boundedValue(text, longest), isEncodingProblem: problem }]]
  })
  return { ...message, bodyValues: { ...values, ...Object.fromEntries(found) } }
}

/** The ids of all parts that hold no others, in the order of the message. */
function leafIds(part: unknown): string[] {
  if (!object(part)) return []
  return Array.isArray(part.subParts) ? part.subParts.flatMap(leafIds) : [String(part.partId)]
}
