import { isWholeNumber } from '../../../shared/lib/json.ts'
import type { BodyValue, MailFilePart } from '../../../shared/mail/mail.ts'
import { isPartId } from '../../../shared/mail/mail-body-files.ts'
import { decodeText } from '../../mime/charset.ts'
import type { StoredMessage } from './message-record.ts'

/** Each part needs a request, and senders could add any number of them. */
export const MAX_PARTS = 8

/** Rejects if there are more than `limit` bytes. */
type ReadBlob = (blobId: string, limit: number) => Promise<Uint8Array>

/**
 * Mail servers list texts of unusual types as attachments, and also the text of a truncated message. If a message has
 * no other text, they are moved to its body and shown as plain text.
 */
export async function addUnlistedText(
  message: StoredMessage,
  maxBytes: number,
  readBlob: ReadBlob,
): Promise<StoredMessage> {
  // Some servers return null instead of an empty list.
  const textBody = message.textBody ?? []
  const htmlBody = message.htmlBody ?? []
  const attachments = message.attachments ?? []
  const bodyValues = message.bodyValues ?? {}
  const bodyParts = [...textBody, ...htmlBody]
  if (bodyParts.some(({ type }) => /^text\/(?:plain|html)$/i.test(type ?? 'text/plain'))) return message

  const candidates = new Map([...bodyParts, ...attachments].filter(isUnnamedText).map((part) => [part.partId, part]))
  const texts = new Map<string | null | undefined, BodyValue>()
  for (const [id, part] of [...candidates].slice(0, MAX_PARTS)) {
    const text = bodyValues[id!] ?? (await readText(part, maxBytes, readBlob))
    if (text) texts.set(id, text)
  }
  if (!texts.size) return message

  const isOther = ({ partId }: MailFilePart) => !texts.has(partId)
  const parts = [...texts.keys()].map((id) => ({ ...candidates.get(id), type: 'text/plain' }))
  return {
    ...message,
    textBody: [...textBody.filter(isOther), ...parts],
    htmlBody: [...htmlBody.filter(isOther), ...parts],
    attachments: attachments.filter(isOther),
    bodyValues: { ...bodyValues, ...Object.fromEntries(texts) },
  }
}

/**
 * Calendar files are excluded, since they are shown as invitations. A multipart type without any parts counts as text.
 */
function isUnnamedText({ partId, type, name }: MailFilePart): boolean {
  return isPartId(partId) && !name?.trim() && /^(text\/(?!calendar)|multipart\/)/i.test(type ?? '')
}

/** Returns undefined if the text can't be read. It then stays an attachment. */
async function readText(part: MailFilePart, maxBytes: number, readBlob: ReadBlob): Promise<BodyValue | undefined> {
  const { blobId, size, charset } = part
  if (!blobId || !isWholeNumber(size, 0, maxBytes)) return undefined
  // The specified size may be that of the text in another encoding.
  const bytes = await readBlob(blobId, 2 * maxBytes).catch(() => undefined)
  return bytes && decode(bytes, charset)
}

function decode(bytes: Uint8Array, charset?: string | null): BodyValue {
  const { text, problem } = decodeText(bytes, charset)
  return { value: text.replaceAll('\r\n', '\n'), isEncodingProblem: problem || text.includes('\ufffd') }
}
