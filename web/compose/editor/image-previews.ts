import type { FetchedFile } from '../../api/source.ts'
import { errorMessage } from '../../lib/error-message.ts'
import { composerImageKey, sniffInlineImageFile } from '../attachments.ts'
import type { ComposerAttachment } from '../composer-draft.ts'
import { readBlobAsDataUrl } from '../data-url.ts'

/** The image is loading while there is neither a URL nor an error. */
interface ImagePreview {
  /** Identifies the attempt to load it. Undefined if there is nothing to load. */
  key?: string
  url?: string
  error?: string
}

/** Where to get the content of images. */
export interface ImageFiles {
  /** By image key or upload id. Images that are loaded are added. */
  localImages?: Map<string, Blob>
  loadImage?(sourceId: string, partId: string, signal?: AbortSignal): Promise<Pick<FetchedFile, 'blob'>>
}

/** Undo can restore an image in the text after its file was removed. */
const DETACHED = 'This image is no longer part of the message, because its file was removed.'

/** The previews of the images in one editor. The views of the images subscribe to it. */
export class ImagePreviewRegistry {
  readonly #entries = new Map<string, ImagePreview>()
  readonly #listeners = new Set<() => void>()
  /** Retries the images that could not load. */
  retry: () => void = () => {}

  get(imageKey: string): ImagePreview | undefined {
    return this.#entries.get(imageKey)
  }

  set(imageKey: string, preview: ImagePreview): void {
    this.#entries.set(imageKey, preview)
    for (const listener of this.#listeners) listener()
  }

  /** Finds an image by its preview. */
  keyOf(url: string): string | undefined {
    return [...this.#entries].find(([, preview]) => preview.url === url)?.[0]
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

/** Loads missing previews. An image that could not load is retried only if `attempt` has changed. */
export function loadPreviews(
  previews: ImagePreviewRegistry,
  images: readonly ComposerAttachment[],
  files: ImageFiles,
  attempt: number,
  signal: AbortSignal,
): void {
  const imagesByKey = new Map(images.map((image) => [composerImageKey(image) ?? '', image]))
  imagesByKey.delete('')
  previews.keepOnly(new Set(imagesByKey.keys()))
  for (const [imageKey, image] of imagesByKey) {
    const key = JSON.stringify([image.blobId, image.sourceId, image.partId, attempt])
    const existing = previews.get(imageKey)
    if (existing?.url || (existing?.error && existing.key === key)) continue
    previews.set(imageKey, { key })
    previewOf(imageKey, image, files, signal)
      .then((url) => ({ key, url }))
      .catch((error) => ({ key, error: errorMessage(error, 'The image preview could not load.') }))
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
  localImages?.set(imageKey, file)
  return readBlobAsDataUrl(file, type, signal)
}
