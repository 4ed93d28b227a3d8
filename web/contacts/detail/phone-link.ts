import { toWesternDigits } from '../../lib/western-digits.ts'

/**
 * The link that calls a phone number. In +44 (0)20 1234, the zero is only dialed within the country. Without encoding,
 * phones would dial codes such as *556# without their last character.
 */
export function phoneLink(number: string): string {
  const dialedNumber = number.includes('+') ? number.replace(/\(0\)/, '') : number
  return `tel:${toWesternDigits(dialedNumber)
    .replace(/[^\d+*#,;]/g, '')
    .replaceAll('#', '%23')}`
}
