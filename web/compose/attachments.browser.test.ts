import { expect, test } from 'vitest'
import { newImageWidth } from './attachments.ts'

test.each([
  [32, 32],
  [1600, 480],
])('an image %i pixels wide begins with %i', async (width, expected) => {
  const image = new OffscreenCanvas(width, 10)
  image.getContext('2d')
  expect(await newImageWidth(await image.convertToBlob())).toBe(expected)
})
