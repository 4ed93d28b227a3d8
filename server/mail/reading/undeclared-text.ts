import type { BodyValue, MailFilePart } from '../../../shared/mail/mail.ts'
import { uniqueParts } from '../../../shared/mail/mail-body-files.ts'
import { decodeText, isUndeclaredCharset } from '../../mime/charset.ts'
import { boundedValue } from '../../mime/preview.ts'
import type { StoredMessage } from './message-record.ts'
import { MAX_PARTS } from './unlisted-text.ts'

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
  const isUndeclared = ({ partId, type, charset }: MailFilePart) =>
    (!type || /^text\//i.test(type)) &&
    isUndeclaredCharset(charset) &&
    /[^\0-\x7f]/.test(bodyValues[partId ?? '']?.value ?? '')
  const parts = uniqueParts([...(textBody ?? []), ...(htmlBody ?? [])].filter(isUndeclared))
  const values = await Promise.all(
    parts.slice(0, MAX_PARTS).map(async ({ partId, charset, blobId }): Promise<[string, BodyValue][]> => {
      // If this fails, show the text as the mail server has decoded it.
      const bytes = blobId && (await readBlob(blobId).catch(() => undefined))
      if (!partId || !bytes) return []
      const { text } = decodeText(bytes, charset)
      return [[partId, { ...boundedValue(text, maxBytes), isEncodingProblem: text.includes('\ufffd') }]]
    }),
  )
  return { ...message, bodyValues: { ...bodyValues, ...Object.fromEntries(values.flat()) } }
}
