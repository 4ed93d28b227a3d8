import type { ContactFileFormat } from '../../../shared/contacts/contact-files.ts'
import { isObject } from '../../../shared/lib/json.ts'
import { readTextFile } from '../../lib/read-text-file.ts'
import { smallPhoto } from '../editor/prepare-photo.ts'
import type { Piece } from './contact-ranges.ts'

/** Mail servers take no larger contact. */
const LARGEST_CARD = 524_288
/** With photos, which can be made smaller. */
const LIMITS = {
  maxBytes: 16 * 1024 * 1024,
  tooLarge: 'A contact exceeds the 512 KiB import limit.',
  malformed: 'Save the contact file as UTF-8 before importing it.',
}
const SHORTEST_PHOTO = 4096
const PHOTO = /^((?:[\w-]+\.)?PHOTO)[;:].*(?:(?:\r{0,2}\n|\r)[ \t].*)*/gim

/** The text of one contact, with smaller photos when it would be too large. */
export async function contactText(file: Blob, [from, to]: Piece, format: ContactFileFormat): Promise<string> {
  const text = await readTextFile(file.slice(from, to), LIMITS)
  if (format === 'vcard') return to - from > LARGEST_CARD ? fitting(await smallerVcard(text)) : text
  const card = parsed(text)
  return to - from > LARGEST_CARD ? fitting(JSON.stringify(await smallerCard(card))) : text
}

function parsed(text: string): unknown {
  try {
    return JSON.parse(text)
  } catch {
    throw new Error('The file is not valid JSON.')
  }
}

async function smallerVcard(text: string): Promise<string> {
  const isNew = /^VERSION:4\.0/im.test(text)
  let smaller = text
  for (const [property, name] of text.matchAll(PHOTO)) {
    const line = property.replace(/\s/g, '')
    const bytes = line.slice(Math.max(line.lastIndexOf(':'), line.lastIndexOf(',')) + 1)
    if (bytes.length < SHORTEST_PHOTO || !/^[A-Za-z0-9+/]+={0,2}$/.test(bytes)) continue
    const uri = await smallerPhoto(bytes)
    const written = isNew ? `${name}:${uri}` : `${name};ENCODING=b;TYPE=JPEG:${uri.slice(uri.indexOf(',') + 1)}`
    smaller = smaller.replace(property, () => written.replace(/.{74}/g, '$&\r\n '))
  }
  return smaller
}

async function smallerCard(card: unknown): Promise<unknown> {
  if (!isObject(card) || !isObject(card.media)) return card
  const media = Object.entries(card.media).map(async ([id, medium]) => {
    const [, bytes = ''] = /^data:image\/[^,]*;base64,(.*)$/s.exec(isObject(medium) ? String(medium.uri) : '') ?? []
    if (!isObject(medium) || bytes.length < SHORTEST_PHOTO) return [id, medium]
    const { mediaType: _, ...others } = medium
    return [id, { ...others, uri: await smallerPhoto(bytes) }]
  })
  return { ...card, media: Object.fromEntries(await Promise.all(media)) }
}

function smallerPhoto(base64: string): Promise<string> {
  const bytes = Uint8Array.from(atob(base64), (sign) => sign.charCodeAt(0))
  return smallPhoto(new Blob([bytes]))
}

function fitting(text: string): string {
  if (text.length > LARGEST_CARD) throw new Error(LIMITS.tooLarge)
  return text
}
