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
import { MailForm } from '../../mime/line-ends.ts'
import { shownAddresses, shownSubject } from './shown-headers.ts'
import { TransferMail } from './transfer-mail.ts'

const LIFETIME = 30 * 60_000
const MOST_FILES = 100
const USUAL_LIMIT = 26_214_400
const LONGEST_NAME = 512
const SUMMARY = ['subject', 'from', 'to', 'sentAt', 'hasAttachment']

/** A file that lies at the mail server until it is imported or its time is over. */
export interface UploadedMessage extends ImportUpload {
  accountId: string
  blobId: string
  sha256: string
  /** What comes of the file. */
  message: { size: number; sha256: string }
  uploadedAt: number
}

/**
 * The uploads of one sign-in, and those that a review has granted to an attempt, by its id. The oldest uploads make room:
 * whoever leaves a reviewed import and begins anew can't release them.
 */
const uploads = perSignIn(() => ({
  files: new ExpiringCache<UploadedMessage>({ lifetimeMs: LIFETIME, maxSize: MOST_FILES }),
  granted: new ExpiringCache<UploadedMessage>({ lifetimeMs: LIFETIME }),
}))

export function uploadsOf({ connection }: TransferMail): ReturnType<typeof uploads> {
  return uploads(connection.session)
}

/** Most bytes of a file that the mail server takes. */
export function uploadLimit({ connection }: TransferMail): number {
  const limit = connection.session.coreLimits.maxSizeUpload
  return isWholeNumber(limit, 1) ? limit : USUAL_LIMIT
}

interface SourceFile {
  name: string | null
  size: number
  content: Readable
}

/** Passes a message file on to the mail server and has it read there. */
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
  // Some mail servers let nobody read what was uploaded into another's account.
  const own = new TransferMail(mail.connection, mail.connection.session.primaryAccountId)
  // There every message gets the line ends of mail, so that is what can be found and proven later.
  const form = mail.connection.server.kind === 'imap' ? new MailForm() : undefined
  const file = {
    accountId: own.account.id,
    type: 'message/rfc822',
    size,
    content: form ? Readable.from(form.watch(content)) : content,
  }
  const complaint = 'This server uses an unsupported upload address.'
  const sent = await sendBlob(mail.connection, file, { limit, signal, urlErrorMessage: complaint })
  if (!sent) throw new Failure(502, 'INVALID_IMPORT_UPLOAD', 'The server did not confirm the complete message file.')
  signal.throwIfAborted()
  const { blobId, sha256 } = sent
  const message = form?.end() ?? { size, sha256 }
  const summary = {
    uploadId: randomUUID(),
    name: shortened(attachmentName(name)),
    size,
    ...(await read(own, blobId)),
  }
  signal.throwIfAborted()
  const uploaded = { ...summary, accountId, blobId, sha256, message, uploadedAt: now() }
  uploadsOf(mail).files.set(summary.uploadId, uploaded, uploaded.uploadedAt)
  return summary
}

async function read(mail: TransferMail, blobId: string) {
  const { parsed } = await mail.call('Email/parse', { blobIds: [blobId], properties: SUMMARY })
  const email = isObject(parsed) ? parsed[blobId] : undefined
  if (!isObject(email)) throw new Failure(400, 'INVALID_IMPORT_MIME', 'This file could not be parsed as an email.')
  const { subject, from, to, sentAt, hasAttachment } = email
  return {
    subject: shownSubject(subject),
    from: shownAddresses(from, 20),
    to: shownAddresses(to, 20),
    sentAt: toUtcTime(Date.parse(String(sentAt))) ?? null,
    hasAttachment: hasAttachment === true,
  }
}

function shortened(name: string): string {
  const characters = [...name]
  while (Buffer.byteLength(characters.join('')) > LONGEST_NAME) characters.pop()
  return characters.join('')
}
