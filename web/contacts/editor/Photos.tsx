/*
 * Lets the user pick one photo change, which stays in the form until the contact is saved. Without
 * a change, each stored photo can be replaced or removed and a new one added; with one, just its
 * preview and an undo button are shown. Preparing a chosen file runs as a task owned by the
 * parent, whose busy state disables the buttons and whose error is displayed below.
 */
import { randomUuid } from '../../lib/random-id.ts'
import { Alert } from '../../ui/Alert.tsx'
import { FileButton } from '../../ui/FileButton.tsx'
import { Icon } from '../../ui/Icon.tsx'
import { StatusLine } from '../../ui/StatusLine.tsx'
import type { TaskHandle } from '../../ui/use-task.ts'
import { PHOTO_TYPES, preparePhoto } from './prepare-photo.ts'
import type { SectionProps } from './section-props.ts'

/**
 * Limits adding alone. With 20 photos, replacing and removing still work.
 */
const MAX_PHOTOS = 20

/** Adds, replaces or removes a photo. A save can change only one. */
export function Photos({ form: { values, change }, preparing }: SectionProps & { preparing: TaskHandle }) {
  const { photos, photoChange } = values
  const { busy, error, run } = preparing
  // Binds the photo id first, so the same handler serves replacing and adding: a stored id
  // replaces that photo, a fresh random one stands for a new photo. A uri of null in the change
  // means removal.
  const choosePhoto = (id: string) => (files: File[]) =>
    run(async (stop) => {
      const uri = await preparePhoto(files[0]!)
      // Preparing takes time, and the task may have been stopped meanwhile. Without this check, a
      // late result would still set the photo change.
      if (!stop.aborted) change({ photoChange: { id, uri } })
    }, 'This image could not be opened.')
  const buttonProps = { label: 'Contact photo file', accept: PHOTO_TYPES, disabled: busy }
  return (
    <section className="card" aria-label="Photos">
      <h3>
        <Icon name="image" />
        Photos
      </h3>
      {photoChange ? (
        <>
          {photoChange.uri ? (
            <img className="new-photo" src={photoChange.uri} alt="New photo, not saved yet" />
          ) : (
            <p>Photo will be removed when you save.</p>
          )}
          <button type="button" onClick={() => change({ photoChange: undefined })}>
            Undo photo change
          </button>
          <p className="note">Save this change before editing another photo.</p>
        </>
      ) : (
        <>
          {photos.map(({ id, remote }, index) => (
            <div key={id} className="button-row">
              <span>
                Photo {index + 1}
                {remote && ' (external image blocked)'}
              </span>
              <FileButton {...buttonProps} onFiles={choosePhoto(id)}>
                Replace photo {index + 1}
              </FileButton>
              <button type="button" disabled={busy} onClick={() => change({ photoChange: { id, uri: null } })}>
                Remove photo {index + 1}
              </button>
            </div>
          ))}
          <FileButton
            {...buttonProps}
            disabled={busy || photos.length >= MAX_PHOTOS}
            onFiles={choosePhoto(randomUuid())}
          >
            Add photo
          </FileButton>
          <p className="note">
            Photos are resized to fit 512 pixels. Animated images use one frame. The photo changes when you save the
            contact.
          </p>
        </>
      )}
      {busy && <StatusLine busy>Preparing photo...</StatusLine>}
      {error && <Alert>{error}</Alert>}
    </section>
  )
}
