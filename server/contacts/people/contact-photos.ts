/*
 * Reads, edits and compares the photos in the media of a contact card. A photo counts as embedded
 * if its content is a blob or a data URI, and as remote if its URI is of another kind; only
 * embedded content is downloaded or decoded. Reading takes the card, lists its photos and loads
 * the selected one, while editing only computes the new media from a change. Matching compares
 * decoded bytes, so it works whether a photo is kept inline or as a blob.
 */
import type { ContactPhotoRow, ContactPhotoView } from '../../../shared/contacts/contacts.ts'
import { rasterTypeOf } from '../../../shared/lib/image-bytes.ts'
import { isNonEmptyLine, isNonEmptyString, isObject, type JsonObject, objectOf } from '../../../shared/lib/json.ts'
import { downloadBlob } from '../../jmap/download-blob.ts'
import { Failure } from '../../lib/failure.ts'
import { entriesOf } from '../cards/card-entries.ts'
import { contactFingerprint } from '../cards/contact-fingerprint.ts'
import { contactSnapshot } from '../cards/contact-snapshot.ts'
import type { ContactsJmap, StoredCard } from '../cards/contacts-jmap.ts'
import {
  CONTACT_PHOTO_LIMIT,
  invalidPhoto,
  photoData,
  photoUri,
  storedPhotoData,
  UNAVAILABLE_FORMAT,
} from './photo-data.ts'
import { contactGone, invalidContact } from './read-contact.ts'

const MAX_LABEL_LENGTH = 120
const MAX_KEY_LENGTH = 1024

interface PhotoSelection {
  /** If undefined, the first photo that can be shown. */
  photoId: string | undefined
  /**
   * Returns the list and the selection without loading any photo content.
   */
  metadataOnly: boolean
}

/** Lists the photos of a contact and returns the content of one. Photos on other websites are never loaded. */
export async function readPhoto(
  contacts: ContactsJmap,
  id: string,
  { photoId, metadataOnly }: PhotoSelection,
): Promise<ContactPhotoView> {
  if (!isKey(id)) throw invalidContact()
  if (photoId !== undefined && !isKey(photoId)) throw invalidPhoto('Choose a photo from this contact.')
  const card = await readCard(contacts, id)
  const photos = photoEntries(card)
  // Without an id, an embedded photo is preferred over an earlier remote one. If none is embedded,
  // the first photo is selected.
  const selected =
    photoId === undefined
      ? (photos.find(([, entry]) => isEmbedded(entry)) ?? photos[0])
      : photos.find(([key]) => key === photoId)
  if (photoId !== undefined && !selected)
    throw new Failure(
      404,
      'CONTACT_PHOTO_GONE',
      'This photo is no longer part of the contact. Choose another photo or refresh the contact.',
    )
  const view: ContactPhotoView = {
    count: photos.length,
    externalBlocked: photos.some(([, entry]) => isRemote(entry)),
    photos: photos.map(([key, entry], index) => ({
      id: key,
      label: labelOf(entry) || `Photo ${index + 1}`,
      embedded: isEmbedded(entry),
      remote: isRemote(entry),
    })),
  }
  // Reached without a selection only if the contact has no photos, since an unknown id has already
  // failed.
  if (!selected) return view
  const [selectedId, entry] = selected
  // An entry can have both a blob and a web address. It then counts as remote in the list but not
  // as external here, since the blob is what gets shown.
  const selectedView = { ...view, selectedId, selectedExternal: isRemote(entry) && !isEmbedded(entry) }
  if (metadataOnly || !isEmbedded(entry)) return selectedView
  return {
    ...selectedView,
    uri: isNonEmptyString(entry.blobId)
      ? await downloadPhoto(contacts, card, entry)
      : photoUri(storedPhotoData(entry.uri)),
  }
}

/** The photos of a contact as the editor shows them. */
export function contactPhotos(card: JsonObject): ContactPhotoRow[] {
  return photoEntries(card).map(([id, entry]) => ({
    id,
    fingerprint: contactFingerprint(entry),
    remote: isRemote(entry),
    embedded: isEmbedded(entry),
  }))
}

/** The `media` of a card after a photo was added, replaced or removed. Other properties of the photo are kept. */
export function desiredMedia(change: unknown, card: JsonObject): JsonObject | null {
  // Only id and uri are accepted, and a null uri means removal.
  const { id, uri, ...others } = objectOf(change)
  if (!isKey(id) || (uri !== null && typeof uri !== 'string') || Object.keys(others).length > 0) throw invalidPhoto()
  const { [id]: stored, ...media } = objectOf(card.media)
  // Other kinds of media share the same map, so a change to a photo must not overwrite or remove
  // one of them.
  if (stored !== undefined && !(isObject(stored) && stored.kind === 'photo'))
    throw invalidPhoto('This media entry is not a photo.')
  // Removing the last media entry gives null instead of an empty object.
  if (uri === null) return Object.keys(media).length > 0 ? media : null
  // The old blob must go, because readPhoto prefers a blob over the URI and would keep showing the
  // previous picture.
  const { blobId: _, ...entry } = stored ?? {}
  return { ...media, [id]: { ...entry, kind: 'photo', mediaType: photoData(uri).type, uri } }
}

/** Whether a stored photo has the same content as another one. Mail servers may store it as a blob. */
export async function photoMatches(contacts: ContactsJmap, entry: unknown, uri: string): Promise<boolean> {
  if (!isObject(entry) || entry.kind !== 'photo') return false
  // Decoded outside the try block: an invalid wanted photo is an error, while an unreadable stored
  // data URI just doesn't match.
  const photo = photoData(uri)
  if (isNonEmptyString(entry.blobId))
    return photo.bytes.equals(await downloadPhotoBlob(contacts, entry.blobId, photo.type))
  try {
    return storedPhotoData(entry.uri).bytes.equals(photo.bytes)
  } catch {
    return false
  }
}

/** Many programs write a wrong media type, so only the content counts. */
async function downloadPhoto(contacts: ContactsJmap, card: StoredCard, { blobId }: JsonObject) {
  const unavailable = new Failure(403, 'CONTACT_PHOTO_UNAVAILABLE', UNAVAILABLE_FORMAT)
  if (!contacts.connection.session.downloadUrl) throw unavailable
  const bytes = await downloadPhotoBlob(contacts, String(blobId), 'application/octet-stream')
  const type = rasterTypeOf(bytes)
  if (!type) throw unavailable
  const uri = photoUri({ type, bytes })
  // Called only for its checks: it throws if the result breaks the size or format rules for stored
  // photos.
  storedPhotoData(uri)
  // The card is read again after the download, so that a photo isn't returned for a contact that
  // was edited in the meantime.
  const { list } = await contactSnapshot(contacts, [card.id])
  if (contactFingerprint(list) !== contactFingerprint([card]))
    throw new Failure(409, 'CONTACT_CHANGED', 'This contact changed while loading its photo. Refresh it.')
  return uri
}

function downloadPhotoBlob({ connection, accountId }: ContactsJmap, blobId: string, type: string): Promise<Buffer> {
  const blob = { accountId, blobId, type, name: 'contact-photo' }
  return downloadBlob(connection, blob, { limit: CONTACT_PHOTO_LIMIT })
}

async function readCard(contacts: ContactsJmap, id: string): Promise<StoredCard> {
  const { list } = await contactSnapshot(contacts, [id])
  const card = list.find((each) => each.id === id)
  if (!card) throw contactGone()
  return card
}

function photoEntries({ media }: JsonObject): [string, JsonObject][] {
  return entriesOf(media).filter(([, { kind }]) => kind === 'photo')
}

function isEmbedded({ blobId, uri }: JsonObject): boolean {
  return isNonEmptyString(blobId) || (typeof uri === 'string' && uri.startsWith('data:'))
}

function isRemote({ uri }: JsonObject): boolean {
  return typeof uri === 'string' && !uri.startsWith('data:')
}

/**
 * A label of spaces becomes empty, so the second photo is then listed as Photo 2.
 */
function labelOf({ label }: JsonObject): string {
  return typeof label === 'string' ? label.trim().slice(0, MAX_LABEL_LENGTH) : ''
}

function isKey(value: unknown): value is string {
  return isNonEmptyLine(value, MAX_KEY_LENGTH)
}
