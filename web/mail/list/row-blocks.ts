/** Some rows of a long list that are drawn, measured and left out together. */
export interface RowBlock<Row> {
  key: number
  rows: Row[]
}

const SIZE = 16
const MOST = 2 * SIZE

/** Cuts a list into blocks. Each row stays in its block, whatever comes and goes above it. */
export function rowBlocks<Row extends { id: string }>(rows: Row[], before: RowBlock<Row>[]): RowBlock<Row>[] {
  const known = new Map(before.flatMap(({ key, rows }) => rows.map(({ id }) => [id, key])))
  // What is new belongs to the row below it; at the end of the list it has none.
  const homes: (number | undefined)[] = []
  for (let index = rows.length - 1; index >= 0; index--) homes[index] = known.get(rows[index]!.id) ?? homes[index + 1]

  const blocks: { home: number | undefined; rows: Row[] }[] = []
  for (const [index, row] of rows.entries()) {
    const home = homes[index]
    const last = blocks.at(-1)
    const isNear = home === undefined ? last && last.rows.length < SIZE : last?.home === home && last.rows.length < MOST
    if (isNear) last?.rows.push(row)
    else blocks.push({ home, rows: [row] })
  }
  let next = Math.max(-1, ...before.map(({ key }) => key)) + 1
  const taken = new Set<number>()
  return blocks.map(({ home, rows }) => {
    const key = home === undefined || taken.has(home) ? next++ : home
    taken.add(key)
    return { key, rows }
  })
}
