import { Failure } from '../lib/failure.ts'

const LONGEST_RANGE = 256

export interface RangeHeaders {
  range?: string
  ifRange?: string
}

/** Offsets of the first and the last byte to send. */
export interface ByteRange {
  start: number
  end: number
}

/** The part of an object that a request asks for; nothing when the whole object is to be sent. */
export function downloadRange({ range, ifRange }: RangeHeaders, size: number, revision: string): ByteRange | undefined {
  if (range === undefined || range.length > LONGEST_RANGE) return undefined
  // The client's first part is of an older revision.
  if (ifRange !== undefined && ifRange !== `"${revision}"`) return undefined
  const [, from, to] = /^bytes=(\d*)-(\d*)$/.exec(range.trim()) ?? []
  if (!from && !to) return undefined
  // A run of digits too long for exact numbers lies far behind any file, so rounding does no harm;
  // only the comparison of the two runs needs them exact.
  if (from && to && BigInt(to) < BigInt(from)) return undefined
  const first = from ? Number(from) : undefined
  const last = to ? Number(to) : Number.POSITIVE_INFINITY
  if (size === 0 || (first === undefined ? last === 0 : first >= size)) throw outside(size)
  if (first === undefined) return { start: size - Math.min(last, size), end: size - 1 }
  return { start: first, end: Math.min(last, size - 1) }
}

function outside(size: number): Failure {
  const failure = new Failure(
    416,
    'RANGE_NOT_SATISFIABLE',
    'This download range is outside the file. Restart the download.',
  )
  failure.size = size
  return failure
}
