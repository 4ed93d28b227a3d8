import { rasterSignature } from '../lib/image-bytes.ts'

/** Most bytes of one image in a signature. */
export const SIGNATURE_IMAGE_LIMIT = 131_072
/** Most bytes of all images of a signature. */
export const SIGNATURE_IMAGES_LIMIT = 262_144
export const SIGNATURE_IMAGE_COUNT = 4
/** Most bytes of a formatted signature, images included. */
export const SIGNATURE_HTML_LIMIT = 524_288

const SMALLEST_IMAGE = 12
const LONGEST_DATA_URL = Math.ceil(SIGNATURE_IMAGE_LIMIT / 3) * 4 + 64
const DATA_URL = /^data:(image\/(?:png|jpeg|gif|webp));base64,([a-z0-9+/]+={0,2})$/i

export interface SignatureImage {
  type: string
  bytes: Uint8Array<ArrayBuffer>
  dataUrl: string
}

/** The image in a `data:` address of a signature, or null when it is none that may be sent. */
export function signatureImageData(value: unknown): SignatureImage | null {
  if (typeof value !== 'string' || value.length > LONGEST_DATA_URL) return null
  const [, declared = '', payload = ''] = DATA_URL.exec(value) ?? []
  if (!payload || payload.length % 4 !== 0) return null
  const binary = atob(payload)
  // One image has one text, so that comparing texts finds a changed signature.
  if (btoa(binary) !== payload) return null
  const bytes = Uint8Array.from(binary, (character) => character.charCodeAt(0))
  const type = declared.toLowerCase()
  if (bytes.length < SMALLEST_IMAGE || bytes.length > SIGNATURE_IMAGE_LIMIT || !rasterSignature(type, bytes))
    return null
  return { type, bytes, dataUrl: `data:${type};base64,${payload}` }
}
