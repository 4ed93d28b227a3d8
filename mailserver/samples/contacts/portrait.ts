/*
 * Draws faces from ellipses and encodes them as PNG data URIs without an image library. portrait
 * combines its two numbers into one seed, from which paint derives all colours and the hair
 * length; encodePng then wraps the pixels. Finished images stay in a cache for as long as the
 * process runs.
 */
import { crc32, deflateSync } from 'node:zlib'

const SIZE = 80
type Color = [red: number, green: number, blue: number]
/**
 * The position is the centre, and width and height are radii, so an ellipse is twice as wide as
 * its number.
 */
type Shape = [x: number, y: number, width: number, height: number, color: Color]

const skins: Color[] = [
  [244, 208, 177],
  [224, 172, 138],
  [186, 128, 92],
  [141, 85, 56],
  [96, 60, 42],
]
const hairs: Color[] = [
  [42, 32, 28],
  [92, 62, 42],
  [166, 112, 62],
  [214, 178, 112],
  [120, 120, 124],
  [152, 64, 38],
]
const clothes: Color[] = [
  [62, 98, 132],
  [148, 72, 72],
  [86, 118, 84],
  [196, 156, 82],
  [98, 82, 128],
  [54, 62, 70],
]
const backgrounds: Color[] = [
  [214, 226, 232],
  [232, 222, 206],
  [216, 228, 212],
  [230, 214, 222],
  [208, 214, 230],
]

const cache = new Map<number, string>()

/** Draws a small portrait as a data URI, always the same one for the same numbers. */
export function portrait(skin: number, variant: number): string {
  // Unique as long as skin is from 0 to 4. The remainder by 5 gives the skin back: skin 4 and
  // variant 4 make 24, and 24 % 5 is 4.
  const seed = variant * skins.length + skin
  const uri = cache.get(seed) ?? `data:image/png;base64,${encodePng(paint(seed)).toString('base64')}`
  cache.set(seed, uri)
  return uri
}

function paint(seed: number): Buffer {
  // A larger divisor lets a colour change more slowly, so the colours do not all change in step.
  const pick = (colors: Color[], divisor: number) => colors[Math.floor(seed / divisor) % colors.length]!
  const hair = pick(hairs, 2)
  const isLong = seed % 3 === 0
  // Painted from back to front: long hair, clothes, neck, hair, face, fringe. With short hair the
  // first ellipse is a dot that the face covers.
  const shapes: Shape[] = [
    [40, 40, isLong ? 23 : 1, isLong ? 28 : 1, hair],
    [40, 86, 32, 26, pick(clothes, 1)],
    [40, 58, 8, 12, pick(skins, 1)],
    [40, 32, 19, 18, hair],
    [40, 38, 15, 18, pick(skins, 1)],
    [isLong ? 34 : 44, 22, 14, 7, hair],
  ]
  const background = pick(backgrounds, 3)
  // The first byte of each row stays 0, which means no filter in PNG.
  const rows = Buffer.alloc(SIZE * (SIZE * 3 + 1))
  for (let y = 0; y < SIZE; y++) {
    for (let x = 0; x < SIZE; x++) {
      let [red, green, blue] = background
      for (const shape of shapes) {
        const coverage = coverageOf(shape, x, y)
        if (coverage === 0) continue
        const [shapeRed, shapeGreen, shapeBlue] = shape[4]
        red += coverage * (shapeRed - red)
        green += coverage * (shapeGreen - green)
        blue += coverage * (shapeBlue - blue)
      }
      rows.set([red, green, blue], y * (SIZE * 3 + 1) + 1 + x * 3)
    }
  }
  return rows
}

/** Returns how much of a pixel an ellipse covers. Its soft edge is one pixel wide. */
function coverageOf([centerX, centerY, width, height]: Shape, x: number, y: number): number {
  const distance = Math.hypot((x - centerX) / width, (y - centerY) / height)
  // Exactly on the edge the result is 0.5. The smaller radius converts the distance to pixels: for
  // the face with 15, half a pixel further in gives 1.
  return Math.min(1, Math.max(0, (1 - distance) * Math.min(width, height) + 0.5))
}

/**
 * Creates a PNG file. Each row consists of a byte for its filter, followed by the red, green and blue of its pixels.
 */
function encodePng(rows: Buffer): Buffer {
  const header = Buffer.alloc(13)
  header.writeUInt32BE(SIZE, 0)
  header.writeUInt32BE(SIZE, 4)
  // 8 bits per channel and colour type 2, which is RGB. The last three bytes stay 0: the standard
  // compression and filters, not interlaced.
  header.set([8, 2], 8)
  // The length counts only the data, but the checksum also covers the type.
  const chunk = (type: string, data: Buffer) => {
    const content = Buffer.concat([Buffer.from(type), data])
    const [length, sum] = [Buffer.alloc(4), Buffer.alloc(4)]
    length.writeUInt32BE(data.length)
    sum.writeUInt32BE(crc32(content))
    return Buffer.concat([length, content, sum])
  }
  const signature = Buffer.from('89504e470d0a1a0a', 'hex')
  return Buffer.concat([
    signature,
    chunk('IHDR', header),
    chunk('IDAT', deflateSync(rows)),
    chunk('IEND', Buffer.alloc(0)),
  ])
}
