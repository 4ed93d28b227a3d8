import { type JsonObject, object } from '../../shared/lib/json.ts'
import { Failure } from '../lib/failure.ts'
import type { ReadCall } from './read-call.ts'

/** Files that are looked after with one request, and the most bytes that come with its answer. */
const PORTION_FILES = 250
const PORTION_BYTES = 2_097_152

interface SizedBlob {
  blobId: string
  size: number
}

/**
 * Reads files one after the other, many small ones with one request: a server that counts requests would need hours for
 * thousands of them.
 */
export class BlobPortions<File extends SizedBlob> {
  readonly #files: readonly File[]
  readonly #read: (portion: File[], small: File[]) => Promise<Map<string, Buffer>>
  #start = 0
  #end = 0
  #bytes = new Map<string, Buffer>()

  /** `read` gives the bytes of the small files of a portion, by blob id; some may be missing. */
  constructor(files: readonly File[], read: (portion: File[], small: File[]) => Promise<Map<string, Buffer>>) {
    this.#files = files
    this.#read = read
  }

  /** The bytes of a file; nothing for one that is worth a download of its own. */
  async bytesOf(index: number): Promise<Buffer | undefined> {
    if (index < this.#start || index >= this.#end) await this.#readFrom(index)
    return this.#bytes.get(this.#files[index]!.blobId)
  }

  async #readFrom(start: number): Promise<void> {
    const portion: File[] = []
    const small: File[] = []
    let bytes = 0
    for (const file of this.#files.slice(start, start + PORTION_FILES)) {
      const isSmall = file.size <= PORTION_BYTES / 2
      if (isSmall && bytes + file.size > PORTION_BYTES) break
      if (isSmall) bytes += file.size
      if (isSmall) small.push(file)
      portion.push(file)
    }
    this.#bytes = await this.#read(portion, small)
    this.#start = start
    this.#end = start + portion.length
  }
}

/** What the mail server tells of blobs within its answers; nothing where it does not, as of somebody else's. */
export async function blobFacts(call: ReadCall, ids: string[], properties: string[]): Promise<JsonObject[]> {
  const { list } = await call('Blob/get', { ids, properties }).catch((error: unknown): JsonObject => {
    if (error instanceof Failure && [403, 502].includes(error.status)) return {}
    throw error
  })
  return Array.isArray(list) ? list.filter(object) : []
}

/** The bytes of small files, by blob id, where the mail server hands them out within its answers. */
export async function smallBlobs(call: ReadCall, files: SizedBlob[]): Promise<Map<string, Buffer>> {
  const told = await toldBlobs(call, files, 'data:asBase64')
  return new Map([...told].map(([blobId, data]) => [blobId, Buffer.from(data, 'base64')]))
}

/** What the mail server tells of files within its answers, by blob id. Whatever does not come so is downloaded. */
export async function toldBlobs(call: ReadCall, files: SizedBlob[], property: string): Promise<Map<string, string>> {
  if (files.length === 0) return new Map()
  const ids = files.map(({ blobId }) => blobId)
  const found = await blobFacts(call, ids, [property, 'size'])
  const sizes = new Map(files.map(({ blobId, size }) => [blobId, size]))
  const isWhole = (blob: JsonObject) => sizes.get(String(blob.id)) === blob.size && typeof blob[property] === 'string'
  return new Map(found.filter(isWhole).map((blob) => [String(blob.id), String(blob[property])]))
}
