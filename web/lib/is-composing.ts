/**
 * Whether a key belongs to an input method, as the Enter that takes over a Japanese word. Safari ends the composition
 * before it tells of that key, and marks it by its number alone.
 */
export function isComposing({ isComposing, keyCode }: Pick<KeyboardEvent, 'isComposing' | 'keyCode'>): boolean {
  return isComposing || keyCode === 229
}
