import { expect, test } from 'vitest'
import { type RowBlock, rowBlocks } from './row-blocks.ts'

const rows = (from: number, to: number) => Array.from({ length: to - from }, (_, index) => ({ id: `${from + index}` }))
const shape = (blocks: RowBlock<{ id: string }>[]) => blocks.map(({ key, rows }) => `${key}:${rows.length}`)

test('rows stay in their block while others come and go', () => {
  const first = rowBlocks(rows(0, 60), [])
  expect(shape(first)).toEqual(['0:25', '1:25', '2:10'])
  const more = rowBlocks(rows(0, 85), first)
  expect(shape(more)).toEqual(['0:25', '1:25', '2:25', '3:10'])

  const arrived = rowBlocks([{ id: 'new' }, ...rows(0, 30), { id: 'late' }, ...rows(30, 49), ...rows(50, 85)], more)
  expect(shape(arrived)).toEqual(['0:26', '1:25', '2:25', '3:10'])
  expect(arrived.flatMap(({ rows }) => rows)).toHaveLength(86)
  expect(shape(rowBlocks(rows(25, 85), arrived))).toEqual(['1:24', '2:26', '3:10'])
})

test('a block that has grown for days is cut, and each key is there once', () => {
  const grown = rowBlocks([...rows(500, 540), ...rows(0, 50)], rowBlocks(rows(0, 50), []))
  expect(shape(grown)).toEqual(['0:50', '2:15', '1:25'])
  // What lies in another order is drawn anew, and whole.
  const turned = rowBlocks(rows(0, 50).reverse(), rowBlocks(rows(0, 50), []))
  expect(shape(turned)).toEqual(['1:25', '0:25'])
})
