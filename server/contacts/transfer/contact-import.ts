import type {
  ContactImportAction,
  ContactImportRecord,
  ContactImportResult,
  ContactPreviewItem,
} from '../../../shared/contacts/contact-files.ts'
import { isObject, type JsonObject, trueKeys } from '../../../shared/lib/json.ts'
import { optional, record } from '../../../shared/lib/record.ts'
import { CONTACTS } from '../../jmap/capabilities.ts'
import type { JmapConnection } from '../../jmap/connection.ts'
import { isId } from '../../jmap/ids.ts'
import { createObject, updateObject, type WriteFailures } from '../../jmap/object-write.ts'
import { memberPatch } from '../../jmap/patches.ts'
import { waitForUserTurn } from '../../lib/concurrency.ts'
import { Failure } from '../../lib/failure.ts'
import { isRevision } from '../../lib/revision.ts'
import { toAppleGroup } from '../cards/apple-groups.ts'
import { toCompatibleCard, validConversions, withLabelProperties } from '../cards/card-patch.ts'
import { COLLECTIONS, LATER_COLLECTIONS, SETS, UID_MAPS } from '../cards/card-properties.ts'
import { contactFingerprint, fingerprintJson } from '../cards/contact-fingerprint.ts'
import { contactSnapshot } from '../cards/contact-snapshot.ts'
import { contactSummary, SUMMARY_PROPERTIES } from '../cards/contact-summary.ts'
import { ContactsJmap, type StoredCard } from '../cards/contacts-jmap.ts'
import { withOneName } from '../cards/one-name.ts'
import { checkUid, invalidFile, portableInput, toErrorRecord, validateVcard } from './contact-file.ts'
import { deriveUid, findUid, parseVcards } from './parse-vcard.ts'
import { importMarker, preservedProperties, withImportMarker } from './preserved-properties.ts'
import { readContactFile } from './read-contact-file.ts'

const MAX_PREVIEWS = 10
const MAX_COPIES = 200
/** The standard properties of a card (RFC 9553). Mail servers may reject others. */
const CARD_PROPERTIES = new Set([
  ...['@type', 'version', 'created', 'kind', 'language', 'prodId', 'uid', 'updated'],
  ...['name', 'speakToAs', 'localizations', 'vCard'],
  ...[COLLECTIONS, LATER_COLLECTIONS, UID_MAPS, SETS].flat(),
])

const isImportAction = record<ContactImportAction>({
  bookId: isId,
  operationId: (value): value is string => /^[0-9a-f-]{36}$/.test(String(value)),
  mode: (value): value is ContactImportAction['mode'] => value === 'create' || value === 'replace',
  existing: optional(record<NonNullable<ContactImportAction['existing']>>({ id: isId, revision: isRevision })),
  card: isObject,
})

/** A contact of the file before the mail server is involved. */
interface ParsedRecord {
  uid: string
  /** Whether the file contains no uid for it. */
  assignedUid: boolean
  card?: JsonObject & { uid: string }
  /** A vCard that the mail server has to convert. */
  content?: string
  /** Whether the user wants to replace the existing contact. */
  replaces?: boolean
}

/** The cards that already have the uids of imported contacts. */
interface ExistingCards {
  /** The earliest state at which any of the cards was read. */
  state?: string
  cards: Map<string, StoredCard>
  /** Summaries of cards that are only in other address books. */
  elsewhere: Map<string, StoredCard>
}

/** Imports the contacts of a file into an account. */
export class ContactImport {
  readonly #contacts: ContactsJmap

  constructor(connection: JmapConnection, accountId: unknown) {
    this.#contacts = new ContactsJmap(connection, accountId)
    this.#contacts.checkWritable()
  }

  prepare(format: unknown, text: unknown): Promise<{ records: ContactImportRecord[] }> {
    return readContactFile(format, text)
  }

  /**
   * Shows the contacts of a file and which existing ones they would replace. An invalid contact doesn't affect the
   * others.
   */
  async preview(records: unknown, bookId?: unknown): Promise<{ items: ContactPreviewItem[] }> {
    if (!Array.isArray(records) || records.length === 0 || records.length > MAX_PREVIEWS)
      throw invalidFile('Preview up to ten contacts at a time.')
    const parsedRecords: ReturnType<typeof parseRecord>[] = []
    // Ten contacts of the maximum size would block the server for a moment, so other users get their turn in between.
    for (const record of records) {
      await waitForUserTurn()
      parsedRecords.push(parseRecord(record))
    }
    const uids = parsedRecords.flatMap((each) => ('error' in each ? [] : each.uid))
    const [existingCards, books] = await Promise.all([this.#findCards(uids, isInBook(bookId)), this.#contacts.books()])
    // Mail servers also find contacts in address books that the owner doesn't share.
    for (const [uid, { addressBookIds }] of existingCards.elsewhere)
      if (!books.some(({ id }) => trueKeys(addressBookIds).includes(id))) existingCards.elsewhere.delete(uid)
    // Mail servers allow only a few uploads per hour. Parsing a vCard costs one, so it is avoided for contacts that
    // already exist.
    const needsParsing = ({ content, replaces, uid }: ParsedRecord) =>
      content !== undefined && (replaces || !(existingCards.cards.has(uid) || existingCards.elsewhere.has(uid)))
    const texts = parsedRecords.flatMap((each) => ('error' in each || !needsParsing(each) ? [] : each.content!))
    const parsedCards = await parseVcards(this.#contacts, texts)
    const items = parsedRecords.map(async (each) => {
      if ('error' in each) return each
      await waitForUserTurn()
      const source = needsParsing(each) ? parsedCards[texts.indexOf(each.content!)] : each.card
      return this.#toPreviewItem(each, source, existingCards, bookId).catch(toErrorRecord)
    })
    return { items: await Promise.all(items) }
  }

  /**
   * Imports a contact. The card contains the id of the operation, so that a repeated request doesn't import it again.
   */
  async import(action: unknown): Promise<ContactImportResult> {
    const isValid = isImportAction(action) && (action.mode === 'create' || action.existing !== undefined)
    if (!isValid) throw new Failure(400, 'INVALID_IMPORT', 'Preview this contact before importing it.')
    const newCard = toStorableCard(portableInput(action.card))
    const { bookId, operationId, mode, existing } = action
    const isMatch = existing ? ({ id }: StoredCard) => id === existing.id : isInBook(bookId)
    const [{ state, cards }, books] = await Promise.all([
      this.#findCards([newCard.uid], isMatch),
      this.#contacts.books(),
    ])
    const card = cards.get(newCard.uid)
    if (card && importMarker(card) === operationId) return { id: card.id, unchanged: true }
    const isPreviewedVersion = card?.id === existing?.id && card && contactFingerprint(card) === existing?.revision
    if (mode === 'create' ? card : !isPreviewedVersion) throw conflict()

    const bookIds = [...new Set([bookId, ...trueKeys(card?.addressBookIds)])]
    if (!bookIds.every((id) => books.some((book) => book.id === id && book.myRights.mayWrite)))
      throw new Failure(403, 'IMPORT_PERMISSION', 'An affected address book does not allow this import.')
    const addressBookIds = Object.fromEntries(bookIds.map((id) => [id, true]))
    return this.#write(state, card, { ...withImportMarker(newCard, operationId), addressBookIds })
  }

  async #toPreviewItem(
    { uid: expected, assignedUid }: ParsedRecord,
    source: JsonObject | { error: string } | undefined,
    existingCards: ExistingCards,
    bookId: unknown,
  ): Promise<ContactPreviewItem> {
    if (source && 'error' in source) return { error: String(source.error) }
    const card = source && portableInput(source, expected)
    const uid = card?.uid ?? expected
    const { cards, elsewhere } = uid === expected ? existingCards : await this.#findCards([uid], isInBook(bookId))
    const existing = cards.get(uid)
    const copyElsewhere = elsewhere.get(uid)
    const { name, emails } = contactSummary(card ?? existing ?? copyElsewhere!)
    return {
      card,
      uid,
      name,
      email: emails[0]?.address ?? '',
      operationId: crypto.randomUUID(),
      assignedUid,
      existing: existing
        ? { id: existing.id, name: contactSummary(existing).name, revision: contactFingerprint(existing) }
        : null,
      ...(copyElsewhere && { elsewhere: true }),
    }
  }

  /**
   * Finds cards by uid. There can be several with the same uid, because other programs copy contacts to other address
   * books. Only the one in the selected address book counts as existing.
   */
  async #findCards(uids: string[], isMatch: (card: StoredCard) => boolean): Promise<ExistingCards> {
    const conditions = [...new Set(uids)].map((uid) => ({ uid }))
    const [only] = conditions
    if (!only) return { cards: new Map(), elsewhere: new Map() }
    const filter = conditions.length > 1 ? { operator: 'OR', conditions } : only
    const query = { filter, start: { position: 0 }, limit: MAX_COPIES, properties: SUMMARY_PROPERTIES }
    const { cards } = await this.#contacts.readPage(query)
    const byUid = (list: StoredCard[]) => new Map(list.map((card) => [String(card.uid), card]))
    const cardsInBook = cards.filter(isMatch)
    const elsewhere = byUid(cards.filter(({ uid }) => !cardsInBook.some((card) => card.uid === uid)))
    if (cardsInBook.length === 0) return { cards: new Map(), elsewhere }
    const ids = cardsInBook.map(({ id }) => id)
    const { state, list } = await contactSnapshot(this.#contacts, ids)
    return { state, cards: byUid(list), elsewhere }
  }

  async #write(
    state: string | undefined,
    card: StoredCard | undefined,
    newCard: JsonObject,
  ): Promise<ContactImportResult> {
    try {
      return { id: await this.#save(state, card, newCard) }
    } catch (error) {
      // Some mail servers reject a card if it has properties that are not part of the standard.
      const leftOut =
        error instanceof RejectedContact ? error.properties.filter((name) => !CARD_PROPERTIES.has(name)) : []
      if (!(error instanceof RejectedContact) || leftOut.length === 0 || leftOut.length < error.properties.length)
        throw error
      const standardProperties = Object.fromEntries(
        Object.entries(newCard).filter(([name]) => CARD_PROPERTIES.has(name)),
      )
      const names = Object.keys(newCard).filter((name) => !CARD_PROPERTIES.has(name))
      return { id: await this.#save(state, card, standardProperties), leftOut: names }
    }
  }

  async #save(state: string | undefined, card: StoredCard | undefined, newCard: JsonObject): Promise<string> {
    const { connection, accountId, isStalwart } = this.#contacts
    const target = { type: 'ContactCard', using: [CONTACTS], accountId }
    const { uid, ...properties } = toAppleGroup(withLabelProperties(toCompatibleCard(newCard, isStalwart)))
    // The mail server rejects a second card with the same uid.
    if (!card) return (await createObject(connection, target, { ...properties, uid }, creationFailures)).id
    const { id: _id, uid: _uid, addressBookIds: _books, ...before } = toAppleGroup(card)
    const removedProperties = Object.fromEntries(Object.keys(before).map((name) => [name, null]))
    return (
      await updateObject(
        connection,
        { ...target, state },
        card.id,
        memberPatch({ ...removedProperties, ...properties }),
        failures,
      )
    ).id
  }
}

/**
 * Keeps the `convertedProperties` of a card. They contain the labels of phones, and mark birthdays without a year, for
 * which phones would otherwise show the year 1604. The version is removed, because the mail server would convert the
 * card to it.
 */
function toStorableCard(original: JsonObject & { uid: string }): JsonObject & { uid: string } {
  const { vCard, ...card } = withOneName(original)
  const properties = preservedProperties({ vCard }).filter(
    (property) => Array.isArray(property) && String(property[0]).toLowerCase() !== 'version',
  )
  const convertedProperties = validConversions(card, isObject(vCard) ? vCard.convertedProperties : undefined)
  const hasConversions = Object.keys(convertedProperties).length > 0
  return { ...card, vCard: { ...(hasConversions && { convertedProperties }), properties } }
}

/** Returns a function that checks whether a card is in the address book, or in any if it is undefined. */
function isInBook(bookId: unknown): (card: StoredCard) => boolean {
  return ({ addressBookIds }) => bookId === undefined || trueKeys(addressBookIds).includes(String(bookId))
}

/** Validates a record. If it contains no uid, one is derived from its content. */
function parseRecord(value: unknown): ParsedRecord | { error: string } {
  try {
    if (!isObject(value)) throw invalidFile('Invalid contact record.')
    const { content, card, error, replaces } = value
    if (typeof error === 'string') return { error }
    if (typeof content === 'string') {
      const text = validateVcard(content)
      const uidInFile = findUid(text)
      const uid = uidInFile ?? deriveUid(text)
      checkUid(uid)
      return { content: text, uid, assignedUid: uidInFile === undefined, replaces: replaces === true }
    }
    const derivedUid = deriveUid(fingerprintJson(isObject(card) ? { ...card, media: undefined } : card))
    const validCard = portableInput(card, derivedUid)
    return { card: validCard, uid: validCard.uid, assignedUid: !(isObject(card) && card.uid) }
  } catch (error) {
    return toErrorRecord(error)
  }
}

/** The mail server reports the properties that it doesn't accept. */
class RejectedContact extends Failure {
  readonly properties: string[]

  constructor(properties: unknown) {
    super(403, 'IMPORT_REJECTED', 'The server rejected this contact. It was not confirmed as imported.')
    this.properties = Array.isArray(properties) ? properties.map(String) : []
  }
}

const failures: WriteFailures = {
  changed: conflict,
  noResponse: unconfirmed,
  rejected: ({ properties }) => new RejectedContact(properties),
}
const creationFailures: WriteFailures = {
  ...failures,
  // An earlier attempt may have created the contact, but the index of the mail server doesn't contain it yet.
  rejected: ({ properties }) => {
    const rejection = new RejectedContact(properties)
    return rejection.properties.includes('uid') ? unconfirmed() : rejection
  },
}

function conflict(): Failure {
  return new Failure(
    409,
    'IMPORT_CONFLICT',
    'This contact changed after the preview. Preview the file again before replacing it.',
  )
}

function unconfirmed(): Failure {
  return new Failure(
    409,
    'IMPORT_UNCERTAIN',
    'Import status is uncertain. Retry this entry to check it before making another change.',
  )
}
