/** Where cameras put the small picture of a photo, in bytes from its beginning. */
export const CAMERA_BYTES = 65_536

const EXIF = 0x4578_6966
const APP1 = 0xffe1
const IMAGE_DATA = 0xffda
const ORIENTATION = 0x0112
const PICTURE_AT = 0x0201
const PICTURE_BYTES = 0x0202

/** The small picture that a camera has put into a photo (Exif), turned as the photo is. */
export function cameraPicture(start: ArrayBuffer): Blob | undefined {
  const view = new DataView(start)
  try {
    const exif = exifOf(view)
    return exif === undefined ? undefined : pictureOf(start.slice(exif))
  } catch (error) {
    // It points to where nothing is.
    if (error instanceof RangeError) return undefined
    throw error
  }
}

function exifOf(view: DataView): number | undefined {
  for (let at = 2; ; at += 2 + view.getUint16(at + 2)) {
    const marker = view.getUint16(at)
    if (marker < 0xff00 || marker === IMAGE_DATA) return undefined
    if (marker === APP1 && view.getUint32(at + 4) === EXIF) return at + 10
  }
}

/** Two lists of numbers: the first is about the photo, the second about the small picture. */
function pictureOf(exif: ArrayBuffer): Blob | undefined {
  const view = new DataView(exif)
  const isLittle = view.getUint16(0) === 0x4949
  const listAt = (at: number) => {
    const end = at + 2 + 12 * view.getUint16(at, isLittle)
    const entries = new Map<number, number>()
    for (let entry = at + 2; entry < end; entry += 12) {
      const isShort = view.getUint16(entry + 2, isLittle) === 3
      const value = isShort ? view.getUint16(entry + 8, isLittle) : view.getUint32(entry + 8, isLittle)
      entries.set(view.getUint16(entry, isLittle), value)
    }
    return { entries, next: view.getUint32(end, isLittle) }
  }
  const photo = listAt(view.getUint32(4, isLittle))
  if (photo.next === 0) return undefined
  const { entries } = listAt(photo.next)
  const at = entries.get(PICTURE_AT)
  const size = entries.get(PICTURE_BYTES)
  if (!at || !size || at + size > exif.byteLength) return undefined
  return turned(exif.slice(at, at + size), photo.entries.get(ORIENTATION) ?? 1)
}

/** The small picture itself does not say how it is turned. */
function turned(picture: ArrayBuffer, orientation: number): Blob {
  const list = [0, 1, ORIENTATION >> 8, ORIENTATION & 0xff, 0, 3, 0, 0, 0, 1, 0, orientation, 0, 0, 0, 0, 0, 0]
  const exif = [...new TextEncoder().encode('Exif\0\0MM\0*\0\0\0\b'), ...list]
  const begin = new Uint8Array([0xff, 0xd8, APP1 >> 8, APP1 & 0xff, 0, exif.length + 2, ...exif])
  return new Blob([begin, picture.slice(2)], { type: 'image/jpeg' })
}
