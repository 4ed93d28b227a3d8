import { isObject, type JsonObject, objectOf, trueKeys } from '../../../shared/lib/json.ts'
import { changesSince } from '../../jmap/changes.ts'
import { batches } from '../../jmap/ids.ts'
import { maxObjectsPerCall } from '../../jmap/limits.ts'
import { type PageStart, pageCursor, readFromCursor } from '../../jmap/paged-read.ts'
import { Failure } from '../../lib/failure.ts'
import { canonicalJson } from '../../lib/revision.ts'
import { withCompatibleEntries } from '../cards/card-patch.ts'
import { COLLECTIONS, SETS, UID_MAPS } from '../cards/card-properties.ts'
import { contactSnapshot } from '../cards/contact-snapshot.ts'
import { type ContactsJmap, DELETION_FORBIDDEN } from '../cards/contacts-jmap.ts'
import { isVersion, vcardProperties } from '../cards/vcard-properties.ts'
import { embedMedia } from '../transfer/contact-export.ts'
import { propertyContent } from '../transfer/preserved-properties.ts'
import type { Card } from './merge-plan.ts'

const MAX_CONTACTS = 100_000
const MAX_REFERENCES = 1000
/** Per contact. */
const MAX_MEDIA_BYTES = 8_388_608
const LINK_PROPERTIES = ['id', 'uid', 'kind', 'members', 'relatedTo', 'addressBookIds']
/** Maps that must have exactly the keys that were sent. */
const EXACT_MAPS = new Set([...COLLECTIONS, ...UID_MAPS, ...SETS])

interface MergeCards {
  /** The earliest state at which any of the cards was read. */
  state: string
  cards: Card[]
  notFound: Set<string>
}

/** Reads complete cards. Without ids, only the state is read. */
export async function readMergeCards(contacts: ContactsJmap, ids: string[]): Promise<MergeCards> {
  const cards: Card[] = []
  const notFound = new Set<string>()
  let state: string | undefined
  for (const batch of ids.length ? batches(ids, contacts.connection.session.batchSize) : [[]]) {
    const snapshot = await contactSnapshot(contacts, batch)
    state ??= snapshot.state
    const reportedIds = new Set([...snapshot.list.map(({ id }) => id), ...snapshot.notFound])
    if (reportedIds.size !== batch.length || !batch.every((id) => reportedIds.has(id))) throw mergeChanged()
    cards.push(...(snapshot.list as Card[]))
    for (const id of snapshot.notFound) notFound.add(String(id))
  }
  return { state: state!, cards, notFound }
}

/** Finds all other cards in the account that refer to one of these uids. */
export async function findReferringCards(
  contacts: ContactsJmap,
  uids: ReadonlySet<string>,
  excludedIds: ReadonlySet<string>,
): Promise<Card[]> {
  if (uids.size === 0) return []
  const ids = new Set<string>()
  const limit = maxObjectsPerCall(contacts.connection)
  const read = (start: PageStart) => contacts.readPage({ filter: {}, start, limit, properties: LINK_PROPERTIES })
  for (let [position, cursor] = [0, '']; ; ) {
    const page = await (position === 0 ? read({ position }) : readFromCursor(position, cursor, read, mergeChanged))
    if ((page.total ?? position) > MAX_CONTACTS)
      throw new Failure(
        413,
        'MERGE_DIRECTORY_LIMIT',
        'This directory is too large to verify contact references safely.',
      )
    for (const { id, ...card } of page.cards) if (!excludedIds.has(id) && refersTo(card, uids)) ids.add(id)
    if (ids.size > MAX_REFERENCES)
      throw new Failure(413, 'MERGE_REFERENCE_LIMIT', 'Too many related contacts or groups need updates for one merge.')
    if (page.isLast) break
    cursor = pageCursor(page.ids, position)
    position += page.ids.length
  }
  const { cards, notFound } = await readMergeCards(contacts, [...ids])
  if (notFound.size > 0) throw mergeChanged()
  return cards.sort((a, b) => (a.id < b.id ? -1 : 1))
}

/**
 * Returns the current state if the changes since an earlier one don't affect the merge: none of its cards has changed,
 * and no other card refers to a contact that will be removed. Otherwise returns undefined.
 */
export async function stateIfUnaffected(
  contacts: ContactsJmap,
  { since, ids, uids }: { since: string; ids: string[]; uids: ReadonlySet<string> },
): Promise<string | undefined> {
  const limit = maxObjectsPerCall(contacts.connection)
  const changes = await changesSince(contacts.call, 'ContactCard', { since, max: limit }, mergeChanged)
  if (!changes || changes.hasMoreChanges) return undefined
  const { created, updated, destroyed, newState } = changes
  if ([...created, ...updated, ...destroyed].some((id) => ids.includes(id))) return undefined
  const others = await contacts.readCards([...created, ...updated], LINK_PROPERTIES)
  return others.some((card) => refersTo(card, uids)) ? undefined : newState
}

function refersTo(card: JsonObject, uids: ReadonlySet<string>): boolean {
  return UID_MAPS.some((name) => isObject(card[name]) && Object.keys(card[name]).some((uid) => uids.has(uid)))
}

/** Checks the rights for all address books that the merge changes, or from which it removes contacts. */
export async function checkBooks(
  contacts: ContactsJmap,
  cards: readonly Card[],
  removedCards: readonly Card[] = [],
): Promise<void> {
  const books = await contacts.books()
  const allows = (right: 'mayWrite' | 'mayDelete', { addressBookIds }: Card) => {
    const ids = trueKeys(addressBookIds)
    return ids.length > 0 && ids.every((id) => books.some((book) => book.id === id && book.myRights[right]))
  }
  if (!cards.every((card) => allows('mayWrite', card)))
    throw new Failure(403, 'MERGE_PERMISSION', 'An affected address book does not allow this merge.')
  // In the user's own account, `mayDelete` is only about the address book itself.
  const isShared = contacts.accountId !== contacts.connection.session.primaryContactAccountId
  if (isShared && !removedCards.every((card) => allows('mayDelete', card)))
    throw new Failure(403, 'MERGE_PERMISSION', DELETION_FORBIDDEN)
}

/** Embeds photos and sounds in the card. */
export async function withEmbeddedMedia(contacts: ContactsJmap, card: Card): Promise<Card> {
  return (await embedMedia(contacts, card, { left: MAX_MEDIA_BYTES })) as Card
}

/**
 * Whether a card contains the changes that were sent. Mail servers may add properties to the name or to an entry, and
 * keep only the content of vCard properties. Everything else must be equal, without additional entries.
 */
export async function isUpdated(contacts: ContactsJmap, card: Card | undefined, patch: JsonObject): Promise<boolean> {
  if (!card) return false
  const current = withCompatibleEntries(await withEmbeddedMedia(contacts, card))
  // Translations affect the ids of addresses, but the patch doesn't contain them if the merge doesn't change them.
  return Object.entries(withCompatibleEntries({ localizations: card.localizations, ...patch })).every(
    ([name, sent]) => {
      const storedValue = current[name]
      if (
        EXACT_MAPS.has(name) &&
        isObject(sent) &&
        Object.keys(sent).length !== Object.keys(objectOf(storedValue)).length
      )
        return false
      return name === 'vCard' ? containsVcard(storedValue, sent) : contains(storedValue, sent)
    },
  )
}

function containsVcard(stored: unknown, sent: unknown): boolean {
  const comparableProperties = (vCard: unknown) =>
    vcardProperties({ vCard })
      .filter((property) => !isVersion(property))
      .map((property) => canonicalJson(propertyContent(property)))
  return new Set(comparableProperties(sent)).isSubsetOf(new Set(comparableProperties(stored)))
}

function contains(stored: unknown, sent: unknown): boolean {
  if (sent === null || sent === undefined) return stored === null || stored === undefined
  if (Array.isArray(sent))
    return (
      Array.isArray(stored) &&
      stored.length === sent.length &&
      sent.every((item, index) => contains(stored[index], item))
    )
  if (!isObject(sent)) return stored === sent
  return isObject(stored) && Object.entries(sent).every(([name, value]) => contains(stored[name], value))
}

export function mergeChanged(): Failure {
  return new Failure(
    409,
    'MERGE_CHANGED',
    'Contacts or their references changed. Keep the originals and start a fresh merge review.',
  )
}
