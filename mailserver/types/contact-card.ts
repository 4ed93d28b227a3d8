/*
 * Answers the JMAP calls for contact cards on top of shared protocol helpers. The store keeps a
 * card as a content object and a separate set of address book ids; propertyOf joins the two for
 * clients, and the callbacks in setCards split them again. Access, books and uid are checked
 * before a card is stored or changed. Parsing blobs stands apart, as it returns cards without
 * storing them.
 */
import { invalidProperties, MethodError, SetError } from '../../server/jmap-host/errors.ts'
import { applyPointerPatch } from '../../server/jmap-host/pointer-patch.ts'
import { isObject, type JsonObject, trueKeys } from '../../shared/lib/json.ts'
import { unescapePointer } from '../../shared/lib/json-pointer.ts'
import { changesMethod } from '../protocol/changes.ts'
import { type Context, type DataType, requireAccount } from '../protocol/context.ts'
import { getObjects } from '../protocol/get.ts'
import { queryChangesMethod, queryMethod } from '../protocol/query.ts'
import { setObjects } from '../protocol/set.ts'
import type { Account } from '../store/account.ts'
import type { AddressBookRight, ContactCard } from '../store/contacts.ts'
import { readBlob } from '../store/read-blob.ts'
import { CARD_PROPERTIES, toStoredCard } from '../store/stored-card.ts'
import { parseVcard } from '../vcard/parse-vcard.ts'
import { queryCards } from './contact-query.ts'

const MAX_PARSED_BLOBS = 10

export const contactCard: DataType = {
  name: 'ContactCard',
  methods: {
    get(args, context) {
      const account = requireAccount(args, context)
      const { contacts } = account
      const result = getObjects(args, context, {
        // A card that the user may not read gives undefined, so it looks the same as an unknown
        // id.
        find: (id) => {
          const card = contacts.cards.get(id)
          return card && contacts.canRead(card, context.user) ? card : undefined
        },
        all: () => contacts.cardsFor(context.user),
        defaults: CARD_PROPERTIES,
        value: propertyOf,
      })
      return { accountId: account.id, state: account.journal.state('ContactCard'), ...result }
    },
    changes: changesMethod('ContactCard'),
    query: queryMethod('ContactCard', queryCards),
    queryChanges: queryChangesMethod('ContactCard', queryCards),
    set: setCards,
    parse(args, context) {
      const account = requireAccount(args, context)
      const blobIds = (args.blobIds ?? []) as string[]
      if (blobIds.length > MAX_PARSED_BLOBS) throw new MethodError('requestTooLarge', 'Too many blobs.')
      const parsed: JsonObject = {}
      const notParsable: string[] = []
      const notFound: string[] = []
      for (const id of blobIds) {
        const bytes = readBlob(context.store, context.user, id)
        const card = bytes && parseVcard(bytes)
        // No card means either bytes that parseVcard made nothing of or no bytes at all, so the
        // branch below looks at bytes to choose the list.
        if (card) parsed[id] = card
        else (bytes ? notParsable : notFound).push(id)
      }
      const nonEmpty = Object.entries({ notParsable, notFound }).filter(([, ids]) => ids.length > 0)
      return {
        accountId: account.id,
        ...(Object.keys(parsed).length > 0 ? { parsed } : {}),
        ...Object.fromEntries(nonEmpty),
      }
    },
  },
}

function propertyOf({ id, addressBookIds, content }: ContactCard, property: string): unknown {
  if (property === 'id') return id
  if (property !== 'addressBookIds') return content[property]
  return Object.fromEntries([...addressBookIds].map((bookId) => [bookId, true]))
}

function setCards(args: JsonObject, context: Context): JsonObject {
  const account = requireAccount(args, context)
  const { contacts } = account
  const { user } = context
  // Reading is checked first, so a user who can't see the card gets notFound, and not a forbidden
  // that would reveal it.
  const findCard = (id: string, right: AddressBookRight) => {
    const card = contacts.cards.get(id)
    if (!card || !contacts.canRead(card, user)) throw new SetError('notFound', 'No such card.')
    if (!contacts.canChange(card, user, right)) throw new SetError('forbidden', 'You may not change this card.')
    return card
  }
  return setObjects(args, context, account, {
    type: 'ContactCard',
    ignoresCreationIds: true,
    create: ({ addressBookIds, ...properties }) => {
      const bookIds = parseBookIds(account, user, addressBookIds)
      const content = toStoredCard(properties)
      checkUid(account, undefined, bookIds, content.uid)
      // The result is not used, so this can stop the card only by throwing, and it has to come
      // before addCard.
      account.checkQuota(JSON.stringify(content).length)
      return { id: contacts.addCard(bookIds, content).id }
    },
    update: (id, patch) => {
      const card = findCard(id, 'mayWrite')
      // Joins the book ids with the content, so that a path such as addressBookIds/b2 can be
      // patched like the others.
      const before = { ...card.content, addressBookIds: propertyOf(card, 'addressBookIds') }
      const { addressBookIds, ...properties } = applyPointerPatch(before, withEmptyEntries(before, patch))
      // An explicit null for these three is put back after the patch, so toStoredCard sees the
      // null and not what the patch left.
      for (const name of ['created', 'updated', 'prodId']) if (patch[name] === null) properties[name] = null
      if (properties.uid !== card.content.uid) throw invalidProperties('A uid cannot change.', 'uid')
      const bookIds = parseBookIds(account, user, addressBookIds)
      // The uid is unchanged here, but the books may not be: a card can move to a book where its
      // uid is in use.
      checkUid(account, id, bookIds, properties.uid)
      card.content = toStoredCard(properties)
      card.addressBookIds = bookIds
      contacts.cards.recordUpdate(id)
      return undefined
    },
    // The standard only requires the right to write.
    destroy: (id) => contacts.cards.remove(findCard(id, 'mayDelete').id),
  })
}

/** Stalwart leaves an empty entry where a single one is removed. */
function withEmptyEntries(card: JsonObject, patch: JsonObject): JsonObject {
  // Accepts only paths of two segments whose present value is an object: "emails/e1" can qualify,
  // "emails" and "emails/e1/address" can't. The entries of addressBookIds are plain true, so a
  // null there stays null and takes the card out of the book.
  const isEntry = (path: string) => {
    const [map = '', id, ...deeper] = path.split('/')
    return id !== undefined && deeper.length === 0 && isObject(card[map]) && isObject(card[map][unescapePointer(id)])
  }
  return Object.fromEntries(
    Object.entries(patch).map(([path, value]) => [path, value === null && isEntry(path) ? {} : value]),
  )
}

function parseBookIds({ contacts }: Account, user: Account, value: unknown): Set<string> {
  const ids = new Set(trueKeys(value))
  if (ids.size === 0 || [...ids].some((id) => !contacts.books.get(id))) {
    throw invalidProperties('A card needs an address book.', 'addressBookIds')
  }
  // Checks the books the card is going to. For an update, findCard has already checked the right
  // to the books it is in now.
  if (!contacts.canChange({ addressBookIds: ids }, user, 'mayWrite')) {
    throw new SetError('forbidden', 'You may not write to this address book.')
  }
  return ids
}

/** Throws if an address book already has a card with this uid. Copies in other address books are allowed. */
function checkUid({ contacts }: Account, id: string | undefined, bookIds: ReadonlySet<string>, uid: unknown): void {
  // One shared book is enough for a conflict: with the same uid, a card in A and B blocks one for
  // B and C, but not one for C alone.
  const isDuplicate = (other: ContactCard) =>
    other.id !== id && other.content.uid === uid && !other.addressBookIds.isDisjointFrom(bookIds)
  // Without the type test, a missing uid would equal that of every other card without one.
  if (typeof uid === 'string' && contacts.cards.all().some(isDuplicate))
    throw invalidProperties('The uid is taken.', 'uid')
}
