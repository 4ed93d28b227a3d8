import { type ContactKind, contactKinds } from '../../../shared/contacts/contacts.ts'
import { type JsonObject, isObject, asObject, trueKeys } from '../../../shared/lib/json.ts'
import { usableAddress } from '../../../shared/mail/mail-address.ts'
import { isId } from '../../jmap/ids.ts'
import { Failure } from '../../lib/failure.ts'
import { type CardRow, entryOf, isRowList, mapOf, singleLine, textOf } from '../cards/card-rows.ts'
import { labelledEntry, plainLabel } from '../cards/entry-label.ts'
import { desiredMedia } from '../people/contact-photos.ts'
import { desiredContactDetails } from './desired-details.ts'
import { desiredContactStructures } from './desired-structures.ts'
import { desiredTranslations } from './desired-translations.ts'
import { editableKind } from './editable-card.ts'

const MOST_BOOKS = 100
const MOST_MEMBERS = 500
/** What an editor row holds of an entry, and the most bytes of it. */
const ROWS = [
  { member: 'emails', value: 'address', longest: 320, hasLabel: true },
  { member: 'phones', value: 'number', longest: 200, hasLabel: true },
  { member: 'organizations', value: 'name', longest: 1000, hasLabel: false },
] as const

/** What a save sets of a card, or of a new one. All that the editor does not show stays as it is stored. */
export function desiredFields(action: JsonObject, stored: JsonObject | undefined): JsonObject {
  const card = stored ?? {}
  const { name, addressBookIds: books, structuredName, addresses, photoChange } = action
  if (!singleLine(name, 1000) || name.trim() === '' || !isBookList(books))
    throw invalidContact('Enter a display name and choose an address book.')
  const kind = desiredKind(action, stored)
  const patch: JsonObject = {
    ...(stored ? {} : { kind }),
    ...(kind === 'group' ? { members: savedMembers(action, card) } : {}),
    name: { ...asObject(card.name), full: name.trim() },
    addressBookIds: mapOf(books.map((id) => [id, true])),
    ...desiredContactDetails(action, card),
    ...desiredContactStructures({ name, structuredName, addresses }, card),
    ...(photoChange === undefined ? {} : { media: desiredMedia(photoChange, card) }),
  }
  if (kind !== 'group')
    for (const row of ROWS) patch[row.member] = desiredEntries(action[row.member], card[row.member], row)
  return { ...patch, ...desiredTranslations({ name, structuredName, addresses }, card, patch) }
}

/** The members of a group as it keeps them. Its own uid can stay in there, but not come in. */
export function desiredMembers(members: unknown, group: JsonObject, complaint: string): JsonObject | null {
  const isNew = (uid: unknown) => uid !== group.uid || trueKeys(group.members).includes(String(uid))
  const isSound =
    Array.isArray(members) &&
    members.length <= MOST_MEMBERS &&
    new Set(members).size === members.length &&
    members.every((uid) => singleLine(uid, 2048) && uid !== '' && isNew(uid))
  if (!isSound) throw new Failure(400, 'INVALID_GROUP', complaint)
  return mapOf(members.map((uid) => [uid, true]))
}

function savedMembers({ members, uid }: JsonObject, card: JsonObject): JsonObject | null {
  const complaint = 'Choose up to 500 distinct group members. A group cannot contain itself.'
  return desiredMembers(members, { uid, ...card }, complaint)
}

function desiredKind({ contactKind }: JsonObject, stored: JsonObject | undefined): ContactKind {
  const kind = stored ? editableKind(stored) : contactKinds.find((known) => known === (contactKind ?? 'individual'))
  if (!kind || (contactKind !== undefined && contactKind !== kind))
    throw new Failure(400, 'INVALID_CONTACT_KIND', 'The contact type cannot be changed in this editor.')
  return kind
}

function desiredEntries(rows: unknown, stored: unknown, { value: key, longest, hasLabel }: (typeof ROWS)[number]) {
  const isStored = ({ id, [key]: value }: CardRow) =>
    isObject(stored) && Object.hasOwn(stored, id) && value === textOf(entryOf(stored, id)[key])
  const isTyped = ({ [key]: value }: CardRow) => singleLine(value, longest) && value.trim() !== ''
  const isLabelled = ({ id, label }: CardRow) =>
    singleLine(label, 100) || (label !== '' && label === plainLabel(textOf(entryOf(stored, id).label)))
  const isSound = (row: CardRow) => (isStored(row) || isTyped(row)) && (!hasLabel || isLabelled(row))
  if (!isRowList(rows) || !rows.every(isSound)) throw invalidContact('Check contact fields and remove empty entries.')
  return mapOf(
    rows.map((row) => {
      const entry = entryOf(stored, row.id)
      const labelled = hasLabel ? relabelled(entry, String(row.label).trim(), key === 'number') : entry
      // Of what is stored, something may be broken, too long or empty, as a company of which a phone knows only the department.
      if (isStored(row)) return [row.id, labelled]
      const value = String(row[key]).trim()
      if (key === 'address' && !usableAddress(value)) throw invalidContact('Enter complete email addresses.')
      return [row.id, { ...labelled, [key]: value }]
    }),
  )
}

/** A label that was only shown in plainer words stays as it is. */
function relabelled(entry: JsonObject, typed: string, isPhone: boolean): JsonObject {
  return plainLabel(textOf(entry.label)) === typed ? entry : labelledEntry(entry, typed, isPhone)
}

function isBookList(value: unknown): value is string[] {
  const isList = Array.isArray(value) && value.length > 0 && value.length <= MOST_BOOKS
  return isList && value.every(isId) && new Set(value).size === value.length
}

function invalidContact(message: string): Failure {
  return new Failure(400, 'INVALID_CONTACT', message)
}
