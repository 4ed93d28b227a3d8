import { useEffect, useEffectEvent, useRef, useState } from 'react'
import type { MailMessage } from '../../api/message.ts'
import type { LiveSource } from '../../api/source.ts'
import type { InlineImages } from '../../safe-html/message-document.ts'

const BATCH = 8
const NONE: InlineImages = new Map()

export interface EmbeddedImages {
  images: InlineImages
  loading: boolean
  error: string
  missing: number
  load(): void
  hide(): void
}

/** The pictures that a message brings along, fetched one after another: by themselves when `atOnce`. */
export function useInlineImages(
  { id, inlineImages }: MailMessage,
  fetchImage: LiveSource['inlineImage'],
  atOnce: boolean,
): EmbeddedImages {
  const [images, setImages] = useState(NONE)
  const [loading, setLoading] = useState(false)
  const [error, setError] = useState('')
  const running = useRef<AbortController>(null)
  const missing = inlineImages.filter(({ cid }) => !images.has(cid))

  const loadInlineImages = async () => {
    if (!fetchImage || !missing.length) return
    running.current?.abort()
    running.current = new AbortController()
    const { signal } = running.current
    setLoading(true)
    setError('')
    const loaded = new Map(images)
    let failed = 0
    for (const { partId } of missing.slice(0, BATCH)) {
      try {
        const image = await fetchImage(id, partId, signal)
        loaded.set(image.cid, image.dataUrl)
      } catch {
        failed++
      }
      if (signal.aborted) return
    }
    setImages(loaded)
    setLoading(false)
    setError(failed ? failureText(failed) : '')
  }

  const loadByItself = useEffectEvent(loadInlineImages)
  // biome-ignore lint/correctness/useExhaustiveDependencies: another loader or another list of images is a new start
  useEffect(() => {
    if (atOnce) loadByItself()
    return () => {
      running.current?.abort()
      setLoading(false)
    }
  }, [atOnce, fetchImage, inlineImages])

  return {
    images,
    loading,
    error,
    missing: missing.length,
    load: loadInlineImages,
    hide() {
      setImages(NONE)
      setError('')
    },
  }
}

function failureText(count: number): string {
  const images = count === 1 ? 'embedded image' : 'embedded images'
  return `${count} ${images} could not load. You can retry without reloading the images already shown.`
}
