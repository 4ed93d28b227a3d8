/*
 * Implements the JMAP methods for address books. Reading goes through the books that the asking
 * user can see, so shared accounts show only part of their content. Changes go through a writer
 * made for each set call, which checks rights and values before it touches the store. Name,
 * description, order and subscription belong to a view per user, while shares belong to the book
 * itself.
 */
import { invalidProperties, SetError } from '../../server/jmap-host/errors.ts'
import type { JsonObject } from '../../shared/lib/json.ts'
import { unescapePointer } from '../../shared/lib/json-pointer.ts'
import { changesMethod } from '../protocol/changes.ts'
import { type Context, type DataType, requireAccount } from '../protocol/context.ts'
import { resolveId } from '../protocol/creation-ids.ts'
import { getObjects } from '../protocol/get.ts'
import { queryChangesMethod, queryMethod } from '../protocol/query.ts'
import { setObjects } from '../protocol/set.ts'
import type { Account } from '../store/account.ts'
import {
  ADDRESS_BOOK_RIGHTS,
  type AddressBook,
  type AddressBookRight,
  type AddressBookView,
} from '../store/contacts.ts'
import { notifySharees } from '../store/share-notifications.ts'
import { checkSharees, patchShares } from '../store/sharing.ts'

/**
 * Leaves out shareWith, which a client has to ask for by name.
 */
const DEFAULT_PROPERTIES = ['name', 'description', 'sortOrder', 'isDefault', 'isSubscribed', 'myRights']
const MAX_NAME_LENGTH = 255

/**
 * Undefined stands for a property that doesn't exist, while null is a real value, as for shareWith
 * without the right to share.
 */
function propertyOf({ contacts }: Account, book: AddressBook, user: Account, property: string): unknown {
  const view = contacts.viewOf(book, user)
  switch (property) {
    case 'id':
      return book.id
    case 'name':
    case 'description':
    case 'sortOrder':
    case 'isSubscribed':
      return view[property]
    case 'isDefault':
      // With several address books, none is the default until the user chooses one.
      return contacts.defaultBookId ? contacts.defaultBookId === book.id : contacts.booksFor(user).length === 1
    case 'myRights':
      return contacts.rightsOf(book, user)
    case 'shareWith':
      return contacts.hasRight(book, user, 'mayShare') ? Object.fromEntries(book.shareWith) : null
    default:
      return undefined
  }
}

const visibleIds = (account: Account, _: JsonObject, { user }: Context) =>
  account.contacts.booksFor(user).map(({ id }) => id)

export const addressBook: DataType = {
  name: 'AddressBook',
  methods: {
    get(args, context) {
      const account = requireAccount(args, context)
      // Books that the user can't see are missing from this list, so asking for their ids finds
      // nothing, just as for ids that don't exist.
      const visible = account.contacts.booksFor(context.user)
      const result = getObjects(args, context, {
        find: (id) => visible.find((book) => book.id === id),
        all: () => visible,
        defaults: DEFAULT_PROPERTIES,
        value: (book, property) => propertyOf(account, book, context.user, property),
      })
      return { accountId: account.id, state: account.journal.state('AddressBook'), ...result }
    },
    changes: changesMethod('AddressBook'),
    query: queryMethod('AddressBook', visibleIds),
    queryChanges: queryChangesMethod('AddressBook', visibleIds),
    set(args, context) {
      const account = requireAccount(args, context)
      // One writer serves all creations, updates and removals of the call, as
      // onDestroyRemoveContents applies to the whole call.
      const writer = new BookWriter(account, context, args.onDestroyRemoveContents === true)
      const response = setObjects(args, context, account, {
        type: 'AddressBook',
        create: (properties) => ({ id: writer.create(properties).id }),
        update: (id, patch) => writer.update(id, patch),
        destroy: (id) => writer.destroy(id),
      })
      const { onSuccessSetIsDefault: newDefaultId } = args
      const canSetDefault = typeof newDefaultId === 'string' && account === context.user
      // The default changes only if no creation, update or removal failed, and only in the user's
      // own account. Otherwise the argument is ignored without an error.
      if (canSetDefault && !response.notCreated && !response.notUpdated && !response.notDestroyed) {
        // Runs after setObjects, so that the id can refer to a book created in this same call.
        account.contacts.defaultBookId = resolveId(newDefaultId, context.createdIds)
      }
      return response
    },
  },
}

class BookWriter {
  readonly #account: Account
  readonly #context: Context
  readonly #removesContents: boolean

  constructor(account: Account, context: Context, removesContents: boolean) {
    this.#account = account
    this.#context = context
    this.#removesContents = removesContents
  }

  /**
   * Everything that can be rejected is checked before addBook, so a failed creation leaves no book
   * behind.
   */
  create({ shareWith, ...properties }: JsonObject): AddressBook {
    const { contacts } = this.#account
    if (this.#account !== this.#context.user) throw new SetError('forbidden', 'Only the owner adds address books.')
    const blank = { name: '', description: null, sortOrder: 0, isSubscribed: false }
    // The given properties are applied one by one to a blank view, with the same validation as in
    // an update. Properties that aren't given keep the blank values.
    const view = Object.entries(properties).reduce(patchView, blank)
    // An empty name given by the client has already failed in patchView, so this catches a missing
    // one.
    if (view.name === '') throw invalidProperties('An address book needs a name.', 'name')
    // Sharing starts from an empty map, and no steps means that the value replaces the whole map.
    const shares = this.#parseShares(new Map(), [], shareWith ?? null)
    checkSharees(shares, this.#context.store, this.#account.id)
    const book = contacts.addBook(view)
    book.shareWith = shares
    return book
  }

  /**
   * Collects all changes in local variables first. A forbidden or invalid entry throws before
   * anything is stored, so a patch applies completely or not at all.
   */
  update(id: string, patch: JsonObject): undefined {
    const { contacts } = this.#account
    const { store, user } = this.#context
    const book = this.#find(id)
    let view = contacts.viewOf(book, user)
    let { shareWith } = book
    for (const [path, value] of Object.entries(patch)) {
      // A path such as shareWith/x/mayRead changes one part of the shares. The steps after the
      // first are passed on to patchShares.
      const [property, ...steps] = path.split('/').map(unescapePointer)
      // Rights are checked for each entry, so a patch that changes both name and shareWith needs
      // mayWrite and mayShare.
      this.#requireRight(book, property === 'shareWith' ? 'mayShare' : 'mayWrite')
      if (property === 'shareWith') shareWith = this.#parseShares(shareWith, steps, value)
      else view = patchView(view, [path, value])
    }
    // The map is still the same object if no entry concerned sharing, and then there is nothing to
    // check.
    if (shareWith !== book.shareWith) checkSharees(shareWith, this.#context.store, this.#account.id)
    // Has to come before the assignment below, because it is given the shares from before and
    // after the change.
    notifySharees(store, user, { type: 'AddressBook', id, accountId: this.#account.id }, book.shareWith, shareWith)
    // Stores the view under the user's id, so a sharee who renames the book doesn't change the
    // name in the views of others.
    book.views.set(user.id, view)
    book.shareWith = shareWith
    contacts.books.recordUpdate(id)
  }

  destroy(id: string): void {
    const { contacts } = this.#account
    const book = this.#find(id)
    this.#requireRight(book, 'mayDelete')
    // The filter makes a separate list, so the loop below can remove cards while going through it.
    const cards = contacts.cards.all().filter((card) => card.addressBookIds.has(id))
    // Cards that are also in other books count as contents too, so even they prevent the removal
    // unless onDestroyRemoveContents is set.
    if (cards.length > 0 && !this.#removesContents) {
      throw new SetError('addressBookHasContents', 'The address book is not empty.')
    }
    for (const card of cards) {
      // A card in books A and B stays in B when A is destroyed and is recorded as updated. A card
      // that was only in A is removed.
      card.addressBookIds.delete(id)
      if (card.addressBookIds.size > 0) contacts.cards.recordUpdate(card.id)
      else contacts.cards.remove(card.id)
    }
    contacts.books.remove(id)
    // Clears the default, so that it doesn't point to a book that is gone.
    if (contacts.defaultBookId === id) contacts.defaultBookId = undefined
  }

  #find(id: string): AddressBook {
    // Searches only the visible books, so a hidden book gives the same notFound error as one that
    // doesn't exist.
    const book = this.#account.contacts.booksFor(this.#context.user).find((one) => one.id === id)
    if (!book) throw new SetError('notFound', 'No such address book.')
    return book
  }

  #requireRight(book: AddressBook, right: AddressBookRight): void {
    if (this.#account.contacts.hasRight(book, this.#context.user, right)) return
    throw new SetError('forbidden', `You need the right ${right} for this address book.`)
  }

  #parseShares(before: AddressBook['shareWith'], steps: string[], value: unknown): AddressBook['shareWith'] {
    return patchShares(before, steps, value, ADDRESS_BOOK_RIGHTS)
  }
}

/**
 * Returns a new view and leaves the given one as it is, which lets update drop its changes when a
 * later entry fails.
 */
function patchView(view: AddressBookView, [property, value]: [string, unknown]): AddressBookView {
  if (!isValid(property, value)) throw invalidProperties('The value cannot be set.', property)
  return { ...view, [property]: value }
}

function isValid(property: string, value: unknown): boolean {
  // The limit is in bytes of UTF-8, not characters: 127 times "é" takes 254 bytes and fits, 128
  // times takes 256 and doesn't.
  const isText = typeof value === 'string' && Buffer.byteLength(value) <= MAX_NAME_LENGTH
  if (property === 'name') return isText && value !== ''
  if (property === 'description') return isText || value === null
  if (property === 'sortOrder') return Number.isSafeInteger(value) && (value as number) >= 0
  // Any other property is rejected here, including id, isDefault and myRights, which are computed.
  return property === 'isSubscribed' && typeof value === 'boolean'
}
