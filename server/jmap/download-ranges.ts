import { Failure } from '../lib/failure.ts'

const MAX_RANGE_LENGTH = 256

export interface RangeHeaders {
  range?: string
  ifRange?: string
}

/** The offsets of the first and the last byte. */
export interface ByteRange {
  start: number
  end: number
}

/** The range that a request asks for. Undefined if the whole file has to be sent. */
export function downloadRange({ range, ifRange }: RangeHeaders, size: number, revision: string): ByteRange | undefined {
  if (range === undefined || range.length > MAX_RANGE_LENGTH) return undefined
  // The part that the client already has belongs to an earlier revision.
  if (ifRange !== undefined && ifRange !== `"${revision}"`) return undefined
  const [, from, to] = /^bytes=(\d*)-(\d*)$/.exec(range.trim()) ?? []
  if (!from && !to) return undefined
  // Only this comparison needs exact numbers. Below, numbers that are too large to be exact are far beyond the end of
  // the file.
  if (from && to && BigInt(to) < BigInt(from)) return undefined
  const first = from ? Number(from) : undefined
  const last = to ? Number(to) : Number.POSITIVE_INFINITY
  if (size === 0 || (first === undefined ? last === 0 : first >= size)) throw notSatisfiable(size)
  if (first === undefined) return { start: size - Math.min(last, size), end: size - 1 }
  return { start: first, end: Math.min(last, size - 1) }
}

function notSatisfiable(size: number): Failure {
  const failure = new Failure(
    416,
    'RANGE_NOT_SATISFIABLE',
    'This download range is outside the file. Restart the download.',
  )
  failure.size = size
  return failure
}
