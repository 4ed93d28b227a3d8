import { type JsonObject, isObject, asObject, trueKeys } from '../../../shared/lib/json.ts'
import { changesSince } from '../../jmap/changes.ts'
import { batches } from '../../jmap/ids.ts'
import { maxObjectsPerCall } from '../../jmap/limits.ts'
import { pageCursor, type PageStart, readFromCursor } from '../../jmap/paged-read.ts'
import { Failure } from '../../lib/failure.ts'
import { COLLECTIONS, LINKS, SETS } from '../cards/card-members.ts'
import { withPlainEntries } from '../cards/card-patch.ts'
import { type ContactsJmap, DELETION_FORBIDDEN } from '../cards/contacts-jmap.ts'
import { canonicalJson } from '../cards/fingerprint.ts'
import { contactSnapshot } from '../cards/snapshot.ts'
import { isVersion, vcardRows } from '../cards/vcard-rows.ts'
import { withMedia } from '../transfer/contact-export.ts'
import { rowContent } from '../transfer/preserved-rows.ts'
import type { Card } from './merge-plan.ts'

const MOST_CONTACTS = 100_000
const MOST_REFERENCES = 1000
/** Most bytes of the media of one contact. */
const MEDIA_LIMIT = 8_388_608
const LINK_PROPERTIES = ['id', 'uid', 'kind', 'members', 'relatedTo', 'addressBookIds']
/** Maps of which a card must hold exactly the keys that it was sent. */
const MAPS = new Set([...COLLECTIONS, ...LINKS, ...SETS])

interface MergeCards {
  /** The earliest at which any of them was read. */
  state: string
  cards: Card[]
  notFound: Set<string>
}

/** Whole cards. Without ids just the state. */
export async function mergeCards(contacts: ContactsJmap, ids: string[]): Promise<MergeCards> {
  const cards: Card[] = []
  const notFound = new Set<string>()
  let state: string | undefined
  for (const batch of ids.length ? batches(ids, contacts.connection.session.batchSize) : [[]]) {
    const read = await contactSnapshot(contacts, batch)
    state ??= read.state
    const accounted = new Set([...read.list.map(({ id }) => id), ...read.notFound])
    if (accounted.size !== batch.length || !batch.every((id) => accounted.has(id))) throw mergeChanged()
    cards.push(...(read.list as Card[]))
    for (const id of read.notFound) notFound.add(String(id))
  }
  return { state: state!, cards, notFound }
}

/** Every other card of the account that points at one of these. */
export async function referringCards(
  contacts: ContactsJmap,
  uids: ReadonlySet<string>,
  excluded: ReadonlySet<string>,
): Promise<Card[]> {
  if (uids.size === 0) return []
  const found = new Set<string>()
  const limit = maxObjectsPerCall(contacts.connection)
  const read = (place: PageStart) => contacts.page({ filter: {}, place, limit, properties: LINK_PROPERTIES })
  for (let [position, end] = [0, '']; ; ) {
    const page = await (position === 0 ? read({ position }) : readFromCursor(position, end, read, mergeChanged))
    if ((page.total ?? position) > MOST_CONTACTS)
      throw new Failure(
        413,
        'MERGE_DIRECTORY_LIMIT',
        'This directory is too large to verify contact references safely.',
      )
    for (const { id, ...card } of page.cards) if (!excluded.has(id) && pointsAt(card, uids)) found.add(id)
    if (found.size > MOST_REFERENCES)
      throw new Failure(413, 'MERGE_REFERENCE_LIMIT', 'Too many related contacts or groups need updates for one merge.')
    if (page.isLast) break
    end = pageCursor(page.ids, position)
    position += page.ids.length
  }
  const { cards, notFound } = await mergeCards(contacts, [...found])
  if (notFound.size > 0) throw mergeChanged()
  return cards.sort((a, b) => (a.id < b.id ? -1 : 1))
}

/**
 * The present state, when since another one none of these cards has changed, and nobody has come to point at one that
 * is about to go.
 */
export async function stateWithoutReferences(
  contacts: ContactsJmap,
  { since, ids, uids }: { since: string; ids: string[]; uids: ReadonlySet<string> },
): Promise<string | undefined> {
  const most = maxObjectsPerCall(contacts.connection)
  const changes = await changesSince(contacts.call, 'ContactCard', { since, max: most }, mergeChanged)
  if (!changes || changes.hasMoreChanges) return undefined
  const { created, updated, destroyed, newState } = changes
  if ([...created, ...updated, ...destroyed].some((id) => ids.includes(id))) return undefined
  const others = await contacts.cards([...created, ...updated], LINK_PROPERTIES)
  return others.some((card) => pointsAt(card, uids)) ? undefined : newState
}

function pointsAt(card: JsonObject, uids: ReadonlySet<string>): boolean {
  return LINKS.some((name) => isObject(card[name]) && Object.keys(card[name]).some((uid) => uids.has(uid)))
}

/** Refuses cards in an address book that may not be written, and those that leave one from which none may be deleted. */
export async function checkBooks(
  contacts: ContactsJmap,
  cards: readonly Card[],
  leaving: readonly Card[] = [],
): Promise<void> {
  const books = await contacts.books()
  const allows = (right: 'mayWrite' | 'mayDelete', { addressBookIds }: Card) => {
    const ids = trueKeys(addressBookIds)
    return ids.length > 0 && ids.every((id) => books.some((book) => book.id === id && book.myRights[right]))
  }
  if (!cards.every((card) => allows('mayWrite', card)))
    throw new Failure(403, 'MERGE_PERMISSION', 'An affected address book does not allow this merge.')
  // In one's own account the right to delete is about the address books themselves.
  const isShared = contacts.accountId !== contacts.connection.session.primaryContactAccountId
  if (isShared && !leaving.every((card) => allows('mayDelete', card)))
    throw new Failure(403, 'MERGE_PERMISSION', DELETION_FORBIDDEN)
}

/** The card with its pictures and sounds in it. */
export async function portableCard(contacts: ContactsJmap, card: Card): Promise<Card> {
  return (await withMedia(contacts, card, { left: MEDIA_LIMIT })) as Card
}

/**
 * Whether a card has become what it was sent. Mail servers add members inside an entry or the name, and keep of a vCard
 * what its rows say; everything else has to be there, and no further entry.
 */
export async function hasBecome(contacts: ContactsJmap, card: Card | undefined, patch: JsonObject): Promise<boolean> {
  if (!card) return false
  const now = withPlainEntries(await portableCard(contacts, card))
  // Translations, which a merge may leave as they were, decide on the ids of addresses.
  return Object.entries(withPlainEntries({ localizations: card.localizations, ...patch })).every(([name, sent]) => {
    const held = now[name]
    if (MAPS.has(name) && isObject(sent) && Object.keys(sent).length !== Object.keys(asObject(held)).length) return false
    return name === 'vCard' ? holdsVcard(held, sent) : holds(held, sent)
  })
}

function holdsVcard(held: unknown, sent: unknown): boolean {
  const rows = (vCard: unknown) =>
    vcardRows({ vCard })
      .filter((row) => !isVersion(row))
      .map((row) => canonicalJson(rowContent(row)))
  return new Set(rows(sent)).isSubsetOf(new Set(rows(held)))
}

function holds(held: unknown, sent: unknown): boolean {
  if (sent === null || sent === undefined) return held === null || held === undefined
  if (Array.isArray(sent))
    return Array.isArray(held) && held.length === sent.length && sent.every((item, index) => holds(held[index], item))
  if (!isObject(sent)) return held === sent
  return isObject(held) && Object.entries(sent).every(([name, value]) => holds(held[name], value))
}

export function mergeChanged(): Failure {
  return new Failure(
    409,
    'MERGE_CHANGED',
    'Contacts or their references changed. Keep the originals and start a fresh merge review.',
  )
}
