import { BACKUP_MESSAGE_LIMIT } from '../../../shared/mail/mail-backup.ts'
import { type MboxFormat, readMboxMessages } from './mbox-messages.ts'
import { type ImportMessageFile, type ImportScan, isMbox, looseMessageFile } from './message-files.ts'

/** The messages found in a selected file. */
export type FileScan = ImportScan & { name: string }

interface ScanOptions {
  uploadBytes: number
  /** The messages that have been selected before. */
  selected: ImportMessageFile[]
  signal: AbortSignal
  setProgress(progress: { done: number; total: number }): void
}

const PROGRESS_INTERVAL_MS = 200

/**
 * Finds the messages in the selected files. Returns undefined if one of them is an MBOX file and the user hasn't
 * selected its format yet.
 */
export async function scanFiles(
  files: File[],
  format: MboxFormat | undefined,
  { uploadBytes, selected, signal, setProgress }: ScanOptions,
): Promise<FileScan[] | undefined> {
  if (files.length > BACKUP_MESSAGE_LIMIT) throw new Error('Select up to 100,000 files at a time.')
  const isMboxFile = await Promise.all(files.map((file) => isMbox(file, signal)))
  if (!format && isMboxFile.includes(true)) return undefined
  let updatedAt = 0
  const onProgress = (done: number, total: number) => {
    // Updating the page takes longer than reading the next chunk.
    if (Date.now() - updatedAt < PROGRESS_INTERVAL_MS) return
    updatedAt = Date.now()
    setProgress({ done, total })
  }
  const scans: FileScan[] = []
  for (const [index, file] of files.entries()) {
    const scan = await scanFile(file, isMboxFile[index] ? format : undefined, uploadBytes, { signal, onProgress })
    scans.push({ ...scan, name: file.name })
    assertMessageLimit(selected, scans)
  }
  return scans
}

async function scanFile(
  file: File,
  format: MboxFormat | undefined,
  uploadBytes: number,
  options: { signal: AbortSignal; onProgress: (done: number, total: number) => void },
): Promise<ImportScan> {
  if (format) return readMboxMessages(file, uploadBytes, { format, ...options })
  if (!/\.zip$/i.test(file.name)) return { messages: [looseMessageFile(file)], ignored: 0 }
  // Loaded on demand, because the ZIP library is large and most people have no archive.
  const { readZipMessages } = await import('./zip-messages.ts')
  return readZipMessages(file, uploadBytes, options.signal)
}

function assertMessageLimit(selected: ImportMessageFile[], scans: FileScan[]): void {
  if (selected.length + scans.reduce((sum, { messages }) => sum + messages.length, 0) > BACKUP_MESSAGE_LIMIT)
    throw new Error('Select up to 100,000 messages at a time. No messages from this selection were added.')
}
