import { createHash } from 'node:crypto'
import { BACKUP_INDEX_NAME } from '../../../shared/mail/mail-backup.ts'
import type { OpenArchive } from '../../http/send-download.ts'
import { zipSize, zipStream } from '../../http/zip-stream.ts'
import { awaitLater } from '../../jmap/batched-reads.ts'
import { BlobBatches } from '../../jmap/blob-batches.ts'
import { Failure } from '../../lib/failure.ts'
import { type ExportManifest, indexText } from './export-manifest.ts'
import type { MessageFile, TransferMail } from './transfer-mail.ts'

/**
 * Writes a prepared export as a ZIP. The first messages are read before this returns, so that a mailbox that has
 * changed can still become a refusal; what fails later ends the stream with an error.
 */
export async function exportArchive(
  mail: TransferMail,
  { files, backup, indexBytes }: ExportManifest,
  signal: AbortSignal,
): Promise<OpenArchive> {
  const portions = new BlobBatches(files, (portion, small) => readPortion(mail, portion, small))
  if (files.length > 0) await portions.bytesOf(0)

  const checksums: string[] = []
  async function* message(index: number): AsyncGenerator<Uint8Array> {
    const hash = createHash('sha256')
    for await (const chunk of read(await portions.bytesOf(index), files[index]!)) {
      hash.update(chunk)
      yield chunk
    }
    checksums.push(hash.digest('hex'))
  }
  async function* read(bytes: Buffer | undefined, file: MessageFile): AsyncGenerator<Uint8Array> {
    if (bytes) return yield bytes
    const download = await mail.open(file, signal)
    try {
      yield* download.stream
    } finally {
      download.cancel()
    }
  }
  async function* index(): AsyncGenerator<Uint8Array> {
    for (const text of indexText(backup, checksums)) yield Buffer.from(text)
  }
  const entries = [...files, { name: BACKUP_INDEX_NAME, size: indexBytes }]
  return {
    stream: zipStream(entries, (entry) => (entry < files.length ? message(entry) : index())),
    size: zipSize(entries),
  }
}

/** Reads the small messages of a portion, and makes sure that all in it are still as they were. */
async function readPortion(mail: TransferMail, portion: MessageFile[], small: MessageFile[]) {
  const ids = portion.map(({ id }) => id)
  const reading = awaitLater(mail.files(ids))
  const bytes = await mail.smallFiles(small)
  // An answer that was too long on its way had both in it.
  const current = await reading.catch(() => mail.files(ids))
  const blobs = new Map(current.map(({ id, blobId }) => [id, blobId]))
  for (const { id, blobId } of portion) if (blobs.get(id) !== blobId) throw changed(blobs.has(id))
  return bytes
}

function changed(isThere: boolean): Failure {
  return isThere
    ? new Failure(409, 'DOWNLOAD_CHANGED', 'This message or attachment changed. Prepare the download again.')
    : new Failure(404, 'DOWNLOAD_UNAVAILABLE', 'This message or attachment is no longer available.')
}
