/** How much of a photo has to be read to get its Exif data, which contains the thumbnail. */
export const EXIF_BYTES = 65_536

const EXIF = 0x4578_6966
const APP1 = 0xffe1
const IMAGE_DATA = 0xffda
const ORIENTATION = 0x0112
const THUMBNAIL_OFFSET = 0x0201
const THUMBNAIL_LENGTH = 0x0202

/** Returns the thumbnail that a camera has stored in the Exif data of a photo, with the orientation of the photo. */
export function exifThumbnail(start: ArrayBuffer): Blob | undefined {
  const view = new DataView(start)
  try {
    const exif = findExif(view)
    return exif === undefined ? undefined : extractThumbnail(start.slice(exif))
  } catch (error) {
    // An offset points outside the data.
    if (error instanceof RangeError) return undefined
    throw error
  }
}

function findExif(view: DataView): number | undefined {
  for (let at = 2; ; at += 2 + view.getUint16(at + 2)) {
    const marker = view.getUint16(at)
    if (marker < 0xff00 || marker === IMAGE_DATA) return undefined
    if (marker === APP1 && view.getUint32(at + 4) === EXIF) return at + 10
  }
}

/** Exif data has two directories: the first one describes the photo, the second one the thumbnail. */
function extractThumbnail(exif: ArrayBuffer): Blob | undefined {
  const view = new DataView(exif)
  const isLittleEndian = view.getUint16(0) === 0x4949
  const readDirectory = (offset: number) => {
    const end = offset + 2 + 12 * view.getUint16(offset, isLittleEndian)
    const entries = new Map<number, number>()
    for (let entry = offset + 2; entry < end; entry += 12) {
      const isShort = view.getUint16(entry + 2, isLittleEndian) === 3
      const value = isShort ? view.getUint16(entry + 8, isLittleEndian) : view.getUint32(entry + 8, isLittleEndian)
      entries.set(view.getUint16(entry, isLittleEndian), value)
    }
    return { entries, next: view.getUint32(end, isLittleEndian) }
  }
  const photo = readDirectory(view.getUint32(4, isLittleEndian))
  if (photo.next === 0) return undefined
  const { entries } = readDirectory(photo.next)
  const at = entries.get(THUMBNAIL_OFFSET)
  const size = entries.get(THUMBNAIL_LENGTH)
  if (!at || !size || at + size > exif.byteLength) return undefined
  return withOrientation(exif.slice(at, at + size), photo.entries.get(ORIENTATION) ?? 1)
}

/** Adds the orientation, which the thumbnail itself doesn't contain. */
function withOrientation(thumbnail: ArrayBuffer, orientation: number): Blob {
  const directory = [0, 1, ORIENTATION >> 8, ORIENTATION & 0xff, 0, 3, 0, 0, 0, 1, 0, orientation, 0, 0, 0, 0, 0, 0]
  const exif = [...new TextEncoder().encode('Exif\0\0MM\0*\0\0\0\b'), ...directory]
  const begin = new Uint8Array([0xff, 0xd8, APP1 >> 8, APP1 & 0xff, 0, exif.length + 2, ...exif])
  return new Blob([begin, thumbnail.slice(2)], { type: 'image/jpeg' })
}
