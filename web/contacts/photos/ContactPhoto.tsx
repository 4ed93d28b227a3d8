/*
 * Shows one contact's photo, or the avatar when there is none to show, and lets the user enlarge
 * it, pick another photo or retry. The hook below holds the loaded view, the loading flag, the
 * failure and the current request, and the component derives what to draw from them. Selecting or
 * retrying replaces the request object, which reruns the loading effect and cancels the run before
 * it. A decoding error of the image element enters the same failure state as a failed request.
 */
import { useEffect, useState } from 'react'
import type { ContactPhotoView } from '../../../shared/contacts/contacts.ts'
import { isPhotoDataUrl } from '../../api/contact-photo.ts'
import { errorMessage } from '../../lib/error-message.ts'
import { Avatar } from '../../ui/Avatar.tsx'
import { Dialog } from '../../ui/Dialog.tsx'
import { StatusLine } from '../../ui/StatusLine.tsx'
import { useRetryOnReturn } from '../../ui/use-retry-on-return.ts'
import { useContactAccount } from '../use-contacts.ts'
import './contact-photo.css'

interface ContactPhotoProps {
  id: string
  name: string
}

/** The photo of a contact, with a menu if there are several. Photos on other websites are never loaded. */
export function ContactPhoto({ id, name }: ContactPhotoProps) {
  const { view, loading, error, selectedId, selectPhoto, retry, setFailure } = usePhoto(id)
  const [isEnlarged, setIsEnlarged] = useState(false)
  const visibleId = selectedId ?? view?.selectedId
  // False between picking another photo and the arrival of its view. If the view holds photo "a"
  // and the user picks "b", the avatar stands in until a view with selectedId "b" is set.
  const isCurrent = selectedId === undefined || view?.selectedId === selectedId
  // An error hides the image as well, so a photo that fails to decode gives way to the avatar and
  // the retry button.
  const uri = isCurrent && !error ? view?.uri : undefined
  const photos = view?.photos ?? []
  // Gives -1 when the visible photo is not in the list, and the "1 of 3" text is then left out.
  const position = photos.findIndex((photo) => photo.id === visibleId)
  const blocked = isCurrent && (view?.selectedExternal || (photos.length === 0 && view?.externalBlocked))
  return (
    <div className="contact-photo">
      {uri ? (
        <button type="button" aria-label={`Open full photo of ${name}`} onClick={() => setIsEnlarged(true)}>
          <img src={uri} alt={`Of ${name}`} onError={() => setFailure(new Error('This photo could not be decoded.'))} />
        </button>
      ) : (
        <Avatar name={name} />
      )}
      {isEnlarged && uri && (
        <Dialog title={name} closeLabel="Close full photo" className="full-photo" onClose={() => setIsEnlarged(false)}>
          <img src={uri} alt={`${name} in full size`} />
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
  const [failure, setFailure] = useState<unknown>()
  /** An object, so that selecting the same photo again triggers another attempt. */
  const [request, setRequest] = useState<{ photoId?: string }>({})
  useEffect(() => {
    const cancellation = new AbortController()
    const { signal } = cancellation
    const load = async () => {
      // Drops the image but keeps the list of photos, so the menu does not vanish while another
      // photo loads.
      setView((current) => current && { ...current, uri: undefined })
      setFailure(undefined)
      setLoading(true)
      try {
        const photoView = await source.photo(accountId, id, signal, request)
        // A missing uri passes, since a contact without a loadable photo is no failure. Any other
        // rejected value is thrown inside the try block and so takes the same path as a failed
        // request.
        if (photoView.uri !== undefined && !isPhotoDataUrl(photoView.uri))
          throw new Error('This photo format is unavailable.')
        if (!signal.aborted) setView(photoView)
      } catch (failure) {
        if (signal.aborted) return
        // Set before the second request, so the message stays even if that request fails too.
        setFailure(failure)
        // Load the list of photos again. If the selected one no longer exists, the default one is shown.
        const photoView = await source.photo(accountId, id, signal, { metadataOnly: true })
        if (signal.aborted) return
        setView({ ...photoView, uri: undefined })
        // The new empty request reruns the effect, which clears the failure and asks without a
        // photo ID.
        if (request.photoId && !photoView.photos.some((photo) => photo.id === request.photoId)) setRequest({})
      }
    }
    // A failure of the second request ends here unseen. A cancelled run leaves the loading flag
    // alone, because a newer run may already have set it for itself.
    load()
      .catch(() => {})
      .finally(() => signal.aborted || setLoading(false))
    return () => cancellation.abort()
  }, [source, accountId, id, request])
  // The copy keeps the photo ID but is a new object, which is what makes the effect run again.
  const retry = () => setRequest({ ...request })
  useRetryOnReturn(failure, retry)
  return {
    view,
    loading,
    error: failure === undefined ? '' : errorMessage(failure, 'The photo could not load.'),
    selectedId: request.photoId,
    selectPhoto: (photoId: string) => setRequest({ photoId }),
    retry,
    setFailure,
  }
}
