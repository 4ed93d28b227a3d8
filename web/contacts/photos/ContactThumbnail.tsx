import { useEffect, useRef, useState } from 'react'
import { useStore } from '../../lib/use-store.ts'
import { Avatar } from '../../ui/Avatar.tsx'
import { useContactAccount, useContacts } from '../use-contacts.ts'
import { queuedPhoto } from './photo-queue.ts'

const MARGIN = '80px'

/** The picture of a contact in the list, asked for once its row comes into view. Initials stand in for it. */
export function ContactThumbnail({ id, name }: { id: string; name: string }) {
  const { source, accountId } = useContactAccount()
  const revision = useStore(useContacts(), (state) => state.revision)
  const element = useRef<HTMLSpanElement>(null)
  const [photo, setPhoto] = useState<string>()
  // biome-ignore lint/correctness/useExhaustiveDependencies: another revision can have another picture
  useEffect(() => {
    const cancel = new AbortController()
    const load = () =>
      queuedPhoto(source, accountId, id, cancel.signal).then(
        (uri) => cancel.signal.aborted || setPhoto(uri),
        () => {},
      )
    const observer = new IntersectionObserver(
      (moments) => {
        if (!moments.some(({ isIntersecting }) => isIntersecting)) return
        observer.disconnect()
        load()
      },
      { root: element.current!.closest('.contact-list'), rootMargin: MARGIN },
    )
    observer.observe(element.current!)
    return () => {
      observer.disconnect()
      cancel.abort()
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
