/*
 * Builds JPEG photos with an embedded small picture byte by byte, and checks that cameraPicture
 * finds it in both byte orders, keeps its orientation, and returns undefined for broken or missing
 * data. It needs a real browser, because a canvas encodes the pictures and an Image decodes the
 * result.
 */
import { expect, test } from 'vitest'
import { cameraPicture } from './camera-picture.ts'

async function drawn(width: number, height: number): Promise<Uint8Array> {
  const canvas = new OffscreenCanvas(width, height)
  canvas.getContext('2d')!.fillRect(0, 0, width, height)
  return new Uint8Array(await (await canvas.convertToBlob({ type: 'image/jpeg' })).arrayBuffer())
}

/** A photo as cameras write it: what is said of it, the small picture, and then its own image. */
async function photo(isLittle: boolean, orientation: number, pictureAt = 56): Promise<ArrayBuffer> {
  const picture = await drawn(16, 12)
  // The picture starts at 56: 8 bytes of header, 18 for the first list (2 + 12 + 4) and 30 for the
  // second (2 + 24 + 4).
  const exif = new DataView(new ArrayBuffer(56 + picture.length))
  const numbers = (at: number, ...values: [bytes: 2 | 4, value: number][]) => {
    let place = at
    for (const [bytes, value] of values) {
      if (bytes === 2) exif.setUint16(place, value, isLittle)
      else exif.setUint32(place, value, isLittle)
      place += bytes
    }
  }
  // Both bytes are the same, so this mark reads alike in either byte order.
  exif.setUint16(0, isLittle ? 0x4949 : 0x4d4d)
  // The orientation is a two-byte value in a four-byte field, hence the 0 after it. The closing 26
  // is where the second list begins.
  numbers(2, [2, 42], [4, 8], [2, 1], [2, 0x0112], [2, 3], [4, 1], [2, orientation], [2, 0], [4, 26])
  numbers(26, [2, 2], [2, 0x0201], [2, 4], [4, 1], [4, pictureAt], [2, 0x0202], [2, 4], [4, 1], [4, picture.length])
  new Uint8Array(exif.buffer).set(picture, 56)
  // The extra segment before the Exif data makes the reader step over it: from 2 by 2 + 4 to 8.
  const before = new Uint8Array([0xff, 0xd8, 0xff, 0xe0, 0, 4, 1, 1])
  // The length counts its own 2 bytes and the 6 of the name, and is big-endian whatever the Exif
  // order is.
  const size = exif.byteLength + 8
  const name = new Uint8Array([0xff, 0xe1, size >> 8, size & 0xff, ...new TextEncoder().encode('Exif\0\0')])
  // The first two bytes are cut off because the start marker is already in the first part.
  return new Blob([before, name, exif, (await drawn(64, 48)).slice(2)]).arrayBuffer()
}

test.each([
  ['an upright photo', true, 1, '16x12'],
  ['one of another maker', false, 1, '16x12'],
  ['a photo on its side', true, 6, '12x16'],
])('the small picture of %s is found', async (_, isLittle, orientation, size) => {
  const found = cameraPicture(await photo(isLittle, orientation))
  // The browser applies the orientation to the natural size, so 6 turns 16x12 into 12x16.
  const image = new Image()
  image.src = URL.createObjectURL(found!)
  await image.decode()
  expect(`${image.naturalWidth}x${image.naturalHeight}`).toBe(size)
})

test('what points nowhere or has none gives no picture', async () => {
  expect(cameraPicture(await photo(true, 1, 1e9))).toBeUndefined()
  // The Exif numbers begin at byte 18, so 22 of them remain. Reading the pointer to the second
  // list at 22 then runs past the end.
  expect(cameraPicture((await photo(true, 1)).slice(0, 40))).toBeUndefined()
  expect(cameraPicture((await drawn(64, 48)).slice().buffer)).toBeUndefined()
  expect(cameraPicture(new ArrayBuffer(0))).toBeUndefined()
})
