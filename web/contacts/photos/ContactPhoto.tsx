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
  const { view, loading, error, chosen: selectedId, choose: selectPhoto, retry, fail: setError } = usePhoto(id)
  const [isEnlarged, setIsEnlarged] = useState(false)
  const visibleId = selectedId ?? view?.selectedId
  const isCurrent = selectedId === undefined || view?.selectedId === selectedId
  const uri = isCurrent && !error ? view?.uri : undefined
  const photos = view?.photos ?? []
  const position = photos.findIndex((photo) => photo.id === visibleId)
  const blocked = isCurrent && (view?.selectedExternal || (photos.length === 0 && view?.externalBlocked))
  return (
    <div className="contact-photo">
      {uri ? (
        <button type="button" aria-label={`Open full photo of ${name}`} onClick={() => setIsEnlarged(true)}>
          <img src={uri} alt={`Of ${name}`} onError={() => setError('This photo could not be decoded.')} />
        </button>
      ) : (
        <Avatar name={name} />
      )}
      {isEnlarged && uri && (
        <Dialog title={name} closeLabel="Close full photo" className="full-photo" onClose={() => setIsEnlarged(false)}>
          <img src={uri} alt={`All of it: ${name}`} />
          <p className="note">The complete photo stored with this contact.</p>
        </Dialog>
      )}
      {photos.length > 1 && (
        <div className="contact-photo-choice">
          <select aria-label="Contact photo" value={visibleId} onChange={(event) => selectPhoto(event.target.value)}>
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
  const [request, setRequest] = useState<{ photoId?: string }>({})
  useEffect(() => {
    const cancellation = new AbortController()
    const { signal } = cancellation
    const load = async () => {
      setView((now) => now && { ...now, uri: undefined })
      setError('')
      setLoading(true)
      try {
        const photoView = await source.photo(accountId, id, signal, request)
        if (photoView.uri !== undefined && !isPhotoDataUrl(photoView.uri)) throw new Error('This photo format is unavailable.')
        if (!signal.aborted) setView(photoView)
      } catch (failure) {
        if (signal.aborted) return
        setError(errorMessage(failure, 'The photo could not load.'))
        // Which photos there are now: the chosen one can have gone, and then the usual one is shown.
        const photoView = await source.photo(accountId, id, signal, { metadataOnly: true })
        if (signal.aborted) return
        setView({ ...photoView, uri: undefined })
        if (request.photoId && !photoView.photos.some((photo) => photo.id === request.photoId)) setRequest({})
      }
    }
    load()
      .catch(() => {})
      .finally(() => signal.aborted || setLoading(false))
    return () => cancellation.abort()
  }, [source, accountId, id, request])
  return {
    view,
    loading,
    error,
    chosen: request.photoId,
    choose: (photoId: string) => setRequest({ photoId }),
    retry: () => setRequest({ ...request }),
    fail: setError,
  }
}
