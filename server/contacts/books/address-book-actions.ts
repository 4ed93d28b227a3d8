/*
 * Turns an unchecked action on address books into JMAP writes. `manage` checks the shape of the
 * action, loads a fresh view through `manager`, settles repeated and outdated requests against it,
 * and only then hands over to the private method for that kind of action. The view goes along, so
 * that permissions, names and state all come from the same reading. Refusals are thrown as a
 * `Failure` with a status and a code; the write helpers get theirs from the `failures` table.
 */
import type {
  AddressBookAction,
  AddressBookManagerView,
  ContactActionResult,
} from '../../../shared/contacts/contacts.ts'
import { isNonEmptyString, type JsonObject, objectOf } from '../../../shared/lib/json.ts'
import { variants } from '../../../shared/lib/record.ts'
import { CONTACTS } from '../../jmap/capabilities.ts'
import type { JmapConnection } from '../../jmap/connection.ts'
import { destroyContainer } from '../../jmap/destroy-container.ts'
import { isId } from '../../jmap/ids.ts'
import { createObject, destroyObject, updateObject, type WriteFailures, writeOptions } from '../../jmap/object-write.ts'
import { invalidResponse, isIdList, objectsIn } from '../../jmap/responses.ts'
import { Failure } from '../../lib/failure.ts'
import { isSingleLine } from '../cards/card-entries.ts'
import { cardPatch } from '../cards/card-patch.ts'
import { contactSnapshot } from '../cards/contact-snapshot.ts'
import { ContactsJmap } from '../cards/contacts-jmap.ts'

/**
 * Counts the bytes of the trimmed name, not its characters: 128 times "é" is 256 bytes in UTF-8
 * and is refused.
 */
const MAX_NAME_BYTES = 255

type Book = AddressBookManagerView['items'][number]

/**
 * The expected name may be any text, even an empty one, because `toManagedBook` shows a book
 * without a usable name as ''. Such a book can still be renamed or deleted.
 */
const bookReference = { id: isId, state: isId, expectedName: isString }
const isAddressBookAction = variants<AddressBookAction>({
  create: { state: isId, name: isBookName },
  rename: { ...bookReference, name: isBookName },
  default: bookReference,
  delete: bookReference,
})

/** Creates, renames and deletes the address books of an account, and sets the default one. */
export class AddressBookActions {
  readonly #contacts: ContactsJmap

  constructor(connection: JmapConnection, accountId: unknown) {
    this.#contacts = new ContactsJmap(connection, accountId)
    this.#contacts.checkWritable()
  }

  /**
   * Passes no ids, which JMAP takes as a request for all address books. An account that is absent
   * from the session counts as one that may not create books.
   */
  async manager(): Promise<AddressBookManagerView> {
    const { connection, accountId } = this.#contacts
    const properties = ['id', 'name', 'isDefault', 'myRights']
    const response = await this.#contacts.call('AddressBook/get', { properties })
    const items = objectsIn(response, 'Address books could not load.').map(toManagedBook)
    if (typeof response.state !== 'string') throw invalidResponse('Address books could not load.')
    const account = connection.session.contactAccounts.find(({ id }) => id === accountId)
    return { state: response.state, mayCreate: account?.mayCreateAddressBook === true, items }
  }

  async manage(action: unknown): Promise<ContactActionResult> {
    if (!isAddressBookAction(action))
      throw new Failure(
        400,
        'INVALID_BOOK',
        'Enter an address-book name of at most 255 bytes and reload its current details.',
      )
    const view = await this.manager()
    if (action.kind === 'create') return this.#create(action, view)
    const book = view.items.find(({ id }) => id === action.id)
    // A missing book is the result that a deletion wants, so repeating one succeeds. For the other
    // kinds it is a conflict.
    if (!book && action.kind === 'delete') return { id: action.id, unchanged: true }
    if (!book) throw changed()
    // Checked first, so that a repeated request succeeds although the address book has changed.
    const isDone =
      action.kind === 'rename' ? action.name.trim() === book.name : action.kind === 'default' && book.isDefault
    // Example: a rename from "Club" to "Pond club" was applied, but its response got lost. The
    // repeated request still expects "Club", which the comparison below would refuse.
    if (isDone) return { id: book.id, unchanged: true }
    // Changes to other address books are not a conflict, so the state isn't compared.
    if (book.name !== action.expectedName) throw changed()
    if (action.kind === 'rename') return this.#rename(book, action.name.trim(), view)
    return action.kind === 'default' ? this.#makeDefault(book, view) : this.#delete(book, view)
  }

  async #create({ name, state }: { name: string; state: string }, view: AddressBookManagerView) {
    // A new book has no id or earlier name to compare, so here the state of the whole list must
    // match. A creation that is sent again after it succeeded therefore fails instead of making a
    // second book.
    if (view.state !== state) throw changed()
    if (!view.mayCreate) throw permissionDenied('This account does not allow creating address books.')
    checkName(name.trim(), view)
    const book = { name: name.trim(), isSubscribed: true }
    const { id } = await createObject(this.#contacts.connection, this.#target(view), book, failures)
    return { id }
  }

  async #rename({ id }: Book, name: string, view: AddressBookManagerView) {
    // The book can't collide with itself, since `manage` has already returned if the name is the
    // same.
    checkName(name, view)
    await updateObject(this.#contacts.connection, this.#target(view), id, { name }, failures)
    return { id }
  }

  /** Deletes an address book if it is empty. */
  async #delete({ id, isDefault, myRights }: Book, view: AddressBookManagerView) {
    if (isDefault)
      throw new Failure(409, 'BOOK_DEFAULT', 'Choose another default address book before deleting this one.')
    if (!myRights.mayDelete) throw permissionDenied('This address book cannot be deleted with your permissions.')
    // One id is enough to know that the book isn't empty. Without a readable list of ids nothing
    // is deleted.
    const { ids } = await this.#contacts.call('ContactCard/query', { filter: { inAddressBook: id }, limit: 1 })
    if (!isIdList(ids)) throw unconfirmed()
    if (ids.length > 0)
      throw notEmpty('This address book contains contacts. Move them to another book before deleting it.')
    // A contact may arrive after the query. With this option the server refuses to destroy a book
    // that has contents, instead of removing them too.
    const target = { ...this.#target(view), options: { onDestroyRemoveContents: false } }
    // Contacts that arrive late are moved through `#move`: one that is only in this book goes to
    // `defaultId`, and one that is also in another book just leaves this one.
    await destroyContainer(
      id,
      {
        call: this.#contacts.call,
        type: 'ContactCard',
        idsProperty: 'addressBookIds',
        defaultId: fallbackBookId(view, id),
      },
      () => destroyObject(this.#contacts.connection, target, id, failures),
      (cardId, patch) => this.#move(cardId, patch),
    )
    return { id }
  }

  /**
   * Reads the card again, since the patch is computed from its stored content and written with the
   * state of that reading. `cardPatch` may add whole collections to the patch, which keeps labels
   * on the right entries. If the card is gone, the list is empty and nothing is written.
   */
  async #move(id: string, patch: JsonObject): Promise<void> {
    const { connection, accountId, isStalwart } = this.#contacts
    const { state, list } = await contactSnapshot(this.#contacts, [id])
    const cards = { type: 'ContactCard', using: [CONTACTS], accountId, state }
    for (const card of list) await updateObject(connection, cards, id, cardPatch(card, patch, isStalwart), failures)
  }

  async #makeDefault({ id, myRights }: Book, view: AddressBookManagerView) {
    if (!myRights.mayWrite) throw permissionDenied('Choose a writable address book for new contacts.')
    const options = { onSuccessSetIsDefault: id }
    await writeOptions(this.#contacts.connection, { ...this.#target(view), options }, failures)
    // The response doesn't say whether the default was changed.
    const { items } = await this.manager()
    // Also fails if the book has disappeared in the meantime, because then no item has its id.
    if (!items.some((book) => book.id === id && book.isDefault))
      throw new Failure(403, 'BOOK_DEFAULT_REJECTED', 'The server did not allow changing the default address book.')
    return { id }
  }

  /**
   * The state comes from the view that the checks used, not from the action, whose state may be
   * older.
   */
  #target({ state }: AddressBookManagerView) {
    return { type: 'AddressBook', using: [CONTACTS], accountId: this.#contacts.accountId, state }
  }
}

const failures: WriteFailures = {
  changed,
  noResponse: unconfirmed,
  // The first case is the refusal that `onDestroyRemoveContents: false` asks for, so it gets the
  // same code as a book found full by the query.
  rejected: ({ type }) =>
    type === 'addressBookHasContents'
      ? notEmpty('This address book now contains contacts. Reload before continuing.')
      : new Failure(403, 'BOOK_REJECTED', 'The server rejected this address-book change. Your entries are kept here.'),
}

/**
 * Only a literal `true` grants a right, so missing or malformed rights count as refused.
 */
function toManagedBook({ id, name, isDefault, myRights }: JsonObject): Book {
  const { mayShare, mayRead, mayWrite, mayDelete } = objectOf(myRights)
  return {
    id: String(id),
    name: typeof name === 'string' ? name : '',
    isDefault: isDefault === true,
    myRights: {
      mayShare: mayShare === true,
      mayRead: mayRead === true,
      mayWrite: mayWrite === true,
      mayDelete: mayDelete === true,
    },
  }
}

/** The address book for contacts that another program adds to a book while it is being deleted. */
function fallbackBookId({ items }: AddressBookManagerView, deletedId: string): string | undefined {
  // Example: if "C" is deleted and "A" and "B" are writable, the result is "B" if it is the
  // default, otherwise "A", the first one. Without another writable book it is undefined.
  const writable = items.filter(({ id, myRights }) => id !== deletedId && myRights.mayWrite)
  return (writable.find(({ isDefault }) => isDefault) ?? writable[0])?.id
}

/**
 * The comparison is exact, so "Family" and "family" can exist side by side.
 */
function checkName(name: string, { items }: AddressBookManagerView): void {
  if (items.some((book) => book.name === name))
    throw new Failure(409, 'BOOK_EXISTS', 'An address book already has this name. Choose another name.')
}

function isBookName(value: unknown): value is string {
  if (!isNonEmptyString(value)) return false
  const name = value.trim()
  // The value is also checked untrimmed, because trimming hides line breaks at its ends: "Club\n"
  // would pass as "Club". That second check has no length limit, so surrounding spaces don't
  // count.
  return name !== '' && isSingleLine(name, MAX_NAME_BYTES) && isSingleLine(value, Number.POSITIVE_INFINITY)
}

function isString(value: unknown): value is string {
  return typeof value === 'string'
}

/**
 * Returns the failure instead of throwing it, so that it can serve both in `throw` statements and
 * as an entry of `failures`.
 */
function changed(): Failure {
  return new Failure(409, 'BOOK_CHANGED', 'Address books changed elsewhere. Reload before making this change.')
}

function permissionDenied(message: string): Failure {
  return new Failure(403, 'BOOK_PERMISSION', message)
}

function notEmpty(message: string): Failure {
  return new Failure(409, 'BOOK_NOT_EMPTY', message)
}

function unconfirmed(): Failure {
  return new Failure(
    409,
    'BOOK_UNCERTAIN',
    'The change could not be confirmed. Reload address books to check its status before trying again.',
  )
}
