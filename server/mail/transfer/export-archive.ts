import { createHash } from 'node:crypto'
import { BACKUP_INDEX_NAME } from '../../../shared/mail-backup.ts'
import type { OpenArchive } from '../../http/send-download.ts'
import { zipSize, zipStream } from '../../http/zip-stream.ts'
import { Failure } from '../../jmap/failure.ts'
import { underWay } from '../../jmap/joint-reads.ts'
import { type ExportManifest, indexText } from './export-manifest.ts'
import type { MessageFile, TransferMail } from './transfer-mail.ts'

/** Messages that are looked after with one request, and the most bytes that come with its answer. */
const PORTION_FILES = 250
const PORTION_BYTES = 2_097_152

/**
 * Writes a prepared export as a ZIP. The first messages are read before this returns, so that a mailbox that has
 * changed can still become a refusal; what fails later ends the stream with an error.
 */
export async function exportArchive(
  mail: TransferMail,
  { files, backup, indexBytes }: ExportManifest,
  signal: AbortSignal,
): Promise<OpenArchive> {
  const portions = new Portions(mail, files)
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

/** Many small messages come with one request: a server that counts requests would need hours for a great mailbox. */
class Portions {
  readonly #mail: TransferMail
  readonly #files: readonly MessageFile[]
  #start = 0
  #end = 0
  #bytes = new Map<string, Buffer>()

  constructor(mail: TransferMail, files: readonly MessageFile[]) {
    this.#mail = mail
    this.#files = files
  }

  /** The bytes of a message that is still as it was; nothing for one that is worth a download of its own. */
  async bytesOf(index: number): Promise<Buffer | undefined> {
    if (index < this.#start || index >= this.#end) await this.#read(index)
    return this.#bytes.get(this.#files[index]!.blobId)
  }

  async #read(start: number): Promise<void> {
    const portion: MessageFile[] = []
    const small: MessageFile[] = []
    let bytes = 0
    for (const file of this.#files.slice(start, start + PORTION_FILES)) {
      const isSmall = file.size <= PORTION_BYTES / 2
      if (isSmall && bytes + file.size > PORTION_BYTES) break
      if (isSmall) bytes += file.size
      if (isSmall) small.push(file)
      portion.push(file)
    }
    const ids = portion.map(({ id }) => id)
    const reading = underWay(this.#mail.files(ids))
    this.#bytes = await this.#mail.smallFiles(small)
    // An answer that was too long on its way had both in it.
    const current = await reading.catch(() => this.#mail.files(ids))
    const blobs = new Map(current.map(({ id, blobId }) => [id, blobId]))
    for (const { id, blobId } of portion) if (blobs.get(id) !== blobId) throw changed(blobs.has(id))
    this.#start = start
    this.#end = start + portion.length
  }
}

function changed(isThere: boolean): Failure {
  return isThere
    ? new Failure(409, 'DOWNLOAD_CHANGED', 'This message or attachment changed. Prepare the download again.')
    : new Failure(404, 'DOWNLOAD_UNAVAILABLE', 'This message or attachment is no longer available.')
}
