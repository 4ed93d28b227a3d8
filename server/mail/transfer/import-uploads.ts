import { randomUUID } from 'node:crypto'
import { Readable } from 'node:stream'
import { isObject, isWholeNumber } from '../../../shared/lib/json.ts'
import { toUtcTime } from '../../../shared/mail/mail-backup.ts'
import type { ImportUpload } from '../../../shared/mail/mail-transfer.ts'
import { attachmentName } from '../../jmap/attachment-name.ts'
import { sendBlob } from '../../jmap/blobs.ts'
import { perSignIn } from '../../jmap/per-sign-in.ts'
import { ExpiringCache } from '../../lib/expiring-cache.ts'
import { Failure } from '../../lib/failure.ts'
import { CrlfDigest } from '../../mime/crlf.ts'
import { restoreFileHeaders } from '../reading/restore-headers.ts'
import { displayAddresses, displaySubject } from './display-headers.ts'
import { uploadWithinShare } from './import-share.ts'
import { TransferMail } from './transfer-mail.ts'

const LIFETIME_MS = 30 * 60_000
const MAX_FILES = 100
const DEFAULT_LIMIT = 26_214_400
const MAX_NAME_BYTES = 512
const SUMMARY_PROPERTIES = ['subject', 'from', 'to', 'sentAt', 'hasAttachment']

/** A file on the mail server that is waiting to be imported. */
export interface UploadedMessage extends ImportUpload {
  accountId: string
  blobId: string
  sha256: string
  /** The message that the file will become. Its line breaks may differ. */
  message: { size: number; sha256: string }
  uploadedAt: number
}

/**
 * `files` contains the uploads by their ids, `granted` those of reviewed attempts by the id of the attempt. The oldest
 * uploads are removed if there are too many, since nobody releases those of abandoned reviews.
 */
const uploads = perSignIn(() => ({
  files: new ExpiringCache<UploadedMessage>({ lifetimeMs: LIFETIME_MS, maxSize: MAX_FILES }),
  granted: new ExpiringCache<UploadedMessage>({ lifetimeMs: LIFETIME_MS }),
}))

export function uploadsOf({ connection }: TransferMail): ReturnType<typeof uploads> {
  return uploads(connection.session)
}

/** Returns the maximum size of a file in bytes. */
export function uploadLimit({ connection }: TransferMail): number {
  const limit = connection.session.coreLimits.maxSizeUpload
  return isWholeNumber(limit, 1) ? limit : DEFAULT_LIMIT
}

interface SourceFile {
  name: string | null
  size: number
  content: Readable
}

/** Uploads a message file and lets the mail server parse it. */
export async function uploadMessage(
  mail: TransferMail,
  { name, size, content }: SourceFile,
  now: () => number,
  signal: AbortSignal,
): Promise<ImportUpload> {
  if (!mail.connection.session.uploadUrl)
    throw new Failure(403, 'IMPORT_DISABLED', 'This server does not provide mail uploads.')
  const limit = uploadLimit(mail)
  if (!name || !/\.eml$/i.test(name) || !isWholeNumber(size, 1, limit))
    throw new Failure(400, 'INVALID_IMPORT_FILE', 'Choose a nonempty .eml message within the server upload limit.')

  const accountId = mail.account.id
  // Stalwart doesn't let users read their uploads in shared accounts. Cyrus only imports uploads of the same account.
  const { isStalwart, session } = mail.connection
  const uploadAccount = isStalwart ? new TransferMail(mail.connection, session.primaryAccountId) : mail
  // IMAP mailboxes store messages with CRLF line breaks, so the size and checksum of that form are needed later.
  const crlfDigest = mail.connection.server.kind === 'imap' ? new CrlfDigest() : undefined
  const file = {
    accountId: uploadAccount.account.id,
    type: 'message/rfc822',
    size,
    content: crlfDigest ? Readable.from(crlfDigest.observe(content)) : content,
  }
  const urlErrorMessage = 'This server uses an unsupported upload address.'
  const uploadedBlob = await uploadWithinShare(mail.connection.session, { size, now: now() }, () =>
    sendBlob(mail.connection, file, { limit, signal, urlErrorMessage }),
  )
  if (!uploadedBlob)
    throw new Failure(502, 'INVALID_IMPORT_UPLOAD', 'The server did not confirm the complete message file.')
  signal.throwIfAborted()
  const { blobId, sha256 } = uploadedBlob
  const message = crlfDigest?.result() ?? { size, sha256 }
  const summary = {
    uploadId: randomUUID(),
    name: truncateName(attachmentName(name)),
    size,
    ...(await parseUpload(uploadAccount, blobId)),
  }
  signal.throwIfAborted()
  const uploaded = { ...summary, accountId, blobId, sha256, message, uploadedAt: now() }
  uploadsOf(mail).files.set(summary.uploadId, uploaded, uploaded.uploadedAt)
  return summary
}

async function parseUpload(mail: TransferMail, blobId: string) {
  const { parsed } = await mail.call('Email/parse', { blobIds: [blobId], properties: SUMMARY_PROPERTIES })
  const email = isObject(parsed) ? parsed[blobId] : undefined
  if (!isObject(email)) throw new Failure(400, 'INVALID_IMPORT_MIME', 'This file could not be parsed as an email.')
  const { subject, from, to, sentAt, hasAttachment } = await restoreFileHeaders(mail.call, blobId, email)
  return {
    subject: displaySubject(subject),
    from: displayAddresses(from, 20),
    to: displayAddresses(to, 20),
    sentAt: toUtcTime(Date.parse(String(sentAt))) ?? null,
    hasAttachment: hasAttachment === true,
  }
}

function truncateName(name: string): string {
  const characters = [...name]
  while (Buffer.byteLength(characters.join('')) > MAX_NAME_BYTES) characters.pop()
  return characters.join('')
}
