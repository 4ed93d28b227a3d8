/*
 * Checks in a real browser that the thumbnail inside a photo is found and turned the right way.
 * `photo` builds a JPEG by hand around two images from a canvas: a thumbnail of 16x12 and a main
 * image of 64x48, so the size of the result tells which one was extracted.
 */
import { expect, test } from 'vitest'
import { exifThumbnail } from './exif-thumbnail.ts'

async function createImage(width: number, height: number): Promise<Uint8Array> {
  const canvas = new OffscreenCanvas(width, height)
  canvas.getContext('2d')!.fillRect(0, 0, width, height)
  return new Uint8Array(await (await canvas.convertToBlob({ type: 'image/jpeg' })).arrayBuffer())
}

/** Creates a photo like a camera does: the Exif data with the thumbnail, then the image itself. */
async function photo(isLittleEndian: boolean, orientation: number, thumbnailOffset = 56): Promise<ArrayBuffer> {
  const thumbnail = await createImage(16, 12)
  const exif = new DataView(new ArrayBuffer(56 + thumbnail.length))
  const numbers = (at: number, ...values: [bytes: 2 | 4, value: number][]) => {
    let offset = at
    for (const [bytes, value] of values) {
      if (bytes === 2) exif.setUint16(offset, value, isLittleEndian)
      else exif.setUint32(offset, value, isLittleEndian)
      offset += bytes
    }
  }
  exif.setUint16(0, isLittleEndian ? 0x4949 : 0x4d4d)
  // Byte 8 starts the first directory, with the orientation as its one entry. The 26 at its end
  // links to the second directory, whose two entries give the place and length of the thumbnail.
  // That directory ends at byte 56, where the thumbnail follows.
  numbers(2, [2, 42], [4, 8], [2, 1], [2, 0x0112], [2, 3], [4, 1], [2, orientation], [2, 0], [4, 26])
  numbers(
    26,
    [2, 2],
    [2, 0x0201],
    [2, 4],
    [4, 1],
    [4, thumbnailOffset],
    [2, 0x0202],
    [2, 4],
    [4, 1],
    [4, thumbnail.length],
  )
  new Uint8Array(exif.buffer).set(thumbnail, 56)
  const before = new Uint8Array([0xff, 0xd8, 0xff, 0xe0, 0, 4, 1, 1])
  // The segment length counts its own 2 bytes and the 6 bytes of the Exif name, but not the
  // marker.
  const size = exif.byteLength + 8
  const name = new Uint8Array([0xff, 0xe1, size >> 8, size & 0xff, ...new TextEncoder().encode('Exif\0\0')])
  return new Blob([before, name, exif, (await createImage(64, 48)).slice(2)]).arrayBuffer()
}

test.each([
  ['an upright photo', true, 1, '16x12'],
  ['a big-endian photo', false, 1, '16x12'],
  ['a rotated photo', true, 6, '12x16'],
])('extracts the thumbnail of %s', async (_, isLittleEndian, orientation, size) => {
  const thumbnail = exifThumbnail(await photo(isLittleEndian, orientation))
  const image = new Image()
  image.src = URL.createObjectURL(thumbnail!)
  await image.decode()
  expect(`${image.naturalWidth}x${image.naturalHeight}`).toBe(size)
})

test('returns undefined for invalid or missing Exif data', async () => {
  // The offset lies far beyond the data, so the range check refuses it.
  expect(exifThumbnail(await photo(true, 1, 1e9))).toBeUndefined()
  // The Exif data starts at byte 18, so 22 bytes of it remain. The link to the second directory
  // would start right there, and reading it throws a `RangeError`, which becomes undefined.
  expect(exifThumbnail((await photo(true, 1)).slice(0, 40))).toBeUndefined()
  expect(exifThumbnail((await createImage(64, 48)).slice().buffer)).toBeUndefined()
  expect(exifThumbnail(new ArrayBuffer(0))).toBeUndefined()
})
