import type { MouseEvent } from 'react'
import { isTouchScreen } from '../lib/touch-screen.ts'

/**
 * Keeps the focus in the text when a button is clicked, since people go on writing after they have attached a file,
 * saved the draft or looked at the templates. On a touch screen, the keyboard would cover the attachments.
 */
export function keepWriting(event: MouseEvent): void {
  if (!isTouchScreen()) event.preventDefault()
}
