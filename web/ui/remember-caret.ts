/** Returns a function that focuses a text again, with the caret where it is now. Browsers only remember that of fields. */
export function rememberCaret(text: HTMLElement): () => void {
  const selection = getSelection()!
  const caret = text.isContentEditable && selection.rangeCount > 0 ? selection.getRangeAt(0).cloneRange() : null
  return () => {
    text.focus()
    if (caret) selection.setBaseAndExtent(caret.startContainer, caret.startOffset, caret.endContainer, caret.endOffset)
  }
}
