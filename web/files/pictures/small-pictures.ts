import type { FileItem } from '../../../shared/files/files.ts'
import type { FilesSource } from '../../api/files-source.ts'
import { Semaphore } from '../../lib/semaphore.ts'
import { decodePreviewBlob, previewFormatOf, readPreviewResponse } from '../../preview/preview.ts'
import { CAMERA_BYTES, cameraPicture } from './camera-picture.ts'

/** Larger ones would hold up a download that the user asks for meanwhile. */
const MOST_BYTES = 12_582_912
/** For a row. */
const MOST_IN_ROW = 524_288
const MOST_PIXELS = 33_554_432
const LONGEST_SIDE = 560
const MOST_KEPT = 300

/** The server gives one file at a time. */
const turns = new Semaphore(1)
const kept = new Map<string, Blob>()

/** Whether a file is a picture that lists show as one. */
export function isPicture(item: Pick<FileItem, 'name' | 'size' | 'mediaType' | 'kind' | 'downloadable'>): boolean {
  const format = previewFormatOf({ ...item, size: item.size ?? -1 })
  return format?.kind === 'image' && item.size! <= MOST_BYTES
}

type ReadPicture = (source: FilesSource, accountId: string, item: FileItem, signal: AbortSignal) => Promise<Blob>

/** The picture in the size of a tile, and its own proportions. */
export const smallPicture: ReadPicture = (source, accountId, item, signal) =>
  once(keyOf(accountId, item), signal, async () => {
    const reply = await source.content(accountId, item, signal)
    const content = await readPreviewResponse(reply, item.size ?? 0, MOST_BYTES, signal)
    const { type, kind } = previewFormatOf({ ...item, size: content.size })!
    return (await decodePreviewBlob(content, type, kind)).blob
  })

/** The same for a row, which shows it so small that no photo is fetched whole for that. */
export const rowPicture: ReadPicture = async (source, accountId, item, signal) => {
  const key = keyOf(accountId, item)
  if (item.size! <= MOST_IN_ROW || kept.has(key)) return smallPicture(source, accountId, item, signal)
  return once(`${key} row`, signal, async () => {
    const picture = cameraPicture(await source.beginning(accountId, item, CAMERA_BYTES, signal))
    if (!picture) throw new Error('This photo holds no small picture.')
    return picture
  })
}

function keyOf(accountId: string, { id, revision }: FileItem): string {
  return `${accountId} ${id} ${revision}`
}

async function once(key: string, signal: AbortSignal, read: () => Promise<Blob>): Promise<Blob> {
  const known = kept.get(key)
  if (known) return known
  // Its row and its details may both have waited for it.
  const small = await turns.run(signal, async () => kept.get(key) ?? shrink(await read()))
  kept.set(key, small)
  if (kept.size > MOST_KEPT) kept.delete(kept.keys().next().value ?? '')
  return small
}

/** Several photos at once would fill the memory of a phone. */
const localTurns = new Semaphore(1)

export function isPictureFile({ name, size, type: mediaType }: File): boolean {
  return isPicture({ name, size, mediaType, kind: 'file', downloadable: true })
}

export async function smallPictureOf(file: File, signal: AbortSignal): Promise<Blob> {
  return localTurns.run(signal, async () => shrink((await decodePreviewBlob(file, file.type, 'image')).blob))
}

async function shrink(picture: Blob): Promise<Blob> {
  const url = URL.createObjectURL(picture)
  try {
    const image = await loaded(url)
    const { naturalWidth: width, naturalHeight: height } = image
    // Nothing is drawn before its size is known: a small file can hold a picture that fills all memory.
    if (width * height > MOST_PIXELS) throw new Error('This image is too large to display here.')
    const scale = Math.min(1, LONGEST_SIDE / Math.max(width, height))
    const canvas = new OffscreenCanvas(Math.ceil(width * scale), Math.ceil(height * scale))
    canvas.getContext('2d')!.drawImage(image, 0, 0, canvas.width, canvas.height)
    return await canvas.convertToBlob({ type: 'image/webp', quality: 0.85 })
  } finally {
    URL.revokeObjectURL(url)
  }
}

function loaded(url: string): Promise<HTMLImageElement> {
  const { promise, resolve, reject } = Promise.withResolvers<HTMLImageElement>()
  const image = new Image()
  image.onload = () => resolve(image)
  image.onerror = () => reject(new Error('This image could not be decoded.'))
  image.src = url
  return promise
}
