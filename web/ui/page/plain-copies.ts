const EDITABLE = 'input, textarea, [contenteditable]'

/**
 * Copies text of the page without its formatting. Browsers would include the colors of the page, and its light text
 * can't be read in a document.
 */
export function copyWithoutFormatting(): void {
  document.addEventListener('copy', (event) => {
    const text = getSelection()?.toString()
    const isEditable = event.target instanceof Element && event.target.closest(EDITABLE)
    if (!text || isEditable || event.defaultPrevented) return
    event.preventDefault()
    event.clipboardData?.setData('text/plain', text)
  })
}
