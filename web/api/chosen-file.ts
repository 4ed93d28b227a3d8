import { ApiError } from './request.ts'

const CHUNK_SIZE = 4_194_304

/**
 * If a file was saved again after the user had chosen it, Firefox continues to read it, but only up to its old length.
 * Other browsers fail. There the file doesn't have to be read a second time to check its length.
 */
export const READS_CHANGED_FILES = navigator.userAgent.includes('Firefox/')

/** The error for a file that was saved again after the user had chosen it. */
export function fileChangedError(): ApiError {
  return new ApiError(0, 'FILE_UNREADABLE', 'This file has changed since it was chosen. Choose it again.')
}

/** Whether a file can still be read as it was chosen. Reads only its last byte. */
export async function isFileReadable(file: Blob): Promise<boolean> {
  const end = await file
    .slice(-1)
    .arrayBuffer()
    .catch(() => undefined)
  return end?.byteLength === Math.min(file.size, 1)
}

/** Throws if the length of a file has changed since it was chosen. */
export async function checkFileLength(file: File, signal?: AbortSignal): Promise<void> {
  let length = 0
  for await (const chunk of readFileChunks(file, CHUNK_SIZE)) {
    signal?.throwIfAborted()
    length += chunk.length
  }
  if (length !== file.size) throw fileChangedError()
}

/**
 * Reads the current content of a file. In Firefox only the stream gets to the new end: all other methods stop at the
 * old one.
 */
export async function* readFileChunks(file: File, size: number): AsyncGenerator<Uint8Array<ArrayBuffer>> {
  const reader = file.stream().getReader()
  let chunk = new Uint8Array(size)
  let filled = 0
  try {
    for (let read = await reader.read(); !read.done; read = await reader.read()) {
      let remaining = read.value
      while (remaining.length > 0) {
        const next = remaining.subarray(0, size - filled)
        chunk.set(next, filled)
        filled += next.length
        remaining = remaining.subarray(next.length)
        if (filled < size) continue
        yield chunk
        chunk = new Uint8Array(size)
        filled = 0
      }
    }
  } catch {
    throw fileChangedError()
  } finally {
    reader.cancel().catch(() => {})
  }
  if (filled > 0) yield chunk.subarray(0, filled)
}
