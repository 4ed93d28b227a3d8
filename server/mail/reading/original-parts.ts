import { isObject } from '../../../shared/lib/json.ts'
import type { BodyValue } from '../../../shared/mail/mail.ts'
import { runInThread } from '../../lib/run-in-thread.ts'
import { decodeText } from '../../mime/charset.ts'
import { parseMessage, partBytes, partsOf } from '../../mime/parse.ts'
import { boundedValue } from '../../mime/preview.ts'
import type { StoredMessage } from './message-record.ts'

const MODULE = new URL(import.meta.url)
const THREAD_OPTIONS = { queue: 'original messages', maxMemoryMb: 256 }
/** In bytes. Parsing a message of this size is faster than starting a thread. */
const MAX_SIZE_WITHOUT_THREAD = 100_000
const MAX_BOUNDARIES = 5000
const HYPHEN = 0x2d

export interface OriginalPart {
  bytes: Uint8Array
  charset: string | null
  /** The file name. */
  name: string | null
}

/**
 * Extracts parts from the source of a message. Some mail servers can't decode parts with invalid encoding, such as a
 * bare "=", and return an empty text or no file. Large messages are parsed in a thread, since that can take seconds.
 * Returns no parts if a message is too complex.
 */
export async function originalParts(
  source: Uint8Array,
  structure: unknown,
  partIds: string[],
): Promise<Map<string, OriginalPart>> {
  try {
    if (source.length <= MAX_SIZE_WITHOUT_THREAD) return extractParts(source, structure, partIds)
    return await runInThread<typeof extractParts>(MODULE, 'extractParts', [source, structure, partIds], THREAD_OPTIONS)
  } catch {
    return new Map()
  }
}

export function extractParts(source: Uint8Array, structure: unknown, partIds: string[]): Map<string, OriginalPart> {
  const leaves = partsOf(parseMessage(source)).filter(({ subParts }) => !subParts)
  const ids = leafIds(structure)
  if (ids.length !== leaves.length) return new Map()
  const requestedIds = new Set(partIds)
  return new Map(
    leaves.flatMap((part, index) => {
      const id = ids[index]!
      const { charset, name } = part
      return requestedIds.has(id) ? [[id, { bytes: partBytes(source, part), charset, name }]] : []
    }),
  )
}

/** Whether a message may have so many nested parts that no mail server should be asked for its structure. */
export function mayHaveTooManyParts(source: Buffer): boolean {
  let at = 0
  for (let count = 0; count < MAX_BOUNDARIES && at >= 0; count++) {
    // Each part begins with two hyphens. Longer runs count once, since people use them to draw lines.
    at = source.indexOf('--', at)
    while (source[at] === HYPHEN) at++
  }
  return at >= 0
}

/** Adds the texts that the mail server could not decode. */
export async function addMissingText(
  message: StoredMessage,
  maxBytes: number,
  readParts: (partIds: string[]) => Promise<Map<string, OriginalPart>>,
): Promise<StoredMessage> {
  const values = message.bodyValues ?? {}
  const textParts = [...(message.textBody ?? []), ...(message.htmlBody ?? [])]
  const missingIds = textParts.flatMap(({ partId, size }) =>
    partId && size && values[partId]?.value === '' ? partId : [],
  )
  if (missingIds.length === 0) return message

  const decodedValues = Array.from(await readParts(missingIds), ([partId, { bytes, charset }]): [string, BodyValue] => {
    const { text, problem } = decodeText(bytes, charset)
    return [partId, { ...boundedValue(text, maxBytes), isEncodingProblem: problem }]
  })
  return { ...message, bodyValues: { ...values, ...Object.fromEntries(decodedValues) } }
}

/** Returns the ids of all parts without subparts, in the order of the message. */
function leafIds(part: unknown): string[] {
  if (!isObject(part)) return []
  return Array.isArray(part.subParts) ? part.subParts.flatMap(leafIds) : [String(part.partId)]
}
