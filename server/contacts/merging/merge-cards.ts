import { type JsonObject, object, text, whole } from '../../../shared/json.ts'
import { foundObjects } from '../../jmap/answers.ts'
import { Failure } from '../../jmap/failure.ts'
import { batches } from '../../jmap/ids.ts'
import { fromAnswer } from '../../jmap/joint-reads.ts'
import { mostObjects } from '../../jmap/limits.ts'
import { COLLECTIONS, LINKS, SETS } from '../cards/card-members.ts'
import type { ContactsJmap } from '../cards/contacts-jmap.ts'
import { canonicalJson } from '../cards/fingerprint.ts'
import { contactSnapshot } from '../cards/snapshot.ts'
import { withMedia } from '../transfer/contact-export.ts'
import { preservedRows, rowContent } from '../transfer/preserved-rows.ts'
import type { Card } from './merge-plan.ts'
import { isTextId } from './recovery-plan.ts'

const MOST_CONTACTS = 100_000
const MOST_REFERENCES = 1000
/** Most bytes of the media of one contact. */
const MEDIA_LIMIT = 8_388_608
const LINK_PROPERTIES = ['id', 'uid', 'kind', 'members', 'relatedTo', 'addressBookIds']
/** Maps of which a card must hold exactly the keys that it was sent. */
const MAPS = new Set([...COLLECTIONS, ...LINKS, ...SETS])

interface CardsAtOnce {
  state: string
  cards: Card[]
  notFound: Set<string>
}

/** Whole cards, all in one state. Without ids just the state. */
export async function cardsAtOnce(contacts: ContactsJmap, ids: string[]): Promise<CardsAtOnce> {
  const cards: Card[] = []
  const notFound = new Set<string>()
  let state: string | undefined
  for (const batch of ids.length ? batches(ids, contacts.connection.session.batchSize) : [[]]) {
    const read = await contactSnapshot(contacts, batch)
    state ??= read.state
    const listed = read.list.map(({ id }) => id)
    const accounted = new Set([...listed, ...read.notFound])
    const isWhole =
      read.state === state &&
      accounted.size === listed.length + read.notFound.length &&
      accounted.size === batch.length &&
      batch.every((id) => accounted.has(id))
    if (!isWhole) throw mergeChanged()
    cards.push(...(read.list as Card[]))
    for (const id of read.notFound) notFound.add(String(id))
  }
  return { state: state!, cards, notFound }
}

/** Every other card of the account that points at one of these, as long as nothing changes meanwhile. */
export async function referringCards(
  contacts: ContactsJmap,
  uids: ReadonlySet<string>,
  excluded: ReadonlySet<string>,
  state: string,
): Promise<Card[]> {
  if (uids.size === 0) return []
  const found: string[] = []
  const seen = new Set<string>()
  let first: { queryState: unknown; total: unknown } | undefined
  for (;;) {
    const page = await linksPage(contacts, seen.size)
    first ??= page
    const isNew = page.ids.every((id) => isTextId(id) && !seen.has(id))
    const { queryState, total, cards } = page
    if (
      !isNew ||
      queryState !== first.queryState ||
      total !== first.total ||
      !whole(total, seen.size + page.ids.length)
    )
      throw mergeChanged()
    if (total > MOST_CONTACTS)
      throw new Failure(
        413,
        'MERGE_DIRECTORY_LIMIT',
        'This directory is too large to verify contact references safely.',
      )
    const ids = new Set(cards.map(({ id }) => id))
    if (page.state !== state || cards.length !== page.ids.length || !page.ids.every((id) => ids.has(id)))
      throw mergeChanged()
    for (const card of cards) if (!excluded.has(String(card.id)) && pointsAt(card, uids)) found.push(String(card.id))
    if (found.length > MOST_REFERENCES)
      throw new Failure(413, 'MERGE_REFERENCE_LIMIT', 'Too many related contacts or groups need updates for one merge.')
    for (const id of page.ids) seen.add(id)
    if (seen.size === total) break
    if (page.ids.length === 0) throw mergeChanged()
  }
  const read = await cardsAtOnce(contacts, found)
  if (read.state !== state || read.notFound.size > 0) throw mergeChanged()
  return read.cards.sort((a, b) => (a.id < b.id ? -1 : 1))
}

async function linksPage(contacts: ContactsJmap, position: number) {
  const limit = mostObjects(contacts.connection)
  const query = contacts.call('ContactCard/query', { position, limit, calculateTotal: true })
  const reading = contacts.call('ContactCard/get', { ids: fromAnswer(query, '/ids'), properties: LINK_PROPERTIES })
  const [answer, read] = await Promise.all([query, reading])
  const { ids, queryState, total } = answer
  // Past the end some servers answer position 0.
  const isPage = Array.isArray(ids) && ids.length <= limit && new Set(ids).size === ids.length && text(queryState)
  if (!isPage || (ids.length > 0 && answer.position !== undefined && answer.position !== position)) throw mergeChanged()
  const cards = foundObjects(read, 'Contact details could not load.')
  return { ids: ids as string[], queryState, total, state: read.state, cards }
}

function pointsAt(card: JsonObject, uids: ReadonlySet<string>): boolean {
  return LINKS.some((name) => object(card[name]) && Object.keys(card[name]).some((uid) => uids.has(uid)))
}

/** Refuses cards in an address book that may not be written. */
export async function checkBooks(contacts: ContactsJmap, cards: readonly Card[]): Promise<void> {
  const writable = new Set((await contacts.books()).flatMap(({ id, myRights }) => (myRights.mayWrite ? id : [])))
  const allowed = cards.every(({ addressBookIds }) => {
    const books = object(addressBookIds) ? Object.keys(addressBookIds).filter((id) => addressBookIds[id] === true) : []
    return books.length > 0 && books.every((id) => writable.has(id))
  })
  if (!allowed) throw new Failure(403, 'MERGE_PERMISSION', 'An affected address book does not allow this merge.')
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
  const now = await portableCard(contacts, card)
  return Object.entries(patch).every(([name, sent]) => {
    const held = now[name]
    if (MAPS.has(name) && object(sent) && Object.keys(sent).length !== Object.keys(object(held) ? held : {}).length)
      return false
    return name === 'vCard' ? holdsVcard(held, sent) : holds(held, sent)
  })
}

function holdsVcard(held: unknown, sent: unknown): boolean {
  const rows = (vCard: unknown) =>
    preservedRows({ vCard }).map((row) => canonicalJson(Array.isArray(row) ? rowContent(row) : row))
  return new Set(rows(sent)).isSubsetOf(new Set(rows(held)))
}

function holds(held: unknown, sent: unknown): boolean {
  if (sent === null || sent === undefined) return held === null || held === undefined
  if (Array.isArray(sent))
    return Array.isArray(held) && held.length === sent.length && sent.every((item, index) => holds(held[index], item))
  if (!object(sent)) return held === sent
  return object(held) && Object.entries(sent).every(([name, value]) => holds(held[name], value))
}

export function mergeChanged(): Failure {
  return new Failure(
    409,
    'MERGE_CHANGED',
    'Contacts or their references changed. Keep the originals and start a fresh merge review.',
  )
}
