import type { Progress } from './task.ts'

/** How far several files are, in bytes of them all. */
export interface UploadProgress extends Progress {
  status: string
  /** The file that is on its way, counted from 1. */
  index: number
  count: number
}

/** Uploads one file after another and tells how far they are. The first failure ends it. */
export async function uploadSequentially<Item extends { file: File }>(
  items: readonly Item[],
  upload: (item: Item, onProgress: (bytes: number) => void) => Promise<void>,
  setProgress: (progress: UploadProgress) => void,
): Promise<void> {
  const total = items.reduce((sum, { file }) => sum + file.size, 0)
  let uploadedBytes = 0
  for (const [index, item] of items.entries()) {
    const { name, size } = item.file
    const onProgress = (bytes: number) => {
      const status = size > 0 && bytes >= size ? `Waiting for server confirmation: ${name}` : `Uploading ${name}…`
      setProgress({ status, done: uploadedBytes + Math.min(bytes, size), total, index: index + 1, count: items.length })
    }
    onProgress(0)
    await upload(item, onProgress)
    uploadedBytes += size
  }
}
