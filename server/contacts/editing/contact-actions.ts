import type { AddressBookItem, ContactActionResult, ContactEditorView } from '../../../shared/contacts/contacts.ts'
import { isNonEmptyString, isObject, type JsonObject, objectOf } from '../../../shared/lib/json.ts'
import { awaitLater } from '../../jmap/batched-reads.ts'
import { CONTACTS } from '../../jmap/capabilities.ts'
import type { JmapConnection } from '../../jmap/connection.ts'
import { isId } from '../../jmap/ids.ts'
import { createObject, destroyObject, updateObject, type WriteFailures } from '../../jmap/object-write.ts'
import { idsIn } from '../../jmap/responses.ts'
import { Failure } from '../../lib/failure.ts'
import { isRevision } from '../../lib/revision.ts'
import { contactStructure } from '../cards/card-details.ts'
import { entryOf } from '../cards/card-entries.ts'
import { cardPatch } from '../cards/card-patch.ts'
import { contactFingerprint } from '../cards/contact-fingerprint.ts'
import { contactSnapshot } from '../cards/contact-snapshot.ts'
import { ContactsJmap, DELETION_FORBIDDEN, type StoredCard } from '../cards/contacts-jmap.ts'
import { photoMatches } from '../people/contact-photos.ts'
import { contactGone, invalidContact } from '../people/read-contact.ts'
import { desiredFields, desiredMembers } from './desired-card.ts'
import { desiredKeywords } from './desired-details.ts'
import { editable, editableKind, hasSameFields, matchesRequest, usageLabels } from './editable-card.ts'

const KINDS = ['save', 'delete', 'categories', 'members'] as const
const UUID_URN = /^urn:uuid:[0-9a-f-]{36}$/

/** An action in a valid form. Its content is checked later, when the card has been read. */
type ValidAction = JsonObject & { kind: (typeof KINDS)[number] } & (
    | { id: string; revision: string }
    | { id?: undefined; uid: string }
  )

/** Changes the contacts of an account. */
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
    return { id, ...uid, revision: contactFingerprint(card), ...editable(card), uses: usageLabels(card) }
  }

  /**
   * Creates, changes or deletes a contact. If the response to a request was lost, it can be repeated: the second one
   * returns the result of the first.
   */
  async save(input: unknown): Promise<ContactActionResult> {
    const action = validateAction(input)
    // Reject invalid input before the first request.
    if (action.id === undefined) desiredFields(action, undefined)
    const id = action.id ?? (await this.#findCreated(action.uid))
    // Sent in the same request as the reads below.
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
      return this.#resultOf(destroyObject(this.#contacts.connection, this.#target(state), card.id, deletionFailures))
    }
    const requested = isCurrent ? desiredPatch(action, card) : retriedPatch(action, card)
    const patch = await this.#withStoredPhoto(action, card, requested, isCurrent)
    // Checked before the revision, so that a repeated request succeeds although it has changed the card itself.
    const isUnchanged = isCurrent ? hasSameFields : matchesRequest
    if (isUnchanged(card, { ...card, ...patch })) return { id: card.id, unchanged: true }
    if (!isCurrent) throw changed()
    checkBooks(await books, card, patch)
    const change = { ...cardPatch(card, patch, this.#contacts.isStalwart), updated: currentTime() }
    return this.#resultOf(updateObject(this.#contacts.connection, this.#target(state), card.id, change, updateFailures))
  }

  async #create(action: ValidAction & { uid?: unknown }, books: AddressBookItem[]) {
    const fields = Object.entries(desiredFields(action, undefined)).filter(([, value]) => value !== null)
    const now = currentTime()
    const timestamps = { created: now, updated: now }
    const fixed = { '@type': 'Card', version: '1.0', uid: action.uid, ...timestamps }
    const card = cardPatch({}, { ...fixed, ...Object.fromEntries(fields) }, this.#contacts.isStalwart)
    checkBooks(books, {}, card)
    return this.#resultOf(createObject(this.#contacts.connection, this.#target(), card, creationFailures))
  }

  /** The card that an earlier attempt to create the same contact has created. */
  async #findCreated(uid: string): Promise<string | undefined> {
    const response = await this.#contacts.call('ContactCard/query', { filter: { uid }, limit: 2 })
    const ids = idsIn(response, 'Contact details could not load.')
    if (ids.length > 1) throw changed()
    return ids[0]
  }

  /** If the photo of a repeated request is already stored, the patch contains it as the mail server stores it. */
  async #withStoredPhoto(action: JsonObject, card: StoredCard, patch: JsonObject, isCurrent: boolean) {
    const { photoChange } = action
    if (isCurrent || !isObject(patch.media) || !isObject(photoChange)) return patch
    const { id, uri } = photoChange
    const stored = isObject(card.media) ? card.media[String(id)] : undefined
    if (typeof uri !== 'string' || !(await photoMatches(this.#contacts, stored, uri))) return patch
    return { ...patch, media: { ...patch.media, [String(id)]: stored } }
  }

  #target(state?: string) {
    return { type: 'ContactCard', using: [CONTACTS], accountId: this.#contacts.accountId, state }
  }

  async #resultOf(write: Promise<{ id: string }>): Promise<ContactActionResult> {
    const { id } = await write
    return { id }
  }
}

/** Mail servers don't set `updated`, but lists are sorted by it. */
function currentTime(): string {
  return new Date().toISOString().replace(/\.\d+/, '')
}

/** Requires write access to all address books that the card is or will be in. */
function checkBooks(books: AddressBookItem[], card: JsonObject, patch: JsonObject): void {
  const bookIds = [card.addressBookIds, patch.addressBookIds].flatMap((ids) => Object.keys(objectOf(ids)))
  if (!bookIds.every((id) => books.some((book) => book.id === id && book.myRights.mayWrite)))
    throw new Failure(403, 'CONTACT_PERMISSION', 'An address book does not allow this contact change.')
}

function desiredPatch(action: ValidAction, card: StoredCard): JsonObject {
  if (action.kind === 'save') return desiredFields(action, card)
  if (action.kind === 'categories') return { keywords: desiredKeywords(action.categories) }
  const message = 'Choose up to 500 distinct members for an existing group. A group cannot contain itself.'
  if (card.kind !== 'group') throw new Failure(400, 'INVALID_GROUP', message)
  return { members: desiredMembers(action.members, card, message) }
}

/**
 * The patch of a repeated request. The card has changed, so the components of its name and addresses may have other
 * indexes.
 */
function retriedPatch(action: ValidAction, card: StoredCard): JsonObject {
  const { structuredName, addresses } = action
  const withIndexes = (address: unknown) =>
    isObject(address) ? withCurrentIndexes(address, entryOf(card.addresses, String(address.id))) : address
  const parts = {
    ...(isObject(structuredName) ? { structuredName: withCurrentIndexes(structuredName, card.name) } : {}),
    ...(Array.isArray(addresses) ? { addresses: addresses.map(withIndexes) } : {}),
  }
  try {
    return desiredPatch({ ...action, ...parts }, card)
  } catch (error) {
    // The request was made for another version of the card.
    throw error instanceof Failure ? changed() : error
  }
}

function withCurrentIndexes(edited: JsonObject, stored: unknown): JsonObject {
  if (!Array.isArray(edited.components)) return edited
  const remaining = contactStructure(stored).components
  const components = edited.components.filter(isObject).map((part) => {
    const index = remaining.findIndex(({ kind, value }) => kind === part.kind && value === part.value)
    const [source] = index < 0 ? [] : remaining.splice(index, 1)
    return { ...part, sourceIndex: source?.sourceIndex ?? null }
  })
  return { ...edited, components }
}

function validateAction(input: unknown): ValidAction {
  const action = objectOf(input)
  const isKnownKind = KINDS.some((kind) => kind === action.kind)
  const isForCard = isId(action.id) && isRevision(action.revision)
  const isNew = action.id === undefined && action.kind === 'save' && UUID_URN.test(String(action.uid))
  const isValid =
    isKnownKind && (isForCard || isNew) && (action.kind !== 'categories' || Array.isArray(action.categories))
  if (!isValid) throw new Failure(400, 'INVALID_CONTACT', 'Reload this contact before changing it.')
  return action as ValidAction
}

function checkKind(card: JsonObject): void {
  if (!editableKind(card)) throw new Failure(403, 'CONTACT_KIND', 'This contact type is not supported by this editor.')
}

const failures: WriteFailures = {
  changed,
  noResponse: unconfirmed,
  rejected: () => rejected('The server rejected this contact change. Your edits are kept here.'),
}
const creationFailures: WriteFailures = {
  ...failures,
  // An earlier attempt has created the contact, but the index of the mail server doesn't contain it yet.
  rejected: (error) => (isUidConflict(error) ? unconfirmed() : failures.rejected(error)),
}
const updateFailures: WriteFailures = {
  ...failures,
  // Other programs copy contacts, including the uid, to other address books. An address book can't contain the same uid
  // twice.
  rejected: (error) =>
    isUidConflict(error)
      ? rejected('A chosen address book already has a copy of this contact. Merge the two contacts instead.')
      : failures.rejected(error),
}
const deletionFailures: WriteFailures = {
  ...failures,
  rejected: (error) => (error.type === 'forbidden' ? rejected(DELETION_FORBIDDEN) : failures.rejected(error)),
}

function isUidConflict({ properties }: JsonObject): boolean {
  return Array.isArray(properties) && properties.includes('uid')
}

function rejected(message: string): Failure {
  return new Failure(403, 'CONTACT_REJECTED', message)
}

function changed(): Failure {
  return new Failure(409, 'CONTACT_CHANGED', 'This contact changed elsewhere. Reload before saving.')
}

function unconfirmed(): Failure {
  return new Failure(409, 'CONTACT_UNCERTAIN', 'The change could not be confirmed. Retry to check its status.')
}
