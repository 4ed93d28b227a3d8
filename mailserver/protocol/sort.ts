/*
 * Sorts a copy of a list by the comparators of a query, the first one having the most weight. The
 * comparators are turned into steps before sorting, so an unsupported property is refused even if
 * the list is empty.
 */
import { MethodError } from '../../server/jmap-host/errors.ts'
import type { JsonObject } from '../../shared/lib/json.ts'

/** Compares two objects. Some comparisons read a value from the comparator, such as a keyword. */
export type Comparison<Item> = (a: Item, b: Item, comparator: JsonObject) => number

export function sortItems<Item>(
  items: readonly Item[],
  sort: unknown,
  comparisons: Record<string, Comparison<Item>>,
): Item[] {
  const comparators = (sort as JsonObject[] | null | undefined) ?? []
  const steps = comparators.map((comparator) => {
    const compare = comparisons[String(comparator.property)]
    if (!compare) throw new MethodError('unsupportedSort', `Cannot sort by ${String(comparator.property)}.`)
    const direction = comparator.isAscending === false ? -1 : 1
    return (a: Item, b: Item) => direction * compare(a, b, comparator)
  })
  // A later step only runs while the earlier ones gave 0. Items that tie in all steps keep their
  // input order.
  return items.toSorted((a, b) => steps.reduce((order, step) => order || step(a, b), 0))
}
