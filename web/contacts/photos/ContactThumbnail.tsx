/*
 * Draws the small picture of one row in the contact list and falls back to the initials. An
 * observer waits until the row comes near the visible part of the list, then a single load goes
 * through the shared queue of loadPhoto. A new revision, contact, account or source starts the
 * cycle again, and the cleanup stops both the observer and the request.
 */
import { useEffect, useRef, useState } from 'react'
import { useStore } from '../../lib/use-store.ts'
import { Avatar } from '../../ui/Avatar.tsx'
import { useContactAccount, useContacts } from '../use-contacts.ts'
import { loadPhoto } from './load-photo.ts'

/**
 * Rows start to load 80 pixels before they scroll into the list.
 */
const ROOT_MARGIN = '80px'

/** The photo of a contact in the list, or the initials. It is loaded when the row becomes visible. */
export function ContactThumbnail({ id, name }: { id: string; name: string }) {
  const { source, accountId } = useContactAccount()
  const revision = useStore(useContacts(), (state) => state.revision)
  const element = useRef<HTMLSpanElement>(null)
  const [photo, setPhoto] = useState<string>()
  // biome-ignore lint/correctness/useExhaustiveDependencies: the photo may change with the revision
  useEffect(() => {
    const cancellation = new AbortController()
    // A failed load is ignored and leaves the row as it is. The check for cancellation keeps a
    // late answer from replacing the photo of a newer run.
    const load = () =>
      loadPhoto(source, accountId, id, cancellation.signal).then(
        (uri) => cancellation.signal.aborted || setPhoto(uri),
        () => {},
      )
    const observer = new IntersectionObserver(
      (entries) => {
        // Observers also report once right after they start, even for a row that is out of view.
        if (!entries.some(({ isIntersecting }) => isIntersecting)) return
        // Without this, scrolling the row out and in again would request the photo another time.
        observer.disconnect()
        load()
      },
      { root: element.current!.closest('.contact-list'), rootMargin: ROOT_MARGIN },
    )
    observer.observe(element.current!)
    return () => {
      observer.disconnect()
      cancellation.abort()
    }
  }, [source, accountId, id, revision])
  return (
    <span ref={element} className="contact-thumbnail">
      <Avatar name={name}>
        {photo && <img src={photo} alt="" decoding="async" onError={() => setPhoto(undefined)} />}
      </Avatar>
    </span>
  )
}
