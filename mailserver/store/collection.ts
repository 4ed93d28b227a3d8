/*
 * Keeps items by id in the order they were added, and reports additions, updates and removals to a
 * journal. Items are handed out by reference, so code that modifies one in place must call
 * recordUpdate itself.
 */
import { encodeId } from './ids.ts'
import type { Journal } from './journal.ts'

/** The objects of one type in an account. It records all changes in the journal. */
export class Collection<Item extends { id: string }> {
  readonly #items = new Map<string, Item>()
  readonly #journal: Journal
  readonly type: string
  #nextNumber = 0

  constructor(journal: Journal, type: string) {
    this.#journal = journal
    this.type = type
  }

  get size(): number {
    return this.#items.size
  }

  get(id: string): Item | undefined {
    return this.#items.get(id)
  }

  all(): Item[] {
    return [...this.#items.values()]
  }

  /**
   * Numbers are not reused after a removal, so an old id can't come to mean a new item.
   */
  newId(): string {
    return encodeId(this.#nextNumber++)
  }

  add(item: Item): Item {
    this.#items.set(item.id, item)
    this.#journal.record(this.type, item.id, 'created')
    return item
  }

  recordUpdate(id: string, countsOnly = false): void {
    this.#journal.record(this.type, id, 'updated', countsOnly)
  }

  /**
   * An unknown id leaves no trace in the journal.
   */
  remove(id: string): void {
    if (this.#items.delete(id)) this.#journal.record(this.type, id, 'destroyed')
  }
}
