import { INLINE_IMAGE_LIMIT, mayBeRasterImage } from '../../../shared/lib/image-bytes.ts'
import { isNonEmptyString, isWholeNumber, type JsonObject } from '../../../shared/lib/json.ts'
import { bodyImageCid, bodyMediaParts, messageFiles } from '../../../shared/mail/mail-body-files.ts'
import { attachmentName } from '../../jmap/attachment-name.ts'

interface EmbeddedImage {
  blobId: string
  name: string
  /** The Content-ID that the HTML body refers to. */
  cid: string
}

/** Returns an image from the body of a message, if it is small enough and may have a safe type. */
export function embeddedImage(email: JsonObject, partId: string): EmbeddedImage | undefined {
  const media = bodyMediaParts(email)
  const part = messageFiles(email).find(
    (each) =>
      each.partId === partId && (isNonEmptyString(each.cid) || media.some((medium) => medium.partId === partId)),
  )
  if (!part || !mayBeRasterImage(part)) return undefined
  if (!isNonEmptyString(part.blobId) || !isWholeNumber(part.size, 0, INLINE_IMAGE_LIMIT)) return undefined
  return {
    blobId: part.blobId,
    name: attachmentName(part.name || 'inline-image'),
    cid: bodyImageCid(part),
  }
}
