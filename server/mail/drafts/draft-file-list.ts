import { hash } from 'node:crypto'
import { ATTACHMENT_LIMIT, MAX_ATTACHMENTS } from '../../../shared/lib/attachment-limit.ts'
import { INLINE_IMAGE_LIMIT, RASTER_TYPES, validContentId } from '../../../shared/lib/image-bytes.ts'
import { isObject, isWholeNumber, type JsonObject, objectOf } from '../../../shared/lib/json.ts'
import { attachmentName } from '../../jmap/attachment-name.ts'
import { isId } from '../../jmap/ids.ts'
import { Failure } from '../../lib/failure.ts'

/** The header with the `fingerprint` of the attached files. */
export const manifest = 'header:X-Tavro-Attachment-Manifest:asText'
/** The header with the `contentFingerprint` of the attached files. */
export const contentManifest = 'header:X-Tavro-Attachment-Content:asText'

const MAX_NAME_LENGTH = 1024
const MEDIA_TYPE = /^[\w!#$&^.+-]+\/[\w!#$&^.+-]+$/
const SHA256_HEX = /^[0-9a-f]{64}$/

/** A file of a draft. Always create the properties in this order, since fingerprints are hashes of the JSON text. */
export interface DraftFile {
  blobId: string
  size: number
  name: string
  type: string
  /** The Content-ID, for an image within the formatted body. */
  cid?: string
}

export interface HashedFile extends DraftFile {
  /** The SHA-256 hash of the content, in hexadecimal. */
  contentDigest: string
}

export function isDigest(value: unknown): value is string {
  return typeof value === 'string' && SHA256_HEX.test(value)
}

export function fileInfo(file: unknown): DraftFile {
  const { blobId, size, name, type, cid }: JsonObject = objectOf(file)
  const isValid =
    isId(blobId) &&
    isWholeNumber(size, 0, ATTACHMENT_LIMIT) &&
    typeof name === 'string' &&
    name.length <= MAX_NAME_LENGTH &&
    typeof type === 'string' &&
    MEDIA_TYPE.test(type)
  if (!isValid)
    throw new Failure(
      400,
      'INVALID_ATTACHMENT',
      'An attachment is invalid or too large. Remove it and attach it again.',
    )
  const info = { blobId, size, name: attachmentName(name), type: type.toLowerCase() }
  if (cid === undefined || cid === null) return info
  if (!validContentId(cid) || !RASTER_TYPES.has(info.type) || size > INLINE_IMAGE_LIMIT)
    throw invalidImage('Use a PNG, JPEG, GIF or WebP image up to 1 MiB for an image inside the message.')
  return { ...info, cid }
}

export function fileList(files: unknown = []): DraftFile[] {
  if (!Array.isArray(files) || files.length > MAX_ATTACHMENTS)
    throw new Failure(400, 'INVALID_ATTACHMENT', `Use at most ${MAX_ATTACHMENTS} attachments per draft.`)
  const list = files.map(fileInfo)
  const cids = list.flatMap(({ cid }) => cid ?? [])
  if (new Set(cids).size < cids.length) throw invalidImage('Each embedded image must have its own content identifier.')
  return list
}

/** A hash that changes when a file is added, removed, replaced or renamed. */
export function fingerprint(files?: unknown): string {
  const list = fileList(files)
  // If there are inline images, the mail server may return the parts in another order.
  if (list.some(({ cid }) => cid)) list.sort((a, b) => compareText(JSON.stringify(a), JSON.stringify(b)))
  return hash('sha256', JSON.stringify(list))
}

/** A hash that changes with the contents of the files, but not when the mail server stores them under new blob ids. */
export function contentFingerprint(files: readonly unknown[]): string {
  const texts = files.map((file) => {
    const { blobId: _, ...info } = fileInfo(file)
    const digest = isObject(file) ? file.contentDigest : undefined
    if (!isDigest(digest)) throw new Failure(409, 'ATTACHMENT_CHANGED', 'An attachment could not be verified.')
    return JSON.stringify({ ...info, digest })
  })
  return hash('sha256', JSON.stringify(texts.sort(compareText)))
}

export function invalidImage(message: string): Failure {
  return new Failure(400, 'INVALID_INLINE_IMAGE', message)
}

function compareText(a: string, b: string): number {
  return a < b ? -1 : a > b ? 1 : 0
}
