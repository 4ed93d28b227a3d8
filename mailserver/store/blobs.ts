import { decodeId, encodeId } from './ids.ts'

/** Bytes that may be created only when they are read. */
export interface Origin {
  readonly source: Buffer
}

export interface Blob {
  id: string
  accountId: string
  type: string
  origin: Origin
  /** Set for the blob of a message. Everyone who can read the message can read the blob. */
  messageId?: string
  /** Set for the blob of a stored file. Everyone who can see the file can read the blob. */
  nodeId?: string
  /** Set for an upload. Only the uploader can read it, and only until it expires. */
  upload?: { userId: string; expiresAt: number }
}

const ID_LENGTH = 7

/** Whether a text has the format of a blob id. For other texts Stalwart returns a different error. */
export function isBlobId(text: string): boolean {
  return text.length >= ID_LENGTH && decodeId(text.slice(0, ID_LENGTH)) !== undefined && /^[a-z792013]+$/.test(text)
}

/** Returns the blob id of a message part: that of the message, followed by two characters. */
export function partBlobId(blobId: string, part: number): string {
  return blobId + encodeId(part).padStart(2, 'a')
}

/** All blobs of the server. Their ids are unique across all accounts. */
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

  /** Returns the blob of an id. For a message part, `path` has the part's number in each of the nested messages. */
  find(id: string): { blob: Blob; path: number[] } | undefined {
    const blob = this.#blobs.get(id.slice(0, ID_LENGTH))
    const steps = id.slice(ID_LENGTH).match(/.{1,2}/g) ?? []
    return blob && { blob, path: steps.map((step) => decodeId(step) ?? -1) }
  }

  uploadsOf(userId: string): Blob[] {
    return [...this.#uploads].filter((blob) => blob.upload?.userId === userId)
  }
}
