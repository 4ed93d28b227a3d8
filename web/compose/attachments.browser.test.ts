/*
 * Checks with real image decoding that a narrow image keeps its width and a wide one is reduced to
 * 480.
 */
import { expect, test } from 'vitest'
import { newImageWidth } from './attachments.ts'

test.each([
  [32, 32],
  [1600, 480],
])('an image that is %i pixels wide is inserted with a width of %i', async (width, expected) => {
  const image = new OffscreenCanvas(width, 10)
  image.getContext('2d')
  expect(await newImageWidth(await image.convertToBlob())).toBe(expected)
})
