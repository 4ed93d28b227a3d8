import { isTextField } from './context-menu.ts'
import { insertText } from './insert-text.ts'

/**
 * Removes control characters, since texts with them can't be saved. Word and PowerPoint copy some of them for line and
 * page breaks, and the programs of Macs use U+2028, which other computers show as "LSEP".
 */
export function withoutControlCharacters(pasted: string): string {
  return pasted.replace(/\r\n?|[\v\f\u2028\u2029]/g, '\n').replace(/[^\P{Cc}\t\n]/gu, '')
}

/** Removes control characters from what people paste into a field. */
export function pasteWithoutControlCharacters(): void {
  window.addEventListener('paste', (event) => {
    const { target, clipboardData, defaultPrevented } = event
    if (defaultPrevented || !(target instanceof Element && isTextField(target))) return
    const pasted = clipboardData?.getData('text/plain') ?? ''
    const text = withoutControlCharacters(pasted)
    const isLine = target.localName === 'input'
    // Cells of a spreadsheet are separated by tabs, such as first and last names.
    if (text === pasted.replaceAll('\r\n', '\n') && !(isLine && text.includes('\t'))) return
    event.preventDefault()
    insertText(isLine ? text.trim().replace(/[\t\n]/g, ' ') : text)
  })
}
