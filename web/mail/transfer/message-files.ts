import type { BackupMessage, MailBackup } from '../../../shared/mail/mail-backup.ts'

/** Most bytes of a message that is read out of an archive: the page holds it whole. */
export const ARCHIVE_MESSAGE_LIMIT = 134_217_728
const BYTE_ORDER_MARK = [0xef, 0xbb, 0xbf]

/** A message among the files that the user chose. */
export interface ImportMessageFile {
  name: string
  size: number
  /** The archive that it lies in, and where. */
  location?: string
  /** Why it cannot be imported; it is listed all the same. */
  issue?: string
  backup?: BackupMessageRef
  /** The exact bytes of the message, which are read only now. */
  open(signal: AbortSignal): Promise<File>
}

/** What a backup says of a message. */
export interface BackupMessageRef {
  index: MailBackup
  message: BackupMessage
}

/** What an archive holds. */
export interface ImportScan {
  messages: ImportMessageFile[]
  /** Entries that are no messages. */
  ignored: number
  backup?: MailBackup
}

/** What a reader itself has found wrong, in words for the user. */
export class ImportReadError extends Error {}

export function looseMessageFile(file: File): ImportMessageFile {
  const { name, size } = file
  return {
    name,
    size,
    async open(signal) {
      signal.throwIfAborted()
      return file
    },
  }
}

export function messageFile(bytes: BlobPart[], name: string): File {
  return new File(bytes, name, { type: 'message/rfc822' })
}

export async function startsWithMark(file: Blob): Promise<boolean> {
  const start = new Uint8Array(await file.slice(0, 3).arrayBuffer())
  return BYTE_ORDER_MARK.every((byte, index) => start[index] === byte)
}

/** By its name, and only without a telling one by its first line. */
export async function isMbox(file: File, signal: AbortSignal): Promise<boolean> {
  if (/\.(mbox|mbx)$/i.test(file.name)) return true
  if (/\.(eml|zip)$/i.test(file.name)) return false
  signal.throwIfAborted()
  const start = (await startsWithMark(file)) ? 3 : 0
  return (await file.slice(start, start + 5).text()) === 'From '
}
