/** One page of a list, as returned by the server. */
export interface ListPage<Item> {
  items: Item[]
  /** Changes whenever the list changes. The server then rejects the next page. */
  queryState: string
  /** Null or undefined if the server doesn't count the items. */
  total?: number | null
  nextPosition: number | null
}

/** The position in the server's list. */
export interface ListPosition {
  queryState: string
  nextPosition: number | null
  /** The loaded rows no longer match the server's list, so they have to be loaded again before the next page. */
  stale?: true
}

export interface LoadedRows<Item> {
  rows: Item[]
  total?: number | null
  position: ListPosition
}

/** Returns a key that identifies a row. */
export type RowKey<Item> = (item: Item) => string

export function appendNewRows<Item>(key: RowKey<Item>, rows: Item[], more: Item[]): Item[] {
  const loadedKeys = new Set(rows.map(key))
  return [...rows, ...more.filter((row) => !loadedKeys.has(key(row)))]
}

/**
 * Merges a new first page into the loaded rows. The rows below it are kept if the additions and removals at the top
 * explain the new total. Otherwise something has changed further down, and the list is marked as stale.
 */
export function mergeFirstPage<Item>(
  key: RowKey<Item>,
  loaded: LoadedRows<Item>,
  { items, queryState, nextPosition, total }: ListPage<Item>,
): LoadedRows<Item> {
  const last = items.at(-1)
  const end = last ? loaded.rows.findIndex((row) => key(row) === key(last)) : -1
  if (end < 0 || nextPosition === null) return { rows: items, total, position: { queryState, nextPosition } }

  const addedCount = countMissing(key, items, loaded.rows)
  const removedCount = countMissing(key, loaded.rows.slice(0, end), items)
  const rows = appendNewRows(key, items, loaded.rows.slice(end + 1))
  const isExplained =
    typeof total === 'number' && typeof loaded.total === 'number' && total - loaded.total === addedCount - removedCount
  if (loaded.position.stale || !isExplained)
    return { rows, total, position: { queryState, nextPosition: rows.length, stale: true } }
  const isComplete = loaded.position.nextPosition === null
  return { rows, total, position: { queryState, nextPosition: isComplete ? null : rows.length } }
}

/** Returns how many of the rows are missing from the others. */
function countMissing<Item>(key: RowKey<Item>, rows: Item[], others: Item[]): number {
  const otherKeys = new Set(others.map(key))
  return rows.filter((row) => !otherKeys.has(key(row))).length
}

/** Keeps the old objects of items that are equal, so that React doesn't render them again. */
export function reuseEqualItems<Item extends { id: string }>(old: Item[], next: Item[]): Item[] {
  const itemsById = new Map(old.map((item) => [item.id, item]))
  const items = next.map((item) => {
    const existing = itemsById.get(item.id)
    return existing && existing !== item && JSON.stringify(existing) === JSON.stringify(item) ? existing : item
  })
  return items.length === old.length && items.every((item, index) => item === old[index]) ? old : items
}
