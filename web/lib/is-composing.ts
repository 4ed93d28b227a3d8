/**
 * Whether a key press belongs to an input method (IME), such as the Enter key that accepts a Japanese word. Safari ends
 * the composition before it sends that key press, and only key code 229 gives it away.
 */
export function isComposing({ isComposing, keyCode }: Pick<KeyboardEvent, 'isComposing' | 'keyCode'>): boolean {
  return isComposing || keyCode === 229
}
