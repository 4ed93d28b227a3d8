import { registeredType } from './media-type.ts'

/** The first bytes of each image type, as characters. */
const SIGNATURES = new Map([
  ['image/png', /^\u0089PNG\r\n\cZ\n/],
  ['image/jpeg', /^\u00ff\u00d8\u00ff/],
  ['image/gif', /^GIF8[79]a/],
  ['image/webp', /^RIFF.{4}WEBP/s],
])
const MAX_SIGNATURE_LENGTH = 12
/** The largest image within a message, in bytes. It is smaller than for attachments, since it is sent inside JSON. */
export const INLINE_IMAGE_LIMIT = 1_048_576

/** The image types that are shown within messages. Unlike SVG, they can't contain scripts. */
export const RASTER_TYPES: ReadonlySet<string> = new Set(SIGNATURES.keys())

/** Whether the content of an image matches its declared type. */
export function rasterSignature(type: string, bytes: Uint8Array): boolean {
  return SIGNATURES.get(type)?.test(String.fromCharCode(...bytes.subarray(0, MAX_SIGNATURE_LENGTH))) ?? false
}

/** Returns the type of an image according to its content, or undefined if it isn't one of the `RASTER_TYPES`. */
export function rasterTypeOf(bytes: Uint8Array): string | undefined {
  return [...RASTER_TYPES].find((type) => rasterSignature(type, bytes))
}

/**
 * Whether a file can be an image that is shown within messages. Many programs send images without a specific type, so
 * that only the content is certain (`rasterTypeOf`).
 */
export function mayBeRasterImage({ type, name }: { type?: string | null; name?: string | null }): boolean {
  const declaredType = registeredType(type ?? '')
  if (declaredType !== 'application/octet-stream') return RASTER_TYPES.has(declaredType)
  return !name?.includes('.') || /\.(?:jpe?g|jpe|jfif|png|gif|webp|dat|bin|tmp)$/i.test(name.trim())
}

/** Whether a value can identify an image within a message, in a "cid:" URL. */
export function validContentId(value: unknown): value is string {
  return typeof value === 'string' && /^[a-z0-9][a-z0-9._+-]{0,127}@[a-z0-9][a-z0-9.-]{0,126}$/i.test(value)
}
