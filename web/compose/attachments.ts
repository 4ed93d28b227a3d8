import { ATTACHMENT_LIMIT, MAX_ATTACHMENTS } from '../../shared/lib/attachment-limit.ts'
import { INLINE_IMAGE_LIMIT, RASTER_TYPES, rasterSignature } from '../../shared/lib/image-bytes.ts'
import type { WritingOptions } from '../../shared/mail/mail.ts'
import type { ComposerAttachment } from './composer-draft.ts'

/** The domain of the content ids that this page creates. RFC 2606 reserves ".invalid", so nobody can own it. */
const CONTENT_ID_DOMAIN = 'tavro.invalid'

const MAX_INITIAL_WIDTH = 480

type Limits = Pick<WritingOptions['limits'], 'uploadBytes' | 'attachmentsBytes'>

/** Whether files can be added within the limits of a message. */
export function hasRoom(
  attached: readonly { size: number }[],
  added: readonly { size: number }[],
  { uploadBytes, attachmentsBytes }: Limits = { uploadBytes: ATTACHMENT_LIMIT, attachmentsBytes: ATTACHMENT_LIMIT },
): boolean {
  const all = [...attached, ...added]
  const total = all.reduce((sum, { size }) => sum + size, 0)
  return all.length <= MAX_ATTACHMENTS && total <= attachmentsBytes && added.every(({ size }) => size <= uploadBytes)
}

export function contentId(name: string = crypto.randomUUID()): string {
  return `${name}@${CONTENT_ID_DOMAIN}`
}

/** Identifies an attached image in the formatted body, even while the body doesn't contain it. */
export function composerImageKey({ cid, editorImageId }: ComposerAttachment): string | undefined {
  return cid || editorImageId
}

/** Identifies an attachment by where its content is stored. */
export function attachmentKey({ blobId, uploadId, sourceId, partId }: ComposerAttachment): string {
  return JSON.stringify([blobId, uploadId ?? null, sourceId ?? null, partId ?? null])
}

/** Whether a file may be shown in the body, judging by its type and size. */
export function isInlineImageFile({ type, size }: { type: string; size: number }): boolean {
  return RASTER_TYPES.has(type) && size <= INLINE_IMAGE_LIMIT
}

/** Also checks the first bytes of the file. */
export async function sniffInlineImageFile(file: Blob, type = file.type): Promise<boolean> {
  if (!isInlineImageFile({ type, size: file.size })) return false
  return rasterSignature(type, new Uint8Array(await file.slice(0, 12).arrayBuffer()))
}

/** The initial width of an inserted image: its own, up to a limit. */
export async function newImageWidth(file: Blob): Promise<number> {
  const image = await createImageBitmap(file).catch(() => undefined)
  const width = Math.min(image?.width ?? MAX_INITIAL_WIDTH, MAX_INITIAL_WIDTH)
  image?.close()
  return width
}

/**
 * Merges the attachments of a draft with the response to a save. `saved` is what the server has stored. `current` also
 * contains the user's changes since the request.
 */
export function mergeSavedAttachments(
  sent: readonly ComposerAttachment[],
  returned: readonly ComposerAttachment[],
  current: readonly ComposerAttachment[],
): { saved: ComposerAttachment[]; current: ComposerAttachment[] } {
  const unmatched = [...returned]
  const saved = sent.map((attachment) => {
    const index = unmatched.findIndex((other) => isSameFile(attachment, other))
    const [match] = index < 0 ? [] : unmatched.splice(index, 1)
    const { uploadId: firstUploadId = attachment.firstUploadId } = attachment
    return match ? withImageKey({ ...match, firstUploadId }, attachment) : attachment
  })
  const keys = sent.map(attachmentKey)
  return {
    saved,
    current: current.map((attachment) => {
      const match = saved[keys.indexOf(attachmentKey(attachment))]
      return match ? withImageKey({ ...match, cid: attachment.cid }, attachment) : attachment
    }),
  }
}

function isSameFile(sent: ComposerAttachment, returned: ComposerAttachment): boolean {
  if (sent.cid || returned.cid) return sent.cid === returned.cid
  // The server may have changed the type, for example of an attached message.
  return sent.name === returned.name && sent.size === returned.size
}

function withImageKey(attachment: ComposerAttachment, from: ComposerAttachment): ComposerAttachment {
  const key = composerImageKey(from)
  return key ? { ...attachment, editorImageId: key, isFile: from.isFile, isDeleted: from.isDeleted } : attachment
}
