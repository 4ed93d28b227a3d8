import { whole } from '../../../shared/lib/json.ts'

/** The numbers of "1:3,7". A million can stand in some bytes, for which the library's own way takes twenty times as long. */
export function expandRange(range: string): number[] {
  const numbers: number[] = []
  for (const entry of range.split(',')) {
    const [first, last = first] = entry.split(':').map(Number)
    if (!whole(first, 1) || !whole(last, 1)) continue
    const step = first <= last ? 1 : -1
    for (let number = first; number !== last + step; number += step) numbers.push(number)
  }
  return numbers
}

/** Servers mostly find messages in this order anyway. */
export function inAscendingOrder(numbers: number[]): number[] {
  const areInOrder = numbers.every((number, index) => index === 0 || numbers[index - 1]! < number)
  return areInOrder ? numbers : numbers.sort((a, b) => a - b)
}
