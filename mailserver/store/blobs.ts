import { encodeId } from './ids.ts'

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
  /** Set for uploads: after this time (milliseconds) the blob is gone. */
  expiresAt?: number
}

const idLength = 7

/** All blobs of the server. One count serves all accounts, so no id is valid in two of them. */
export class Blobs {
  readonly #blobs = new Map<string, Blob>()
  #next = 0

  add(blob: Omit<Blob, 'id'>): Blob {
    const id = encodeId(this.#next++).padStart(idLength, 'a')
    const added = { ...blob, id }
    this.#blobs.set(id, added)
    return added
  }

  remove(id: string): void {
    this.#blobs.delete(id)
  }

  /** The blob, and for the blob of a message's part the number of that part. */
  find(id: string): { blob: Blob; part: string } | undefined {
    const blob = this.#blobs.get(id.slice(0, idLength))
    return blob && { blob, part: id.slice(idLength) }
  }

  uploads(accountId: string): Blob[] {
    return [...this.#blobs.values()].filter((blob) => blob.expiresAt !== undefined && blob.accountId === accountId)
  }
}
