import { RASTER_TYPES, rasterSignature } from '../../../shared/lib/image-bytes.ts'
import { Failure } from '../../lib/failure.ts'

/** Most bytes of a contact's picture. */
export const MAX_PHOTO_BYTES = 1_048_576
const MAX_URI_LENGTH = Math.ceil(MAX_PHOTO_BYTES / 3) * 4 + 100
/** Who only looks at a picture has none to choose. */
export const UNAVAILABLE_FORMAT = 'This photo format is unavailable.'
const DATA_URI = /^data:([a-z/]+);base64,([A-Za-z0-9+/]+={0,2})$/

interface PhotoData {
  type: string
  bytes: Buffer
}

/** The picture in a data URI: of a kind that holds nothing that runs, and written in the one way for its bytes. */
export function parsePhoto(uri: unknown, message?: string): PhotoData {
  const [, type = '', content = ''] =
    (typeof uri === 'string' && uri.length <= MAX_URI_LENGTH && DATA_URI.exec(uri)) || []
  const bytes = Buffer.from(content, 'base64')
  const isImage = RASTER_TYPES.has(type) && rasterSignature(type, bytes)
  if (!isImage || bytes.length > MAX_PHOTO_BYTES || bytes.toString('base64') !== content) throw invalidPhoto(message)
  return { type, bytes }
}

/** The same as a card has it: some programs do not say what kind of picture it is, but its first bytes do. */
export function parseStoredPhoto(uri: unknown): PhotoData {
  const [, content] = (typeof uri === 'string' && /^data:;base64,(.*)$/.exec(uri)) || []
  if (content === undefined) return parsePhoto(uri, UNAVAILABLE_FORMAT)
  const start = Buffer.from(content.slice(0, 24), 'base64')
  const type = [...RASTER_TYPES].find((known) => rasterSignature(known, start))
  return parsePhoto(`data:${type};base64,${content}`, UNAVAILABLE_FORMAT)
}

export function photoUri({ type, bytes }: PhotoData): string {
  return `data:${type};base64,${bytes.toString('base64')}`
}

export function invalidPhoto(message = 'Choose a PNG, JPEG, GIF or WebP photo up to 1 MiB.'): Failure {
  return new Failure(400, 'INVALID_CONTACT_PHOTO', message)
}
