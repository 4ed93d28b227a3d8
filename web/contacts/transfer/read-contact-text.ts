/*
 * Turns a byte range of a contact file into text that fits the import limit. Contacts within the
 * limit keep their text unchanged, while larger ones have their embedded photos re-encoded, by
 * pattern in a vCard and by object in JSON, and are then measured again. A failure rejects the
 * promise for that one contact.
 */
import type { ContactFileFormat } from '../../../shared/contacts/contact-files.ts'
import { isObject } from '../../../shared/lib/json.ts'
import { decodeBase64 } from '../../lib/decode-base64.ts'
import { readTextFile } from '../../lib/read-text-file.ts'
import { shrinkPhoto } from '../editor/prepare-photo.ts'
import type { FileRange } from './contact-ranges.ts'

/** Mail servers reject larger contacts. */
const MAX_CONTACT_LENGTH = 524_288
/** Larger than that, because photos can be shrunk. */
const LIMITS = {
  maxBytes: 16 * 1024 * 1024,
  tooLarge: 'A contact exceeds the 512 KiB import limit.',
  malformed: 'Save the contact file as UTF-8 before importing it.',
  // Outlook writes "N;LANGUAGE=de;CHARSET=Windows-1252:Müller;Jürgen", but uses UTF-8 for its own properties.
  declaredCharset: /;CHARSET=(?!UTF-8)([\w-]+)/i,
}
const MIN_PHOTO_LENGTH = 4096
/**
 * Matches a photo property with an optional group such as "item1." and its continuation lines,
 * which start with a space or tab. Up to two carriage returns may precede the line feed.
 */
const PHOTO = /^((?:[\w-]+\.)?PHOTO)[;:].*(?:(?:\r{0,2}\n|\r)[ \t].*)*/gim

/** Reads a contact from the file. If it is too large, its photos are shrunk. */
export async function readContactText(file: Blob, [from, to]: FileRange, format: ContactFileFormat): Promise<string> {
  const text = await readTextFile(file.slice(from, to), LIMITS)
  if (format === 'vcard') return to - from > MAX_CONTACT_LENGTH ? checkLength(await shrinkVcardPhotos(text)) : text
  // Small contacts are parsed too, although their text is returned as it is: the file reader joins
  // several into one array, which a single invalid one would break.
  const card = parseJson(text)
  return to - from > MAX_CONTACT_LENGTH ? checkLength(JSON.stringify(await shrinkCardPhotos(card))) : text
}

function parseJson(text: string): unknown {
  try {
    return JSON.parse(text)
  } catch {
    throw new Error('The file is not valid JSON.')
  }
}

async function shrinkVcardPhotos(text: string): Promise<string> {
  const isVersion4 = /^VERSION:4\.0/im.test(text)
  let result = text
  for (const [property, name] of text.matchAll(PHOTO)) {
    const line = property.replace(/\s/g, '')
    // Base64 contains neither a colon nor a comma, so the data starts after the last of them, both
    // in "ENCODING=BASE64:..." and in "data:image/png;base64,...".
    const bytes = line.slice(Math.max(line.lastIndexOf(':'), line.lastIndexOf(',')) + 1)
    if (bytes.length < MIN_PHOTO_LENGTH || !/^[A-Za-z0-9+/]+={0,2}$/.test(bytes)) continue
    const uri = await shrinkBase64Photo(bytes)
    // Version 4.0 takes the whole data URI, older versions only the part after its comma.
    const newProperty = isVersion4
      ? `${name}:${uri}`
      : `${name};ENCODING=b;TYPE=JPEG:${uri.slice(uri.indexOf(',') + 1)}`
    // Folds after 74 characters again. The function keeps the new text from being read as a
    // replacement pattern.
    result = result.replace(property, () => newProperty.replace(/.{74}/g, '$&\r\n '))
  }
  return result
}

async function shrinkCardPhotos(card: unknown): Promise<unknown> {
  if (!isObject(card) || !isObject(card.media)) return card
  const media = Object.entries(card.media).map(async ([id, medium]) => {
    // Anything but an embedded Base64 image yields an empty string, which is below the minimum
    // length, so the medium is kept.
    const [, bytes = ''] = /^data:image\/[^,]*;base64,(.*)$/s.exec(isObject(medium) ? String(medium.uri) : '') ?? []
    if (!isObject(medium) || bytes.length < MIN_PHOTO_LENGTH) return [id, medium]
    // The old media type is dropped, because it may no longer describe the re-encoded image.
    const { mediaType: _, ...others } = medium
    return [id, { ...others, uri: await shrinkBase64Photo(bytes) }]
  })
  return { ...card, media: Object.fromEntries(await Promise.all(media)) }
}

function shrinkBase64Photo(base64: string): Promise<string> {
  return shrinkPhoto(new Blob([decodeBase64(base64)]))
}

function checkLength(text: string): string {
  if (text.length > MAX_CONTACT_LENGTH) throw new Error(LIMITS.tooLarge)
  return text
}
