const MAX_TYPED_LENGTH = 10_000

/** Inserts a text at the caret, as if it was typed, so that Ctrl+Z removes it. */
export function insertText(text: string): void {
  // Chromium and Safari type each line separately, which takes half a minute for 100 pages. Firefox is quick, and doesn't
  // support HTML in text fields.
  const html = text.replaceAll('&', '&amp;').replaceAll('<', '&lt;')
  if (text.length <= MAX_TYPED_LENGTH || !document.execCommand('insertHTML', false, html))
    document.execCommand('insertText', false, text)
}
