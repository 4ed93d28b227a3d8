import type { FileItem } from '../../../shared/files/files.ts'
import type { FilesSource } from '../../api/files-source.ts'
import { Semaphore } from '../../lib/semaphore.ts'
import { decodePreviewBlob, previewFormatOf, readPreviewResponse } from '../../preview/preview.ts'
import { EXIF_BYTES, exifThumbnail } from './exif-thumbnail.ts'

/** Larger images would delay a download that the user starts in the meantime. */
const MAX_BYTES = 12_582_912
/** The limit for a row. Larger photos aren't downloaded for it. */
const MAX_BYTES_FOR_ROW = 524_288
const MAX_PIXELS = 33_554_432
const MAX_SIDE = 560
const MAX_CACHED = 300

/** The server allows one download at a time. */
const downloadSemaphore = new Semaphore(1)
const cache = new Map<string, Blob>()

/** Whether lists show a thumbnail of the file. */
export function hasThumbnail(item: Pick<FileItem, 'name' | 'size' | 'mediaType' | 'kind' | 'downloadable'>): boolean {
  const format = previewFormatOf({ ...item, size: item.size ?? -1 })
  return format?.kind === 'image' && item.size! <= MAX_BYTES
}

type ReadThumbnail = (source: FilesSource, accountId: string, item: FileItem, signal: AbortSignal) => Promise<Blob>

/** Returns a thumbnail for a tile, with the proportions of the image. */
export const readThumbnail: ReadThumbnail = (source, accountId, item, signal) =>
  readCached(cacheKey(accountId, item), signal, async () => {
    const response = await source.content(accountId, item, signal)
    const content = await readPreviewResponse(response, item.size ?? 0, MAX_BYTES, signal)
    const { type, kind } = previewFormatOf({ ...item, size: content.size })!
    return (await decodePreviewBlob(content, type, kind)).blob
  })

/** Returns a thumbnail for a row. It is so small that the one in the Exif data of a photo is enough. */
export const readRowThumbnail: ReadThumbnail = async (source, accountId, item, signal) => {
  const key = cacheKey(accountId, item)
  if (item.size! <= MAX_BYTES_FOR_ROW || cache.has(key)) return readThumbnail(source, accountId, item, signal)
  return readCached(`${key} row`, signal, async () => {
    const thumbnail = exifThumbnail(await source.beginning(accountId, item, EXIF_BYTES, signal))
    if (!thumbnail) throw new Error('This photo contains no thumbnail.')
    return thumbnail
  })
}

function cacheKey(accountId: string, { id, revision }: FileItem): string {
  return `${accountId} ${id} ${revision}`
}

async function readCached(key: string, signal: AbortSignal, read: () => Promise<Blob>): Promise<Blob> {
  const cached = cache.get(key)
  if (cached) return cached
  // The row and the details may both be waiting for the same thumbnail.
  const thumbnail = await downloadSemaphore.run(signal, async () => cache.get(key) ?? shrink(await read()))
  cache.set(key, thumbnail)
  if (cache.size > MAX_CACHED) cache.delete(cache.keys().next().value ?? '')
  return thumbnail
}

/** Decoding several photos at the same time would fill the memory of a phone. */
const decodeSemaphore = new Semaphore(1)

export function isLocalImage({ name, size, type: mediaType }: File): boolean {
  return hasThumbnail({ name, size, mediaType, kind: 'file', downloadable: true })
}

export async function createThumbnail(file: File, signal: AbortSignal): Promise<Blob> {
  return decodeSemaphore.run(signal, async () => shrink((await decodePreviewBlob(file, file.type, 'image')).blob))
}

async function shrink(original: Blob): Promise<Blob> {
  const url = URL.createObjectURL(original)
  try {
    const image = await loadImage(url)
    const { naturalWidth: width, naturalHeight: height } = image
    // Check the size before drawing, since a small file can contain a huge image.
    if (width * height > MAX_PIXELS) throw new Error('This image is too large to display here.')
    const scale = Math.min(1, MAX_SIDE / Math.max(width, height))
    const canvas = new OffscreenCanvas(Math.ceil(width * scale), Math.ceil(height * scale))
    canvas.getContext('2d')!.drawImage(image, 0, 0, canvas.width, canvas.height)
    return await canvas.convertToBlob({ type: 'image/webp', quality: 0.85 })
  } finally {
    URL.revokeObjectURL(url)
  }
}

function loadImage(url: string): Promise<HTMLImageElement> {
  const { promise, resolve, reject } = Promise.withResolvers<HTMLImageElement>()
  const image = new Image()
  image.onload = () => resolve(image)
  image.onerror = () => reject(new Error('This image could not be decoded.'))
  image.src = url
  return promise
}
