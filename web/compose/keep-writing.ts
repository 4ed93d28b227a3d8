import type { MouseEvent } from 'react'
import { isTouchScreen } from '../lib/touch-screen.ts'
import { TEXT_FIELD } from '../ui/focusable.ts'
import { rememberCaret } from '../ui/remember-caret.ts'

/**
 * Lets people go on writing after they have clicked a button, such as to attach a file or to save the draft. The focus
 * stays in the text. On a touch screen, the keyboard would then cover the attachments, so it only returns for the next
 * letter that somebody types on a real keyboard. Otherwise, a space would press a button.
 */
export function keepWriting(event: MouseEvent): void {
  if (!isTouchScreen()) {
    event.preventDefault()
    return
  }
  const text = document.activeElement
  if (!(text instanceof HTMLElement) || !text.matches(TEXT_FIELD)) return
  const resume = rememberCaret(text)
  const returnToText = ({ key }: KeyboardEvent) => {
    if (key.length === 1 && !document.activeElement?.matches(`${TEXT_FIELD}, select`)) resume()
  }
  document.addEventListener('keydown', returnToText, { capture: true, once: true })
}
