import { crc32, deflateSync } from 'node:zlib'

const size = 80
type Colour = [red: number, green: number, blue: number]
type Shape = [x: number, y: number, width: number, height: number, colour: Colour]

const skins: Colour[] = [
  [244, 208, 177],
  [224, 172, 138],
  [186, 128, 92],
  [141, 85, 56],
  [96, 60, 42],
]
const hairs: Colour[] = [
  [42, 32, 28],
  [92, 62, 42],
  [166, 112, 62],
  [214, 178, 112],
  [120, 120, 124],
  [152, 64, 38],
]
const clothes: Colour[] = [
  [62, 98, 132],
  [148, 72, 72],
  [86, 118, 84],
  [196, 156, 82],
  [98, 82, 128],
  [54, 62, 70],
]
const grounds: Colour[] = [
  [214, 226, 232],
  [232, 222, 206],
  [216, 228, 212],
  [230, 214, 222],
  [208, 214, 230],
]

const drawn = new Map<number, string>()

/** A small painted head and shoulders as a data URI, the same for the same numbers. */
export function portrait(skin: number, variant: number): string {
  const seed = variant * skins.length + skin
  const uri = drawn.get(seed) ?? `data:image/png;base64,${png(painted(seed)).toString('base64')}`
  drawn.set(seed, uri)
  return uri
}

function painted(seed: number): Buffer {
  const of = (colours: Colour[], turn: number) => colours[Math.floor(seed / turn) % colours.length]!
  const hair = of(hairs, 2)
  const isLong = seed % 3 === 0
  const shapes: Shape[] = [
    [40, 40, isLong ? 23 : 1, isLong ? 28 : 1, hair],
    [40, 86, 32, 26, of(clothes, 1)],
    [40, 58, 8, 12, of(skins, 1)],
    [40, 32, 19, 18, hair],
    [40, 38, 15, 18, of(skins, 1)],
    [isLong ? 34 : 44, 22, 14, 7, hair],
  ]
  const ground = of(grounds, 3)
  const rows = Buffer.alloc(size * (size * 3 + 1))
  for (let y = 0; y < size; y++) {
    for (let x = 0; x < size; x++) {
      let [red, green, blue] = ground
      for (const shape of shapes) {
        const cover = coverOf(shape, x, y)
        if (cover === 0) continue
        const [shapeRed, shapeGreen, shapeBlue] = shape[4]
        red += cover * (shapeRed - red)
        green += cover * (shapeGreen - green)
        blue += cover * (shapeBlue - blue)
      }
      rows.set([red, green, blue], y * (size * 3 + 1) + 1 + x * 3)
    }
  }
  return rows
}

/** How much of a pixel an ellipse covers; its edge is one pixel wide and soft. */
function coverOf([centreX, centreY, width, height]: Shape, x: number, y: number): number {
  const distance = Math.hypot((x - centreX) / width, (y - centreY) / height)
  return Math.min(1, Math.max(0, (1 - distance) * Math.min(width, height) + 0.5))
}

/** Rows of red, green and blue, each behind a byte that names its filter, as a PNG file. */
function png(rows: Buffer): Buffer {
  const header = Buffer.alloc(13)
  header.writeUInt32BE(size, 0)
  header.writeUInt32BE(size, 4)
  header.set([8, 2], 8)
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
