/*
 * Checks how rows are divided into blocks over successive updates, where each call receives the
 * blocks of an earlier one. A block is written as its key and size, so "2:8" has key 2 and 8 rows.
 */
import { expect, test } from 'vitest'
import { type RowBlock, rowBlocks } from './row-blocks.ts'

/**
 * `to` is exclusive: rows(0, 40) has the ids 0 to 39.
 */
const rows = (from: number, to: number) => Array.from({ length: to - from }, (_, index) => ({ id: `${from + index}` }))
const shape = (blocks: RowBlock<{ id: string }>[]) => blocks.map(({ key, rows }) => `${key}:${rows.length}`)

test('rows stay in their block when others are added or removed', () => {
  const first = rowBlocks(rows(0, 40), [])
  expect(shape(first)).toEqual(['0:16', '1:16', '2:8'])
  const more = rowBlocks(rows(0, 56), first)
  expect(shape(more)).toEqual(['0:16', '1:16', '2:16', '3:8'])

  const arrived = rowBlocks([{ id: 'new' }, ...rows(0, 20), { id: 'late' }, ...rows(20, 31), ...rows(32, 56)], more)
  // "new" joins the block of row 0. Block 1 gains "late" and loses row 31, so it still has 16
  // rows.
  expect(shape(arrived)).toEqual(['0:17', '1:16', '2:16', '3:8'])
  expect(arrived.flatMap(({ rows }) => rows)).toHaveLength(57)
  // Row 31 is back but was unknown to the previous blocks, so it joins row 32 in block 2.
  expect(shape(rowBlocks(rows(16, 56), arrived))).toEqual(['1:15', '2:17', '3:8'])
})

test('a block that has become too large is split, and all keys are unique', () => {
  const split = rowBlocks([...rows(500, 526), ...rows(0, 32)], rowBlocks(rows(0, 32), []))
  // The 26 new rows join the 16 of block 0, 42 in all. The first 32 keep key 0, and the other 10
  // get the unused key 2.
  expect(shape(split)).toEqual(['0:32', '2:10', '1:16'])
  // Rows in a different order get new blocks of full size.
  const reversed = rowBlocks(rows(0, 32).reverse(), rowBlocks(rows(0, 32), []))
  expect(shape(reversed)).toEqual(['1:16', '0:16'])
})
