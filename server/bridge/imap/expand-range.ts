import { countRange } from 'imapflow/lib/tools.js'
import { isWholeNumber } from '../../../shared/lib/json.ts'

/**
 * Returns the numbers of a range such as "1:3,7". A few bytes can stand for a million numbers, for which ImapFlow's own
 * function takes twenty times as long.
 */
export function expandRange(range: string): number[] {
  const numbers: number[] = []
  for (const entry of range.split(',')) {
    const [first, last = first] = entry.split(':').map(Number)
    if (!isWholeNumber(first, 1) || !isWholeNumber(last, 1)) continue
    const step = first <= last ? 1 : -1
    for (let number = first; number !== last + step; number += step) numbers.push(number)
  }
  return numbers
}

/** Sorts numbers. Servers usually return them in this order already. */
export function sortAscending(numbers: number[]): number[] {
  const isSorted = numbers.every((number, index) => index === 0 || numbers[index - 1]! < number)
  return isSorted ? numbers : numbers.sort((a, b) => a - b)
}

/** Expands a range of UIDs. Returns none if there are more than expected, since a few bytes could fill the memory. */
export function expandLimited(range: string, limit: number): number[] {
  return countRange(range) <= limit ? expandRange(range) : []
}
