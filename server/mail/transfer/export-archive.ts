import { createHash } from 'node:crypto'
import { BACKUP_INDEX_NAME } from '../../../shared/mail/mail-backup.ts'
import type { OpenArchive } from '../../http/send-download.ts'
import { zipSize, zipStream } from '../../http/zip-stream.ts'
import { awaitLater } from '../../jmap/batched-reads.ts'
import { BlobBatches } from '../../jmap/blob-batches.ts'
import { Failure } from '../../lib/failure.ts'
import { type ExportManifest, serializeIndex } from './export-manifest.ts'
import type { MessageFile, TransferMail } from './transfer-mail.ts'

/**
 * Returns a prepared export as a ZIP archive. The first messages are read before it returns, so that it can still fail
 * with a message if the mailbox has changed. Later errors abort the stream.
 */
export async function exportArchive(
  mail: TransferMail,
  { files, backup, indexBytes }: ExportManifest,
  signal: AbortSignal,
): Promise<OpenArchive> {
  const batches = new BlobBatches(files, (batch, small) => readBatch(mail, batch, small))
  if (files.length > 0) await batches.bytesOf(0)

  const checksums: string[] = []
  async function* message(index: number): AsyncGenerator<Uint8Array> {
    const hash = createHash('sha256')
    for await (const chunk of read(await batches.bytesOf(index), files[index]!)) {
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
    for (const text of serializeIndex(backup, checksums)) yield Buffer.from(text)
  }
  const entries = [...files, { name: BACKUP_INDEX_NAME, size: indexBytes }]
  return {
    stream: zipStream(entries, (entry) => (entry < files.length ? message(entry) : index())),
    size: zipSize(entries),
  }
}

/** Reads the small messages of a batch, and checks that all of its messages are unchanged. */
async function readBatch(mail: TransferMail, batch: MessageFile[], smallFiles: MessageFile[]) {
  const ids = batch.map(({ id }) => id)
  const fileRequest = awaitLater(mail.files(ids))
  const bytes = await mail.smallFiles(smallFiles)
  // Both calls are in the same request. If its response was too large, this one is sent again.
  const current = await fileRequest.catch(() => mail.files(ids))
  const blobs = new Map(current.map(({ id, blobId }) => [id, blobId]))
  for (const { id, blobId } of batch) if (blobs.get(id) !== blobId) throw changed(blobs.has(id))
  return bytes
}

function changed(exists: boolean): Failure {
  return exists
    ? new Failure(409, 'DOWNLOAD_CHANGED', 'This message or attachment changed. Prepare the download again.')
    : new Failure(404, 'DOWNLOAD_UNAVAILABLE', 'This message or attachment is no longer available.')
}
