import { decodeId, encodeId } from './ids.ts'

/** Bytes that may be made only when somebody reads them. */
export interface Origin {
  readonly source: Buffer
}

export interface Blob {
  id: string
  accountId: string
  type: string
  origin: Origin
  /** Set for the blob of a message: who may read the message may read the blob. */
  messageId?: string
  /** Set for the blob of a file in the file storage: who may see the file may read the blob. */
  nodeId?: string
  /** Set for uploads, which only the uploader reads, and only for a time. */
  upload?: { userId: string; expiresAt: number }
}

const ID_LENGTH = 7

/** Whether a text can be the id of a blob at all; for others Stalwart has another error. */
export function isBlobId(text: string): boolean {
  return text.length >= ID_LENGTH && decodeId(text.slice(0, ID_LENGTH)) !== undefined && /^[a-z792013]+$/.test(text)
}

/** The blob of a part has the id of the message's blob with two letters behind. */
export function partBlobId(blobId: string, part: number): string {
  return blobId + encodeId(part).padStart(2, 'a')
}

/** All blobs of the server. One count serves all accounts, so no id is valid in two of them. */
export class Blobs {
  readonly #blobs = new Map<string, Blob>()
  readonly #uploads = new Set<Blob>()
  #nextNumber = 0

  add(blob: Omit<Blob, 'id'>): Blob {
    const id = encodeId(this.#nextNumber++).padStart(ID_LENGTH, 'a')
    const newBlob = { ...blob, id }
    this.#blobs.set(id, newBlob)
    if (newBlob.upload) this.#uploads.add(newBlob)
    return newBlob
  }

  remove(id: string): void {
    const blob = this.#blobs.get(id)
    if (blob) this.#uploads.delete(blob)
    this.#blobs.delete(id)
  }

  /** The blob, and for a part of a message the way to it: a number for each message that it lies in. */
  find(id: string): { blob: Blob; path: number[] } | undefined {
    const blob = this.#blobs.get(id.slice(0, ID_LENGTH))
    const steps = id.slice(ID_LENGTH).match(/.{1,2}/g) ?? []
    return blob && { blob, path: steps.map((step) => decodeId(step) ?? -1) }
  }

  uploadsOf(userId: string): Blob[] {
    return [...this.#uploads].filter((blob) => blob.upload?.userId === userId)
  }
}
