import type { EditorView } from '@tiptap/pm/view'

/**
 * Puts the caret back into the focused text. When a dialog closes, Chromium leaves it where the dialog was, and Arrow Up
 * above an image at the beginning of the text moves it out. What is typed next, or composed, would be lost.
 */
export function restoreCaret(view: EditorView): void {
  // A click places the caret only after it has moved the focus.
  setTimeout(() => {
    if (view.hasFocus() && !view.dom.contains(getSelection()!.anchorNode)) view.focus()
  })
}
