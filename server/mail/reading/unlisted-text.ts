import { isWholeNumber } from '../../../shared/lib/json.ts'
import type { BodyValue, MailFilePart } from '../../../shared/mail/mail.ts'
import { isPartId } from '../../../shared/mail/mail-body-files.ts'
import type { StoredMessage } from './message-record.ts'

const MOST_PARTS = 8

/** Fails when there are more bytes than `limit`. */
type ReadBlob = (blobId: string, limit: number) => Promise<Uint8Array>

/**
 * Mail servers list text of unusual types, and that of a message that was cut off, as attachments. In a message without
 * other text it is the body, shown as it stands.
 */
export async function withUnlistedText(
  message: StoredMessage,
  longest: number,
  readBlob: ReadBlob,
): Promise<StoredMessage> {
  // Some servers answer null for a list that they do not have.
  const textBody = message.textBody ?? []
  const htmlBody = message.htmlBody ?? []
  const attachments = message.attachments ?? []
  const bodyValues = message.bodyValues ?? {}
  const listed = [...textBody, ...htmlBody]
  if (listed.some(({ type }) => /^text\/(?:plain|html)$/i.test(type ?? 'text/plain'))) return message

  const candidates = new Map([...listed, ...attachments].filter(isNamelessText).map((part) => [part.partId, part]))
  const texts = new Map<string | null | undefined, BodyValue>()
  for (const [id, part] of [...candidates].slice(0, MOST_PARTS)) {
    const text = bodyValues[id!] ?? (await readText(part, longest, readBlob))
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

/** A calendar file is shown as an invitation. What should hold several parts and has none is text. */
function isNamelessText({ partId, type, name }: MailFilePart): boolean {
  return isPartId(partId) && !name?.trim() && /^(text\/(?!calendar)|multipart\/)/i.test(type ?? '')
}

/** Nothing when it cannot be had: then it stays an attachment. */
async function readText(part: MailFilePart, longest: number, readBlob: ReadBlob): Promise<BodyValue | undefined> {
  const { blobId, size, charset } = part
  if (!blobId || !isWholeNumber(size, 0, longest)) return undefined
  // The size that is stated can be that of the text in another encoding.
  const bytes = await readBlob(blobId, 2 * longest).catch(() => undefined)
  return bytes && decoded(bytes, charset)
}

function decoded(bytes: Uint8Array, charset?: string | null): BodyValue {
  const label = !charset || /^us-ascii$/i.test(charset) ? 'utf-8' : charset
  let decoder: TextDecoder | undefined
  try {
    decoder = new TextDecoder(label)
  } catch {
    // Nobody knows that encoding.
  }
  const value = (decoder ?? new TextDecoder('windows-1252')).decode(bytes).replaceAll('\r\n', '\n')
  return { value, isEncodingProblem: !decoder || value.includes('\ufffd') }
}
