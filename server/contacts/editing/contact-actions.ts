import type { AddressBookItem, ContactActionResult, ContactEditorView } from '../../../shared/contacts/contacts.ts'
import { type JsonObject, isObject, asObject, isNonEmptyString } from '../../../shared/lib/json.ts'
import { idsIn } from '../../jmap/responses.ts'
import { CONTACTS } from '../../jmap/capabilities.ts'
import type { JmapConnection } from '../../jmap/connection.ts'
import { isId } from '../../jmap/ids.ts'
import { awaitLater } from '../../jmap/batched-reads.ts'
import { createObject, destroyObject, updateObject, type WriteFailures } from '../../jmap/object-write.ts'
import { Failure } from '../../lib/failure.ts'
import { isRevision } from '../../lib/revision.ts'
import { contactStructure } from '../cards/card-details.ts'
import { cardPatch } from '../cards/card-patch.ts'
import { entryOf } from '../cards/card-rows.ts'
import { ContactsJmap, DELETION_FORBIDDEN, type StoredCard } from '../cards/contacts-jmap.ts'
import { contactFingerprint } from '../cards/fingerprint.ts'
import { contactSnapshot } from '../cards/snapshot.ts'
import { photoMatches } from '../people/contact-photos.ts'
import { contactGone, invalidContact } from '../people/one-contact.ts'
import { desiredFields, desiredMembers } from './desired-card.ts'
import { desiredKeywords } from './desired-details.ts'
import { editable, editableKind, isKeptAs, isSameCard, usesOf } from './editable-card.ts'

const KINDS = ['save', 'delete', 'categories', 'members'] as const
const UID = /^urn:uuid:[0-9a-f-]{36}$/

/** A change whose form is sound; what it wants of the card is checked against the card. */
type CheckedAction = JsonObject & { kind: (typeof KINDS)[number] } & (
    | { id: string; revision: string }
    | { id?: undefined; uid: string }
  )

/** Changes the contacts of one account. */
export class ContactActions {
  readonly #contacts: ContactsJmap

  constructor(connection: JmapConnection, accountId: unknown) {
    this.#contacts = new ContactsJmap(connection, accountId)
    this.#contacts.checkWritable()
  }

  async editor(id: string): Promise<ContactEditorView> {
    if (!isId(id)) throw invalidContact()
    const { list } = await contactSnapshot(this.#contacts, [id])
    const card = list.find((each) => each.id === id)
    if (!card) throw contactGone()
    checkKind(card)
    const uid = isNonEmptyString(card.uid) ? { uid: card.uid } : {}
    return { id, ...uid, revision: contactFingerprint(card), ...editable(card), uses: usesOf(card) }
  }

  /** Creates, changes or deletes one card. Whoever repeats a request after a lost answer finds its result. */
  async save(input: unknown): Promise<ContactActionResult> {
    const action = checkedAction(input)
    // What is wrong in itself is told before anything is read.
    if (action.id === undefined) desiredFields(action, undefined)
    const id = action.id ?? (await this.#createdEarlier(action.uid))
    // Both travel in one request.
    const books = awaitLater(this.#contacts.books())
    const { state, list } = await contactSnapshot(this.#contacts, id === undefined ? [] : [id])
    const card = list.find((each) => each.id === id)
    if (!card) {
      if (action.id === undefined) return this.#create(action, await books)
      if (action.kind === 'delete') return { id: action.id, unchanged: true }
      throw changed()
    }
    checkKind(card)
    if (action.id === undefined && card.uid !== action.uid) throw changed()
    const isCurrent = action.id !== undefined && contactFingerprint(card) === action.revision
    if (action.kind === 'delete') {
      if (!isCurrent) throw changed()
      checkBooks(await books, card, {})
      return this.#written(destroyObject(this.#contacts.connection, this.#at(state), card.id, deletionFailures))
    }
    const wanted = isCurrent ? desiredPatch(action, card) : repeatedPatch(action, card)
    const patch = await this.#withStoredPhoto(action, card, wanted, isCurrent)
    // Before the comparison with what was shown, so that a repeated request finds its own result.
    const isThere = isCurrent ? isSameCard : isKeptAs
    if (isThere(card, { ...card, ...patch })) return { id: card.id, unchanged: true }
    if (!isCurrent) throw changed()
    checkBooks(await books, card, patch)
    const change = { ...cardPatch(card, patch, this.#contacts.isStalwart), updated: timeNow() }
    return this.#written(updateObject(this.#contacts.connection, this.#at(state), card.id, change, updateFailures))
  }

  async #create(action: CheckedAction & { uid?: unknown }, books: AddressBookItem[]) {
    const fields = Object.entries(desiredFields(action, undefined)).filter(([, value]) => value !== null)
    const now = timeNow()
    const times = { created: now, updated: now }
    const fixed = { '@type': 'Card', version: '1.0', uid: action.uid, ...times }
    const card = cardPatch({}, { ...fixed, ...Object.fromEntries(fields) }, this.#contacts.isStalwart)
    checkBooks(books, {}, card)
    return this.#written(createObject(this.#contacts.connection, this.#at(), card, creationFailures))
  }

  /** The card that an earlier attempt at the same new contact has made. */
  async #createdEarlier(uid: string): Promise<string | undefined> {
    const answer = await this.#contacts.call('ContactCard/query', { filter: { uid }, limit: 2 })
    const ids = idsIn(answer, 'Contact details could not load.')
    if (ids.length > 1) throw changed()
    return ids[0]
  }

  /** A picture that landed already counts as the one that was sent, in whatever form the mail server keeps it. */
  async #withStoredPhoto(action: JsonObject, card: StoredCard, patch: JsonObject, isCurrent: boolean) {
    const { photoChange } = action
    if (isCurrent || !isObject(patch.media) || !isObject(photoChange)) return patch
    const { id, uri } = photoChange
    const stored = isObject(card.media) ? card.media[String(id)] : undefined
    if (typeof uri !== 'string' || !(await photoMatches(this.#contacts, stored, uri))) return patch
    return { ...patch, media: { ...patch.media, [String(id)]: stored } }
  }

  #at(state?: string) {
    return { type: 'ContactCard', using: [CONTACTS], accountId: this.#contacts.accountId, state }
  }

  async #written(write: Promise<{ id: string }>): Promise<ContactActionResult> {
    const { id } = await write
    return { id }
  }
}

/** Mail servers do not note when a card was changed, and lists begin with the newest. */
function timeNow(): string {
  return new Date().toISOString().replace(/\.\d+/, '')
}

/** Every address book that holds the card, before or after, has to allow a change. */
function checkBooks(books: AddressBookItem[], card: JsonObject, patch: JsonObject): void {
  const held = [card.addressBookIds, patch.addressBookIds].flatMap((ids) => Object.keys(asObject(ids)))
  if (!held.every((id) => books.some((book) => book.id === id && book.myRights.mayWrite)))
    throw new Failure(403, 'CONTACT_PERMISSION', 'An address book does not allow this contact change.')
}

function desiredPatch(action: CheckedAction, card: StoredCard): JsonObject {
  if (action.kind === 'save') return desiredFields(action, card)
  if (action.kind === 'categories') return { keywords: desiredKeywords(action.categories) }
  const complaint = 'Choose up to 500 distinct members for an existing group. A group cannot contain itself.'
  if (card.kind !== 'group') throw new Failure(400, 'INVALID_GROUP', complaint)
  return { members: desiredMembers(action.members, card, complaint) }
}

/** The same for a card that has changed: the parts of its name and addresses may stand at other places now. */
function repeatedPatch(action: CheckedAction, card: StoredCard): JsonObject {
  const { structuredName, addresses } = action
  const found = (address: unknown) =>
    isObject(address) ? foundAgain(address, entryOf(card.addresses, String(address.id))) : address
  const parts = {
    ...(isObject(structuredName) ? { structuredName: foundAgain(structuredName, card.name) } : {}),
    ...(Array.isArray(addresses) ? { addresses: addresses.map(found) } : {}),
  }
  try {
    return desiredPatch({ ...action, ...parts }, card)
  } catch (error) {
    // It was made for another card.
    throw error instanceof Failure ? changed() : error
  }
}

function foundAgain(edited: JsonObject, stored: unknown): JsonObject {
  if (!Array.isArray(edited.components)) return edited
  const left = contactStructure(stored).components
  const components = edited.components.filter(isObject).map((part) => {
    const place = left.findIndex(({ kind, value }) => kind === part.kind && value === part.value)
    const [source] = place < 0 ? [] : left.splice(place, 1)
    return { ...part, sourceIndex: source?.sourceIndex ?? null }
  })
  return { ...edited, components }
}

function checkedAction(input: unknown): CheckedAction {
  const action = asObject(input)
  const isKnown = KINDS.some((kind) => kind === action.kind)
  const isOnCard = isId(action.id) && isRevision(action.revision)
  const isNew = action.id === undefined && action.kind === 'save' && UID.test(String(action.uid))
  const isSound = isKnown && (isOnCard || isNew) && (action.kind !== 'categories' || Array.isArray(action.categories))
  if (!isSound) throw new Failure(400, 'INVALID_CONTACT', 'Reload this contact before changing it.')
  return action as CheckedAction
}

function checkKind(card: JsonObject): void {
  if (!editableKind(card)) throw new Failure(403, 'CONTACT_KIND', 'This contact type is not supported by this editor.')
}

const failures: WriteFailures = {
  changed,
  noResponse: uncertain,
  rejected: () => rejected('The server rejected this contact change. Your edits are kept here.'),
}
const creationFailures: WriteFailures = {
  ...failures,
  // The mail server's index learns of a new card a little late: the uid is taken by an earlier attempt.
  rejected: (error) => (namesUid(error) ? uncertain() : failures.rejected(error)),
}
const updateFailures: WriteFailures = {
  ...failures,
  // Other programs copy a card with its uid into another address book, and none takes a uid twice.
  rejected: (error) =>
    namesUid(error)
      ? rejected('A chosen address book already has a copy of this contact. Merge the two contacts instead.')
      : failures.rejected(error),
}
const deletionFailures: WriteFailures = {
  ...failures,
  rejected: (error) => (error.type === 'forbidden' ? rejected(DELETION_FORBIDDEN) : failures.rejected(error)),
}

function namesUid({ properties }: JsonObject): boolean {
  return Array.isArray(properties) && properties.includes('uid')
}

function rejected(message: string): Failure {
  return new Failure(403, 'CONTACT_REJECTED', message)
}

function changed(): Failure {
  return new Failure(409, 'CONTACT_CHANGED', 'This contact changed elsewhere. Reload before saving.')
}

function uncertain(): Failure {
  return new Failure(409, 'CONTACT_UNCERTAIN', 'The change could not be confirmed. Retry to check its status.')
}
