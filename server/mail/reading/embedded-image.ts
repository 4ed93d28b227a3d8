import { INLINE_IMAGE_LIMIT, RASTER_TYPES } from '../../../shared/lib/image-bytes.ts'
import { type JsonObject, isNonEmptyString, isWholeNumber } from '../../../shared/lib/json.ts'
import { bodyImageCid, bodyMediaParts, messageFiles } from '../../../shared/mail/mail-body-files.ts'
import { attachmentName } from '../../jmap/attachment-name.ts'

interface EmbeddedImage {
  blobId: string
  type: string
  name: string
  /** How the HTML body names it. */
  cid: string
}

/** The image that a message shows inside its body under this part id, when it is safe and small enough to show. */
export function embeddedImage(email: JsonObject, partId: string): EmbeddedImage | undefined {
  const media = bodyMediaParts(email)
  const part = messageFiles(email).find(
    (each) => each.partId === partId && (isNonEmptyString(each.cid) || media.some((medium) => medium.partId === partId)),
  )
  if (!part || !isNonEmptyString(part.type) || !RASTER_TYPES.has(part.type)) return undefined
  if (!isNonEmptyString(part.blobId) || !isWholeNumber(part.size, 0, INLINE_IMAGE_LIMIT)) return undefined
  return {
    blobId: part.blobId,
    type: part.type,
    name: attachmentName(part.name || 'inline-image'),
    cid: bodyImageCid(part),
  }
}
