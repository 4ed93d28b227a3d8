import { createHash, randomUUID } from 'node:crypto'
import { INLINE_IMAGE_LIMIT, RASTER_TYPES, rasterSignature } from '../../../shared/lib/image-bytes.ts'
import type { DraftAttachment, DraftUpload } from '../../../shared/mail/drafts.ts'
import type { MailFilePart, WritingOptions } from '../../../shared/mail/mail.ts'
import { fileName, messageFiles } from '../../../shared/mail/mail-body-files.ts'
import { isId } from '../../jmap/ids.ts'
import { perSignIn } from '../../jmap/per-sign-in.ts'
import { uploadBlob } from '../../jmap/upload-blob.ts'
import { ExpiringCache } from '../../lib/expiring-cache.ts'
import { Failure } from '../../lib/failure.ts'
import { yieldToEventLoop } from '../../lib/yield-to-event-loop.ts'
import { visibleAttachments } from '../reading/message-record.ts'
import type { ReadOnlyJmap } from '../reading/read-only-jmap.ts'
import { isSizeApproximate, PART_FILE_PROPERTIES } from '../reading/stored-files.ts'
import { type DraftFile, fileInfo, fileList, type HashedFile, invalidImage } from './draft-file-list.ts'

const MAX_UPLOADS = 200
const MAX_EVIDENCE = 200
/** Bytes that are hashed before other requests get their turn. */
const HASH_CHUNK_SIZE = 1_048_576

/**
 * From this number of files on, the whole message is read: mail servers read all of it for each single file. With fewer
 * files, that isn't faster and only needs more memory.
 */
const MANY_FILES = 20

/** Facts about the content of a file. */
interface FileEvidence {
  /** The actual size in bytes. For texts, a message may specify another one. */
  size: number
  contentDigest: string
  /** Whether the content is an image of the declared type, and small enough to be shown within a message. */
  inlineSafe: boolean
}

interface MessagePart extends DraftFile {
  sourceId: string
  partId: string
}

/** A file that was uploaded with this sign-in, which may therefore attach it to drafts. */
interface UploadGrant extends DraftFile, FileEvidence {
  accountId: string
}

/**
 * By upload id. The oldest entries can be dropped: their drafts have been saved and refer to the files as parts of a
 * message.
 */
const uploads = perSignIn(() => new ExpiringCache<UploadGrant>({ maxSize: MAX_UPLOADS }))
/** By account, blob id, size and type. The content of a blob never changes. */
const knownEvidence = perSignIn(() => new ExpiringCache<FileEvidence>({ maxSize: MAX_EVIDENCE }))

/** Uploads the files of drafts, and checks that a draft only contains files that the user has access to. */
export class DraftFiles {
  readonly #mail: ReadOnlyJmap

  constructor(mail: ReadOnlyJmap) {
    this.#mail = mail
  }

  async upload(
    name: string | null,
    type: string,
    bytes: Buffer<ArrayBuffer>,
    { draftsEnabled, uploadsEnabled, limits }: WritingOptions,
  ): Promise<DraftUpload> {
    const { connection, account } = this.#mail
    const accountId = account.id
    if (!draftsEnabled || !uploadsEnabled || !connection.session.uploadUrl)
      throw new Failure(403, 'UPLOAD_DISABLED', 'File uploads are not available for this connection.')
    if (bytes.length > limits.uploadBytes)
      throw new Failure(413, 'ATTACHMENT_TOO_LARGE', 'This file exceeds the upload limit.')
    // Macs decompose accents and Korean syllables, which Windows would show in pieces.
    const draftFile = {
      blobId: 'pending',
      size: bytes.length,
      name: name?.normalize(),
      type: transportType(type, bytes),
    }
    const info = fileInfo(draftFile)

    const urlErrorMessage = 'Unsupported upload URL template.'
    const uploaded = await uploadBlob(connection, {
      accountId,
      type: info.type,
      bytes,
      urlErrorMessage,
    })
    if (!uploaded) throw new Failure(502, 'INVALID_UPLOAD', 'The server did not confirm this file. Attach it again.')
    const file = fileInfo({ ...info, blobId: uploaded.blobId, type: uploaded.type || info.type })
    const uploadId = randomUUID()
    uploads(connection.session).set(uploadId, { ...file, ...(await createEvidence(file.type, bytes)), accountId })
    return { ...file, uploadId }
  }

  /**
   * Returns the files of a draft. Throws unless each is an upload of this sign-in or a part of a message in the
   * account.
   */
  async resolve(values: unknown, { limits }: WritingOptions): Promise<HashedFile[]> {
    const files = fileList(values)
    if (files.reduce((sum, { size }) => sum + size, 0) > limits.attachmentsBytes)
      throw new Failure(
        413,
        'ATTACHMENTS_TOO_LARGE',
        "The attachments exceed this account's total limit. Remove a file before saving.",
      )
    const attachments = files.map((file, index) => {
      const { uploadId, sourceId = '', partId = '' } = (values as DraftAttachment[])[index]!
      return { file, uploadId, part: { ...file, sourceId, partId } }
    })
    await this.#checkParts(attachments.flatMap(({ uploadId, part }) => (isId(uploadId) ? [] : part)))
    return Promise.all(
      attachments.map(async ({ file, uploadId, part }) => {
        const { size, contentDigest, inlineSafe } = isId(uploadId)
          ? this.#evidenceOfUpload(uploadId, file)
          : await this.evidence(part)
        if (file.cid && !inlineSafe)
          throw invalidImage(
            'The image bytes do not match a supported raster format. Attach the file normally instead.',
          )
        return { ...file, size, contentDigest }
      }),
    )
  }

  /** Reads many files of a message at once, so that `evidence` doesn't have to read each of them. */
  async readMany(sourceId: string, files: Omit<MessagePart, 'sourceId'>[]): Promise<void> {
    const cache = knownEvidence(this.#mail.connection.session)
    const unread = files.filter((file) => !cache.get(this.#keyOf(file)))
    if (unread.length < MANY_FILES) return
    const partIds = unread.map(({ partId }) => partId)
    const parts = await this.#mail.attachments(sourceId, partIds)
    for (const file of unread) {
      const bytes = parts.get(file.partId)?.bytes
      if (bytes?.length === file.size) cache.set(this.#keyOf(file), await createEvidence(file.type, bytes))
    }
  }

  #keyOf({ blobId, size, type }: DraftFile): string {
    return JSON.stringify([this.#mail.account.id, blobId, size, type])
  }

  /** Returns facts about the content of a message part. It is read only once per sign-in. */
  async evidence(file: MessagePart): Promise<FileEvidence> {
    const { size, type, sourceId, partId } = file
    const cache = knownEvidence(this.#mail.connection.session)
    const key = this.#keyOf(file)
    const cached = cache.get(key)
    if (cached) return cached

    const read =
      (await this.#evidenceFromServer(file)) ??
      (await createEvidence(type, (await this.#mail.attachment(sourceId, partId)).bytes))
    if (read.size !== size && !isSizeApproximate(type))
      throw attachmentChanged('An attachment did not preserve its complete contents.')
    cache.set(key, read)
    return read
  }

  /**
   * Gets the size and hash from the mail server if it supports that. Small images have to be downloaded, since their
   * format must be checked before they may be shown within a message.
   */
  async #evidenceFromServer({ blobId, size, type }: DraftFile): Promise<FileEvidence | undefined> {
    if (RASTER_TYPES.has(type) && size <= INLINE_IMAGE_LIMIT) return undefined
    const facts = await this.#mail.blobInfo(blobId)
    return facts && { size: facts.size, contentDigest: facts.sha256, inlineSafe: false }
  }

  #evidenceOfUpload(uploadId: string, file: DraftFile): FileEvidence {
    const grant = uploads(this.#mail.connection.session).get(uploadId)
    if (grant?.accountId !== this.#mail.account.id || !isSameFile(file, grant)) throw attachmentUnavailable()
    return grant
  }

  /** Throws unless the files are parts of their messages. */
  async #checkParts(files: MessagePart[]): Promise<void> {
    if (!files.every(({ sourceId, partId }) => isId(sourceId) && isId(partId))) throw attachmentUnavailable()
    const filesOfMessages = Map.groupBy(files, ({ sourceId }) => sourceId)
    await Promise.all(
      Array.from(filesOfMessages, async ([sourceId, files]) => {
        const parts = await this.#readFiles(sourceId)
        const isPart = (file: MessagePart) =>
          parts.some((part) => part.partId === file.partId && isSameFile(file, part))
        if (!files.every(isPart)) throw attachmentUnavailable()
        await this.readMany(sourceId, files)
      }),
    )
  }

  /**
   * The attachments of a message, both as stored and as the page lists them: an unnamed invitation gets a name there.
   */
  async #readFiles(sourceId: string): Promise<MailFilePart[]> {
    const email = (await this.#mail.email(sourceId, { properties: PART_FILE_PROPERTIES })) ?? {}
    const files = messageFiles(email)
    return [...files, ...visibleAttachments({ ...email, attachments: files })]
  }
}

/**
 * The type with which a file arrives unchanged. Messages can't be encoded inside a message (RFC 2046, section 5.2.1),
 * so mail servers would change their line breaks. A file with a multipart type would be split into its parts.
 */
function transportType(type: unknown, bytes: Buffer): unknown {
  const isMultipart = /^multipart\//i.test(String(type))
  const isRewritten = /^message\/rfc822$/i.test(String(type)) && /\0|\r(?!\n)|(?<!\r)\n/.test(bytes.toString('latin1'))
  return isMultipart || isRewritten ? 'application/octet-stream' : type
}

/**
 * Stalwart encodes attached messages in Base64, which isn't allowed (RFC 2046, section 5.2.1). Many programs show such
 * a message as empty, so it is attached as a file instead.
 */
export function attachMessagesAsFiles<File extends DraftFile>(files: File[]): File[] {
  const isMessage = ({ name, type }: File) => type === 'message/rfc822' && /\.eml$/i.test(name)
  return files.map((file) => (isMessage(file) ? { ...file, type: 'application/octet-stream' } : file))
}

async function createEvidence(type: string, bytes: Uint8Array): Promise<FileEvidence> {
  return {
    size: bytes.length,
    contentDigest: await hashContent(bytes),
    inlineSafe: bytes.length <= INLINE_IMAGE_LIMIT && rasterSignature(type, bytes),
  }
}

/** Hashes in chunks, so that other requests don't have to wait when many users send large files at the same time. */
async function hashContent(bytes: Uint8Array): Promise<string> {
  const digest = createHash('sha256')
  for (let at = 0; at < bytes.length; at += HASH_CHUNK_SIZE) {
    await yieldToEventLoop()
    digest.update(bytes.subarray(at, at + HASH_CHUNK_SIZE))
  }
  return digest.digest('hex')
}

/** Compares a file of a draft with a known one. The Content-ID may differ, since it only says how the file is shown. */
function isSameFile({ cid: _, ...file }: DraftFile, { blobId, size, name, type }: MailFilePart): boolean {
  const other = fileInfo({ blobId, size, name: fileName({ name, type }), type })
  return JSON.stringify(fileInfo(file)) === JSON.stringify(other)
}

export function attachmentUnavailable(): Failure {
  return attachmentChanged('An attachment is unavailable or changed. Remove it and attach it again.')
}

function attachmentChanged(message: string): Failure {
  return new Failure(409, 'ATTACHMENT_CHANGED', message)
}
