const MAX_EMPTY_CELLS = 100_000
const MAX_COLUMNS = 1000

/**
 * Browsers lay out every position of a table's grid, even those without a cell. A few cells with a large colspan or
 * rowspan can create more of them than a page can handle. Such tables are marked and shown with one cell below the
 * other.
 */
export function markOversizedTables(fragment: DocumentFragment): void {
  let emptyCells = 0
  for (const table of fragment.querySelectorAll('table')) {
    const count = countEmptyCells(table)
    if (emptyCells + count > MAX_EMPTY_CELLS) table.dataset.tavroEndless = ''
    else emptyCells += count
  }
}

function countEmptyCells(table: HTMLTableElement): number {
  const rows = [...table.rows]
  /** The number of columns in which a cell from above ends before this row. */
  const endingColumns: number[] = []
  let [columns, widest, tallest, cells] = [0, 0, rows.length, 0]
  for (const [index, row] of rows.entries()) {
    columns -= endingColumns[index] ?? 0
    for (const { colSpan, rowSpan } of row.cells) {
      // A rowspan of 0 means all following rows.
      const end = index + (rowSpan || rows.length)
      endingColumns[end] = (endingColumns[end] ?? 0) + colSpan
      columns += colSpan
      tallest = Math.max(tallest, end)
      cells++
    }
    widest = Math.max(widest, columns)
  }
  return widest > MAX_COLUMNS ? Number.POSITIVE_INFINITY : widest * tallest - cells
}
