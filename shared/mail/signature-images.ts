import { rasterSignature } from '../lib/image-bytes.ts'

/** The largest image in a signature, in bytes. */
export const SIGNATURE_IMAGE_LIMIT = 131_072
/** The total size of the images in a signature, in bytes. */
export const SIGNATURE_IMAGES_LIMIT = 262_144
export const SIGNATURE_IMAGE_COUNT = 4
/** The largest formatted signature with its images, in bytes. */
export const SIGNATURE_HTML_LIMIT = 524_288

const MIN_IMAGE_BYTES = 12
const DATA_URL = /^data:(image\/(?:png|jpeg|gif|webp));base64,([a-z0-9+/]+={0,2})$/i

export interface SignatureImage {
  type: string
  bytes: Uint8Array<ArrayBuffer>
  dataUrl: string
}

/** Reads the image in a `data:` URL, such as one of a signature. Returns null if it isn't allowed in messages. */
export function signatureImageData(value: unknown, maxBytes = SIGNATURE_IMAGE_LIMIT): SignatureImage | null {
  if (typeof value !== 'string' || value.length > Math.ceil(maxBytes / 3) * 4 + 64) return null
  const [, declared = '', payload = ''] = DATA_URL.exec(value) ?? []
  if (!payload || payload.length % 4 !== 0) return null
  const binary = atob(payload)
  // Base64 isn't always unique. Only the canonical form is accepted, so that equal signatures have equal texts.
  if (btoa(binary) !== payload) return null
  // Much faster than `Uint8Array.from`, which matters for large images.
  const bytes = new Uint8Array(binary.length)
  for (let index = 0; index < binary.length; index++) bytes[index] = binary.charCodeAt(index)
  const type = declared.toLowerCase()
  if (bytes.length < MIN_IMAGE_BYTES || bytes.length > maxBytes || !rasterSignature(type, bytes)) return null
  return { type, bytes, dataUrl: `data:${type};base64,${payload}` }
}
