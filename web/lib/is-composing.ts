const ENTER = 13

/**
 * Whether a key press belongs to an input method (IME), such as the Enter key that accepts a Japanese word. Safari ends
 * the composition before it sends that key press, and only key code 229 gives it away. On Android, the last word is
 * still being composed when people press the Enter key of a search, which has its usual code.
 */
export function isComposing({ isComposing, keyCode }: Pick<KeyboardEvent, 'isComposing' | 'keyCode'>): boolean {
  return keyCode === 229 || (isComposing && keyCode !== ENTER)
}
