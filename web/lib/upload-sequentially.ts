import type { Progress } from './task.ts'

/** The progress of several uploads, in bytes of all files together. */
export interface UploadProgress extends Progress {
  status: string
  /** The number of the current file, starting at 1. */
  index: number
  count: number
}

/**
 * Uploads files one after another and reports the progress. Stops at the first failure. More items can be added
 * meanwhile.
 */
export async function uploadSequentially<Item extends { file: File }>(
  items: readonly Item[],
  upload: (item: Item, onProgress: (bytes: number) => void) => Promise<void>,
  setProgress: (progress: UploadProgress) => void,
): Promise<void> {
  let uploadedBytes = 0
  for (const [index, item] of items.entries()) {
    const { name, size } = item.file
    const onProgress = (bytes: number) => {
      const total = items.reduce((sum, { file }) => sum + file.size, 0)
      const status = size > 0 && bytes >= size ? `Waiting for server confirmation: ${name}` : `Uploading ${name}…`
      setProgress({ status, done: uploadedBytes + Math.min(bytes, size), total, index: index + 1, count: items.length })
    }
    onProgress(0)
    await upload(item, onProgress)
    uploadedBytes += size
  }
}
