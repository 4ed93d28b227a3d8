/*
 * Turns the fields that the editor sends for a contact into a patch of card properties, or throws
 * a Failure for invalid input. Name, address books, kind and members are checked here, while
 * details, structured fields, photos and translations come from helpers whose results are spread
 * into the same patch. Entries are rebuilt from the submitted rows on top of the stored ones, so
 * an entry without a row disappears. Translations are worked out last, because they compare the
 * stored card with the finished patch.
 */
import { type ContactKind, contactKinds } from '../../../shared/contacts/contacts.ts'
import { isObject, type JsonObject, objectOf, trueKeys } from '../../../shared/lib/json.ts'
import { isUsableAddress, typedAddresses } from '../../../shared/mail/mail-address.ts'
import { isId } from '../../jmap/ids.ts'
import { Failure } from '../../lib/failure.ts'
import { asString, type EditorRow, entryOf, isRowList, isSingleLine, mapOrNull } from '../cards/card-entries.ts'
import { readableLabel, withLabel } from '../cards/entry-label.ts'
import { desiredMedia } from '../people/contact-photos.ts'
import { desiredContactDetails } from './desired-details.ts'
import { desiredContactStructures } from './desired-structures.ts'
import { desiredTranslations } from './desired-translations.ts'
import { editableKind } from './editable-card.ts'

const MAX_BOOKS = 100
/**
 * The message in membersToSave names this number too, so both have to change together.
 */
const MAX_MEMBERS = 500
/** The property that the editor's rows show of each entry, and its maximum size. */
const ROWS = [
  { property: 'emails', value: 'address', maxBytes: 320, hasLabel: true },
  { property: 'phones', value: 'number', maxBytes: 200, hasLabel: true },
  { property: 'organizations', value: 'name', maxBytes: 1000, hasLabel: false },
] as const

/** The properties that a save sets. Whatever the editor doesn't show is kept. */
export function desiredFields(action: JsonObject, stored: JsonObject | undefined): JsonObject {
  const card = stored ?? {}
  const { name, addressBookIds: books, structuredName, addresses, photoChange } = action
  // The type checks come first because trim needs a string, and the later lines rely on books
  // being a list of distinct ids.
  if (!isSingleLine(name, 1000) || name.trim() === '' || !isBookList(books))
    throw invalidContact('Enter a display name and choose an address book.')
  const kind = desiredKind(action, stored)
  // The order of the spreads matters. If structuredName was sent, desiredContactStructures returns
  // a name of its own, which replaces the one built here from the stored name and the new full
  // text.
  const patch: JsonObject = {
    ...(stored ? {} : { kind }),
    ...(kind === 'group' ? { members: membersToSave(action, card) } : {}),
    name: { ...objectOf(card.name), full: name.trim() },
    addressBookIds: mapOrNull(books.map((id) => [id, true])),
    ...desiredContactDetails(action, card),
    ...desiredContactStructures({ name, structuredName, addresses }, card),
    ...(photoChange === undefined ? {} : { media: desiredMedia(photoChange, card) }),
  }
  if (kind !== 'group')
    for (const row of ROWS) patch[row.property] = desiredEntries(action[row.property], card[row.property], row)
  return { ...patch, ...desiredTranslations({ name, structuredName, addresses }, card, patch) }
}

/** The `members` of a group. It can't be added to itself, but if it already is a member, it may stay one. */
export function desiredMembers(members: unknown, group: JsonObject, message: string): JsonObject | null {
  // For a group with the uid 'band', the member 'band' passes only if its stored members already
  // contain it.
  const isNew = (uid: unknown) => uid !== group.uid || trueKeys(group.members).includes(String(uid))
  const isValid =
    Array.isArray(members) &&
    members.length <= MAX_MEMBERS &&
    new Set(members).size === members.length &&
    members.every((uid) => isSingleLine(uid, 2048) && uid !== '' && isNew(uid))
  if (!isValid) throw new Failure(400, 'INVALID_GROUP', message)
  return mapOrNull(members.map((uid) => [uid, true]))
}

/**
 * The stored uid wins over the one in the request, which counts only for a new group, whose card
 * is still empty.
 */
function membersToSave({ members, uid }: JsonObject, card: JsonObject): JsonObject | null {
  const message = 'Choose up to 500 distinct group members. A group cannot contain itself.'
  return desiredMembers(members, { uid, ...card }, message)
}

function desiredKind({ contactKind }: JsonObject, stored: JsonObject | undefined): ContactKind {
  // A stored card of a kind that the editor doesn't support gives undefined here and is refused
  // below. A new card without a contactKind becomes an individual.
  const kind = stored ? editableKind(stored) : contactKinds.find((each) => each === (contactKind ?? 'individual'))
  if (!kind || (contactKind !== undefined && contactKind !== kind))
    throw new Failure(400, 'INVALID_CONTACT_KIND', 'The contact type cannot be changed in this editor.')
  return kind
}

function desiredEntries(rows: unknown, stored: unknown, { value: key, maxBytes, hasLabel }: (typeof ROWS)[number]) {
  // An organization stored without a name equals a row with the name '', so it passes, while a new
  // row with the same empty name fails here and in isTyped.
  const isStored = ({ id, [key]: value }: EditorRow) =>
    isObject(stored) && Object.hasOwn(stored, id) && value === asString(entryOf(stored, id)[key])
  const isTyped = ({ [key]: value }: EditorRow) => isSingleLine(value, maxBytes) && value.trim() !== ''
  const isLabeled = ({ id, label }: EditorRow) =>
    isSingleLine(label, 100) || (label !== '' && label === readableLabel(asString(entryOf(stored, id).label)))
  const isValid = (row: EditorRow) => (isStored(row) || isTyped(row)) && (!hasLabel || isLabeled(row))
  if (!isRowList(rows) || !rows.every(isValid)) throw invalidContact('Check contact fields and remove empty entries.')
  return mapOrNull(
    rows.map((row) => {
      const entry = entryOf(stored, row.id)
      // This is done before the check for stored values, so a new label is saved even if the
      // number or address is the same.
      const relabeledEntry = hasLabel ? withTypedLabel(entry, String(row.label).trim(), key === 'number') : entry
      // Stored values are kept even if they are invalid, too long or empty. An organization without a name is one
      // example: phones create it if somebody enters only a department.
      if (isStored(row)) return [row.id, relabeledEntry]
      const text = String(row[key])
      return [row.id, { ...relabeledEntry, [key]: key === 'address' ? typedAddress(text) : text.trim() }]
    }),
  )
}

function typedAddress(text: string): string {
  const [address = '', ...others] = typedAddresses(text)
  if (!isUsableAddress(address) || others.length > 0) throw invalidContact('Enter complete email addresses.')
  return address
}

/** A label that the editor has only displayed in a readable form is unchanged. */
function withTypedLabel(entry: JsonObject, typed: string, isPhone: boolean): JsonObject {
  // The entry is returned as it is, so a stored '_$!<Mobile>!$_' that was displayed as Mobile
  // keeps its form.
  return readableLabel(asString(entry.label)) === typed ? entry : withLabel(entry, typed, isPhone)
}

function isBookList(value: unknown): value is string[] {
  const isList = Array.isArray(value) && value.length > 0 && value.length <= MAX_BOOKS
  return isList && value.every(isId) && new Set(value).size === value.length
}

function invalidContact(message: string): Failure {
  return new Failure(400, 'INVALID_CONTACT', message)
}
