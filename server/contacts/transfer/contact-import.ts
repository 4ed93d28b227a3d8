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
import { readSnapshot } from '../cards/contact-snapshot.ts'
import { contactSummary, SUMMARY_PROPERTIES } from '../cards/contact-summary.ts'
import { ContactsJmap, type StoredCard } from '../cards/contacts-jmap.ts'
import { withOneName } from '../cards/one-name.ts'
import { checkUid, invalidFile, toErrorRecord, validateCard, validateVcard } from './contact-file.ts'
import { deriveUid, findUid, parseVcards } from './parse-vcard.ts'
import { importOperationId, preservedProperties, withOperationId } from './preserved-properties.ts'
import { readContactFile } from './read-contact-file.ts'

const MAX_PREVIEWS = 10
const MAX_COPIES = 200
/** What belongs to a card itself (RFC 9553); mail servers may refuse everything else. */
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

/** What a record says by itself. */
interface ParsedRecord {
  uid: string
  /** The file named none. */
  assignedUid: boolean
  card?: JsonObject & { uid: string }
  /** A vCard, which the mail server has to read. */
  content?: string
  /** It is wanted also when its contact exists. */
  replaces?: boolean
}

/** The cards of the chosen address book that have certain uids. */
interface ExistingCards {
  /** The earliest at which any of them was read. */
  state?: string
  cards: Map<string, StoredCard>
  /** What lists show of those that only other address books have. */
  elsewhere: Map<string, StoredCard>
}

/** Brings the contacts of a file into one account. */
export class ContactImport {
  readonly #contacts: ContactsJmap

  constructor(connection: JmapConnection, accountId: unknown) {
    this.#contacts = new ContactsJmap(connection, accountId)
    this.#contacts.checkWritable()
  }

  prepare(format: unknown, text: unknown): Promise<{ records: ContactImportRecord[] }> {
    return readContactFile(format, text)
  }

  /** What each contact of a file is, and which one it would replace. One that cannot be read keeps no other back. */
  async preview(records: unknown, bookId?: unknown): Promise<{ items: ContactPreviewItem[] }> {
    if (!Array.isArray(records) || records.length === 0 || records.length > MAX_PREVIEWS)
      throw invalidFile('Preview up to ten contacts at a time.')
    const parsedRecords: ReturnType<typeof parseRecord>[] = []
    // Ten contacts that are as large as they may be would keep others waiting.
    for (const record of records) {
      await waitForUserTurn()
      parsedRecords.push(parseRecord(record))
    }
    const uids = parsedRecords.flatMap((each) => ('error' in each ? [] : each.uid))
    const [existingCards, books] = await Promise.all([
      this.#findCards(uids, isInBook(bookId)),
      this.#contacts.readBooks(),
    ])
    // Mail servers find some that lie in what the owner does not share.
    for (const [uid, { addressBookIds }] of existingCards.elsewhere)
      if (!books.some(({ id }) => trueKeys(addressBookIds).includes(id))) existingCards.elsewhere.delete(uid)
    // Each vCard costs one of the few uploads of an hour: one that is there already would cost it for nothing.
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

  /** Writes one contact, once: the card itself says which import it came with. */
  async import(action: unknown): Promise<ContactImportResult> {
    const isValid = isImportAction(action) && (action.mode === 'create' || action.existing !== undefined)
    if (!isValid) throw new Failure(400, 'INVALID_IMPORT', 'Preview this contact before importing it.')
    const newCard = toStorableCard(validateCard(action.card))
    const { bookId, operationId, mode, existing } = action
    const isMatch = existing ? ({ id }: StoredCard) => id === existing.id : isInBook(bookId)
    const [{ state, cards }, books] = await Promise.all([
      this.#findCards([newCard.uid], isMatch),
      this.#contacts.readBooks(),
    ])
    const card = cards.get(newCard.uid)
    if (card && importOperationId(card) === operationId) return { id: card.id, unchanged: true }
    const isPreviewedVersion = card?.id === existing?.id && card && contactFingerprint(card) === existing?.revision
    if (mode === 'create' ? card : !isPreviewedVersion) throw conflict()

    const bookIds = [...new Set([bookId, ...trueKeys(card?.addressBookIds)])]
    if (!bookIds.every((id) => books.some((book) => book.id === id && book.myRights.mayWrite)))
      throw new Failure(403, 'IMPORT_PERMISSION', 'An affected address book does not allow this import.')
    const addressBookIds = Object.fromEntries(bookIds.map((id) => [id, true]))
    return this.#write(state, card, { ...withOperationId(newCard, operationId), addressBookIds })
  }

  async #toPreviewItem(
    { uid: expected, assignedUid }: ParsedRecord,
    source: JsonObject | { error: string } | undefined,
    existingCards: ExistingCards,
    bookId: unknown,
  ): Promise<ContactPreviewItem> {
    if (source && 'error' in source) return { error: String(source.error) }
    const card = source && validateCard(source, expected)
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
   * Looks for all uids at once. Other programs copy cards with their uid into other address books: only the one in the
   * chosen book is meant.
   */
  async #findCards(uids: string[], isMatch: (card: StoredCard) => boolean): Promise<ExistingCards> {
    const conditions = [...new Set(uids)].map((uid) => ({ uid }))
    const [only] = conditions
    if (!only) return { cards: new Map(), elsewhere: new Map() }
    const filter = conditions.length > 1 ? { operator: 'OR', conditions } : only
    const query = { filter, start: { position: 0 }, limit: MAX_COPIES, properties: SUMMARY_PROPERTIES }
    const { cards } = await this.#contacts.readPage(query)
    const byUid = (some: StoredCard[]) => new Map(some.map((card) => [String(card.uid), card]))
    const cardsInBook = cards.filter(isMatch)
    const elsewhere = byUid(cards.filter(({ uid }) => !cardsInBook.some((card) => card.uid === uid)))
    if (cardsInBook.length === 0) return { cards: new Map(), elsewhere }
    const ids = cardsInBook.map(({ id }) => id)
    const { state, list } = await readSnapshot(this.#contacts, ids)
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
      // Programs have fields of their own, which some mail servers refuse with the whole card.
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
    // The mail server itself refuses a second one with its uid.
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
 * A card with how its vCard wrote the entries: the labels of phones, and a birthday without a year, for which phones would
 * show the year 1604. An old version would change all the rest.
 */
function toStorableCard(original: JsonObject & { uid: string }): JsonObject & { uid: string } {
  const { vCard, ...card } = withOneName(original)
  const properties = preservedProperties({ vCard }).filter(
    (row) => Array.isArray(row) && String(row[0]).toLowerCase() !== 'version',
  )
  const convertedProperties = validConversions(card, isObject(vCard) ? vCard.convertedProperties : undefined)
  const hasConversions = Object.keys(convertedProperties).length > 0
  return { ...card, vCard: { ...(hasConversions && { convertedProperties }), properties } }
}

/** Tells which cards lie in an address book, or in any. */
function isInBook(bookId: unknown): (card: StoredCard) => boolean {
  return ({ addressBookIds }) => bookId === undefined || trueKeys(addressBookIds).includes(String(bookId))
}

/** The record with the uid that it names, or that follows from its text. */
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
    const validCard = validateCard(card, derivedUid)
    return { card: validCard, uid: validCard.uid, assignedUid: !(isObject(card) && card.uid) }
  } catch (error) {
    return toErrorRecord(error)
  }
}

/** The mail server names what it will not keep. */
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
  // The mail server's index learns of a new card a little late: it may be this one, whose answer was lost.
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
