import type { FetchedFile } from '../../api/source.ts'
import { messageOf } from '../../lib/message-of.ts'
import { composerImageKey, sniffInlineImageFile } from '../attachments.ts'
import type { ComposerAttachment } from '../composer-draft.ts'
import { readBlobAsDataUrl } from '../data-url.ts'

/** It loads while it has neither an address nor an error. */
interface ImagePreview {
  /** Names the load that it came from; without it there is nothing to load. */
  key?: string
  url?: string
  error?: string
}

/** Where the page may have or get the bytes of an image. */
export interface ImageFiles {
  /** By image key or upload id. */
  localImages?: ReadonlyMap<string, Blob>
  loadImage?(sourceId: string, partId: string, signal?: AbortSignal): Promise<Pick<FetchedFile, 'blob'>>
}

/** Undo can bring an image back to the text after its file was removed. */
const DETACHED = 'This image is not part of the message any more, because its file was removed.'

/** The pictures behind the images of one editor. The images in the text follow it by themselves. */
export class ImagePreviewRegistry {
  readonly #entries = new Map<string, ImagePreview>()
  readonly #listeners = new Set<() => void>()
  /** Loads again what failed. */
  retry: () => void = () => {}

  get(imageKey: string): ImagePreview | undefined {
    return this.#entries.get(imageKey)
  }

  set(imageKey: string, preview: ImagePreview): void {
    this.#entries.set(imageKey, preview)
    for (const listener of this.#listeners) listener()
  }

  keepOnly(imageKeys: ReadonlySet<string>): void {
    for (const key of this.#entries.keys()) if (!imageKeys.has(key)) this.set(key, { error: DETACHED })
  }

  clear(): void {
    this.#entries.clear()
  }

  subscribe(listener: () => void): () => void {
    this.#listeners.add(listener)
    return () => this.#listeners.delete(listener)
  }
}

/** Loads what is not loaded yet. An image that failed is tried again with the next `attempt` only. */
export function loadPreviews(
  previews: ImagePreviewRegistry,
  images: readonly ComposerAttachment[],
  files: ImageFiles,
  attempt: number,
  signal: AbortSignal,
): void {
  const keyed = new Map(images.map((image) => [composerImageKey(image) ?? '', image]))
  keyed.delete('')
  previews.keepOnly(new Set(keyed.keys()))
  for (const [imageKey, image] of keyed) {
    const key = JSON.stringify([image.blobId, image.sourceId, image.partId, attempt])
    const before = previews.get(imageKey)
    if (before?.url || (before?.error && before.key === key)) continue
    previews.set(imageKey, { key })
    previewOf(imageKey, image, files, signal)
      .then((url) => ({ key, url }))
      .catch((error) => ({ key, error: messageOf(error, 'The image preview could not load.') }))
      .then((preview) => signal.aborted || previews.set(imageKey, preview))
  }
}

async function previewOf(
  imageKey: string,
  { uploadId = '', sourceId, partId, size, type }: ComposerAttachment,
  { localImages, loadImage }: ImageFiles,
  signal: AbortSignal,
): Promise<string> {
  const local = localImages?.get(imageKey) ?? localImages?.get(uploadId)
  const file = local ?? (sourceId && partId ? (await loadImage?.(sourceId, partId, signal))?.blob : undefined)
  if (!file) throw new Error('Save the draft to load this image preview.')
  if (file.size !== size || !(await sniffInlineImageFile(file, type)))
    throw new Error('This file is not a supported inline image.')
  return readBlobAsDataUrl(file, type, signal)
}
