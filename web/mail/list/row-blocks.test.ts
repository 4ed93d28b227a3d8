import { expect, test } from 'vitest'
import { type RowBlock, rowBlocks } from './row-blocks.ts'

const rows = (from: number, to: number) => Array.from({ length: to - from }, (_, index) => ({ id: `${from + index}` }))
const shape = (blocks: RowBlock<{ id: string }>[]) => blocks.map(({ key, rows }) => `${key}:${rows.length}`)

test('rows stay in their block while others come and go', () => {
  const first = rowBlocks(rows(0, 120), [])
  expect(shape(first)).toEqual(['0:50', '1:50', '2:20'])
  const more = rowBlocks(rows(0, 170), first)
  expect(shape(more)).toEqual(['0:50', '1:50', '2:50', '3:20'])

  const arrived = rowBlocks([{ id: 'new' }, ...rows(0, 60), { id: 'late' }, ...rows(60, 99), ...rows(100, 170)], more)
  expect(shape(arrived)).toEqual(['0:51', '1:50', '2:50', '3:20'])
  expect(arrived.flatMap(({ rows }) => rows)).toHaveLength(171)
  expect(shape(rowBlocks(rows(50, 170), arrived))).toEqual(['1:49', '2:51', '3:20'])
})

test('a block that has grown for days is cut, and each key is there once', () => {
  const grown = rowBlocks([...rows(1000, 1080), ...rows(0, 100)], rowBlocks(rows(0, 100), []))
  expect(shape(grown)).toEqual(['0:100', '2:30', '1:50'])
  // What lies in another order is drawn anew, and whole.
  const turned = rowBlocks(rows(0, 100).reverse(), rowBlocks(rows(0, 100), []))
  expect(shape(turned)).toEqual(['1:50', '0:50'])
})
