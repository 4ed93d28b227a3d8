export const RIGHT_TO_LEFT = /[\p{Script=Hebrew}\p{Script=Arabic}\p{Script=Syriac}\p{Script=Thaana}\p{Script=Nko}]/u

/** Returns the direction of the first letter of a text. Numbers are written from left to right. */
export function textDirection(text: string): 'rtl' | 'ltr' | undefined {
  const [first] = /\p{L}/u.exec(text) ?? []
  if (first) return RIGHT_TO_LEFT.test(first) ? 'rtl' : 'ltr'
  return /\p{Nd}/u.test(text) ? 'ltr' : undefined
}

export function isRightToLeft(text: string): boolean {
  return textDirection(text) === 'rtl'
}
