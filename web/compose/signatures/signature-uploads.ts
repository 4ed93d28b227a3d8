import type { DraftUpload } from '../../../shared/mail/drafts.ts'
import type { SenderIdentity, WritingOptions } from '../../../shared/mail/mail.ts'
import { sha256 } from '../../lib/sha256.ts'
import { composerImageKey, contentId, hasRoom } from '../attachments.ts'
import type { ComposerAttachment } from '../composer-draft.ts'
import { extractSignatureImages, type SignatureImageSet } from './signature-html.ts'

type UploadImage = (file: File, signal?: AbortSignal) => Promise<DraftUpload>

interface SignatureUploads<Identity> extends SignatureImageSet {
  /** The text showed every image of the signature before. */
  alreadyPresent: boolean
  /** The sender with the signature in its new form. */
  identity: Identity
}

const REUSED_FOR = 30 * 60_000

/** A logo would use up the uploads of a sign-in, so each uploader keeps its latest answers. */
const uploaded = new WeakMap<UploadImage, Map<string, { answer: DraftUpload; time: number }>>()

/**
 * Makes the images of a sender's signature files of a draft. The same image always gets the same content id, and so
 * stays one file. `upload` has to be the same function for as long as account and sign-in are the same.
 */
export async function uploadSignatureImages<Identity extends Pick<SenderIdentity, 'htmlSignature'> | undefined>(
  identity: Identity,
  upload: UploadImage | undefined,
  signal: AbortSignal,
  attachments: readonly ComposerAttachment[] = [],
  limits?: WritingOptions['limits'],
): Promise<SignatureUploads<Identity>> {
  const set = await namedByContent(extractSignatureImages(identity?.htmlSignature), signal)
  // Also one that the text does not show just now.
  const attached = (image: ComposerAttachment) =>
    attachments.find((one) => composerImageKey(one) === image.cid && one.type === image.type && one.size === image.size)
  const missing = set.images.filter((image) => !attached(image))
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
    const record = attached(image) ?? (await uploadOnce(upload!, set.files.get(cid)!, cid, signal))
    signal.throwIfAborted()
    images.push({ ...record, cid, editorImageId: cid })
  }
  return {
    ...set,
    images,
    alreadyPresent: images.length > 0 && images.every((image) => attachments.some(({ cid }) => cid === image.cid)),
    identity: identity && { ...identity, htmlSignature: set.html },
  }
}

/** For when the server no longer knows them: after its restart the sign-in goes on, but its uploads are gone. */
export function forgetUploads(upload: UploadImage | undefined): void {
  if (upload) uploaded.delete(upload)
}

/** Names each image by what it shows, and keeps one of those that are the same. */
async function namedByContent(set: SignatureImageSet, signal: AbortSignal): Promise<SignatureImageSet> {
  const named: SignatureImageSet = { html: set.html, images: [], files: new Map(), data: new Map() }
  for (const image of set.images) {
    signal.throwIfAborted()
    const before = image.cid!
    const file = set.files.get(before)!
    const cid = contentId(`signature-${await sha256(file)}`)
    signal.throwIfAborted()
    // Both are unique texts of the page's own making, so that no parser is needed to find them.
    named.html = named.html.replaceAll(`cid:${before}`, `cid:${cid}`)
    if (!named.files.has(cid)) named.images.push({ ...image, cid, editorImageId: cid })
    named.files.set(cid, file)
    named.data.set(cid, set.data.get(before)!)
  }
  return named
}

async function uploadOnce(upload: UploadImage, file: File, cid: string, signal: AbortSignal): Promise<DraftUpload> {
  const answers = uploaded.get(upload) ?? new Map()
  uploaded.set(upload, answers)
  const known = answers.get(cid)
  if (known && Date.now() - known.time < REUSED_FOR) return known.answer
  const answer = await upload(file, signal)
  answers.set(cid, { answer, time: Date.now() })
  return answer
}
