/*
 * Turns the bytes of a saved message into a flat record of display strings, bodies and base64
 * attachments. Size is checked before parsing and headers after it, so a file that isn't a message
 * fails instead of giving an empty record. Header lines and attachment names are sanitized here,
 * while the HTML and text bodies are passed on as parsed.
 */
import PostalMime, { type Address } from 'postal-mime'
import { replaceBidiControls, visibleLine } from '../../shared/lib/plain-text.ts'
import { sanitizeLine, sanitizeText } from '../safe-html/sanitize-text.ts'

export interface SavedEmailRecord {
  subject: string
  from: string
  to: string
  cc: string
  date: string
  html: string
  text: string
  attachments: SavedEmailPart[]
}

export interface SavedEmailPart {
  name: string
  type: string
  /** In base64. */
  content: string
  /**
   * Without angle brackets, or empty if the part has no Content-ID.
   */
  cid: string
}

const MAX_FILE_SIZE = 33_554_432
/**
 * In lower case, because header names are compared that way. One of them is enough.
 */
const MESSAGE_HEADERS = ['from', 'subject', 'date', 'to']

/** Parses a saved message. A message inside it remains an attachment. */
export async function parseSavedEmail(bytes: ArrayBuffer): Promise<SavedEmailRecord> {
  if (bytes.byteLength > MAX_FILE_SIZE) throw new Error('Message exceeds preview limit')
  const email = await PostalMime.parse(bytes, {
    attachmentEncoding: 'base64',
    maxNestingDepth: 32,
    maxHeadersSize: 262_144,
    maxPartCount: 200,
    forceRfc822Attachments: true,
    maxRfc822NestingDepth: 0,
  })
  if (!email.headers.some(({ key }) => MESSAGE_HEADERS.includes(key.toLowerCase())))
    throw new Error('No message headers')
  return {
    subject: sanitizeLine(email.subject || '(No subject)'),
    from: sanitizeLine(addressText(email.from)),
    to: visibleLine(sanitizeText(addressTexts(email.to))),
    cc: visibleLine(sanitizeText(addressTexts(email.cc))),
    date: sanitizeLine(email.date ?? ''),
    html: email.html ?? '',
    text: email.text ?? '',
    attachments: email.attachments.map((part, index) => ({
      name: sanitizeLine(replaceBidiControls(part.filename || `Attachment ${index + 1}`)),
      type: part.mimeType,
      content: String(part.content),
      cid: (part.contentId ?? '').replace(/^<|>$/g, ''),
    })),
  }
}

/**
 * The default covers messages without this header, which give an empty string.
 */
function addressTexts(addresses: Address[] = []): string {
  return addresses.map(addressText).join(', ')
}

function addressText(address?: Address): string {
  if (!address) return ''
  if (address.group) return `${address.name}: ${addressTexts(address.group)}`
  return address.name && address.address ? `${address.name} <${address.address}>` : address.address || address.name
}
