/**
 * Returns the key that was pressed. On keyboards with another alphabet, such as Russian or Hebrew, it is the Latin
 * letter at the same place.
 */
export function shortcutKey({ key, code, shiftKey }: KeyboardEvent): string {
  const letter = /^Key([A-Z])$/.exec(code)?.[1]
  if (!letter || /^[\p{ASCII}\p{Script=Latin}]/u.test(key)) return key
  return shiftKey ? letter : letter.toLowerCase()
}
