/*
 * Creates images in the browser, passes them to `preparePhoto` and decodes the returned data URL
 * to check its size and first pixel. It needs real canvas and image decoding.
 */
import { expect, test } from 'vitest'
import { preparePhoto } from './prepare-photo.ts'

async function imageFile(width: number, height: number): Promise<File> {
  const canvas = new OffscreenCanvas(width, height)
  // Nothing is drawn, so the image stays transparent and the white pixel expected later can only
  // come from the conversion.
  canvas.getContext('2d')
  return new File([await canvas.convertToBlob({ type: 'image/png' })], 'a.png', { type: 'image/png' })
}

async function read(uri: string) {
  const image = await createImageBitmap(await (await fetch(uri)).blob())
  const canvas = new OffscreenCanvas(1, 1)
  const context = canvas.getContext('2d')!
  context.drawImage(image, 0, 0)
  return { size: [image.width, image.height], color: [...context.getImageData(0, 0, 1, 1).data] }
}

// 600 × 300 is scaled by 512/600. For 2000 × 1 the height would round to 0, so it is raised to 1.
test.each([
  [600, 300, [512, 256]],
  [400, 300, [400, 300]],
  [2000, 1, [512, 1]],
])('shrinks an image of %s × %s pixels and adds a white background', async (width, height, size) => {
  const uri = await preparePhoto(await imageFile(width, height))
  expect(uri).toMatch(/^data:image\/jpeg;base64,/)
  expect(await read(uri)).toEqual({ size, color: [255, 255, 255, 255] })
})

test('rejects large images and other files', async () => {
  await expect(preparePhoto(await imageFile(9000, 1))).rejects.toThrow('Choose a smaller image')
  await expect(preparePhoto(new File(['x'], 'a.svg', { type: 'image/svg+xml' }))).rejects.toThrow('up to 8 MiB')
  // The declared type and size pass the first check, so this fails only on decoding.
  await expect(preparePhoto(new File(['x'], 'a.png', { type: 'image/png' }))).rejects.toThrow('could not be opened')
})
