import type { Readable } from 'node:stream'
import type { FileAction, UploadReceipt } from '../../../shared/files/files.ts'
import { sendBlob } from '../../jmap/blobs.ts'
import { ExpiringCache } from '../../lib/expiring-cache.ts'
import { perSignIn } from '../../jmap/per-sign-in.ts'
import { Failure } from '../../lib/failure.ts'
import type { Place, Reviewed, UploadedFile } from '../file-change.ts'
import type { FilesJmap } from '../files-jmap.ts'
import { checkedName, checkPlace } from './places.ts'

const LIFETIME = 30 * 60_000
const MOST_WAITING = 100
const MEDIA_TYPE = /^[\w!#$&^.+-]+\/[\w!#$&^.+-]+$/

export interface FileUpload extends Place {
  mediaType: string
  /** In bytes, as declared. */
  size: number
  content: Readable
  /** The file whose contents it is to replace. */
  replaced?: { id: unknown; revision: unknown }
}

interface WaitingUpload {
  accountId: string
  parentId: string | null
  replaced?: Reviewed
  content: UploadedFile
}

type UploadAction = Extract<FileAction, { uploadId: string }>

/** What has reached the mail server and lies in no folder yet. */
const waitingOf = perSignIn(() => new ExpiringCache<WaitingUpload>({ lifetimeMs: LIFETIME }))

/** Passes a file on to the mail server and keeps its receipt, until an action gives it a place. */
export async function receiveUpload(
  files: FilesJmap,
  upload: FileUpload,
  signal?: AbortSignal,
): Promise<UploadReceipt> {
  files.checkWritable()
  const name = checkedName(files, upload.name)
  const { parentId, mediaType, size } = upload
  checkUpload(files, upload)
  const waiting = waitingOf(files.connection.session)
  if (waiting.count() >= MOST_WAITING)
    throw new Failure(429, 'FILE_UPLOAD_LIMIT', 'Too many pending uploads. Finish them or wait before adding more.')
  // Whatever can be refused is refused before the first byte.
  await checkPlace(files, { name, parentId }, upload.replaced)
  const content = await uploadFile(files, upload, signal)
  const uploadId = crypto.randomUUID()
  const replaced = upload.replaced as Reviewed | undefined
  waiting.set(uploadId, { accountId: files.account.id, parentId, replaced, content })
  return { uploadId, name, mediaType, size }
}

/** Whether a file of this size and type may be uploaded at all. */
export function checkUpload(files: FilesJmap, { mediaType, size }: { mediaType: unknown; size: number }): void {
  if (!files.canUpload) throw new Failure(403, 'FILE_UPLOAD_DISABLED', 'This connection does not provide uploads.')
  if (size > files.uploadLimit) throw new Failure(413, 'FILE_TOO_LARGE', 'This file exceeds the upload limit.')
  if (!isMediaType(mediaType)) throw new Failure(400, 'INVALID_FILE_TYPE', 'The file type is invalid.')
}

export function isMediaType(value: unknown): value is string {
  return typeof value === 'string' && MEDIA_TYPE.test(value)
}

/** Sends bytes to the mail server, for a file that is written later. */
export async function uploadFile(
  files: FilesJmap,
  { mediaType, size, content }: Pick<FileUpload, 'mediaType' | 'size' | 'content'>,
  signal?: AbortSignal,
): Promise<UploadedFile> {
  const { account, connection, uploadLimit } = files
  // Some mail servers let nobody read what was uploaded into another's account.
  const own = account.personal ? account : connection.session.fileAccounts.find(({ personal }) => personal)
  const sent = await sendBlob(
    connection,
    { accountId: (own ?? account).id, type: mediaType, size, content },
    { limit: uploadLimit, signal, urlErrorMessage: 'The server uses an unsupported upload address.' },
  )
  if (sent) return { ...sent, size, mediaType }
  throw new Failure(
    502,
    'INVALID_FILE_UPLOAD',
    'The server did not confirm the complete upload. Choose the file again.',
  )
}

/** Hands an upload over to the action that it was made for; no other can have it meanwhile. */
export function takeUpload(files: FilesJmap, action: UploadAction): UploadedFile {
  const waiting = waitingOf(files.connection.session)
  const upload = waiting.get(action.uploadId)
  const replaced = action.kind === 'replace' ? action : undefined
  const isMeant =
    upload?.accountId === files.account.id &&
    upload.parentId === action.parentId &&
    upload.replaced?.id === replaced?.id &&
    upload.replaced?.revision === replaced?.revision
  if (!upload || !isMeant)
    throw new Failure(409, 'FILE_UPLOAD_EXPIRED', 'This upload is no longer available. Choose the file again.')
  waiting.delete(action.uploadId)
  return upload.content
}

/** After an action that did not use it. */
export function giveBackUpload(files: FilesJmap, action: UploadAction, content: UploadedFile): void {
  const { uploadId, parentId } = action
  const replaced = action.kind === 'replace' ? action : undefined
  waitingOf(files.connection.session).set(uploadId, { accountId: files.account.id, parentId, replaced, content })
}
