import { isObject } from '../../../shared/lib/json.ts'
import type { BodyValue } from '../../../shared/mail/mail.ts'
import { runInThread } from '../../lib/run-in-thread.ts'
import { decodeText } from '../../mime/charset.ts'
import { parseMessage, partBytes, partsOf } from '../../mime/parse.ts'
import { boundedValue } from '../../mime/preview.ts'
import type { StoredMessage } from './message-record.ts'

const MODULE = new URL(import.meta.url)
const LIMITS = { queue: 'original messages', maxMemoryMb: 256 }
/** As much is read faster than a thread starts. */
const SMALL = 100_000
const MOST_HYPHENS = 5000
const HYPHEN = 0x2d

export interface OriginalPart {
  bytes: Uint8Array
  charset: string | null
}

/**
 * Parts as they are in the message itself, by their ids. Some mail servers give up on one whose encoding is not clean,
 * such as one with a bare "=" in it: they call its text empty, and its file gone. A stranger can write a message that
 * takes seconds to read, in which others are served; of one that takes too much there are no parts.
 */
export async function originalParts(
  source: Uint8Array,
  structure: unknown,
  partIds: string[],
): Promise<Map<string, OriginalPart>> {
  try {
    if (source.length <= SMALL) return partsWithin(source, structure, partIds)
    return await runInThread<typeof partsWithin>(MODULE, 'partsWithin', [source, structure, partIds], LIMITS)
  } catch {
    return new Map()
  }
}

export function partsWithin(source: Uint8Array, structure: unknown, partIds: string[]): Map<string, OriginalPart> {
  const leaves = partsOf(parseMessage(source)).filter(({ subParts }) => !subParts)
  const ids = leafIds(structure)
  if (ids.length !== leaves.length) return new Map()
  const wanted = new Set(partIds)
  return new Map(
    leaves.flatMap((part, index) => {
      const id = ids[index]!
      return wanted.has(id) ? [[id, { bytes: partBytes(source, part), charset: part.charset }]] : []
    }),
  )
}

/** Whether so many parts may stand in each other that no mail server should be asked for the structure. */
export function hasEndlessParts(source: Buffer): boolean {
  let at = 0
  for (let count = 0; count < MOST_HYPHENS && at >= 0; count++) {
    // Each begins with two hyphens. More in a row are still one, as people draw lines with them.
    at = source.indexOf('--', at)
    while (source[at] === HYPHEN) at++
  }
  return at >= 0
}

/** The message with the texts that the mail server could not decode. */
export async function withLostText(
  message: StoredMessage,
  longest: number,
  readParts: (partIds: string[]) => Promise<Map<string, OriginalPart>>,
): Promise<StoredMessage> {
  const values = message.bodyValues ?? {}
  const listed = [...(message.textBody ?? []), ...(message.htmlBody ?? [])]
  const lost = listed.flatMap(({ partId, size }) => (partId && size && values[partId]?.value === '' ? partId : []))
  if (lost.length === 0) return message

  const found = Array.from(await readParts(lost), ([partId, { bytes, charset }]): [string, BodyValue] => {
    const { text, problem } = decodeText(bytes, charset)
    return [partId, { ...boundedValue(text, longest), isEncodingProblem: problem }]
  })
  return { ...message, bodyValues: { ...values, ...Object.fromEntries(found) } }
}

/** The ids of all parts that hold no others, in the order of the message. */
function leafIds(part: unknown): string[] {
  if (!isObject(part)) return []
  return Array.isArray(part.subParts) ? part.subParts.flatMap(leafIds) : [String(part.partId)]
}
