import { useEffect, useRef, useState } from 'react'
import type { FileItem } from '../../../shared/files.ts'
import { useStore } from '../../lib/use-store.ts'
import { useObjectUrl } from '../../preview/use-object-url.ts'
import { Icon, type IconName } from '../../ui/Icon.tsx'
import { useFiles, useFilesSource } from '../use-files.ts'
import { isPicture, smallPicture } from './small-pictures.ts'
import './file-picture.css'

/** Begins so far before a picture comes into view. */
const MARGIN = '200px'

/** A picture as itself, anything else as its sign. */
export function FilePicture({ item }: { item: FileItem }) {
  return (
    <span className="file-picture" data-kind={signOf(item)}>
      {isPicture(item) ? <Picture key={item.revision} item={item} /> : <Icon name={signOf(item)} />}
    </span>
  )
}

function signOf({ kind, mediaType }: FileItem): IconName {
  if (kind === 'folder') return 'folder'
  return mediaType.startsWith('image/') ? 'image' : 'file-text'
}

function Picture({ item }: { item: FileItem }) {
  const source = useFilesSource()
  const accountId = useStore(useFiles(), ({ view }) => view.accountId)
  const place = useRef<HTMLSpanElement>(null)
  const [picture, setPicture] = useState<Blob>()
  const url = useObjectUrl(picture)
  useEffect(() => {
    const cancel = new AbortController()
    const { signal } = cancel
    const show = () =>
      smallPicture(source, accountId, item, signal).then(
        (small) => signal.aborted || setPicture(small),
        // The sign stays.
        () => {},
      )
    const observer = new IntersectionObserver(
      (moments) => {
        if (!moments.some(({ isIntersecting }) => isIntersecting)) return
        observer.disconnect()
        show()
      },
      { rootMargin: MARGIN },
    )
    observer.observe(place.current!)
    return () => {
      observer.disconnect()
      cancel.abort()
    }
  }, [source, accountId, item])
  return <span ref={place}>{url ? <img src={url} alt="" /> : <Icon name="image" />}</span>
}
