const MOST_PLACES = 100_000
const MOST_COLUMNS = 1000

/**
 * Browsers lay out each place of a table, also where there is no cell. With a few wide or tall cells a short letter makes
 * more of them than a page can bear: such a table is shown cell below cell.
 */
export function markOversizedTables(fragment: DocumentFragment): void {
  let places = 0
  for (const table of fragment.querySelectorAll('table')) {
    const more = emptyPlaces(table)
    if (places + more > MOST_PLACES) table.dataset.tavroEndless = ''
    else places += more
  }
}

function emptyPlaces(table: HTMLTableElement): number {
  const rows = [...table.rows]
  /** How many columns of cells above end before a row. */
  const ended: number[] = []
  let [fromAbove, widest, tallest, cells] = [0, 0, rows.length, 0]
  for (const [index, row] of rows.entries()) {
    fromAbove -= ended[index] ?? 0
    for (const { colSpan, rowSpan } of row.cells) {
      // None stands for all rows that follow.
      const end = index + (rowSpan || rows.length)
      ended[end] = (ended[end] ?? 0) + colSpan
      fromAbove += colSpan
      tallest = Math.max(tallest, end)
      cells++
    }
    widest = Math.max(widest, fromAbove)
  }
  return widest > MOST_COLUMNS ? Number.POSITIVE_INFINITY : widest * tallest - cells
}
