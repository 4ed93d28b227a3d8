import { isTextField } from './context-menu.ts'

/**
 * Removes control characters, since texts with them can't be saved. Word and PowerPoint copy some of them for line and
 * page breaks.
 */
export function withoutControlCharacters(pasted: string): string {
  return pasted.replace(/\r\n?|[\v\f]/g, '\n').replace(/[^\P{Cc}\t\n]/gu, '')
}

/** Removes control characters from what people paste into a field. */
export function pasteWithoutControlCharacters(): void {
  window.addEventListener('paste', (event) => {
    const pasted = event.clipboardData?.getData('text/plain') ?? ''
    const { target } = event
    const isField = target instanceof Element && isTextField(target)
    if (event.defaultPrevented || !isField || !/[^\P{Cc}\t\r\n]/u.test(pasted)) return
    event.preventDefault()
    const text = withoutControlCharacters(pasted)
    document.execCommand('insertText', false, target.localName === 'textarea' ? text : text.replaceAll('\n', ' '))
  })
}
