import { object } from '../../../shared/json.ts'
import type { BodyValue, MailFilePart } from '../../../shared/mail.ts'
import { decodeText } from '../../mime/charset.ts'
import { parseMessage, partBytes, partsOf } from '../../mime/parse.ts'
import { boundedValue } from '../../mime/preview.ts'
import type { StoredMessage } from './message-record.ts'

/**
 * Some mail servers give up on a text whose encoding is not clean, such as one with a bare "=" in it, and call it empty.
 * It is read from the message itself then.
 */
export async function withLostText(
  message: StoredMessage,
  longest: number,
  readOriginal: () => Promise<{ bytes: Uint8Array }>,
): Promise<StoredMessage> {
  const values = message.bodyValues ?? {}
  const listed = [...(message.textBody ?? []), ...(message.htmlBody ?? [])]
  const lost = new Set(listed.filter(({ partId, size }) => size && values[partId!]?.value === '').map(partIdOf))
  if (lost.size === 0) return message

  const { bytes: source } = await readOriginal()
  const leaves = partsOf(parseMessage(source)).filter(({ subParts }) => !subParts)
  const places = leafIds(message.bodyStructure)
  if (places.length !== leaves.length) return message
  const found = leaves.flatMap((part, index): [string, BodyValue][] => {
    const partId = places[index]!
    if (!lost.has(partId)) return []
    const { text, problem } = decodeText(partBytes(source, part), part.charset)
    return [[partId, { ...boundedValue(text, longest), isEncodingProblem: problem }]]
  })
  return { ...message, bodyValues: { ...values, ...Object.fromEntries(found) } }
}

const partIdOf = ({ partId }: MailFilePart) => partId

/** The ids of all parts that hold no others, in the order of the message. */
function leafIds(part: unknown): string[] {
  if (!object(part)) return []
  return Array.isArray(part.subParts) ? part.subParts.flatMap(leafIds) : [String(part.partId)]
}
