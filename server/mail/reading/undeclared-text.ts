import type { BodyValue } from '../../../shared/mail/mail.ts'
import { decodeText, isUndeclaredCharset } from '../../mime/charset.ts'
import { boundedValue } from '../../mime/preview.ts'
import type { StoredMessage } from './message-record.ts'

/**
 * Decodes texts again that have no charset, or only ASCII, but contain other characters. Mail servers have to guess
 * then, and Stalwart is often wrong.
 */
export async function decodeUndeclaredTexts(
  message: StoredMessage,
  maxBytes: number,
  readBlob: (blobId: string) => Promise<Uint8Array>,
): Promise<StoredMessage> {
  const { textBody, htmlBody, bodyValues = {} } = message
  const parts = new Map([...(textBody ?? []), ...(htmlBody ?? [])].map((part) => [part.partId, part]))
  const values = await Promise.all(
    Array.from(parts, async ([partId, { type, charset, blobId }]): Promise<[string, BodyValue][]> => {
      const value = partId ? bodyValues[partId]?.value : undefined
      const isText = !type || /^text\//i.test(type)
      if (!partId || !blobId || !isText || !isUndeclaredCharset(charset) || !/[^\0-\x7f]/.test(value ?? '')) return []
      // If this fails, show the text as the mail server has decoded it.
      const bytes = await readBlob(blobId).catch(() => undefined)
      if (!bytes) return []
      const { text } = decodeText(bytes, charset)
      return [[partId, { ...boundedValue(text, maxBytes), isEncodingProblem: text.includes('\ufffd') }]]
    }),
  )
  return { ...message, bodyValues: { ...bodyValues, ...Object.fromEntries(values.flat()) } }
}
