/*
 * Shows a small picture for a file, or an icon where there is none to read. The two exported
 * components only decide how a thumbnail is read, from the server or from a file on this device,
 * and hand that function down. `LazyImage` calls it once its element comes near the visible part,
 * shows an icon until the result arrives, and aborts the read when it is removed.
 */
import { memo, useEffect, useEffectEvent, useRef, useState } from 'react'
import type { FileItem } from '../../../shared/files/files.ts'
import { useStore } from '../../lib/use-store.ts'
import { useObjectUrl } from '../../preview/use-object-url.ts'
import { Icon, type IconName } from '../../ui/Icon.tsx'
import { useFiles, useFilesSource } from '../use-files.ts'
import { createThumbnail, hasThumbnail, isLocalImage, readRowThumbnail, readThumbnail } from './thumbnails.ts'
import './file-thumbnail.css'

/** Loads a thumbnail when it is this close to the visible part of the list. */
const LOAD_MARGIN = '200px'

/** The thumbnail of an image, or the icon of another file or folder. */
export function FileThumbnail({ item, inRow = false }: { item: FileItem; inRow?: boolean }) {
  const source = useFilesSource()
  const accountId = useStore(useFiles(), ({ view }) => view.accountId)
  const readFor = inRow ? readRowThumbnail : readThumbnail
  const read = hasThumbnail(item) ? (signal: AbortSignal) => readFor(source, accountId, item, signal) : undefined
  // The key makes a new `LazyImage` for another revision or size. Its effect runs only on
  // mounting, so without the key the old picture would stay.
  return (
    <ImageOrIcon key={`${inRow} ${item.revision}`} name={iconFor(item.kind === 'folder', item.mediaType)} read={read} />
  )
}

interface TransferThumbnailProps {
  file: File | undefined
  isFolder: boolean
}

/** Like `FileThumbnail`, for a file or folder on this device. */
export const TransferThumbnail = memo(function TransferThumbnail({ file, isFolder }: TransferThumbnailProps) {
  const read = file && isLocalImage(file) ? (signal: AbortSignal) => createThumbnail(file, signal) : undefined
  return <ImageOrIcon name={iconFor(isFolder, file?.type)} read={read} />
})

function iconFor(isFolder: boolean, mediaType = ''): IconName {
  if (isFolder) return 'folder'
  return mediaType.startsWith('image/') ? 'image' : 'file-text'
}

type ReadThumbnail = (signal: AbortSignal) => Promise<Blob>

function ImageOrIcon({ name, read }: { name: IconName; read?: ReadThumbnail }) {
  return (
    <span className="file-thumbnail" data-kind={name}>
      {read ? <LazyImage read={read} /> : <Icon name={name} />}
    </span>
  )
}

function LazyImage({ read }: { read: ReadThumbnail }) {
  const element = useRef<HTMLSpanElement>(null)
  const [image, setImage] = useState<Blob>()
  const url = useObjectUrl(image)
  // An effect event calls the `read` of the latest render. As a dependency of the effect, `read`
  // would restart the loading, since the parents create a new function on each render.
  const show = useEffectEvent((signal: AbortSignal) =>
    read(signal).then(
      (thumbnail) => signal.aborted || setImage(thumbnail),
      // The icon remains.
      () => {},
    ),
  )
  useEffect(() => {
    const abortController = new AbortController()
    const observer = new IntersectionObserver(
      (entries) => {
        // The observer also reports an element that is still too far away. After the first hit it
        // is disconnected, so scrolling back and forth doesn't read again.
        if (!entries.some(({ isIntersecting }) => isIntersecting)) return
        observer.disconnect()
        show(abortController.signal)
      },
      { rootMargin: LOAD_MARGIN },
    )
    observer.observe(element.current!)
    return () => {
      observer.disconnect()
      // Stops a read that is still waiting or loading, and keeps `show` from setting a result that
      // arrives anyway.
      abortController.abort()
    }
  }, [])
  return <span ref={element}>{url ? <img src={url} alt="" /> : <Icon name="image" />}</span>
}
