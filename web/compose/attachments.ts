import { ATTACHMENT_LIMIT } from '../../shared/lib/attachment-limit.ts'
import { INLINE_IMAGE_LIMIT, RASTER_TYPES, rasterSignature } from '../../shared/lib/image-bytes.ts'
import type { WritingOptions } from '../../shared/mail/mail.ts'
import type { ComposerAttachment } from './composer-draft.ts'

/** After the "@" of every content id that the page makes. It can never belong to anybody. */
const CONTENT_ID_DOMAIN = 'tavro.invalid'

const MOST_FILES = 20
const WIDEST_NEW_IMAGE = 480

type Limits = Pick<WritingOptions['limits'], 'uploadBytes' | 'attachmentsBytes'>

/** Whether a message has room for more files beside those that it has. */
export function hasRoom(
  attached: readonly { size: number }[],
  added: readonly { size: number }[],
  { uploadBytes, attachmentsBytes }: Limits = { uploadBytes: ATTACHMENT_LIMIT, attachmentsBytes: ATTACHMENT_LIMIT },
): boolean {
  const all = [...attached, ...added]
  const total = all.reduce((sum, { size }) => sum + size, 0)
  return all.length <= MOST_FILES && total <= attachmentsBytes && added.every(({ size }) => size <= uploadBytes)
}

export function contentId(name: string = crypto.randomUUID()): string {
  return `${name}@${CONTENT_ID_DOMAIN}`
}

/** How the formatted body names an attached image, also while the body does not show it. */
export function composerImageKey({ cid, editorImageId }: ComposerAttachment): string | undefined {
  return cid || editorImageId
}

/** Says where the bytes of an attachment are, and so tells attachments apart. */
export function attachmentKey({ blobId, uploadId, sourceId, partId }: ComposerAttachment): string {
  return JSON.stringify([blobId, uploadId ?? null, sourceId ?? null, partId ?? null])
}

/** Whether a file may be shown inside a message, as far as its type and size tell. */
export function isInlineImageFile({ type, size }: { type: string; size: number }): boolean {
  return RASTER_TYPES.has(type) && size <= INLINE_IMAGE_LIMIT
}

/** The same, with a look at how the file begins. */
export async function sniffInlineImageFile(file: Blob, type = file.type): Promise<boolean> {
  if (!isInlineImageFile({ type, size: file.size })) return false
  return rasterSignature(type, new Uint8Array(await file.slice(0, 12).arrayBuffer()))
}

/** How wide an image begins in a text: as it is, unless that is very wide. */
export async function newImageWidth(file: Blob): Promise<number> {
  const image = await createImageBitmap(file).catch(() => undefined)
  const width = Math.min(image?.width ?? WIDEST_NEW_IMAGE, WIDEST_NEW_IMAGE)
  image?.close()
  return width
}

/**
 * Brings the files of a draft together with what a save made of them. `saved` is what the server holds now, `current`
 * the same with the changes that the user made meanwhile.
 */
export function mergeSavedAttachments(
  sent: readonly ComposerAttachment[],
  returned: readonly ComposerAttachment[],
  current: readonly ComposerAttachment[],
): { saved: ComposerAttachment[]; current: ComposerAttachment[] } {
  const left = [...returned]
  const saved = sent.map((attachment) => {
    const index = left.findIndex((other) => isSameFile(attachment, other))
    const [match] = index < 0 ? [] : left.splice(index, 1)
    return match ? withImageKey(match, attachment) : attachment
  })
  const keys = sent.map(attachmentKey)
  return {
    saved,
    current: current.map((attachment) => {
      const now = saved[keys.indexOf(attachmentKey(attachment))]
      return now ? withImageKey({ ...now, cid: attachment.cid }, attachment) : attachment
    }),
  }
}

function isSameFile(sent: ComposerAttachment, returned: ComposerAttachment): boolean {
  if (sent.cid || returned.cid) return sent.cid === returned.cid
  return sent.name === returned.name && sent.type === returned.type && sent.size === returned.size
}

function withImageKey(attachment: ComposerAttachment, from: ComposerAttachment): ComposerAttachment {
  const key = composerImageKey(from)
  return key ? { ...attachment, editorImageId: key } : attachment
}
