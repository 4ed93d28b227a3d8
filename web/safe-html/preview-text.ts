import { fragmentToText } from './html-text.ts'
import { parseHtml } from './parse-html.ts'

const DOCUMENT_START = /^<(?:!--|(?:!doctype|html|head|body|meta|style|title|link)\b)/i
const INVISIBLE = 'script, style, title, template, noscript, textarea, select, svg, math'

/** Some servers use the start of the HTML source as the preview. The result is only ever shown as text. */
export function previewTextOf(text: string): string {
  const preview = text.trim()
  if (!DOCUMENT_START.test(preview)) return preview
  const body = parseHtml(preview)
  const fragment = body.ownerDocument.createDocumentFragment()
  fragment.append(...body.cloneNode(true).childNodes)
  for (const element of fragment.querySelectorAll(INVISIBLE)) element.remove()
  // Fields could replace methods of their form, and the entire list wouldn't load.
  for (const field of fragment.querySelectorAll(':not(form)'))
    for (const name of ['id', 'name']) field.removeAttribute(name)
  const plain = fragmentToText(fragment).replace(/\s+/g, ' ').trim()
  return plain && !DOCUMENT_START.test(plain) ? plain : 'Open message to read'
}
