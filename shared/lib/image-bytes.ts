/** How files of these types begin, a character for each byte. */
const SIGNATURES = new Map([
  ['image/png', /^\u0089PNG\r\n\cZ\n/],
  ['image/jpeg', /^\u00ff\u00d8\u00ff/],
  ['image/gif', /^GIF8[79]a/],
  ['image/webp', /^RIFF.{4}WEBP/s],
])
const LONGEST_SIGNATURE = 12
/** Most bytes of an image shown inside a message: it travels inside JSON. */
export const INLINE_IMAGE_LIMIT = 1_048_576

/** The images that may be shown inside a message: none of them can hold anything that runs. */
export const RASTER_TYPES: ReadonlySet<string> = new Set(SIGNATURES.keys())

/** Whether the bytes begin as their declared image type does. */
export function rasterSignature(type: string, bytes: Uint8Array): boolean {
  return SIGNATURES.get(type)?.test(String.fromCharCode(...bytes.subarray(0, LONGEST_SIGNATURE))) ?? false
}

/** Whether a value can name an image inside a message, as "cid:" addresses do. */
export function validContentId(value: unknown): value is string {
  return typeof value === 'string' && /^[a-z0-9][a-z0-9._+-]{0,127}@[a-z0-9][a-z0-9.-]{0,126}$/i.test(value)
}
