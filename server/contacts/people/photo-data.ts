import { RASTER_TYPES, rasterSignature, rasterTypeOf } from '../../../shared/lib/image-bytes.ts'
import { Failure } from '../../lib/failure.ts'

export const CONTACT_PHOTO_LIMIT = 1_048_576
const MAX_URI_LENGTH = Math.ceil(CONTACT_PHOTO_LIMIT / 3) * 4 + 100
/** Shown for stored photos. The message for photos that are being uploaded asks to choose another one. */
export const UNAVAILABLE_FORMAT = 'This photo format is unavailable.'
const DATA_URI = /^data:([a-z/]+);base64,([A-Za-z0-9+/]+={0,2})$/

interface PhotoData {
  type: string
  bytes: Buffer
}

/** Decodes a photo. Accepts only bitmap formats, which can't contain scripts, and only canonical Base64. */
export function photoData(uri: unknown, message?: string): PhotoData {
  const [, type = '', content = ''] =
    (typeof uri === 'string' && uri.length <= MAX_URI_LENGTH && DATA_URI.exec(uri)) || []
  const bytes = Buffer.from(content, 'base64')
  const isImage = RASTER_TYPES.has(type) && rasterSignature(type, bytes)
  if (!isImage || bytes.length > CONTACT_PHOTO_LIMIT || bytes.toString('base64') !== content)
    throw invalidPhoto(message)
  return { type, bytes }
}

/**
 * Decodes a stored photo. Some programs leave out the media type or write a wrong one, so it is detected from the first
 * bytes.
 */
export function storedPhotoData(uri: unknown): PhotoData {
  const [, content] = (typeof uri === 'string' && /^data:[^,]{0,200};base64,(.*)$/i.exec(uri)) || []
  if (content === undefined) throw invalidPhoto(UNAVAILABLE_FORMAT)
  const type = rasterTypeOf(Buffer.from(content.slice(0, 24), 'base64'))
  return photoData(`data:${type};base64,${content}`, UNAVAILABLE_FORMAT)
}

export function photoUri({ type, bytes }: PhotoData): string {
  return `data:${type};base64,${bytes.toString('base64')}`
}

export function invalidPhoto(message = 'Choose a PNG, JPEG, GIF or WebP photo up to 1 MiB.'): Failure {
  return new Failure(400, 'INVALID_CONTACT_PHOTO', message)
}
