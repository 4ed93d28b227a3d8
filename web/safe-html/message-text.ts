/*
 * Converts message HTML to plain text, editing the copy that sanitizeMessage returns, so its
 * cached fragment stays intact.
 */
import { fragmentToText } from './html-text.ts'
import { removeHiddenElements } from './message-styles.ts'
import { sanitizeMessage } from './sanitize-message.ts'

export function htmlToPlainText(html: string): string {
  const fragment = sanitizeMessage(html)
  for (const sheet of fragment.querySelectorAll('style')) sheet.remove()
  removeHiddenElements(fragment)
  return fragmentToText(fragment)
}
