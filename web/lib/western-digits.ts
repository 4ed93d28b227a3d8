/** Replaces Arabic and Persian digits, which keyboards for these languages type, with those of English. */
export function toWesternDigits(text: string): string {
  return text.replace(/[٠-٩۰-۹]/g, (digit) => String(digit.charCodeAt(0) % 16))
}
