import { ApiError } from './request.ts'

const PIECE = 4_194_304

/**
 * Firefox goes on reading a file that was saved again, up to the length it had. Others refuse it: there the user need not
 * wait until all of it was read once more.
 */
export const READS_CHANGED_FILES = navigator.userAgent.includes('Firefox/')

/** Told where a file was saved again after it had been chosen. */
export function fileChangedError(): ApiError {
  return new ApiError(0, 'FILE_UNREADABLE', 'This file has changed since it was chosen. Choose it again.')
}

/** Whether a file is still there as it was chosen, as far as its end tells. */
export async function isFileReadable(file: Blob): Promise<boolean> {
  const end = await file
    .slice(-1)
    .arrayBuffer()
    .catch(() => undefined)
  return end?.byteLength === Math.min(file.size, 1)
}

/** Fails when a file is no longer as long as it was when it was chosen. */
export async function checkFileLength(file: File, signal?: AbortSignal): Promise<void> {
  let length = 0
  for await (const piece of readFileChunks(file, PIECE)) {
    signal?.throwIfAborted()
    length += piece.length
  }
  if (length !== file.size) throw fileChangedError()
}

/** What a file holds now. In Firefox only its stream leads to a new end: all else stops where the old one was. */
export async function* readFileChunks(file: File, size: number): AsyncGenerator<Uint8Array<ArrayBuffer>> {
  const reader = file.stream().getReader()
  let piece = new Uint8Array(size)
  let filled = 0
  try {
    for (let read = await reader.read(); !read.done; read = await reader.read()) {
      let rest = read.value
      while (rest.length > 0) {
        const next = rest.subarray(0, size - filled)
        piece.set(next, filled)
        filled += next.length
        rest = rest.subarray(next.length)
        if (filled < size) continue
        yield piece
        piece = new Uint8Array(size)
        filled = 0
      }
    }
  } catch {
    throw fileChangedError()
  } finally {
    reader.cancel().catch(() => {})
  }
  if (filled > 0) yield piece.subarray(0, filled)
}
