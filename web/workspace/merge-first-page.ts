/** One answer of a server about a list. */
export interface ListPage<Item> {
  items: Item[]
  /** Another one when the list has changed: its next page is refused then. */
  queryState: string
  /** Null when the server does not count, absent when it never does. */
  total?: number | null
  nextPosition: number | null
}

/** Where a list stands on the server. */
export interface ListPosition {
  queryState: string
  nextPosition: number | null
  /** The rows no longer follow the server's list: before the next page, all of them are asked for again. */
  stale?: true
}

export interface LoadedRows<Item> {
  rows: Item[]
  total?: number | null
  position: ListPosition
}

/** Two items with the same key are the same row. */
export type RowKey<Item> = (item: Item) => string

export function appendNewRows<Item>(key: RowKey<Item>, rows: Item[], more: Item[]): Item[] {
  const known = new Set(rows.map(key))
  return [...rows, ...more.filter((row) => !known.has(key(row)))]
}

/**
 * The loaded rows with a fresh first page on top. The rows below it were loaded earlier and are kept. They are right as
 * long as what came and went at the top explains the new total; otherwise something changed among them.
 */
export function mergeFirstPage<Item>(
  key: RowKey<Item>,
  held: LoadedRows<Item>,
  { items, queryState, nextPosition, total }: ListPage<Item>,
): LoadedRows<Item> {
  const last = items.at(-1)
  const end = last ? held.rows.findIndex((row) => key(row) === key(last)) : -1
  if (end < 0 || nextPosition === null) return { rows: items, total, position: { queryState, nextPosition } }

  const came = missing(key, items, held.rows)
  const went = missing(key, held.rows.slice(0, end), items)
  const rows = appendNewRows(key, items, held.rows.slice(end + 1))
  const explained = typeof total === 'number' && typeof held.total === 'number' && total - held.total === came - went
  if (held.position.stale || !explained)
    return { rows, total, position: { queryState, nextPosition: rows.length, stale: true } }
  const complete = held.position.nextPosition === null
  return { rows, total, position: { queryState, nextPosition: complete ? null : rows.length } }
}

/** How many of the rows the others do not have. */
function missing<Item>(key: RowKey<Item>, rows: Item[], others: Item[]): number {
  const known = new Set(others.map(key))
  return rows.filter((row) => !known.has(key(row))).length
}

/** Keeps what is equal as the same object, so that nothing renders again for it. */
export function reuseEqualItems<Item extends { id: string }>(held: Item[], fresh: Item[]): Item[] {
  const known = new Map(held.map((item) => [item.id, item]))
  const items = fresh.map((item) => {
    const same = known.get(item.id)
    return same && same !== item && JSON.stringify(same) === JSON.stringify(item) ? same : item
  })
  return items.length === held.length && items.every((item, index) => item === held[index]) ? held : items
}
