import { useEffect, useState } from 'react'
import type { ContactPhotoView } from '../../../shared/contacts/contacts.ts'
import { isPhotoDataUrl } from '../../api/contact-photo.ts'
import { errorMessage } from '../../lib/error-message.ts'
import { Avatar } from '../../ui/Avatar.tsx'
import { Dialog } from '../../ui/Dialog.tsx'
import { StatusLine } from '../../ui/StatusLine.tsx'
import { useContactAccount } from '../use-contacts.ts'
import './contact-photo.css'

interface ContactPhotoProps {
  id: string
  name: string
}

/** The picture of a card, with a choice when it has several. One that lies elsewhere on the web is never fetched. */
export function ContactPhoto({ id, name }: ContactPhotoProps) {
  const { view, loading, error, chosen, choose, retry, fail } = usePhoto(id)
  const [enlarged, setEnlarged] = useState(false)
  const shownId = chosen ?? view?.selectedId
  const isCurrent = chosen === undefined || view?.selectedId === chosen
  const uri = isCurrent && !error ? view?.uri : undefined
  const photos = view?.photos ?? []
  const position = photos.findIndex((photo) => photo.id === shownId)
  const blocked = isCurrent && (view?.selectedExternal || (photos.length === 0 && view?.externalBlocked))
  return (
    <div className="contact-photo">
      {uri ? (
        <button type="button" aria-label={`Open full photo of ${name}`} onClick={() => setEnlarged(true)}>
          <img src={uri} alt={`Of ${name}`} onError={() => fail('This photo could not be decoded.')} />
        </button>
      ) : (
        <Avatar name={name} />
      )}
      {enlarged && uri && (
        <Dialog title={name} closeLabel="Close full photo" className="full-photo" onClose={() => setEnlarged(false)}>
          <img src={uri} alt={`All of it: ${name}`} />
          <p className="note">The complete photo stored with this contact.</p>
        </Dialog>
      )}
      {photos.length > 1 && (
        <div className="contact-photo-choice">
          <select aria-label="Contact photo" value={shownId} onChange={(event) => choose(event.target.value)}>
            {photos.map((photo) => (
              <option key={photo.id} value={photo.id}>
                {photo.label}
                {photo.remote && !photo.embedded && ' (external image blocked)'}
              </option>
            ))}
          </select>
          {position >= 0 && <small>{`${position + 1} of ${photos.length}`}</small>}
        </div>
      )}
      {blocked && <small>External contact photo blocked.</small>}
      {loading && <StatusLine busy>Loading contact photo...</StatusLine>}
      {error && (
        <>
          <StatusLine>{error}</StatusLine>
          <button type="button" className="link" onClick={retry}>
            Retry contact photo
          </button>
        </>
      )}
    </div>
  )
}

function usePhoto(id: string) {
  const { source, accountId } = useContactAccount()
  const [view, setView] = useState<ContactPhotoView>()
  const [loading, setLoading] = useState(true)
  const [error, setError] = useState('')
  /** The object makes each choice a new one, so that the same can be tried again. */
  const [wanted, setWanted] = useState<{ photoId?: string }>({})
  useEffect(() => {
    const cancel = new AbortController()
    const { signal } = cancel
    const load = async () => {
      setView((now) => now && { ...now, uri: undefined })
      setError('')
      setLoading(true)
      try {
        const answer = await source.photo(accountId, id, signal, wanted)
        if (answer.uri !== undefined && !isPhotoDataUrl(answer.uri)) throw new Error('This photo format is unavailable.')
        if (!signal.aborted) setView(answer)
      } catch (failure) {
        if (signal.aborted) return
        setError(errorMessage(failure, 'The photo could not load.'))
        // Which photos there are now: the chosen one can have gone, and then the usual one is shown.
        const answer = await source.photo(accountId, id, signal, { metadataOnly: true })
        if (signal.aborted) return
        setView({ ...answer, uri: undefined })
        if (wanted.photoId && !answer.photos.some((photo) => photo.id === wanted.photoId)) setWanted({})
      }
    }
    load()
      .catch(() => {})
      .finally(() => signal.aborted || setLoading(false))
    return () => cancel.abort()
  }, [source, accountId, id, wanted])
  return {
    view,
    loading,
    error,
    chosen: wanted.photoId,
    choose: (photoId: string) => setWanted({ photoId }),
    retry: () => setWanted({ ...wanted }),
    fail: setError,
  }
}
