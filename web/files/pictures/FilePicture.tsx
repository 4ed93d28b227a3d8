/*
 * Shows image files as small pictures and everything else as an icon, and reads a picture only
 * when its place comes near the visible area. FilePicture and TransferPicture turn their input
 * into an icon name and an optional read function, and Sign chooses between the plain icon and
 * Picture. Picture shows the image icon until its one read succeeds. Unmounting aborts the read.
 */
import { memo, useEffect, useEffectEvent, useRef, useState } from 'react'
import type { FileItem } from '../../../shared/files/files.ts'
import { useStore } from '../../lib/use-store.ts'
import { useObjectUrl } from '../../preview/use-object-url.ts'
import { Icon, type IconName } from '../../ui/Icon.tsx'
import { useFiles, useFilesSource } from '../use-files.ts'
import { isPicture, isPictureFile, rowPicture, smallPicture, smallPictureOf } from './small-pictures.ts'
import './file-picture.css'

/** Begins so far before a picture comes into view. */
const MARGIN = '200px'

/** A picture as itself, anything else as its sign. */
export function FilePicture({ item, inRow = false }: { item: FileItem; inRow?: boolean }) {
  // The account is part of what the picture is read and kept under, so it is passed along with the
  // item.
  const source = useFilesSource()
  const accountId = useStore(useFiles(), ({ view }) => view.accountId)
  const picture = inRow ? rowPicture : smallPicture
  const read = isPicture(item) ? (stop: AbortSignal) => picture(source, accountId, item, stop) : undefined
  // Picture reads once per mount. The key remounts it when the revision changes; otherwise the
  // picture of the old content would stay.
  return <Sign key={item.revision} name={signOf(item.kind === 'folder', item.mediaType)} read={read} />
}

interface TransferPictureProps {
  file: File | undefined
  isFolder: boolean
}

/** The same for a file or folder of this device. */
export const TransferPicture = memo(function TransferPicture({ file, isFolder }: TransferPictureProps) {
  const read = file && isPictureFile(file) ? (stop: AbortSignal) => smallPictureOf(file, stop) : undefined
  return <Sign name={signOf(isFolder, file?.type)} read={read} />
})

/**
 * A folder wins over any media type, and a missing type counts as empty, which gives 'file-text'.
 */
function signOf(isFolder: boolean, mediaType = ''): IconName {
  if (isFolder) return 'folder'
  return mediaType.startsWith('image/') ? 'image' : 'file-text'
}

type ReadPicture = (stop: AbortSignal) => Promise<Blob>

function Sign({ name, read }: { name: IconName; read?: ReadPicture }) {
  return (
    <span className="file-picture" data-kind={name}>
      {read ? <Picture read={read} /> : <Icon name={name} />}
    </span>
  )
}

function Picture({ read }: { read: ReadPicture }) {
  const place = useRef<HTMLSpanElement>(null)
  const [picture, setPicture] = useState<Blob>()
  const url = useObjectUrl(picture)
  // The parents create a new read function on each render. As an effect event, this calls the
  // latest one without making the effect run again. A result that arrives after the abort is
  // dropped.
  const show = useEffectEvent((signal: AbortSignal) =>
    read(signal).then(
      (small) => signal.aborted || setPicture(small),
      // The sign stays.
      () => {},
    ),
  )
  useEffect(() => {
    const cancel = new AbortController()
    const observer = new IntersectionObserver(
      (moments) => {
        // An observer also reports right after observe(), even if the place is still out of view,
        // so such a report must not start the read.
        if (!moments.some(({ isIntersecting }) => isIntersecting)) return
        // Disconnecting first keeps later scrolling from starting a second read.
        observer.disconnect()
        show(cancel.signal)
      },
      { rootMargin: MARGIN },
    )
    observer.observe(place.current!)
    return () => {
      observer.disconnect()
      cancel.abort()
    }
  }, [])
  return <span ref={place}>{url ? <img src={url} alt="" /> : <Icon name="image" />}</span>
}
