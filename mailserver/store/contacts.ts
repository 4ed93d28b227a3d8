import type { JsonObject } from '../../shared/lib/json.ts'
import type { SeedAddressBook } from '../seed.ts'
import type { Account } from './account.ts'
import { Collection } from './collection.ts'
import type { Journal } from './journal.ts'
import { allRights, type Rights, type Shares } from './sharing.ts'
import { toStoredCard } from './stored-card.ts'

export const ADDRESS_BOOK_RIGHTS = ['mayRead', 'mayWrite', 'mayDelete', 'mayShare'] as const
export type AddressBookRight = (typeof ADDRESS_BOOK_RIGHTS)[number]

/** How one user sees an address book; a sharee's changes of it are nobody else's. */
export interface AddressBookView {
  name: string
  description: string | null
  sortOrder: number
  isSubscribed: boolean
}

export interface AddressBook {
  id: string
  /** By account id; whoever has no view of the own sees the owner's. */
  views: Map<string, AddressBookView>
  shareWith: Shares<AddressBookRight>
}

export interface ContactCard {
  id: string
  addressBookIds: Set<string>
  /** The card as the server keeps it, without the two members above. */
  content: JsonObject
}

/** The address books of an account, and the cards in them. */
export class Contacts {
  readonly books: Collection<AddressBook>
  readonly cards: Collection<ContactCard>
  /** What the user chose; an only book is the default one anyway. */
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

  /** Writing needs reading, and sharing needs both. */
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

  /** Stalwart takes a card for the address book that has the same id, and opens it with that. */
  canRead(card: ContactCard, user: Account): boolean {
    // Also what lies in an address book that is gone.
    if (user.id === this.#ownerId) return true
    const books = [...card.addressBookIds, card.id].flatMap((id) => this.books.get(id) ?? [])
    return books.some((book) => this.hasRight(book, user, 'mayRead'))
  }

  /** A card that lies in a hidden book too is nobody's to change but the owner's. */
  canChange({ addressBookIds }: Pick<ContactCard, 'addressBookIds'>, user: Account, right: AddressBookRight): boolean {
    return [...addressBookIds].every((id) => this.hasRight(this.books.get(id)!, user, right))
  }
}
