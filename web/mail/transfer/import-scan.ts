import { BACKUP_MESSAGE_LIMIT } from '../../../shared/mail/mail-backup.ts'
import { type MboxFormat, readMboxMessages } from './mbox-messages.ts'
import { type ImportMessageFile, type ImportScan, isMbox, looseMessageFile } from './message-files.ts'

/** What a chosen file holds. */
export type FileScan = ImportScan & { name: string }

interface Scanning {
  uploadBytes: number
  /** The messages that were chosen before. */
  chosen: ImportMessageFile[]
  signal: AbortSignal
  show(progress: { done: number; total: number }): void
}

const MOST_FILES = 10_000
const SHOWN_EVERY = 200

/** Finds the messages in files. Nothing while the user has yet to name the format of some of them. */
export async function scanFiles(
  files: File[],
  format: MboxFormat | undefined,
  { uploadBytes, chosen, signal, show }: Scanning,
): Promise<FileScan[] | undefined> {
  if (files.length > MOST_FILES) throw new Error('Select up to 10,000 files at a time.')
  const kinds = await Promise.all(files.map((file) => isMbox(file, signal)))
  if (!format && kinds.includes(true)) return undefined
  let shownAt = 0
  const progress = (done: number, total: number) => {
    // To draw it takes longer than to read the next piece.
    if (Date.now() - shownAt < SHOWN_EVERY) return
    shownAt = Date.now()
    show({ done, total })
  }
  const scans: FileScan[] = []
  for (const [index, file] of files.entries()) {
    const scan = await scanFile(file, kinds[index] ? format : undefined, uploadBytes, { signal, progress })
    scans.push({ ...scan, name: file.name })
    checkCount(chosen, scans)
  }
  return scans
}

async function scanFile(
  file: File,
  format: MboxFormat | undefined,
  uploadBytes: number,
  options: { signal: AbortSignal; progress: (done: number, total: number) => void },
): Promise<ImportScan> {
  if (format) return readMboxMessages(file, uploadBytes, { format, ...options })
  if (!/\.zip$/i.test(file.name)) return { messages: [looseMessageFile(file)], ignored: 0 }
  // The part that unpacks is large, and most people have no archive.
  const { readZipMessages } = await import('./zip-messages.ts')
  return readZipMessages(file, uploadBytes, options.signal)
}

function checkCount(chosen: ImportMessageFile[], scans: FileScan[]): void {
  const isBackup = scans.some(({ backup }) => backup) || chosen.some(({ backup }) => backup)
  const most = isBackup ? BACKUP_MESSAGE_LIMIT : MOST_FILES
  if (chosen.length + scans.reduce((sum, { messages }) => sum + messages.length, 0) > most)
    throw new Error(
      `Select up to ${most.toLocaleString()} messages at a time. No messages from this selection were added.`,
    )
}
