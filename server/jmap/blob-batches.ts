import { isObject, type JsonObject } from '../../shared/lib/json.ts'
import { Failure } from '../lib/failure.ts'
import type { ReadCall } from './read-call.ts'

const MAX_BATCH_FILES = 250
const MAX_BATCH_BYTES = 2_097_152

interface SizedBlob {
  blobId: string
  size: number
}

/**
 * Reads files one after the other, many small ones with one request. With a request for each, a rate limit would make
 * thousands of files take hours.
 */
export class BlobBatches<File extends SizedBlob> {
  readonly #files: readonly File[]
  readonly #read: (batch: File[], smallFiles: File[]) => Promise<Map<string, Buffer>>
  #start = 0
  #end = 0
  #contents = new Map<string, Buffer>()

  /** `read` returns the contents of the small files by blob id. Some may be missing. */
  constructor(files: readonly File[], read: (batch: File[], smallFiles: File[]) => Promise<Map<string, Buffer>>) {
    this.#files = files
    this.#read = read
  }

  /** Returns the content of a small file. Undefined for one that has to be downloaded separately. */
  async bytesOf(index: number): Promise<Buffer | undefined> {
    if (index < this.#start || index >= this.#end) await this.#readFrom(index)
    return this.#contents.get(this.#files[index]!.blobId)
  }

  async #readFrom(start: number): Promise<void> {
    const batch: File[] = []
    const smallFiles: File[] = []
    let bytes = 0
    for (const file of this.#files.slice(start, start + MAX_BATCH_FILES)) {
      const isSmall = file.size <= MAX_BATCH_BYTES / 2
      if (isSmall && bytes + file.size > MAX_BATCH_BYTES) break
      if (isSmall) bytes += file.size
      if (isSmall) smallFiles.push(file)
      batch.push(file)
    }
    this.#contents = await this.#read(batch, smallFiles)
    this.#start = start
    this.#end = start + batch.length
  }
}

/**
 * Calls `Blob/get` (RFC 9404). Returns nothing where the server doesn't allow that, as in the accounts of other users.
 */
export async function getBlobObjects(call: ReadCall, ids: string[], properties: string[]): Promise<JsonObject[]> {
  const { list } = await call('Blob/get', { ids, properties }).catch((error: unknown): JsonObject => {
    if (error instanceof Failure && [403, 502].includes(error.status)) return {}
    throw error
  })
  return Array.isArray(list) ? list.filter(isObject) : []
}

/** Reads the contents of small files with `Blob/get`, by blob id. Missing ones have to be downloaded. */
export async function getSmallBlobs(call: ReadCall, files: SizedBlob[]): Promise<Map<string, Buffer>> {
  const contents = await getBlobProperty(call, files, 'data:asBase64')
  return new Map([...contents].map(([blobId, data]) => [blobId, Buffer.from(data, 'base64')]))
}

/** Reads a property of files with `Blob/get`, by blob id. Files with an unexpected size are left out. */
export async function getBlobProperty(
  call: ReadCall,
  files: SizedBlob[],
  property: string,
): Promise<Map<string, string>> {
  if (files.length === 0) return new Map()
  const ids = files.map(({ blobId }) => blobId)
  const blobs = await getBlobObjects(call, ids, [property, 'size'])
  const sizes = new Map(files.map(({ blobId, size }) => [blobId, size]))
  const isComplete = (blob: JsonObject) =>
    sizes.get(String(blob.id)) === blob.size && typeof blob[property] === 'string'
  return new Map(blobs.filter(isComplete).map((blob) => [String(blob.id), String(blob[property])]))
}
