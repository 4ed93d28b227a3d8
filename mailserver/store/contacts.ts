import type { JsonObject } from '../../shared/lib/json.ts'
import type { SeedAddressBook } from '../seed.ts'
import type { Account } from './account.ts'
import { Collection } from './collection.ts'
import type { Journal } from './journal.ts'
import { allRights, type Rights, type Shares } from './sharing.ts'
import { toStoredCard } from './stored-card.ts'

export const ADDRESS_BOOK_RIGHTS = ['mayRead', 'mayWrite', 'mayDelete', 'mayShare'] as const
export type AddressBookRight = (typeof ADDRESS_BOOK_RIGHTS)[number]

/** The properties of an address book for one user. Changes by a sharee affect nobody else. */
export interface AddressBookView {
  name: string
  description: string | null
  sortOrder: number
  isSubscribed: boolean
}

export interface AddressBook {
  id: string
  /** By account id. Users without a view see the owner's. */
  views: Map<string, AddressBookView>
  shareWith: Shares<AddressBookRight>
}

export interface ContactCard {
  id: string
  addressBookIds: Set<string>
  /** The card as the server stores it, without the two members above. */
  content: JsonObject
}

/** The address books of an account and the cards in them. */
export class Contacts {
  readonly books: Collection<AddressBook>
  readonly cards: Collection<ContactCard>
  /** The address book that the user has chosen. A single address book is the default in any case. */
  defaultBookId: string | undefined
  readonly #ownerId: string

  constructor(journal: Journal, owner: { id: string; login: string }, seeds: readonly SeedAddressBook[]) {
    this.books = new Collection<AddressBook>(journal, 'AddressBook')
    this.cards = new Collection<ContactCard>(journal, 'ContactCard')
    this.#ownerId = owner.id
    const [first = { cards: [] }, ...others] = seeds
    for (const { name = `Stalwart Address Book (${owner.login})`, cards } of [first, ...others]) {
      const book = this.addBook({ name, description: null, sortOrder: 0, isSubscribed: true })
      for (const content of cards) this.addCard([book.id], toStoredCard(content))
    }
    if (others.length > 0) this.defaultBookId = this.books.all()[0]!.id
  }

  addBook(view: AddressBookView): AddressBook {
    const views = new Map([[this.#ownerId, view]])
    return this.books.add({ id: this.books.newId(), views, shareWith: new Map() })
  }

  addCard(addressBookIds: Iterable<string>, content: JsonObject): ContactCard {
    return this.cards.add({ id: this.cards.newId(), addressBookIds: new Set(addressBookIds), content })
  }

  viewOf(book: AddressBook, user: Account): AddressBookView {
    return book.views.get(user.id) ?? { ...book.views.get(this.#ownerId)!, isSubscribed: false }
  }

  rightsOf(book: AddressBook, user: Account): Rights<AddressBookRight> {
    if (user.id === this.#ownerId) return allRights(ADDRESS_BOOK_RIGHTS)
    return book.shareWith.get(user.id) ?? allRights(ADDRESS_BOOK_RIGHTS, false)
  }

  /** Whether a user has a right. All rights require `mayRead`, and `mayShare` also requires `mayWrite`. */
  hasRight(book: AddressBook, user: Account, right: AddressBookRight): boolean {
    const rights = this.rightsOf(book, user)
    return rights.mayRead && rights[right] && (right !== 'mayShare' || rights.mayWrite)
  }

  booksFor(user: Account): AddressBook[] {
    return this.books.all().filter((book) => this.hasRight(book, user, 'mayRead'))
  }

  cardsFor(user: Account): ContactCard[] {
    return this.cards.all().filter((card) => this.canRead(card, user))
  }

  /**
   * Whether a user can read a card. Stalwart confuses cards with the address book of the same id, and grants access if
   * that one is shared.
   */
  canRead(card: ContactCard, user: Account): boolean {
    // This includes cards whose address book no longer exists.
    if (user.id === this.#ownerId) return true
    const books = [...card.addressBookIds, card.id].flatMap((id) => this.books.get(id) ?? [])
    return books.some((book) => this.hasRight(book, user, 'mayRead'))
  }

  /** Whether a user has a right to a card. All address books that contain the card must grant it. */
  canChange({ addressBookIds }: Pick<ContactCard, 'addressBookIds'>, user: Account, right: AddressBookRight): boolean {
    return [...addressBookIds].every((id) => this.hasRight(this.books.get(id)!, user, right))
  }
}
