import type { EditorView } from '@tiptap/pm/view'

/**
 * Puts the caret back into the focused text. In Chromium, Arrow Up above an image at the beginning of the text moves it
 * out. What is typed next, or composed, would be lost.
 */
export function restoreCaret(view: EditorView): void {
  if (view.hasFocus() && !view.dom.contains(getSelection()!.anchorNode)) view.focus()
}
