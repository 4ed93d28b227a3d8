interface Span {
  columns: number
  rows: number
}

/**
 * Returns the cells of each row by column. Where a merged cell continues, there is none. Otherwise, the next cells would
 * be in the wrong column in a text.
 */
export function cellsByColumn<Cell>(rows: readonly (readonly Cell[])[], spanOf: (cell: Cell) => Span) {
  /** For each column, the first row below its last cell. */
  const freeRows: number[] = []
  return rows.map((cells, index) => {
    const row: (Cell | undefined)[] = []
    let column = 0
    for (const cell of cells) {
      while (freeRows[column]! > index) column++
      row[column] = cell
      const span = spanOf(cell)
      for (const end = column + span.columns; column < end; column++) freeRows[column] = index + span.rows
    }
    return Array.from(row)
  })
}
