/**
 * Turns an image into a JPEG data URL with sides of at most 512 pixels. The file's type and size
 * are checked before decoding and its dimensions after it, and only then is it drawn on a canvas.
 */
const TYPES = ['image/png', 'image/jpeg', 'image/gif', 'image/webp']
export const PHOTO_TYPES = TYPES.join()

const MAX_FILE_BYTES = 8_388_608
const MAX_SIDE = 8192
const MAX_PIXELS = 33_554_432
const TARGET_SIDE = 512
const QUALITY = 0.88

/** Converts a selected image file to a small JPEG image in a data URL. */
export async function preparePhoto(file: File): Promise<string> {
  if (!TYPES.includes(file.type) || file.size === 0 || file.size > MAX_FILE_BYTES)
    throw new Error('Choose a PNG, JPEG, GIF or WebP image up to 8 MiB.')
  return shrinkPhoto(file)
}

/** Does the same for any image that the browser supports. */
export async function shrinkPhoto(file: Blob): Promise<string> {
  const image = await createImageBitmap(file).catch(() => {
    throw new Error('This image could not be opened.')
  })
  try {
    const { width, height } = image
    // Both limits are needed: 8192 × 8192 passes the first but has twice the allowed pixels, while
    // 8192 × 4096 is just allowed.
    if (Math.max(width, height) > MAX_SIDE || width * height > MAX_PIXELS)
      throw new Error('Choose a smaller image, up to 32 million pixels.')
    return draw(image)
  } finally {
    // Frees the decoded pixels on errors too. `draw` is synchronous, so its result is complete by
    // then.
    image.close()
  }
}

function draw(image: ImageBitmap): string {
  // The limit of 1 keeps small images from being enlarged.
  const scale = Math.min(1, TARGET_SIDE / Math.max(image.width, image.height))
  const canvas = document.createElement('canvas')
  canvas.width = Math.max(1, Math.round(image.width * scale))
  canvas.height = Math.max(1, Math.round(image.height * scale))
  const context = canvas.getContext('2d')
  if (!context) throw new Error('The image could not be prepared.')
  // Transparent areas would become black.
  context.fillStyle = '#ffffff'
  context.fillRect(0, 0, canvas.width, canvas.height)
  context.drawImage(image, 0, 0, canvas.width, canvas.height)
  return canvas.toDataURL('image/jpeg', QUALITY)
}
