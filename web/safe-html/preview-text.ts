import { fragmentToText } from './html-text.ts'
import { sanitizeMessage } from './sanitize-message.ts'

const DOCUMENT_START = /^<(?:!--|(?:!doctype|html|head|body|meta|style|title|link)\b)/i

/**
 * Some servers use the start of the HTML source as the preview. The result is only ever shown as text, but names of form
 * fields could replace methods of the form, so that the entire list wouldn't load.
 */
export function previewTextOf(text: string): string {
  const preview = text.trim()
  if (!DOCUMENT_START.test(preview)) return preview
  const fragment = sanitizeMessage(preview)
  for (const sheet of fragment.querySelectorAll('style')) sheet.remove()
  const plain = fragmentToText(fragment).replace(/\s+/g, ' ').trim()
  return plain && !DOCUMENT_START.test(plain) ? plain : 'Open message to read'
}
