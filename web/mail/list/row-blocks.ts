/** Rows of a long list that are rendered and measured together. */
export interface RowBlock<Row> {
  key: number
  rows: Row[]
}

const BLOCK_SIZE = 16
const MAX_BLOCK_SIZE = 2 * BLOCK_SIZE

/** Divides a list into blocks. Rows stay in their block when others are added or removed above them. */
export function rowBlocks<Row extends { id: string }>(rows: Row[], oldBlocks: RowBlock<Row>[]): RowBlock<Row>[] {
  const oldKeys = new Map(oldBlocks.flatMap(({ key, rows }) => rows.map(({ id }) => [id, key])))
  // A new row belongs to the block of the row below it. At the end of the list, there is none.
  const keys: (number | undefined)[] = []
  for (let index = rows.length - 1; index >= 0; index--) keys[index] = oldKeys.get(rows[index]!.id) ?? keys[index + 1]

  const blocks: { oldKey: number | undefined; rows: Row[] }[] = []
  for (const [index, row] of rows.entries()) {
    const oldKey = keys[index]
    const last = blocks.at(-1)
    const fits =
      oldKey === undefined
        ? last && last.rows.length < BLOCK_SIZE
        : last?.oldKey === oldKey && last.rows.length < MAX_BLOCK_SIZE
    if (fits) last?.rows.push(row)
    else blocks.push({ oldKey, rows: [row] })
  }
  let next = Math.max(-1, ...oldBlocks.map(({ key }) => key)) + 1
  const usedKeys = new Set<number>()
  return blocks.map(({ oldKey, rows }) => {
    const key = oldKey === undefined || usedKeys.has(oldKey) ? next++ : oldKey
    usedKeys.add(key)
    return { key, rows }
  })
}
