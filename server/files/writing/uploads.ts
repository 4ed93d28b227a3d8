import type { Readable } from 'node:stream'
import type { FileAction, UploadReceipt } from '../../../shared/files/files.ts'
import { sendBlob } from '../../jmap/blobs.ts'
import { perSignIn } from '../../jmap/per-sign-in.ts'
import { ExpiringCache } from '../../lib/expiring-cache.ts'
import { Failure } from '../../lib/failure.ts'
import type { Place, ReviewedItem, UploadedFile } from '../file-change.ts'
import type { FilesJmap } from '../files-jmap.ts'
import { checkPlace, parseAllowedName } from './destinations.ts'

const LIFETIME_MS = 30 * 60_000
const MAX_PENDING = 100
const MEDIA_TYPE = /^[\w!#$&^.+-]+\/[\w!#$&^.+-]+$/

export interface FileUpload extends Place {
  mediaType: string
  /** The size that the client has declared, in bytes. */
  size: number
  content: Readable
  /** The file whose contents are replaced. */
  replaced?: { id: unknown; revision: unknown }
}

interface PendingUpload {
  accountId: string
  parentId: string | null
  replaced?: ReviewedItem
  content: UploadedFile
}

type UploadAction = Extract<FileAction, { uploadId: string }>

/** Files that were sent to the mail server, but aren't in any folder yet. */
const pendingUploads = perSignIn(() => new ExpiringCache<PendingUpload>({ lifetimeMs: LIFETIME_MS }))

/** Sends a file to the mail server. Until an action saves it in a folder, its receipt is kept here. */
export async function receiveUpload(
  files: FilesJmap,
  upload: FileUpload,
  signal?: AbortSignal,
): Promise<UploadReceipt> {
  files.checkWritable()
  const name = parseAllowedName(files, upload.name)
  const { parentId, mediaType, size } = upload
  checkUpload(files, upload)
  const pending = pendingUploads(files.connection.session)
  if (pending.count() >= MAX_PENDING)
    throw new Failure(429, 'FILE_UPLOAD_LIMIT', 'Too many pending uploads. Finish them or wait before adding more.')
  // Check everything that could prevent the upload before sending the contents.
  await checkPlace(files, { name, parentId }, upload.replaced)
  const content = await uploadFile(files, upload, signal)
  const uploadId = crypto.randomUUID()
  const replaced = upload.replaced as ReviewedItem | undefined
  pending.set(uploadId, { accountId: files.account.id, parentId, replaced, content })
  return { uploadId, name, mediaType, size }
}

/** Throws if a file with this size and type can't be uploaded. */
export function checkUpload(files: FilesJmap, { mediaType, size }: { mediaType: unknown; size: number }): void {
  if (!files.canUpload) throw new Failure(403, 'FILE_UPLOAD_DISABLED', 'This connection does not provide uploads.')
  if (size > files.uploadLimit) throw new Failure(413, 'FILE_TOO_LARGE', 'This file exceeds the upload limit.')
  if (!isMediaType(mediaType)) throw new Failure(400, 'INVALID_FILE_TYPE', 'The file type is invalid.')
}

export function isMediaType(value: unknown): value is string {
  return typeof value === 'string' && MEDIA_TYPE.test(value)
}

/** Sends contents to the mail server, which are saved as a file later. */
export async function uploadFile(
  files: FilesJmap,
  { mediaType, size, content }: Pick<FileUpload, 'mediaType' | 'size' | 'content'>,
  signal?: AbortSignal,
): Promise<UploadedFile> {
  const { account, connection, uploadLimit } = files
  // Some mail servers don't let anybody read contents that were uploaded to somebody else's account.
  const ownAccount = account.personal ? account : connection.session.fileAccounts.find(({ personal }) => personal)
  const blob = await sendBlob(
    connection,
    { accountId: (ownAccount ?? account).id, type: mediaType, size, content },
    { limit: uploadLimit, signal, urlErrorMessage: 'The server uses an unsupported upload address.' },
  )
  if (blob) return { ...blob, size, mediaType }
  throw new Failure(
    502,
    'INVALID_FILE_UPLOAD',
    'The server did not confirm the complete upload. Choose the file again.',
  )
}

/**
 * Removes an upload from the pending ones, so that only one action can use it. Throws if it was made for another
 * action.
 */
export function takeUpload(files: FilesJmap, action: UploadAction): UploadedFile {
  const pending = pendingUploads(files.connection.session)
  const upload = pending.get(action.uploadId)
  const replaced = action.kind === 'replace' ? action : undefined
  const isMatch =
    upload?.accountId === files.account.id &&
    upload.parentId === action.parentId &&
    upload.replaced?.id === replaced?.id &&
    upload.replaced?.revision === replaced?.revision
  if (!upload || !isMatch)
    throw new Failure(409, 'FILE_UPLOAD_EXPIRED', 'This upload is no longer available. Choose the file again.')
  pending.delete(action.uploadId)
  return upload.content
}

/** Makes an upload available again after its action has failed. */
export function returnUpload(files: FilesJmap, action: UploadAction, content: UploadedFile): void {
  const { uploadId, parentId } = action
  const replaced = action.kind === 'replace' ? action : undefined
  pendingUploads(files.connection.session).set(uploadId, { accountId: files.account.id, parentId, replaced, content })
}
