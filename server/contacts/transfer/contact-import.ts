import type {
  ContactImportAction,
  ContactImportRecord,
  ContactImportResult,
  ContactPreviewItem,
} from '../../../shared/contacts/contact-files.ts'
import { type JsonObject, isObject, trueKeys } from '../../../shared/lib/json.ts'
import { optional, record } from '../../../shared/lib/record.ts'
import { CONTACTS } from '../../jmap/capabilities.ts'
import type { JmapConnection } from '../../jmap/connection.ts'
import { isId } from '../../jmap/ids.ts'
import { createObject, updateObject, type WriteFailures } from '../../jmap/object-write.ts'
import { memberPatch } from '../../jmap/patches.ts'
import { Failure } from '../../lib/failure.ts'
import { isRevision } from '../../lib/revision.ts'
import { waitForUserTurn } from '../../lib/concurrency.ts'
import { COLLECTIONS, FURTHER_COLLECTIONS, LINKS, SETS } from '../cards/card-members.ts'
import { forOtherPrograms, originsIn, withLabelLines } from '../cards/card-patch.ts'
import { contactSummary, SUMMARY_PROPERTIES } from '../cards/contact-summary.ts'
import { ContactsJmap, type StoredCard } from '../cards/contacts-jmap.ts'
import { canonicalJson, contactFingerprint } from '../cards/fingerprint.ts'
import { withOneName } from '../cards/one-name.ts'
import { asPhoneGroup } from '../cards/phone-groups.ts'
import { contactSnapshot } from '../cards/snapshot.ts'
import { checkedVcard, checkUid, invalidFile, portableInput, recordError } from './contact-file.ts'
import { parseVcards, uidInText, uidOfText } from './parse-vcard.ts'
import { importMarker, preservedRows, withImportMarker } from './preserved-rows.ts'
import { readContactFile } from './read-file.ts'

const MOST_PREVIEWED = 10
const MOST_COPIES = 200
/** What belongs to a card itself (RFC 9553); mail servers may refuse everything else. */
const KNOWN = new Set([
  ...['@type', 'version', 'created', 'kind', 'language', 'prodId', 'uid', 'updated'],
  ...['name', 'speakToAs', 'localizations', 'vCard'],
  ...[COLLECTIONS, FURTHER_COLLECTIONS, LINKS, SETS].flat(),
])

const isImportAction = record<ContactImportAction>({
  bookId: isId,
  operationId: (value): value is string => /^[0-9a-f-]{36}$/.test(String(value)),
  mode: (value): value is ContactImportAction['mode'] => value === 'create' || value === 'replace',
  existing: optional(record<NonNullable<ContactImportAction['existing']>>({ id: isId, revision: isRevision })),
  card: isObject,
})

/** What a record says by itself. */
interface SoundRecord {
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
interface FoundCards {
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
    if (!Array.isArray(records) || records.length === 0 || records.length > MOST_PREVIEWED)
      throw invalidFile('Preview up to ten contacts at a time.')
    const sound: ReturnType<typeof soundRecord>[] = []
    // Ten contacts that are as large as they may be would keep others waiting.
    for (const record of records) {
      await waitForUserTurn()
      sound.push(soundRecord(record))
    }
    const uids = sound.flatMap((each) => ('error' in each ? [] : each.uid))
    const [found, books] = await Promise.all([this.#find(uids, isIn(bookId)), this.#contacts.books()])
    // Mail servers find some that lie in what the owner does not share.
    for (const [uid, { addressBookIds }] of found.elsewhere)
      if (!books.some(({ id }) => trueKeys(addressBookIds).includes(id))) found.elsewhere.delete(uid)
    // Each vCard costs one of the few uploads of an hour: one that is there already would cost it for nothing.
    const isUnread = ({ content, replaces, uid }: SoundRecord) =>
      content !== undefined && (replaces || !(found.cards.has(uid) || found.elsewhere.has(uid)))
    const texts = sound.flatMap((each) => ('error' in each || !isUnread(each) ? [] : each.content!))
    const read = await parseVcards(this.#contacts, texts)
    const items = sound.map(async (each) => {
      if ('error' in each) return each
      await waitForUserTurn()
      const parsed = isUnread(each) ? read[texts.indexOf(each.content!)] : each.card
      return this.#previewed(each, parsed, found, bookId).catch(recordError)
    })
    return { items: await Promise.all(items) }
  }

  /** Writes one contact, once: the card itself says which import it came with. */
  async import(action: unknown): Promise<ContactImportResult> {
    const isSound = isImportAction(action) && (action.mode === 'create' || action.existing !== undefined)
    if (!isSound) throw new Failure(400, 'INVALID_IMPORT', 'Preview this contact before importing it.')
    const wanted = storable(portableInput(action.card))
    const { bookId, operationId, mode, existing } = action
    const isMeant = existing ? ({ id }: StoredCard) => id === existing.id : isIn(bookId)
    const [{ state, cards }, books] = await Promise.all([this.#find([wanted.uid], isMeant), this.#contacts.books()])
    const card = cards.get(wanted.uid)
    if (card && importMarker(card) === operationId) return { id: card.id, unchanged: true }
    const isSame = card?.id === existing?.id && card && contactFingerprint(card) === existing?.revision
    if (mode === 'create' ? card : !isSame) throw conflict()

    const bookIds = [...new Set([bookId, ...trueKeys(card?.addressBookIds)])]
    if (!bookIds.every((id) => books.some((book) => book.id === id && book.myRights.mayWrite)))
      throw new Failure(403, 'IMPORT_PERMISSION', 'An affected address book does not allow this import.')
    const addressBookIds = Object.fromEntries(bookIds.map((id) => [id, true]))
    return this.#write(state, card, { ...withImportMarker(wanted, operationId), addressBookIds })
  }

  async #previewed(
    { uid: expected, assignedUid }: SoundRecord,
    source: JsonObject | { error: string } | undefined,
    found: FoundCards,
    bookId: unknown,
  ): Promise<ContactPreviewItem> {
    if (source && 'error' in source) return { error: String(source.error) }
    const card = source && portableInput(source, expected)
    const uid = card?.uid ?? expected
    const { cards, elsewhere } = uid === expected ? found : await this.#find([uid], isIn(bookId))
    const existing = cards.get(uid)
    const copied = elsewhere.get(uid)
    const { name, emails } = contactSummary(card ?? existing ?? copied!)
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
      ...(copied && { elsewhere: true }),
    }
  }

  /**
   * Looks for all uids at once. Other programs copy cards with their uid into other address books: only the one in the
   * chosen book is meant.
   */
  async #find(uids: string[], isMeant: (card: StoredCard) => boolean): Promise<FoundCards> {
    const conditions = [...new Set(uids)].map((uid) => ({ uid }))
    const [only] = conditions
    if (!only) return { cards: new Map(), elsewhere: new Map() }
    const filter = conditions.length > 1 ? { operator: 'OR', conditions } : only
    const query = { filter, place: { position: 0 }, limit: MOST_COPIES, properties: SUMMARY_PROPERTIES }
    const { cards } = await this.#contacts.page(query)
    const byUid = (some: StoredCard[]) => new Map(some.map((card) => [String(card.uid), card]))
    const chosen = cards.filter(isMeant)
    const elsewhere = byUid(cards.filter(({ uid }) => !chosen.some((card) => card.uid === uid)))
    if (chosen.length === 0) return { cards: new Map(), elsewhere }
    const ids = chosen.map(({ id }) => id)
    const { state, list } = await contactSnapshot(this.#contacts, ids)
    return { state, cards: byUid(list), elsewhere }
  }

  async #write(
    state: string | undefined,
    card: StoredCard | undefined,
    wanted: JsonObject,
  ): Promise<ContactImportResult> {
    try {
      return { id: await this.#written(state, card, wanted) }
    } catch (error) {
      // Programs have fields of their own, which some mail servers refuse with the whole card.
      const leftOut = error instanceof Refused ? error.properties.filter((name) => !KNOWN.has(name)) : []
      if (!(error instanceof Refused) || leftOut.length === 0 || leftOut.length < error.properties.length) throw error
      const rest = Object.fromEntries(Object.entries(wanted).filter(([name]) => KNOWN.has(name)))
      const names = Object.keys(wanted).filter((name) => !KNOWN.has(name))
      return { id: await this.#written(state, card, rest), leftOut: names }
    }
  }

  async #written(state: string | undefined, card: StoredCard | undefined, wanted: JsonObject): Promise<string> {
    const { connection, accountId, isStalwart } = this.#contacts
    const at = { type: 'ContactCard', using: [CONTACTS], accountId }
    const { uid, ...members } = asPhoneGroup(withLabelLines(forOtherPrograms(wanted, isStalwart)))
    // The mail server itself refuses a second one with its uid.
    if (!card) return (await createObject(connection, at, { ...members, uid }, creationFailures)).id
    const { id: _id, uid: _uid, addressBookIds: _books, ...before } = asPhoneGroup(card)
    const gone = Object.fromEntries(Object.keys(before).map((name) => [name, null]))
    return (await updateObject(connection, { ...at, state }, card.id, memberPatch({ ...gone, ...members }), failures)).id
  }
}

/**
 * A card with how its vCard wrote the entries: the labels of phones, and a birthday without a year, for which phones would
 * show the year 1604. An old version would change all the rest.
 */
function storable(given: JsonObject & { uid: string }): JsonObject & { uid: string } {
  const { vCard, ...card } = withOneName(given)
  const rows = preservedRows({ vCard }).filter(
    (row) => Array.isArray(row) && String(row[0]).toLowerCase() !== 'version',
  )
  const convertedProperties = originsIn(card, isObject(vCard) ? vCard.convertedProperties : undefined)
  const isTold = Object.keys(convertedProperties).length > 0
  return { ...card, vCard: { ...(isTold && { convertedProperties }), properties: rows } }
}

/** Tells which cards lie in an address book, or in any. */
function isIn(bookId: unknown): (card: StoredCard) => boolean {
  return ({ addressBookIds }) => bookId === undefined || trueKeys(addressBookIds).includes(String(bookId))
}

/** The record with the uid that it names, or that follows from its text. */
function soundRecord(given: unknown): SoundRecord | { error: string } {
  try {
    if (!isObject(given)) throw invalidFile('Invalid contact record.')
    const { content, card, error, replaces } = given
    if (typeof error === 'string') return { error }
    if (typeof content === 'string') {
      const text = checkedVcard(content)
      const named = uidInText(text)
      const uid = named ?? uidOfText(text)
      checkUid(uid)
      return { content: text, uid, assignedUid: named === undefined, replaces: replaces === true }
    }
    const ownUid = uidOfText(canonicalJson(isObject(card) ? { ...card, media: undefined } : card))
    const portable = portableInput(card, ownUid)
    return { card: portable, uid: portable.uid, assignedUid: !(isObject(card) && card.uid) }
  } catch (error) {
    return recordError(error)
  }
}

/** The mail server names what it will not keep. */
class Refused extends Failure {
  readonly properties: string[]

  constructor(properties: unknown) {
    super(403, 'IMPORT_REJECTED', 'The server rejected this contact. It was not confirmed as imported.')
    this.properties = Array.isArray(properties) ? properties.map(String) : []
  }
}

const failures: WriteFailures = {
  changed: conflict,
  noResponse: uncertain,
  rejected: ({ properties }) => new Refused(properties),
}
const creationFailures: WriteFailures = {
  ...failures,
  // The mail server's index learns of a new card a little late: it may be this one, whose answer was lost.
  rejected: ({ properties }) => {
    const refused = new Refused(properties)
    return refused.properties.includes('uid') ? uncertain() : refused
  },
}

function conflict(): Failure {
  return new Failure(
    409,
    'IMPORT_CONFLICT',
    'This contact changed after the preview. Preview the file again before replacing it.',
  )
}

function uncertain(): Failure {
  return new Failure(
    409,
    'IMPORT_UNCERTAIN',
    'Import status is uncertain. Retry this entry to check it before making another change.',
  )
}
