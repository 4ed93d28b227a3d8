/*
 * Fetches missing images one at a time, up to eight per run, and shows them together at the end.
 * Clicks, retries and the automatic start share one abort controller, so a new run replaces the
 * one before it.
 */
import { useEffect, useEffectEvent, useRef, useState } from 'react'
import type { MailMessage } from '../../api/message.ts'
import type { LiveSource } from '../../api/source.ts'
import type { InlineImages } from '../../safe-html/message-document.ts'
import { useRetryOnReturn } from '../../ui/use-retry-on-return.ts'

const BATCH_SIZE = 8
const NONE: InlineImages = new Map()

export interface EmbeddedImages {
  images: InlineImages
  loading: boolean
  error: string
  missing: number
  load(): void
  hide(): void
}

/**
 * Loads the embedded images of a message, one after another. With `loadsAutomatically`, the first ones are loaded
 * without a click.
 */
export function useInlineImages(
  { id, inlineImages }: MailMessage,
  fetchImage: LiveSource['inlineImage'],
  loadsAutomatically: boolean,
): EmbeddedImages {
  const [images, setImages] = useState(NONE)
  const [loading, setLoading] = useState(false)
  const [error, setError] = useState('')
  const [lastFailure, setLastFailure] = useState<unknown>()
  const running = useRef<AbortController>(null)
  const missing = inlineImages.filter(({ cid }) => !images.has(cid))

  const loadInlineImages = async () => {
    if (!fetchImage || !missing.length) return
    running.current?.abort()
    running.current = new AbortController()
    const { signal } = running.current
    setLoading(true)
    setError('')
    // A copy keeps the images already shown and gives React a new map to notice.
    const loaded = new Map(images)
    let failed = 0
    let failure: unknown
    // With 20 missing images, a run requests 8. If all succeed, 12 remain for the next call of
    // `load`.
    for (const { partId } of missing.slice(0, BATCH_SIZE)) {
      try {
        const image = await fetchImage(id, partId, signal)
        loaded.set(image.cid, image.dataUrl)
      } catch (error) {
        // One failure does not stop the batch. The last error is kept for the retry.
        failed++
        failure = error
      }
      // An aborted run must not touch the state, which now belongs to a newer run or to the
      // cleanup. Images it had fetched are dropped.
      if (signal.aborted) return
    }
    setImages(loaded)
    setLoading(false)
    setError(failed ? failureText(failed) : '')
    setLastFailure(failure)
  }

  useRetryOnReturn(lastFailure, loadInlineImages)
  // Reads the current images without making them a dependency. Otherwise, each finished batch
  // would start the next one.
  const loadAutomatically = useEffectEvent(loadInlineImages)
  // biome-ignore lint/correctness/useExhaustiveDependencies: starts again for another source or another list of images
  useEffect(() => {
    if (loadsAutomatically) loadAutomatically()
    return () => {
      running.current?.abort()
      setLoading(false)
    }
  }, [loadsAutomatically, fetchImage, inlineImages])

  return {
    images,
    loading,
    error,
    missing: missing.length,
    load: loadInlineImages,
    hide() {
      setImages(NONE)
      setError('')
      setLastFailure(undefined)
    },
  }
}

function failureText(count: number): string {
  const images = count === 1 ? 'embedded image' : 'embedded images'
  return `${count} ${images} could not load. You can retry without reloading the images already shown.`
}
