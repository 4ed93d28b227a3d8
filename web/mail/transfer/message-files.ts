import type { BackupMessage, MailBackup } from '../../../shared/mail/mail-backup.ts'

/** The maximum size in bytes of a message in an archive, because the page has to hold it in memory. */
export const ARCHIVE_MESSAGE_LIMIT = 134_217_728
const BYTE_ORDER_MARK = [0xef, 0xbb, 0xbf]

/** A message in one of the files that the user selected. */
export interface ImportMessageFile {
  name: string
  size: number
  /** The archive that contains it, and its position there. */
  location?: string
  /** Why it can't be imported. It is listed anyway. */
  issue?: string
  backup?: BackupMessageRef
  /** When the message arrived, according to its MBOX file. Chats that Gmail has exported contain no date themselves. */
  receivedAt?: string
  /** Reads the message, unchanged. */
  open(signal: AbortSignal): Promise<File>
}

/** The entry of a message in a backup's index. */
export interface BackupMessageRef {
  index: MailBackup
  message: BackupMessage
}

/** The messages found in a file. */
export interface ImportScan {
  messages: ImportMessageFile[]
  /** The number of entries that aren't messages. */
  ignored: number
  backup?: MailBackup
}

/** An error in a selected file. Its message is shown to the user. */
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

export async function startsWithByteOrderMark(file: Blob): Promise<boolean> {
  const start = new Uint8Array(await file.slice(0, 3).arrayBuffer())
  return BYTE_ORDER_MARK.every((byte, index) => start[index] === byte)
}

/** Decides by the file extension. Other files are MBOX files if they start with "From ". */
export async function isMbox(file: File, signal: AbortSignal): Promise<boolean> {
  if (/\.(mbox|mbx)$/i.test(file.name)) return true
  if (/\.(eml|zip)$/i.test(file.name)) return false
  signal.throwIfAborted()
  const start = (await startsWithByteOrderMark(file)) ? 3 : 0
  return (await file.slice(start, start + 5).text()) === 'From '
}
