import type { DraftUpload } from '../../../shared/mail/drafts.ts'
import type { SenderIdentity, WritingOptions } from '../../../shared/mail/mail.ts'
import { sha256 } from '../../lib/sha256.ts'
import { composerImageKey, contentId, hasRoom } from '../attachments.ts'
import type { ComposerAttachment } from '../composer-draft.ts'
import { extractSignatureImages, type SignatureImageSet } from './signature-html.ts'

type UploadImage = (file: File, signal?: AbortSignal) => Promise<DraftUpload>

interface SignatureUploads<Identity> extends SignatureImageSet {
  /** Whether the body already contained all images of the signature. */
  alreadyPresent: boolean
  /** The sender with a signature that refers to the uploaded images. */
  identity: Identity
}

const REUSE_PERIOD_MS = 30 * 60_000
const CID_PREFIX = 'signature-'

/**
 * Recent uploads by the function that made them. Without them, a logo in each message would soon reach the upload limit
 * of the session.
 */
const recentUploads = new WeakMap<UploadImage, Map<string, { upload: DraftUpload; time: number }>>()

/**
 * Attaches the images of a sender's signature to a draft. The same image always gets the same content id, so that it is
 * attached only once. `upload` must be the same function while the account and the session stay the same.
 */
export async function uploadSignatureImages<Identity extends Pick<SenderIdentity, 'htmlSignature'> | undefined>(
  identity: Identity,
  upload: UploadImage | undefined,
  signal: AbortSignal,
  attachments: readonly ComposerAttachment[] = [],
  limits?: WritingOptions['limits'],
): Promise<SignatureUploads<Identity>> {
  const set = await withContentHashes(extractSignatureImages(identity?.htmlSignature), signal)
  // Includes images that were removed from the body.
  const attachmentOf = (image: ComposerAttachment) =>
    attachments.find((one) => composerImageKey(one) === image.cid && one.type === image.type && one.size === image.size)
  const missing = set.images.filter((image) => !attachmentOf(image))
  if (missing.length && !upload)
    throw new Error('Signature images require attachment uploads. Retry or open this draft without a signature.')
  if (missing.length && !hasRoom(attachments, missing, limits))
    throw new Error(
      'The signature images exceed the attachment limit for this message. Remove an attachment or open without a signature.',
    )

  const images: ComposerAttachment[] = []
  for (const image of set.images) {
    signal.throwIfAborted()
    const cid = image.cid!
    const record = attachmentOf(image) ?? (await uploadOnce(upload!, set.files.get(cid)!, cid, signal))
    signal.throwIfAborted()
    images.push({ ...record, cid, editorImageId: cid, isDeleted: undefined })
  }
  return {
    ...set,
    images,
    alreadyPresent: images.length > 0 && images.every((image) => attachments.some(({ cid }) => cid === image.cid)),
    identity: identity && { ...identity, htmlSignature: set.html },
  }
}

/** Called when the server no longer has the uploads. They are lost when it restarts, while the session goes on. */
export function forgetUploads(upload: UploadImage | undefined): void {
  if (upload) recentUploads.delete(upload)
}

/** Whether an image was inserted with a signature. */
export function isSignatureImage({ cid }: ComposerAttachment): boolean {
  return cid?.startsWith(CID_PREFIX) ?? false
}

/** Derives each content id from a hash of the image, and removes duplicates. */
async function withContentHashes(set: SignatureImageSet, signal: AbortSignal): Promise<SignatureImageSet> {
  const result: SignatureImageSet = { html: set.html, images: [], files: new Map(), dataUrls: new Map() }
  for (const image of set.images) {
    signal.throwIfAborted()
    const oldCid = image.cid!
    const file = set.files.get(oldCid)!
    const cid = contentId(CID_PREFIX + (await sha256(file)))
    signal.throwIfAborted()
    // Both ids are unique and were created by this page, so the HTML doesn't have to be parsed.
    result.html = result.html.replaceAll(`cid:${oldCid}`, `cid:${cid}`)
    if (!result.files.has(cid)) result.images.push({ ...image, cid, editorImageId: cid })
    result.files.set(cid, file)
    result.dataUrls.set(cid, set.dataUrls.get(oldCid)!)
  }
  return result
}

async function uploadOnce(upload: UploadImage, file: File, cid: string, signal: AbortSignal): Promise<DraftUpload> {
  const uploads = recentUploads.get(upload) ?? new Map()
  recentUploads.set(upload, uploads)
  const recent = uploads.get(cid)
  if (recent && Date.now() - recent.time < REUSE_PERIOD_MS) return recent.upload
  const result = await upload(file, signal)
  uploads.set(cid, { upload: result, time: Date.now() })
  return result
}
