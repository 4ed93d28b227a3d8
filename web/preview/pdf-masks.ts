/** How much of what lies below a point of the mask shows. */
type Opacity = (red: number, green: number, blue: number, alpha: number) => number
type TransferMap = Uint8Array | null | undefined
type FilteredContext = Omit<CanvasRenderingContext2D, 'filter'> & { filter?: Opacity | 'none' }

interface CanvasEntry {
  canvas: HTMLCanvasElement | null
  context: CanvasRenderingContext2D | null
}

/**
 * The renderer leaves masks that count how light they are to a filter. Safari draws on a canvas without any: there each
 * soft shadow would be a black box.
 */
export function maskFactories(): object {
  const hasFilters = 'filter' in CanvasRenderingContext2D.prototype
  return hasFilters ? {} : { CanvasFactory: MaskingCanvases, FilterFactory: Opacities }
}

/** Gives the functions that stand for the renderer's filters. */
class Opacities {
  addFilter() {
    return 'none'
  }

  addAlphaFilter(map: TransferMap): Opacity {
    return (_red, _green, _blue, alpha) => transferred(alpha, map)
  }

  addLuminosityFilter(map: TransferMap): Opacity {
    return (red, green, blue, alpha) => transferred(((0.3 * red + 0.59 * green + 0.11 * blue) * alpha) / 255, map)
  }

  destroy() {}
}

function transferred(value: number, map: TransferMap): number {
  return map ? map[Math.round(value)]! : value
}

class MaskingCanvases {
  create(width: number, height: number): CanvasEntry {
    const context = newCanvas(width, height)
    const draw = context.drawImage.bind(context) as (...values: unknown[]) => void
    const filtered = context as unknown as FilteredContext
    context.drawImage = (image: CanvasImageSource, ...places: number[]) => {
      const { filter } = filtered
      if (typeof filter !== 'function') return draw(image, ...places)
      // So the renderer draws its masks, and nothing else while a filter is set.
      const [left, top, width, height, ...place] = places as [number, number, number, number, ...number[]]
      draw(maskOf(image, left, top, width, height, filter), 0, 0, width, height, ...place)
      filtered.filter = 'none'
    }
    return { canvas: context.canvas, context }
  }

  reset({ canvas }: CanvasEntry, width: number, height: number): void {
    Object.assign(canvas!, { width, height })
  }

  /** Safari keeps the memory of a canvas for long unless it is made small. */
  destroy(entry: CanvasEntry): void {
    Object.assign(entry.canvas!, { width: 0, height: 0 })
    Object.assign(entry, { canvas: null, context: null })
  }
}

function newCanvas(width: number, height: number): CanvasRenderingContext2D {
  if (!(width > 0 && height > 0)) throw new Error('Invalid canvas size')
  const canvas = Object.assign(document.createElement('canvas'), { width, height })
  return canvas.getContext('2d', { willReadFrequently: true })!
}

function maskOf(
  image: CanvasImageSource,
  left: number,
  top: number,
  width: number,
  height: number,
  opacity: Opacity,
): HTMLCanvasElement {
  const mask = newCanvas(width, height)
  mask.drawImage(image, -left, -top)
  const pixels = mask.getImageData(0, 0, width, height)
  const { data } = pixels
  for (let i = 0; i < data.length; i += 4) data[i + 3] = opacity(data[i]!, data[i + 1]!, data[i + 2]!, data[i + 3]!)
  mask.putImageData(pixels, 0, 0)
  return mask.canvas
}
