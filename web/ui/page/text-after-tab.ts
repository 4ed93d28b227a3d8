import { TEXT_FIELD } from '../focusable.ts'
import { insertText } from '../insert-text.ts'
import { rememberCaret } from '../remember-caret.ts'

/** People who want to leave a text look, or listen, where Tab has led before they press the next key. */
const PAUSE_MS = 1500

const MESSAGE_TEXT = '.composer-body textarea, .rich-text-content [contenteditable="true"], .quick-reply textarea'
/** Menus accept letters, too. But people don't mean to choose from the one that a single Tab leads to. */
const FIELD = `${TEXT_FIELD}, select`

/**
 * Tab leaves the text of a message, so that people reach the buttons without a mouse. But others press it to indent the
 * next word, as in Word. That word would consist of shortcuts, and the space after it would press "Send". So what is
 * typed right after Tab goes back to the text, indented.
 */
export function returnToTextAfterTab(): void {
  let left: { resume(): void; tabs: number; timeStamp: number } | undefined

  const keyDown = (event: KeyboardEvent) => {
    const { key, target, timeStamp } = event
    // Held for a capital letter.
    if (key === 'Shift') return
    const element = target as HTMLElement
    if (key === 'Tab' && !event.shiftKey) {
      const text = element.closest<HTMLElement>(MESSAGE_TEXT)
      const resume = text ? rememberCaret(text) : left?.resume
      left = resume && { resume, tabs: (left?.tabs ?? 0) + 1, timeStamp }
      return
    }
    const isTyped = key.length === 1 && key !== ' ' && !event.ctrlKey && !event.metaKey && !event.altKey
    if (
      left &&
      isTyped &&
      timeStamp - left.timeStamp < PAUSE_MS &&
      !element.closest(left.tabs > 1 ? FIELD : TEXT_FIELD)
    ) {
      event.stopPropagation()
      left.resume()
      insertText('    '.repeat(left.tabs))
    }
    left = undefined
  }

  // Earlier than the shortcuts.
  window.addEventListener('keydown', keyDown, true)
}
